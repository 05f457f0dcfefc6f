#pragma once

#include <Dravik/ProResRawUtils.h>

namespace Wendrix {

inline constexpr char kProResRawTrace[] = "ProResRaw";

// What decoder and debayer of ProRes RAW have in common: one sample in, one out, and sizes that may
// change from frame to frame. Whoever makes them has started the platform.
class ProResRawTransform : public Dravik::ProResRawUtils::MFTransform {
public:
    bool Startup() override { return true; }

protected:
    ~ProResRawTransform() = default;

    bool Begin(); // after Init
    // With the sizes and subtypes that the members name. After a failure the transform has no types
    // and the output no size, so that the next frame sets them again.
    bool UpdateTypes();
    HRESULT GetSample(const char* traceCategory, COM::Ref<IMFSample>& sample);
    // A failure may have left the last sample inside, which would keep the next one out.
    void ForgetSample();
    void SendEndMessages(const char* step);
};

} // namespace Wendrix
