#pragma once

#include "AMDMediaFoundation/EncoderAMFImpl.h"

namespace Wendrix {

class EncoderAMFHEVC final : public EncoderAMF {
public:
    EncoderAMFHEVC();

    HwAccCodecType GetCodecType() override { return HwAccCodecType::HEVC; }

private:
    bool IsOwnRecord(const EncodeSettings& settings) const override;
    int32_t StartComponent(const EncodeSettings& settings) override;
};

} // namespace Wendrix
