// Texture blocks cover 4 × 4 pixels; a picture holds rows of them, whatever its size.
#pragma once

#include "Framework/PixelRows.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace Wendrix::Hap {

constexpr size_t CountBlocks(int pixels) {
    return (size_t(pixels) + 3) / 4;
}

// Decodes one row of blocks into height (1 to 4) rows of 'bgra' pixels and writes nothing else.
using BlockRowDecoder = void(const uint8_t* blocks, const Framework::PixelRows& pixels, int width,
                             int height);

// DecodeBlock(block, pixels, step) changes 4 × 4 pixels. Blocks at the edges take a detour.
template<size_t kBlockBytes, auto DecodeBlock>
void DecodeBlockRow(const uint8_t* blocks, const Framework::PixelRows& pixels, int width,
                    int height) {
    int x = 0;
    if (height == 4)
        for (; x + 4 <= width; x += 4, blocks += kBlockBytes)
            DecodeBlock(blocks, pixels.top + 4 * size_t(x), pixels.step);

    for (; x < width; x += 4, blocks += kBlockBytes) {
        uint8_t whole[4][16] = {};
        const size_t bytes = 4 * size_t(std::min(4, width - x));
        for (int y = 0; y < height; ++y)
            std::memcpy(whole[y], pixels.Row(y) + 4 * size_t(x), bytes);
        DecodeBlock(blocks, whole[0], 16);
        for (int y = 0; y < height; ++y)
            std::memcpy(pixels.Row(y) + 4 * size_t(x), whole[y], bytes);
    }
}

} // namespace Wendrix::Hap
