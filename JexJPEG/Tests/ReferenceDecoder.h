// The installed JPEG library as a decoder of the same streams.
#pragma once

#include "Pictures.h"

#include <cstdint>
#include <vector>

enum class ReferenceColors {
    Converted, // grey stays grey, Y'CbCr becomes RGB, YCCK becomes CMYK
    AsCoded,
    StoredAsYCCK, // CMYK of an image whose APP14 segment the library doesn't know
};

// Accurate transform, repeated chroma samples. Eighths of the size: 8 is full size.
Picture DecodeReference(const Bytes& stream, ReferenceColors colors, int eighths = 8);

struct ReferenceCoefficients {
    struct Component {
        uint32_t blocksPerRow; // whole MCUs
        uint32_t blockRows;
        uint32_t ownColumns; // the blocks that hold a part of the image
        uint32_t ownRows;
        std::vector<int16_t> blocks; // row by row, natural order
    };
    std::vector<Component> components;
    long warnings = 0;
};
ReferenceCoefficients ReadReferenceCoefficients(const Bytes& stream);
