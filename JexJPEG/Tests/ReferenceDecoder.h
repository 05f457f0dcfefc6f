// The installed JPEG library: the same streams through its decoder, and those that no tool writes.
#pragma once

#include "Pictures.h"

#include <cstdint>
#include <vector>

struct ReferenceImage {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t channels = 0;
    Bytes samples; // interleaved
};

enum class ReferenceColors {
    Converted, // grey stays grey, Y'CbCr becomes RGB, YCCK becomes CMYK
    AsCoded,
};

// Accurate transform, repeated chroma samples. Eighths of the size: 8 is full size.
ReferenceImage DecodeReference(const Bytes& stream, ReferenceColors colors, int eighths = 8);

struct ReferenceCoefficients {
    struct Component {
        uint32_t blocksPerRow; // whole MCUs
        uint32_t blockRows;
        std::vector<int16_t> blocks; // row by row, natural order
    };
    std::vector<Component> components;
};
ReferenceCoefficients ReadReferenceCoefficients(const Bytes& stream);

enum class RareFormat { TwoComponents, YCCK };
Bytes EncodeReference(RareFormat format, uint32_t width, uint32_t height);
