// What the two generations of the encoder library's interface have in their own ways.
#pragma once

#include <NvidiaVideoSDK/nvEncodeAPI.h>

namespace Wendrix::NvidiaCodec {

struct EncodeInterface {
    const NV_ENC_VERSIONS& versions;
    // Samples go in and out with the same depth.
    void (*setHEVCBitDepth)(NV_ENC_CONFIG_HEVC& config, uint32_t bits);
};

inline constexpr EncodeInterface kEncodeInterfaceV12{
    NV_ENC_VERSIONS_12,
    [](NV_ENC_CONFIG_HEVC& config, uint32_t bits) { config.pixelBitDepthMinus8 = bits - 8; },
};

inline constexpr EncodeInterface kEncodeInterfaceV13{
    NV_ENC_VERSIONS_13,
    [](NV_ENC_CONFIG_HEVC& config, uint32_t bits) {
        config.inputBitDepth = config.outputBitDepth = bits;
    },
};

} // namespace Wendrix::NvidiaCodec
