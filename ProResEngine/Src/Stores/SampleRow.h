// A decoded macroblock, read a row of pixels at a time. Its blocks stand in the order of
// Syntax/Macroblock.h; they are Width samples wide and Height rows high, 8 x 8 at full size.
#pragma once

#include "Syntax/Macroblock.h"

#include <cstddef>
#include <cstdint>

namespace ProResDecoder {

enum ChromaComponent : int32_t { kCb, kCr };

template<uint32_t ChromaFormat, bool HasAlpha, int32_t Width, int32_t Height>
class SampleRow {
public:
    static constexpr bool kIs444 = ChromaFormat == ProResCodec::kChroma444;
    static constexpr bool kHasAlpha = HasAlpha;
    static constexpr int32_t kBlockWidth = Width;
    static constexpr int32_t kPixels = 2 * Width;
    static constexpr int32_t kAlphaStep = 8 / Width; // see Alpha()

    SampleRow(const int16_t* blocks, const uint8_t* alpha, uint32_t alphaStride, int32_t row)
        : mLeftLuma(blocks + (row / Height * 2 * Height + row % Height) * Width) {
        if constexpr (HasAlpha)
            mAlpha = alpha + ptrdiff_t{alphaStride} * (8 / Height) * row;
    }

    // The row's samples in the left and in the right block. The only chroma block of 4:2:2 has a
    // sample for each pair of the whole row; it counts as the left one.
    const int16_t* LeftLuma() const { return mLeftLuma; }
    const int16_t* RightLuma() const { return Block(1); }
    const int16_t* LeftChroma(ChromaComponent component) const { return Block(4 + component); }
    const int16_t* RightChroma(ChromaComponent component) const {
        static_assert(kIs444);
        return Block(8 + component);
    }

    // The alpha plane always has the full size: a pixel of a reduced picture takes the top left
    // sample of its area, every kAlphaStep-th of this row. Null without alpha.
    const uint8_t* Alpha() const { return mAlpha; }

private:
    // The distances are the same in both halves of the macroblock.
    const int16_t* Block(int32_t index) const { return mLeftLuma + index * Width * Height; }

    const int16_t* mLeftLuma;
    const uint8_t* mAlpha = nullptr;
};

} // namespace ProResDecoder
