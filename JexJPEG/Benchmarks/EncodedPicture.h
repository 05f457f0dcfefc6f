// What the benchmarks decode and encode: waves, edges and noise, so that all frequencies occur.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <vector>

#include <jpeglib.h>

// Interleaved samples; the noise is the distance between its extremes.
std::vector<uint8_t> DrawSamples(int width, int height, int channels, int noise = 13);

struct EncodedPicture {
    int width;
    int height;
    J_COLOR_SPACE codedAs = JCS_YCbCr; // chroma is subsampled 2 x 2
    int quality = 85;
    bool isProgressive = false;
    bool isOptimized = false;
    int restartRows = 0; // MCU rows in a restart interval, 0 for none
};

std::vector<uint8_t> Encode(const EncodedPicture& picture);
std::vector<uint8_t> Encode(const EncodedPicture& picture, const std::vector<uint8_t>& samples);
