// Puts the samples of one macroblock into its blocks, in the order of Syntax/Macroblock.h. The
// kernel families differ in the layout they read: a type whose kBytesPerPixel and Read() say how
// eight pixels become samples.
#pragma once

#include "Common/VectorPixels.h"
#include "Syntax/Macroblock.h"

#include <cstdint>
#include <emmintrin.h>

namespace ProResEncoder {

struct PixelSamples { // of eight pixels
    __m128i y;
    __m128i cb;
    __m128i cr;
};

struct PairSamples { // of eight pixels that share their chroma in pairs
    __m128i y;
    __m128i chroma; // Cb and Cr alternate
};

inline void StoreBlockRow(int16_t* blocks, int32_t block, int32_t row, __m128i samples) {
    Store16Bytes(blocks + block * int32_t(ProResCodec::kBlockSamples) + row % 8 * 8, samples);
}

template<typename Layout>
void WriteBlocks444(const Layout& layout, const uint8_t* src, int32_t rowBytes, int16_t* blocks) {
    for (int32_t row = 0; row < 16; ++row, src += rowBytes) {
        const int32_t lower = row / 8 * 2;
        for (int32_t right = 0; right < 2; ++right) {
            const PixelSamples samples = layout.Read(src + right * 8 * Layout::kBytesPerPixel);
            StoreBlockRow(blocks, lower + right, row, samples.y);
            StoreBlockRow(blocks, 4 + lower + right * 4, row, samples.cb);
            StoreBlockRow(blocks, 5 + lower + right * 4, row, samples.cr);
        }
    }
}

inline void StoreRow422(int16_t* blocks, int32_t row, __m128i leftY, __m128i rightY, __m128i cb,
                        __m128i cr) {
    const int32_t lower = row / 8 * 2;
    StoreBlockRow(blocks, lower, row, leftY);
    StoreBlockRow(blocks, lower + 1, row, rightY);
    StoreBlockRow(blocks, 4 + lower, row, cb);
    StoreBlockRow(blocks, 5 + lower, row, cr);
}

// Keeps the chroma of the even pixels.
template<typename Layout>
void WriteBlocks422(const Layout& layout, const uint8_t* src, int32_t rowBytes, int16_t* blocks) {
    for (int32_t row = 0; row < 16; ++row, src += rowBytes) {
        const PixelSamples left = layout.Read(src);
        const PixelSamples right = layout.Read(src + 8 * Layout::kBytesPerPixel);
        StoreRow422(blocks, row, left.y, right.y, EvenWords(left.cb, right.cb),
                    EvenWords(left.cr, right.cr));
    }
}

template<typename Layout>
void WritePairBlocks422(const Layout& layout, const uint8_t* src, int32_t rowBytes,
                        int16_t* blocks) {
    for (int32_t row = 0; row < 16; ++row, src += rowBytes) {
        const PairSamples left = layout.Read(src);
        const PairSamples right = layout.Read(src + 8 * Layout::kBytesPerPixel);
        StoreRow422(blocks, row, left.y, right.y, EvenWords(left.chroma, right.chroma),
                    OddWords(left.chroma, right.chroma));
    }
}

} // namespace ProResEncoder
