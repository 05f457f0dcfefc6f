// What the benchmarks decode: waves, edges and noise, so that all frequencies occur.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <vector>

#include <jpeglib.h>

struct EncodedPicture {
    int width;
    int height;
    J_COLOR_SPACE codedAs = JCS_YCbCr; // chroma is subsampled 2 x 2
    int quality = 85;
    bool isProgressive = false;
    int restartRows = 0; // MCU rows in a restart interval, 0 for none
};

std::vector<uint8_t> Encode(const EncodedPicture& picture);
