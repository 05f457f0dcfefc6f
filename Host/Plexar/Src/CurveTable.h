// A curve as short straight lines: as exact as 16 bits need, and much faster than powers.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <vector>

namespace Plexar {

class CurveTable {
public:
    using Curve = double(double);

    // The lines after the first, which begins at 0, lie between 2^lowest and 2^highest; the last
    // one goes on.
    CurveTable(int lowest, int highest, Curve* curve);

    // The lower three lanes, which must not be negative. NaN is taken for 0.
    __m128 Apply(__m128 values) const {
        values = _mm_max_ps(values, _mm_setzero_ps());
        const __m128 inside =
            _mm_min_ps(_mm_max_ps(values, _mm_set1_ps(mLowest)), _mm_set1_ps(mHighest));
        // The first bits of a float number count lines whose lengths double with each power of two.
        const __m128i line = _mm_sub_epi32(_mm_srli_epi32(_mm_castps_si128(inside), kFractionShift),
                                           _mm_set1_epi32(mFirstLine));
        const __m128 first = Load(_mm_extract_epi16(line, 0));
        const __m128 second = Load(_mm_extract_epi16(line, 2));
        const __m128 third = Load(_mm_extract_epi16(line, 4));
        const __m128 two = _mm_unpacklo_ps(first, second);
        const __m128 offset = _mm_movelh_ps(two, third);
        const __m128 slope = _mm_shuffle_ps(two, third, _MM_SHUFFLE(1, 1, 3, 2));
        return _mm_add_ps(offset, _mm_mul_ps(slope, values));
    }

private:
    static constexpr int kLinesPerDoubling = 128;
    static constexpr int kFractionShift = 23 - 7;

    struct Line {
        float offset;
        float slope;
    };

    __m128 Load(int line) const {
        return _mm_castsi128_ps(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(&mLines[line])));
    }

    float mLowest;
    float mHighest; // the last number of the last line
    int32_t mFirstLine;
    std::vector<Line> mLines;
};

} // namespace Plexar
