#pragma once

#include <cstdint>

namespace Wendrix::MfxHwH265Encode {

enum class Status : int32_t {
    Success = 0,
    Unsupported = -3,     // a valid stream with a feature that the records don't hold
    NotEnoughBuffer = -5, // the destination is too small
    Invalid = -15,        // no valid header, or one that ends early
};

} // namespace Wendrix::MfxHwH265Encode
