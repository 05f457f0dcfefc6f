// Pictures as luma, orange and green chroma in DXT5 blocks: luma takes the alpha half, chroma the
// colour half, and each block has a scale that buys chroma more precision.
#pragma once

#include "Hap/BlockRow.h"

#include <array>
#include <cstddef>
#include <cstdint>

namespace Wendrix::Hap {

inline constexpr size_t kYCoCgDXT5BlockBytes = 16;

// From blocks to 'bgra' pixels in one pass.
BlockRowDecoder DecodeYCoCgDXT5Row;

// The same in the format's own steps, without vector code: what the pass above is measured by.
// Pixels are the bytes Co, Cg, 255 and Y at first, with 128 as neutral chroma, then R, G, B and A.

// Write their bytes of the 16 pixels of a block.
void DecodeYBlock(const uint8_t* block, uint8_t* pixels);
void DecodeCoCgBlock(const uint8_t* block, uint8_t* pixels);

// Answers the number of bytes written.
size_t DeCompressYCoCgDXT5(const uint8_t* blocks, uint8_t* pixels, int width, int height,
                           ptrdiff_t rowBytes);

// Coefficient 4 * i + j says how much of input byte i goes into output byte j.
struct PixelMatrix {
    std::array<int16_t, 16> coefficients;
    int32_t divisor = 1;
    std::array<int16_t, 4> preBias = {};
    std::array<int32_t, 4> postBias = {};
};

// Source and destination may be the same.
void ImageMath_Matrix4x4Multiply_8888(const uint8_t* source, ptrdiff_t sourceRowBytes,
                                      uint8_t* destination, ptrdiff_t destinationRowBytes,
                                      int width, int height, const PixelMatrix& matrix);

void ConvertCoCg_Y8888ToRGB_(const uint8_t* source, uint8_t* destination, int width, int height,
                             ptrdiff_t sourceRowBytes, ptrdiff_t destinationRowBytes);

} // namespace Wendrix::Hap
