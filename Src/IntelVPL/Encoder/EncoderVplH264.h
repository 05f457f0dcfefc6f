/*
 * The H.264 variant of EncoderVpl. It names the codec, tells whether a settings record is its own
 * and completes the request that the base passes in.
 */
#pragma once

#include "IntelVPL/Encoder/EncoderVpl.h"

namespace Wendrix {

class EncoderVplH264 final : public EncoderVpl {
public:
    EncoderVplH264();

    HwAccCodecType GetCodecType() override { return HwAccCodecType::H264; }

private:
    bool IsOwnRecord(const EncodeSettings& settings) const override;
    void CompleteRequest(ISW::EncodeRequest& request,
                         const EncodeSettings& settings) const override;
    int32_t PictureStructure(int32_t fieldType) const;
};

} // namespace Wendrix
