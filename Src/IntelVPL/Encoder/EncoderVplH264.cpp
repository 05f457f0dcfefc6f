/*
 * Supplies what H.264 adds to EncoderVpl, which does the actual work: the names for its reports,
 * the test that PutSettings applies to a record, and the fields that Start has completed before it
 * creates an encoder.
 */
#include "IntelVPL/Encoder/EncoderVplH264.h"

#include "Framework/DebugSwitches.h"

#include <vpl/mfxstructures.h>

namespace Wendrix {

namespace {
enum Profile : int32_t { kBaseline = 0, kHigh10 = 4, kProgressiveHigh = 6 };
}

EncoderVplH264::EncoderVplH264()
    : EncoderVpl({.file = "Src/GPU/Win/EncoderVplH264",
                  .function = "Wendrix::EncoderVplH264::StartEncode",
                  .rateControlLine = 227,
                  .category = "EncoderVplH264",
                  .level = 5,
                  .started = "Using Intel VPL - D3D11 HW mode for encoding"}) {}

// The hardware codes H.264 with 8 bits only.
bool EncoderVplH264::IsOwnRecord(const EncodeSettings& settings) const {
    // The cast gives null for another codec's record, so the profile is compared only where its
    // number has H.264's meaning.
    return dynamic_cast<const H264EncodeSettings*>(&settings) && settings.mProfile != kHigh10;
}

void EncoderVplH264::CompleteRequest(ISW::EncodeRequest& request,
                                     const EncodeSettings& settings) const {
    const bool sendsRGB = IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                                               "EncoderVPL.SendRGBToEncoder", false);
    const bool isKnown = settings.mProfile >= kBaseline && settings.mProfile <= kProgressiveHigh;
    request.inputFormat = sendsRGB ? ISW::InputFormat::RendererRGB4 : ISW::InputFormat::NV12;
    request.codec = ISW::OutputCodec::H264;
    // The settings count profiles from 0, the request from 1: 0 becomes 1, Baseline, and 6 becomes
    // 7, Progressive High. Anything outside that range becomes 0, which leaves the profile to the
    // encoder.
    request.profile = isKnown ? settings.mProfile + 1 : 0;
    request.picStruct = PictureStructure(settings.mFieldType);
}

int32_t EncoderVplH264::PictureStructure(int32_t fieldType) const {
    constexpr int kLine = 246;
    switch (fieldType) {
    case 0:
        return MFX_PICSTRUCT_PROGRESSIVE;
    case 1:
        return MFX_PICSTRUCT_FIELD_TFF;
    case 2:
        return MFX_PICSTRUCT_FIELD_BFF;
    default:
        // Assert returns, so an unknown field type is reported and the encode goes on with
        // progressive pictures.
        Assert(kLine, "only progressive anf UFF and BFF supported. Defaulting to progressive");
        return MFX_PICSTRUCT_PROGRESSIVE;
    }
}

} // namespace Wendrix
