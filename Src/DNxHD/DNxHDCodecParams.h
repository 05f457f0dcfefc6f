#pragma once

#include "DNxHD/PixelLayouts.h"
#include "Wendrix/DNxHD.h"

namespace Wendrix::DNxHD {

// The codec parameters as they lie in their byte vector, little-endian.
struct Parameters {
    PixelLayout layout; // of the compressor's source
    DNX_SignalStandard_t signalStandard;
    DNX_CompressionID_t compressionID;
    int32_t threadCount;
    int32_t alphaType;
};
static_assert(sizeof(Parameters) == 24);

} // namespace Wendrix::DNxHD
