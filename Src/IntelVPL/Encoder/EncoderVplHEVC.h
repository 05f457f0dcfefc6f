/*
 * The HEVC variant of EncoderVpl. It overrides the codec's type, the test for its own settings
 * record and the completion of a request.
 */
#pragma once

#include "IntelVPL/Encoder/EncoderVpl.h"

namespace Wendrix {

class EncoderVplHEVC final : public EncoderVpl {
public:
    EncoderVplHEVC();

    HwAccCodecType GetCodecType() override { return HwAccCodecType::HEVC; }

private:
    bool IsOwnRecord(const EncodeSettings& settings) const override;
    void CompleteRequest(ISW::EncodeRequest& request,
                         const EncodeSettings& settings) const override;
};

} // namespace Wendrix
