// Test pictures in every layout that the encoder reads, with what a decoder has to show of them.
#pragma once

#include "ProResEngine/ProResEncoder.h"

#include <cstdint>
#include <vector>

struct SourcePicture {
    std::vector<uint8_t> bytes;
    ProResSourceFrame frame; // points into `bytes`
};

// A colourful picture without any symmetry, changing smoothly so that chroma subsampling and a
// coarse quantiser do little to it. RGB layouts hold what becomes the same Y'CbCr with this matrix
// code.
SourcePicture MakePicture(uint32_t pixelFormat, uint32_t width, uint32_t height,
                          uint32_t matrixCoefficients);

// Pure red by BT.601: 81, 90, 240 in 8 bits.
SourcePicture MakeRed(uint32_t pixelFormat, uint32_t width, uint32_t height);

// Random bytes: the hardest picture there is.
SourcePicture MakeNoise(uint32_t pixelFormat, uint32_t width, uint32_t height, uint32_t seed);

// The sample of plane 0 to 2 in that picture, as a 12-bit code value.
double PictureSample(uint32_t plane, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                     uint32_t matrixCoefficients);

// The alpha that the picture holds in this layout, as a decoder with 12 bits shows it.
uint32_t PictureAlpha(uint32_t pixelFormat, uint32_t x, uint32_t y);
