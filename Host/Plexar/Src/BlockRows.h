// Makes the row functions of a layout from functions that load and store one block of pixels. The
// last, partial block goes through a buffer, so that nothing beyond the row is touched.
#pragma once

#include "Rows.h"
#include "Vectors.h"

#include <algorithm>

namespace Plexar {

// A Layout has kPixels, kPlanes (a PlaneGroup each), Load and Store; one with half the chroma rows
// also has StoreChroma. Load answers samples as numbers, Store gets them within their limits.
template<typename Layout>
struct BlockRows {
    static constexpr int kPixels = Layout::kPixels;
    using Block = __m128[kPixels];

    // Divides first, so kPixels has to be a multiple of the group's pixels: 16 pixels in groups of
    // 2 pixels and 4 bytes take 32 bytes.
    static constexpr int BlockBytes(int plane) {
        return kPixels / Layout::kPlanes[plane].pixels * Layout::kPlanes[plane].bytes;
    }
    static constexpr int BytesOf(int plane, int pixels) {
        return GetBytesOf(Layout::kPlanes[plane], pixels);
    }

    // Undoes Limits::Apply without clamping: value = (sample - bias) / scale, split into one
    // factor and one summand. With scale 219 and bias 16 the sample 235 becomes 1. Writes four
    // floats for each of `width` pixels.
    static void Read(const ConstRow& from, int width, const Levels& levels, bool fourthSample,
                     float* to) {
        alignas(16) float scale[4];
        alignas(16) float bias[4];
        for (int i = 0; i < 4; ++i) {
            scale[i] = 1 / levels.scale[i];
            bias[i] = -levels.bias[i] / levels.scale[i];
        }
        // The mask below clears the fourth sample, so 0 * scale + 1 makes it 1. levels.scale[3]
        // must not be 0 even then, as 0 times infinity is NaN.
        if (!fourthSample)
            bias[3] = 1;
        const __m128 scales = _mm_load_ps(scale);
        const __m128 biases = _mm_load_ps(bias);
        // Fillers may hold anything, NaN included.
        const __m128 mask = _mm_castsi128_ps(_mm_set_epi32(fourthSample ? -1 : 0, -1, -1, -1));

        // Reads and writes a whole block, so both ends need room for kPixels pixels.
        const auto loadBlock = [&](const ConstRow& at, float* target) {
            Block block;
            Layout::Load(at, block);
            for (int i = 0; i < kPixels; ++i)
                _mm_storeu_ps(target + 4 * i,
                              _mm_add_ps(_mm_mul_ps(_mm_and_ps(block[i], mask), scales), biases));
        };

        ConstRow at = from;
        int x = 0;
        for (; x + kPixels <= width; x += kPixels) {
            loadBlock(at, to + 4 * x);
            for (int plane = 0; plane < 3; ++plane)
                at[plane] += BlockBytes(plane);
        }
        // Load would read past the end of the row and loadBlock would write past the end of `to`,
        // so both sides are buffered. Lacking bytes are 0, and the pixels made from them aren't
        // copied.
        if (x < width) {
            alignas(16) uint8_t bytes[3][kMaxBlockBytes] = {};
            float pixels[4 * kPixels];
            // A plane of size 0 is skipped, and its address isn't used.
            for (int plane = 0; plane < 3; ++plane)
                if (const int size = BytesOf(plane, width - x))
                    std::memcpy(bytes[plane], at[plane], size_t(size));
            loadBlock({bytes[0], bytes[1], bytes[2]}, pixels);
            std::copy_n(pixels, 4 * (width - x), to + 4 * x);
        }
    }

    struct Limits {
        // These are aligned loads: the arrays in Levels have to lie on 16-byte boundaries.
        explicit Limits(const Levels& levels)
            : scale(_mm_load_ps(levels.scale.data())), bias(_mm_load_ps(levels.bias.data())),
              low(_mm_load_ps(levels.low.data())), high(_mm_load_ps(levels.high.data())) {}

        // In this order NaN becomes the low limit.
        __m128 Apply(__m128 value) const {
            // The limits are in units of the stored sample, so they apply after scale and bias.
            // _mm_max_ps answers its second operand when either is NaN, which is why `low` stands
            // second.
            const __m128 sample = _mm_add_ps(_mm_mul_ps(value, scale), bias);
            return _mm_min_ps(_mm_max_ps(sample, low), high);
        }

        __m128 scale, bias, low, high;
    };

