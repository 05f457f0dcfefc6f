#pragma once

#include <emmintrin.h>

namespace Dravik {

// Of each format: 1 sign bit, then the exponent, then 10 or 23 bits of the mantissa.
inline constexpr int kMantissaBits = 23 - 10;
inline constexpr int kBiasDifference = 127 - 15;

inline __m128i Select(__m128i condition, __m128i yes, __m128i no) {
    return _mm_or_si128(_mm_and_si128(condition, yes), _mm_andnot_si128(condition, no));
}

// Four halves in the low ends of 32-bit words.
inline __m128 HalfToFloat(__m128i half) {
    const __m128i magnitude = _mm_and_si128(half, _mm_set1_epi32(0x7FFF));
    // The multiplication also makes subnormal numbers normal.
    const __m128 scaled =
        _mm_mul_ps(_mm_castsi128_ps(_mm_slli_epi32(magnitude, kMantissaBits)),
                   _mm_castsi128_ps(_mm_set1_epi32((127 + kBiasDifference) << 23)));
    const __m128i isSpecial = _mm_cmpgt_epi32(magnitude, _mm_set1_epi32(0x7BFF));
    const __m128i exponent = _mm_and_si128(isSpecial, _mm_set1_epi32(0x7F800000));
    const __m128i sign = _mm_slli_epi32(_mm_andnot_si128(_mm_set1_epi32(0x7FFF), half), 16);
    return _mm_or_ps(scaled, _mm_castsi128_ps(_mm_or_si128(exponent, sign)));
}

inline __m128i FloatToHalf(__m128 value) {
    const __m128i bits = _mm_castps_si128(value);
    const __m128i magnitude = _mm_and_si128(bits, _mm_set1_epi32(0x7FFFFFFF));
    const __m128i sign = _mm_srai_epi32(_mm_xor_si128(bits, magnitude), 16);

    // A little less than half of the last place, and one more when the result would be odd.
    const __m128i isOdd =
        _mm_and_si128(_mm_srli_epi32(magnitude, kMantissaBits), _mm_set1_epi32(1));
    const __m128i rounding = _mm_add_epi32(
        isOdd, _mm_set1_epi32((1 << (kMantissaBits - 1)) - 1 - (kBiasDifference << 23)));
    const __m128i normal = _mm_srli_epi32(_mm_add_epi32(magnitude, rounding), kMantissaBits);

    // Added to this number, the last place of a subnormal half is that of the sum.
    const __m128i one = _mm_set1_epi32((kBiasDifference + 1 + kMantissaBits) << 23);
    const __m128i subnormal = _mm_sub_epi32(
        _mm_castps_si128(_mm_add_ps(_mm_castsi128_ps(magnitude), _mm_castsi128_ps(one))), one);

    const __m128i isSubnormal =
        _mm_cmplt_epi32(magnitude, _mm_set1_epi32((kBiasDifference + 1) << 23));
    const __m128i finite = Select(isSubnormal, subnormal, normal);

    const __m128i isNaN = _mm_cmpgt_epi32(magnitude, _mm_set1_epi32(0x7F800000));
    const __m128i special =
        _mm_or_si128(_mm_set1_epi32(0x7C00), _mm_and_si128(isNaN, _mm_set1_epi32(0x200)));
    const __m128i isSpecial =
        _mm_cmpgt_epi32(magnitude, _mm_set1_epi32(((kBiasDifference + 31) << 23) - 1));
    return _mm_or_si128(Select(isSpecial, special, finite), sign);
}

// As FloatToHalf answers them: each word has its sign in the upper half too, which is what the
// packing takes for a signed number.
inline void StoreHalves(void* to, __m128i halves) {
    _mm_storel_epi64(static_cast<__m128i*>(to), _mm_packs_epi32(halves, halves));
}

} // namespace Dravik
