// Makes the row functions of an integer layout from functions that load and store one block of
// pixels.
#pragma once

#include "IntegerRows.h"
#include "Vectors.h"

#include <algorithm>

namespace Plexar {

// A Layout has kPixels, kSampleBytes, kPlanes, Load and Store; one with half the chroma rows also
// has StoreChroma. Its Block holds kPixels samples of each plane, one plane after the other.
template<int kVectors>
struct IntegerBlock {
    __m128i planes[4 * kVectors];
};

// Read and the write functions walk a row in blocks of kPixels and pass any remainder through a
// local buffer, so that a Layout only ever handles whole blocks and picture memory past the width
// stays untouched. The integer row itself is accessed by whole blocks and needs room for them.
template<typename Layout>
struct IntegerBlocks {
    static constexpr int kPixels = Layout::kPixels;
    static constexpr int kSampleBytes = Layout::kSampleBytes;
    // Vectors per plane in a block: 16 pixels of one byte or 8 of two bytes fill one. The product
    // has to be a multiple of 16, or the division would drop samples.
    static constexpr int kVectors = kPixels * kSampleBytes / 16;
    using Block = IntegerBlock<kVectors>;

    static constexpr int BytesOf(int plane, int pixels) {
        return GetBytesOf(Layout::kPlanes[plane], pixels);
    }
    template<typename Row>
    static void Advance(Row& row) {
        for (int plane = 0; plane < 3; ++plane)
            row[plane] += BytesOf(plane, kPixels);
    }

    static Block LoadRow(const uint8_t* from) {
        Block block;
        for (int plane = 0; plane < 4; ++plane)
            for (int i = 0; i < kVectors; ++i)
                block.planes[plane * kVectors + i] =
                    LoadBytes16(from + plane * kPlaneBytes + 16 * i);
        return block;
    }
    // The last pixel stands in for those that a partial block lacks.
    static Block LoadLast(const uint8_t* from, int count) {
        uint8_t row[4 * kPlaneBytes];
        for (int plane = 0; plane < 4; ++plane)
            for (int x = 0; x < kPixels; ++x)
                std::memcpy(row + plane * kPlaneBytes + x * kSampleBytes,
                            from + plane * kPlaneBytes + std::min(x, count - 1) * kSampleBytes,
                            kSampleBytes);
        return LoadRow(row);
    }
    static void StoreRow(const Block& block, uint8_t* to) {
        for (int plane = 0; plane < 4; ++plane)
            for (int i = 0; i < kVectors; ++i)
                StoreBytes16(to + plane * kPlaneBytes + 16 * i, block.planes[plane * kVectors + i]);
    }

    static void Read(const ConstRow& from, int width, uint8_t* to) {
        ConstRow at = from;
        int x = 0;
        for (; x + kPixels <= width; x += kPixels, Advance(at))
            StoreRow(Layout::Load(at), to + x * kSampleBytes);
        // The rest is copied into a zeroed block first, since loading it in place could read past
        // the end of the row. A size of 0 skips planes that have nothing to copy.
        if (x < width) {
            uint8_t bytes[3][kMaxBlockBytes] = {};
            for (int plane = 0; plane < 3; ++plane)
                if (const int size = BytesOf(plane, width - x))
                    std::memcpy(bytes[plane], at[plane], size_t(size));
            StoreRow(Layout::Load({bytes[0], bytes[1], bytes[2]}), to + x * kSampleBytes);
        }
    }

    // `store` gets the block's place in the row, a function that loads it, and where it goes.
    template<typename Store>
    static void WriteBlocks(int width, const MutableRow& to, const std::array<bool, 3>& planes,
                            const Store& store) {
        MutableRow at = to;
        int x = 0;
        for (; x + kPixels <= width; x += kPixels, Advance(at))
            store(x * kSampleBytes, LoadRow, at);
        if (x < width) {
            uint8_t bytes[3][kMaxBlockBytes];
            // Has the same signature as LoadRow, so `store` need not know whether its block is
            // whole.
            const auto loadLast = [&](const uint8_t* from) { return LoadLast(from, width - x); };
            store(x * kSampleBytes, loadLast, {bytes[0], bytes[1], bytes[2]});
            for (int plane = 0; plane < 3; ++plane)
                if (const int size = BytesOf(plane, width - x); size && planes[plane])
                    std::memcpy(at[plane], bytes[plane], size_t(size));
        }
    }

    static void Write(const uint8_t* from, int width, const MutableRow& to) {
        WriteBlocks(width, to, {true, false, false},
                    [&](int offset, const auto& load, const MutableRow& at) {
                        Layout::Store(load(from + offset), at);
                    });
    }

    // Combines two rows of samples into one row of chroma. Both loads use the same offset, so the
    // rows must be equally wide.
    static void WriteChroma(const uint8_t* first, const uint8_t* second, int width,
                            const MutableRow& to) {
        WriteBlocks(width, to, {false, true, true},
                    [&](int offset, const auto& load, const MutableRow& at) {
                        Layout::StoreChroma(load(first + offset), load(second + offset), at);
                    });
    }

    // A layout without StoreChroma gets a null writeChroma, which callers must not call.
    static constexpr IntegerLayout MakeLayout() {
        if constexpr (requires { &Layout::StoreChroma; })
            return {kSampleBytes, Read, Write, WriteChroma};
        else
            return {kSampleBytes, Read, Write, nullptr};
    }

    static constexpr IntegerLayout kLayout = MakeLayout();
};

} // namespace Plexar