    // The last pixel stands in for those that a partial block lacks.
    static void LoadPixels(const float* from, int count, const Limits& limits, Block& block) {
        // With 3 pixels left, pixel 2 also fills the places from 3 on. Chroma shared by a pixel
        // and its missing neighbour is then that of the pixel itself. `count` is at least 1.
        if (count == kPixels) // without the bound the compiler unrolls it
            for (int i = 0; i < kPixels; ++i)
                block[i] = limits.Apply(_mm_loadu_ps(from + 4 * i));
        else
            for (int i = 0; i < kPixels; ++i)
                block[i] = limits.Apply(_mm_loadu_ps(from + 4 * std::min(i, count - 1)));
    }

    // Calls storeBlock(x, count, at) for each block, where `count` is below kPixels only in the
    // last one. `planes` says which planes storeBlock fills.
    template<typename StoreBlock>
    static void WriteBlocks(int width, const MutableRow& to, const StoreBlock& storeBlock,
                            const std::array<bool, 3>& planes) {
        MutableRow at = to;
        int x = 0;
        for (; x + kPixels <= width; x += kPixels) {
            storeBlock(x, kPixels, at);
            for (int plane = 0; plane < 3; ++plane)
                at[plane] += BlockBytes(plane);
        }
        if (x < width) {
            alignas(16) uint8_t bytes[3][kMaxBlockBytes] = {};
            storeBlock(x, width - x, {bytes[0], bytes[1], bytes[2]});
            // A plane that storeBlock leaves alone is still all zeros in the buffer. Copying it
            // would wipe what the other of Write and WriteChroma has put into the row, so its flag
            // has to be false.
            for (int plane = 0; plane < 3; ++plane)
                if (const int size = BytesOf(plane, width - x); size && planes[plane])
                    std::memcpy(at[plane], bytes[plane], size_t(size));
        }
    }

    // True for layouts whose chroma needs two rows of pixels. Write then stores luma alone, and
    // the chroma comes from WriteChroma.
    static constexpr bool kOwnChroma = requires { &Layout::StoreChroma; };

    static void Write(const float* from, int width, const Levels& levels, const MutableRow& to) {
        const Limits limits(levels);
        WriteBlocks(width, to,
                    [&](int x, int count, const MutableRow& at) {
                        Block block;
                        LoadPixels(from + 4 * x, count, limits, block);
                        Layout::Store(block, at);
                    },
                    {true, !kOwnChroma, !kOwnChroma});
    }

    // Makes one chroma row from two rows of pixels, and leaves luma as it is.
    static void WriteChroma(const float* first, const float* second, int width,
                            const Levels& levels, const MutableRow& to) {
        const Limits limits(levels);
        const __m128 half = _mm_set1_ps(0.5f);
        WriteBlocks(width, to,
                    [&](int x, int count, const MutableRow& at) {
                        Block above, below;
                        LoadPixels(first + 4 * x, count, limits, above);
                        LoadPixels(second + 4 * x, count, limits, below);
                        // The mean is taken after the limits, so a stray value counts only as far
                        // as its limit: with a high limit of 240, samples of 300 and 100 give 170,
                        // not 200. The mean of two values within the limits needs no second clamp.
                        for (int i = 0; i < kPixels; ++i)
                            above[i] = _mm_mul_ps(_mm_add_ps(above[i], below[i]), half);
                        Layout::StoreChroma(above, at);
                    },
                    {false, true, true});
    }

    // The fewest pixels after which all planes begin a new group: 2 for groups of 1, 2 and 2. The
    // largest serves only when it is a multiple of the others.
    static constexpr int Group() {
        return std::max(
            {Layout::kPlanes[0].pixels, Layout::kPlanes[1].pixels, Layout::kPlanes[2].pixels});
    }

    // A layout without Store can only be read and keeps a null `write`; a null `writeChroma` means
    // that `write` fills all planes.
    static constexpr RowLayout MakeLayout() {
        RowLayout layout{Read,
                         nullptr,
                         nullptr,
                         Group(),
                         {BytesOf(0, Group()), BytesOf(1, Group()), BytesOf(2, Group())}};
        if constexpr (requires { &Layout::Store; })
            layout.write = Write;
        if constexpr (kOwnChroma)
            layout.writeChroma = WriteChroma;
        return layout;
    }

    // Being a member of a template, it is initialised only when used, when the class is complete
    // and MakeLayout can be called. It lasts as long as the program, so pointers to it stay valid.
    static constexpr RowLayout kLayout = MakeLayout();
};

} // namespace Plexar
