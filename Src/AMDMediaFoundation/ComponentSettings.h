// How the settings that both codecs have get into an encoder's component.
#pragma once

#include "Framework/FailureReport.h"
#include "Wendrix/EncodeSettings.h"

#include <AMF/Component.h>
#include <AMF/Data.h>

#include <span>
#include <string>

namespace Wendrix::AMDMediaFoundation {

// Names are those of the H.264 encoder: HEVC's properties have the same ones behind "Hevc".
class ComponentSettings {
public:
    // All stay alive meanwhile.
    ComponentSettings(amf::AMFComponent& component, const EncodeSettings& settings,
                      std::u16string_view prefix, const Framework::ReportChannel& reports)
        : mComponent(component), mSettings(settings), mPrefix(prefix), mReports(reports) {}

    // The component keeps its properties from one session to the next.
    void RestoreDefaults(std::span<const std::u16string_view> names) const;

    amf::AMFResult Write(std::u16string_view name, const amf::AMFVariant& value) const;
    amf::AMFResult WriteNumber(std::u16string_view name, int64_t value) const {
        return Write(name, value);
    }

    // Size, frame rate and pixels. Answers what the component says to the frame rate.
    amf::AMFResult WritePicture() const;
    // False, after a trace, for modes that the hardware doesn't have.
    bool WriteRateControl(int64_t constantMethod) const;
    // Reports a size or a combination of settings that the component refuses.
    bool Init(amf::AMFSurfaceFormat format) const;

private:
    struct Side;
    int64_t WriteBitRate(std::u16string_view name, int32_t units) const;
    bool Holds(const Side& side, amf::AMFIOCaps& caps) const;
    bool HoldsSize() const;

    amf::AMFComponent& mComponent;
    const EncodeSettings& mSettings;
    const std::u16string mPrefix;
    const Framework::ReportChannel& mReports;
};

} // namespace Wendrix::AMDMediaFoundation
