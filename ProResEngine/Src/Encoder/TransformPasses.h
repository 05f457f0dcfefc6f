// What the forms of the forward transform share: the column pass, and the numbers of the row pass.
#pragma once

#include "Common/VectorPixels.h"
#include "Syntax/TransformConstants.h"

#include <cstdint>
#include <emmintrin.h>

namespace ProResTransform {

inline constexpr int kRowShift = 18;
inline constexpr int32_t kHalf = 1 << (kRowShift - 1);

// Each F[v][0] also gets back what the truncating products of the column pass take from it on
// average.
inline constexpr int32_t kFirstRounding[8] = {kHalf, 330955, 216699, 28439,
                                              kHalf, 79581,  216699, 149153};

// Weights of the row pass. A register holds two pairs twice, (s0 s1)(d0 d1) or (s2 s3)(d2 d3), with
// s = x + mirrored x and d = x - mirrored x.
struct alignas(16) RowPairWeights {
    int16_t low01[8]; // for outputs 0 to 3
    int16_t low23[8];
    int16_t high01[8]; // for outputs 4 to 7
    int16_t high23[8];
};

constexpr RowPairWeights MakeRowPairWeights(int rowClass) {
    const int16_t(&weights)[8] = kRowWeights[rowClass];
    const auto w = [&](int k) { return k < 0 ? int16_t(-weights[-k]) : weights[k]; };
    const int16_t w0 = weights[0];
    // Rows without a scale factor balance the rounding of the last two terms.
    const int16_t up = int16_t(w0 + (rowClass == 0)), down = int16_t(w0 - (rowClass == 0));
    return {
        {w0, up, w(1), w(3), w(2), w(6), w(3), w(-7)},
        {w0, down, w(5), w(7), w(-6), w(-2), w(-1), w(-5)},
        {w0, int16_t(-up), w(5), w(-1), w(6), w(-2), w(7), w(-5)},
        {int16_t(-w0), down, w(7), w(3), w(2), w(-6), w(3), w(-1)},
    };
}

inline constexpr RowPairWeights kRowPairWeights[4] = {MakeRowPairWeights(0), MakeRowPairWeights(1),
                                                      MakeRowPairWeights(2), MakeRowPairWeights(3)};

// A block of one value needs no transform.
[[gnu::always_inline]] inline bool IsFlat(const __m128i (&rows)[8]) {
    const __m128i first = _mm_set1_epi16(int16_t(_mm_cvtsi128_si32(rows[0])));
    __m128i difference = _mm_xor_si128(rows[0], first);
    for (int v = 1; v < 8; ++v)
        difference = _mm_or_si128(difference, _mm_xor_si128(rows[v], first));
    return _mm_movemask_epi8(_mm_cmpeq_epi8(difference, _mm_setzero_si128())) == 0xFFFF;
}

[[gnu::always_inline]] inline void StoreFlat(int16_t sample, int16_t* destination) {
    Store16Bytes(destination, _mm_cvtsi32_si128(uint16_t(4 * sample)));
#pragma GCC unroll 7 // or it becomes a call to memset, which takes longer
    for (int v = 1; v < 8; ++v)
        Store16Bytes(destination + 8 * v, _mm_setzero_si128());
}

[[gnu::always_inline]] inline __m128i Times(__m128i a, int16_t constant) {
    return _mm_mulhi_epi16(a, _mm_set1_epi16(constant));
}

[[gnu::always_inline]] inline void TransformColumns(__m128i (&rows)[8]) {
    const __m128i s07 = _mm_adds_epi16(rows[0], rows[7]), d07 = _mm_subs_epi16(rows[0], rows[7]);
    const __m128i s16 = _mm_adds_epi16(rows[1], rows[6]), d16 = _mm_subs_epi16(rows[1], rows[6]);
    const __m128i s25 = _mm_adds_epi16(rows[2], rows[5]), d25 = _mm_subs_epi16(rows[2], rows[5]);
    const __m128i s34 = _mm_adds_epi16(rows[3], rows[4]), d34 = _mm_subs_epi16(rows[3], rows[4]);

    const __m128i e0 = _mm_adds_epi16(s34, s07), e1 = _mm_adds_epi16(s25, s16);
    const __m128i e2 = _mm_subs_epi16(s07, s34), e3 = _mm_subs_epi16(s16, s25);
    rows[0] = _mm_adds_epi16(e1, e0);
    rows[4] = _mm_subs_epi16(e0, e1);
    rows[2] = _mm_adds_epi16(Times(e3, kTan2), e2);
    rows[6] = _mm_subs_epi16(Times(e2, kTan2), e3);

    const __m128i twice16 = _mm_slli_epi16(d16, 1), twice25 = _mm_slli_epi16(d25, 1);
    const __m128i p = Times(_mm_adds_epi16(twice25, twice16), kHalfCos4);
    const __m128i m = Times(_mm_subs_epi16(twice16, twice25), kHalfCos4);
    const __m128i a = _mm_adds_epi16(p, d07), b = _mm_subs_epi16(d07, p);
    const __m128i c = _mm_adds_epi16(m, d34), d = _mm_subs_epi16(d34, m);
    rows[1] = _mm_adds_epi16(Times(c, kTan1), a);
    rows[7] = _mm_subs_epi16(Times(a, kTan1), c);
    rows[3] = _mm_subs_epi16(b, _mm_adds_epi16(Times(d, kTan3Less1), d));
    rows[5] = _mm_adds_epi16(_mm_adds_epi16(Times(b, kTan3Less1), b), d);
}

} // namespace ProResTransform
