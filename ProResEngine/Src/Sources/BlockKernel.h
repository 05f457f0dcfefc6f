#pragma once

#include <cstdint>

namespace ProResEncoder {

// Converts 16 rows of 16 pixels into a macroblock's blocks, and reads nothing else. Neither side
// needs an alignment. Kernels of Y'CbCr sources ignore the colour matrix.
using BlockKernel = void(const uint8_t* src, int32_t rowBytes, int16_t* blocks,
                         uint32_t matrixCoefficients);

} // namespace ProResEncoder
