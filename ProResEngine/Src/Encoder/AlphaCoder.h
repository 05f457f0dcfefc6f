// Codes the alpha channel of a slice without loss, in the depth that the source layout calls for.
#pragma once

#include "Syntax/AlphaCodes.h"

#include <cstddef>
#include <cstdint>

// The source pixels of a slice. Right of them, the last one's alpha is coded padColumns times more.
struct ProResAlphaRows {
    const uint8_t* pixels;
    ptrdiff_t rowBytes;
    uint32_t columns;
    uint32_t padColumns;
    uint32_t rows; // those inside the picture; none are added below
};

struct ProResAlphaCoder {
    ProResCodec::AlphaType alphaType = ProResCodec::kNoAlpha;
    uint32_t bytesPerSample = 0; // of coded data, at most
    // Returns the bytes written, never more than `capacity`; `opaque` tells whether every value is
    // the largest of its depth.
    uint32_t (*encode)(const ProResAlphaRows& source, uint8_t* output, uint32_t capacity,
                       bool& opaque) = nullptr;
};

namespace ProResEncoder {

// Without hasAlpha, and for layouts without an alpha channel, the type is kNoAlpha.
ProResAlphaCoder SelectAlphaEncoder(bool hasAlpha, uint32_t pixelFormat);

} // namespace ProResEncoder
