// Reads a picture's source one macroblock at a time, as the blocks that Syntax/Macroblock.h
// describes.
#pragma once

#include "Sources/BlockKernel.h"

#include <cstdint>

namespace ProResEncoder {

// Chosen once per picture, then only read.
struct ProResSourceFetch {
    BlockKernel* kernel = nullptr;
    uint32_t pixelFormat = 0;
    uint32_t bytesPerPixel = 0;
    uint32_t matrixCoefficients = 0;

    // False: this layout can't be coded with this chroma format, and nothing may be fetched.
    explicit operator bool() const { return kernel != nullptr; }
};

// `pixelFormat` is the layout of the rows as they are fetched: see PreparedPixelFormat.
ProResSourceFetch SelectSourceFetch(uint32_t pixelFormat, uint32_t chromaFormat,
                                    uint32_t matrixCoefficients);

// Writes 8 (4:2:2) or 12 (4:4:4) blocks. `src` is the macroblock's top left pixel; `rows` and
// `columns`, 1 to 16 each, lie inside the picture, and the last of them repeat outside it.
void FetchMacroblock(const ProResSourceFetch& fetch, const uint8_t* src, int32_t rowBytes,
                     int32_t rows, int32_t columns, int16_t* blocks);

} // namespace ProResEncoder
