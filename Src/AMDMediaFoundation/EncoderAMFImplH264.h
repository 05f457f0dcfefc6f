#pragma once

#include "AMDMediaFoundation/EncoderAMFImpl.h"

namespace Wendrix {

class EncoderAMFH264 final : public EncoderAMF {
public:
    EncoderAMFH264();

    HwAccCodecType GetCodecType() override { return HwAccCodecType::H264; }
    void GetPictureStructure() override;

private:
    bool IsOwnRecord(const EncodeSettings& settings) const override;
    int32_t StartComponent(const EncodeSettings& settings) override;
};

} // namespace Wendrix
