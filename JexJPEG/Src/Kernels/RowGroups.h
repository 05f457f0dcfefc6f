// How the vector converters walk over rows and write planes, sixteen pixels at a time.
//
// Everything here is private to the including file: one of them is made for wider vectors, and the
// linker must not lend its copies to the others.
#pragma once

#include "Kernels/Rows.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

constexpr int32_t kGroup = 16; // pixels that are converted at a time

// Samples of one group, a byte each.
using Samples = __m128i;

void Store(uint8_t* to, Samples samples) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), samples);
}

// Writes groups into planes whose samples stand side by side.
struct PlanarOutput {
    uint8_t* const* planes;
    int planeCount;

    PlanarOutput(const JexJPEGPlaneLayout& layout, int count)
        : planes(layout.planes), planeCount(count) {}

    void Write(int64_t at, const Samples* samples) const {
        for (int i = 0; i < planeCount; ++i)
            Store(planes[i] + at, samples[i]);
    }
};

// Writes groups into planes with any column step. Four planes that fill four-byte pixels are stored
// whole; otherwise the bytes between belong to someone else.
class InterleavedOutput {
public:
    InterleavedOutput(const JexJPEGPlaneLayout& layout, int count)
        : mPlanes(layout.planes), mColumnStep(layout.columnStep), mPlaneCount(count) {
        if (mColumnStep != 4 || mPlaneCount != 4)
            return;
        mFirst = *std::min_element(mPlanes, mPlanes + 4);
        int found = 0;
        for (int i = 0; i < 4; ++i) {
            const auto position = static_cast<uintptr_t>(mPlanes[i] - mFirst);
            if (position < 4) {
                mPlaneAt[position] = i;
                found |= 1 << position;
            }
        }
        mFillsPixels = found == 15;
    }

    void Write(int64_t at, const Samples* samples) const {
        if (mFillsPixels)
            return WritePixels(mFirst + at, samples);
        // The time goes into the stores, so neighbouring bytes share them.
        for (int i = 0; i < mPlaneCount; ++i) {
            uint8_t* const plane = mPlanes[i];
            uint8_t* const next = i + 1 < mPlaneCount ? mPlanes[i + 1] : nullptr;
            if (next == plane + 1) {
                WritePairs(plane + at, samples[i], samples[i + 1]);
                ++i;
            } else if (next && next + 1 == plane) {
                WritePairs(next + at, samples[i + 1], samples[i]);
                ++i;
            } else {
                WriteBytes(plane + at, samples[i]);
            }
        }
    }

private:
    void WriteBytes(uint8_t* to, Samples samples) const {
        uint8_t bytes[kGroup];
        Store(bytes, samples);
        for (int i = 0; i < kGroup; ++i)
            to[i * mColumnStep] = bytes[i];
    }

    void WritePairs(uint8_t* to, Samples first, Samples second) const {
        uint8_t bytes[2 * kGroup];
        Store(bytes, _mm_unpacklo_epi8(first, second));
        Store(bytes + kGroup, _mm_unpackhi_epi8(first, second));
        for (int i = 0; i < kGroup; ++i)
            std::memcpy(to + i * mColumnStep, bytes + 2 * i, 2);
    }

    void WritePixels(uint8_t* to, const Samples* samples) const {
        const Samples s0 = samples[mPlaneAt[0]], s1 = samples[mPlaneAt[1]];
        const Samples s2 = samples[mPlaneAt[2]], s3 = samples[mPlaneAt[3]];
        const __m128i low01 = _mm_unpacklo_epi8(s0, s1), high01 = _mm_unpackhi_epi8(s0, s1);
        const __m128i low23 = _mm_unpacklo_epi8(s2, s3), high23 = _mm_unpackhi_epi8(s2, s3);
        Store(to, _mm_unpacklo_epi16(low01, low23));
        Store(to + 16, _mm_unpackhi_epi16(low01, low23));
        Store(to + 32, _mm_unpacklo_epi16(high01, high23));
        Store(to + 48, _mm_unpackhi_epi16(high01, high23));
    }

    uint8_t* const* mPlanes;
    int64_t mColumnStep;
    int mPlaneCount;
    uint8_t* mFirst = nullptr;
    int mPlaneAt[4] = {}; // which plane has a pixel's first, second, ... byte
    bool mFillsPixels = false;
};

// Converts whole groups with convert(position in the components, samples of each plane) and leaves
// the rest of every row to the scalar converter.
template<class Output, class Convert>
void ConvertGroups(const RowConversion& rows, int planeCount, RowConverter scalar,
                   Convert convert) {
    const JexJPEGPlaneLayout& layout = *rows.planes;
    const Output output(layout, planeCount);
    const int32_t vectorCount = std::max(rows.count, 0) / kGroup * kGroup;
    const int64_t columnStep = layout.columnStep;
    Samples samples[4] = {};
    for (int64_t row = 0; row < rows.rows; ++row) {
        const int64_t at = (rows.firstRow + row) * layout.rowStep + rows.firstColumn * columnStep;
        for (int32_t i = 0; i < vectorCount; i += kGroup) {
            convert(row * rows.step + i, samples);
            output.Write(at + i * columnStep, samples);
        }
    }
    if (vectorCount == rows.count)
        return;
    RowConversion rest = rows;
    for (const int16_t*& component : rest.components)
        if (component)
            component += vectorCount;
    rest.firstColumn += static_cast<uint32_t>(vectorCount);
    rest.count -= vectorCount;
    scalar(rest);
}

// The colour planes follow the filled one if there is one.
template<class Output, class Convert>
void ConvertToColors(const RowConversion& rows, RowConverter scalar, int colorCount,
                     Convert convert) {
    const int first = rows.fillFirstPlane;
    const Samples fill = _mm_set1_epi8(static_cast<char>(rows.fillByte));
    ConvertGroups<Output>(rows, colorCount + first, scalar, [&](ptrdiff_t at, Samples* samples) {
        samples[0] = fill;
        convert(at, samples + first);
    });
}

} // namespace

} // namespace JexJPEG::Impl
