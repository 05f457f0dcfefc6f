// Unaligned loads and stores, and the shuffles that take the components of packed pixels apart.
#pragma once

#include <emmintrin.h>

inline __m128i Load16Bytes(const void* src) {
    return _mm_loadu_si128(static_cast<const __m128i*>(src));
}

inline void Store16Bytes(void* dst, __m128i value) {
    _mm_storeu_si128(static_cast<__m128i*>(dst), value);
}

inline void Store8Bytes(void* dst, __m128i value) {
    _mm_storel_epi64(static_cast<__m128i*>(dst), value);
}

// The words 0, 2, 4 and 6 of each, and the words 1, 3, 5 and 7.
inline __m128i EvenWords(__m128i first, __m128i second) {
    return _mm_packs_epi32(_mm_srai_epi32(_mm_slli_epi32(first, 16), 16),
                           _mm_srai_epi32(_mm_slli_epi32(second, 16), 16));
}

inline __m128i OddWords(__m128i first, __m128i second) {
    return _mm_packs_epi32(_mm_srai_epi32(first, 16), _mm_srai_epi32(second, 16));
}

// Four pixels of four 16-bit components each, by component.
struct WordComponents {
    __m128i first;  // four of component 0, then four of component 1
    __m128i second; // of components 2 and 3
};

inline WordComponents SplitWordComponents(__m128i pixels01, __m128i pixels23) {
    const __m128i even = _mm_unpacklo_epi16(pixels01, pixels23);
    const __m128i odd = _mm_unpackhi_epi16(pixels01, pixels23);
    return {_mm_unpacklo_epi16(even, odd), _mm_unpackhi_epi16(even, odd)};
}

inline __m128i SwapBytesOfWords(__m128i words) {
    return _mm_or_si128(_mm_slli_epi16(words, 8), _mm_srli_epi16(words, 8));
}
