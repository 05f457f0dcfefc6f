/*
 * Adds to an encode request what is particular to HEVC. The constructor hands the base the texts
 * and numbers for its trace. IsOwnRecord tests the dynamic type of the settings, and
 * CompleteRequest relies on that type when it turns them into fields of the request.
 */
#include "IntelVPL/Encoder/EncoderVplHEVC.h"

#include <vpl/mfxstructures.h>

namespace Wendrix {

namespace {
enum Profile : int32_t { kMain = 0, kMain10 = 1, kRangeExtensions = 3 };
}

EncoderVplHEVC::EncoderVplHEVC()
    : EncoderVpl({.file = "Src/GPU/Win/EncoderVplHEVC",
                  .function = "Wendrix::EncoderVplHEVC::StartEncode",
                  .rateControlLine = 211,
                  .category = "EncoderHEVCState",
                  .level = 1,
                  .started = "Using Intel VPL - HW mode for encoding"}) {}

bool EncoderVplHEVC::IsOwnRecord(const EncodeSettings& settings) const {
    return dynamic_cast<const HEVCEncodeSettings*>(&settings) != nullptr;
}

// Pictures are progressive, whatever the settings say of fields.
void EncoderVplHEVC::CompleteRequest(ISW::EncodeRequest& request,
                                     const EncodeSettings& settings) const {
    // The cast to a reference throws std::bad_cast for a record of another type, so IsOwnRecord
    // has to hold for these settings.
    const auto& own = dynamic_cast<const HEVCEncodeSettings&>(settings);
    const bool isKnown = own.mProfile >= kMain && own.mProfile <= kRangeExtensions;
    request.inputFormat = own.mProfile == kMain10 ? ISW::InputFormat::P010 : ISW::InputFormat::NV12;
    request.codec = ISW::OutputCodec::HEVC;
    // The runtime counts its HEVC profiles from 1, so kMain10, 1 here, becomes 2,
    // MFX_PROFILE_HEVC_MAIN10. Outside 0 to 3 the request gets 0, which leaves the profile open.
    request.profile = isKnown ? own.mProfile + 1 : 0;
    request.highTier = own.mTier;
    request.picStruct = MFX_PICSTRUCT_PROGRESSIVE;
    request.hevcQuality = own.mQuality;
    request.signalInfo = own.mSEIColorCodes;
}

} // namespace Wendrix
