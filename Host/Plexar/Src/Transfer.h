// Transfer curves on four floats at once.
#pragma once

#include <emmintrin.h>

namespace Plexar {

// Of normal, positive values; within a few units of the last place.
inline __m128 Log2(__m128 value) {
    const __m128i bits = _mm_castps_si128(value);
    // The fraction is taken between the square roots of 1/2 and 2, where the series is short.
    const __m128i exponent = _mm_srai_epi32(_mm_sub_epi32(bits, _mm_set1_epi32(0x3F3504F3)), 23);
    const __m128 fraction = _mm_castsi128_ps(_mm_sub_epi32(bits, _mm_slli_epi32(exponent, 23)));
    const __m128 one = _mm_set1_ps(1);
    const __m128 s = _mm_div_ps(_mm_sub_ps(fraction, one), _mm_add_ps(fraction, one));
    const __m128 square = _mm_mul_ps(s, s);
    constexpr float kTwoOverLn2 = 2.885390082f;
    __m128 series = _mm_set1_ps(kTwoOverLn2 / 9);
    for (const float term : {kTwoOverLn2 / 7, kTwoOverLn2 / 5, kTwoOverLn2 / 3, kTwoOverLn2})
        series = _mm_add_ps(_mm_mul_ps(series, square), _mm_set1_ps(term));
    return _mm_add_ps(_mm_cvtepi32_ps(exponent), _mm_mul_ps(series, s));
}

inline __m128 Exp2(__m128 value) {
    const __m128 bounded = _mm_min_ps(_mm_max_ps(value, _mm_set1_ps(-126)), _mm_set1_ps(127));
    const __m128i whole = _mm_cvtps_epi32(bounded);
    const __m128 rest = _mm_sub_ps(bounded, _mm_cvtepi32_ps(whole));
    __m128 series = _mm_set1_ps(1.525273380e-5f);
    for (const float term : {1.540353039e-4f, 1.333355815e-3f, 9.618129108e-3f, 5.550410866e-2f,
                             2.402265070e-1f, 6.931471806e-1f, 1.0f})
        series = _mm_add_ps(_mm_mul_ps(series, rest), _mm_set1_ps(term));
    const __m128i power = _mm_slli_epi32(_mm_add_epi32(whole, _mm_set1_epi32(127)), 23);
    return _mm_mul_ps(series, _mm_castsi128_ps(power));
}

// 0 for values that aren't positive.
inline __m128 Power(__m128 value, float exponent) {
    const __m128 tiny = _mm_set1_ps(1e-30f);
    const __m128 power = Exp2(_mm_mul_ps(Log2(_mm_max_ps(value, tiny)), _mm_set1_ps(exponent)));
    return _mm_and_ps(_mm_cmpgt_ps(value, tiny), power);
}

// SMPTE ST 2084; the light is in cd/m2.
inline __m128 DecodePQ(__m128 value) {
    constexpr float c1 = 0.8359375f, c2 = 18.8515625f, c3 = 18.6875f;
    const __m128 root = Power(_mm_min_ps(value, _mm_set1_ps(1)), 1 / 78.84375f);
    const __m128 top = _mm_max_ps(_mm_sub_ps(root, _mm_set1_ps(c1)), _mm_setzero_ps());
    const __m128 bottom = _mm_sub_ps(_mm_set1_ps(c2), _mm_mul_ps(root, _mm_set1_ps(c3)));
    return _mm_mul_ps(Power(_mm_div_ps(top, bottom), 1 / 0.1593017578125f), _mm_set1_ps(10000));
}

} // namespace Plexar
