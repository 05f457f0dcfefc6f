// What is left to do when all slices of a macroblock row are stored.
#pragma once

#include "ProResEngine/ProResDecoder.h"

#include <cstdint>
#include <span>

namespace ProResDecoder {

// The rows of a row buffer, for pictures that aren't stored directly. Without a decoded alpha plane
// `alpha` is null.
struct BufferedRows {
    const uint8_t* pixels;
    int32_t stride;
    const uint8_t* alpha;
    int32_t alphaStride;
};

struct OutputRows {
    std::span<const SliceJob> slices; // from left to right
    uint8_t* dst;
    int32_t dstStride;
    int32_t width; // pixels
    int32_t rows;
};

// Converts buffered rows into the output, completes the chroma between macroblocks, then calls the
// post-processing.
void FinishMacroblockRow(const PictureContext& picture, const BufferedRows& buffered,
                         const OutputRows& output);

// Whether finishing reads what the stores have written.
bool CompletesChroma(uint32_t storeFormat, uint32_t chromaFormat);

// False for a row path that has no conversion.
bool CanConvertRows(uint32_t pixelFormat);

} // namespace ProResDecoder
