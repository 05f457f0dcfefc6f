#include "AMDMediaFoundation/EncoderAMFImplH264.h"

#include "AMDMediaFoundation/AMFReport.h"
#include "AMDMediaFoundation/ComponentSettings.h"
#include "Framework/Trace.h"
#include "Wendrix/HWVendors.h"

#include <AMF/ComponentNames.h>

#include <optional>

namespace Wendrix {

using namespace amf;
using namespace AMDMediaFoundation;
using Framework::ReportFailure;

namespace {

constexpr char kCategory[] = "AMFEncoderImplH264";
constexpr Framework::ReportChannel kReports{kCategory, 5};

constexpr std::u16string_view kProperties[] = {
    u"Usage",         u"BPicturesPattern", u"QualityPreset",    u"FrameSize",
    u"FrameRate",     u"AspectRatio",      u"FillerDataEnable", u"RateControlMethod",
    u"TargetBitrate", u"PeakBitrate",      u"IDRPeriod",        u"HeaderInsertionSpacing",
    u"Profile",       u"ProfileLevel",     u"ScanType",         u"PictureStructure",
};

std::optional<int64_t> ToAMFProfile(int32_t profile) {
    switch (profile) {
    case 0:
        return 66; // Baseline
    case 1:
        return 77; // Main
    case 3:
        return 100; // High
    default:
        return {};
    }
}

bool IsLevelSupported(int32_t level) {
    return level >= 32 && level <= 52;
}

} // namespace

EncoderAMFH264::EncoderAMFH264()
    : EncoderAMF({kH264Encoder, "Failed to create H264 encoder component", kReports}) {}

bool EncoderAMFH264::IsOwnRecord(const EncodeSettings& settings) const {
    return dynamic_cast<const H264EncodeSettings*>(&settings) != nullptr;
}

int32_t EncoderAMFH264::StartComponent(const EncodeSettings& settings) {
    if (!IsAMDDriverAvailable())
        return Refuse(kReports, kAMFNoDriver, "Unsupported Driver or Codec");
    const ComponentSettings component(*mComponent.Get(), settings, u"", kReports);
    component.RestoreDefaults(kProperties);
    component.WriteNumber(u"Usage", 0);            // transcoding
    component.WriteNumber(u"BPicturesPattern", 0); // none
    component.WriteNumber(u"QualityPreset", 1);    // speed
    if (const AMFResult result = component.WritePicture()) {
        ReportFailure(kReports, "Frame Rate Not Supported", {AMFError(result)});
        return kAMFRefused;
    }
    constexpr int64_t kConstantRate = 1;
    if (!component.WriteRateControl(kConstantRate))
        return kAMFWrongSettings;
    if (settings.mUseKeyFrameDistance) {
        component.WriteNumber(u"IDRPeriod", settings.mKeyFrameDistance);
        component.WriteNumber(u"HeaderInsertionSpacing", settings.mKeyFrameDistance);
        WENDRIX_TRACE(7, kCategory, "Keyframe distance = " << settings.mKeyFrameDistance);
    }
    const auto profile = ToAMFProfile(settings.mProfile);
    if (!profile) {
        ReportFailure(kReports, "Profile is not supported", {kFailedCheck});
        return kAMFUnknownProfile;
    }
    component.WriteNumber(u"Profile", *profile);
    component.WriteNumber(u"ProfileLevel", settings.mLevel);
    if (!IsLevelSupported(settings.mLevel)) {
        ReportFailure(kReports, "Video Level Not Supported", {AMFError(AMF_NOT_SUPPORTED)});
        return kAMFRefused;
    }
    if (settings.mFieldType != 0) {
        component.WriteNumber(u"ScanType", 1); // interlaced
        GetPictureStructure();
    }
    return component.Init(AMF_SURFACE_NV12) ? 0 : kAMFRefused;
}

void EncoderAMFH264::GetPictureStructure() {
    constexpr int64_t kFrame = 1, kTopField = 2, kBottomField = 3;
    if (!mSettings || !mComponent)
        return;
    const int32_t order = mSettings->mFieldType;
    mComponent->SetProperty(u"PictureStructure", order == 1   ? kTopField
                                                 : order == 2 ? kBottomField
                                                              : kFrame);
}

} // namespace Wendrix
