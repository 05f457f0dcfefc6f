// Samples of integer planes, eight at a time.
#pragma once

#include "Vectors.h"

namespace Plexar {

// Both load and store words.
struct Bytes {
    static constexpr int kSize = 1;
    static __m128i Load(const uint8_t* from) {
        return _mm_unpacklo_epi8(LoadBytes8(from), _mm_setzero_si128());
    }
    static void Store(uint8_t* to, __m128i words, __m128i) {
        StoreBytes8(to, _mm_packus_epi16(words, words));
    }
};
struct Words {
    static constexpr int kSize = 2;
    static __m128i Load(const uint8_t* from) { return LoadBytes16(from); }
    static void Store(uint8_t* to, __m128i words, __m128i high) {
        StoreBytes16(to, _mm_min_epi16(_mm_max_epi16(words, _mm_setzero_si128()), high));
    }
};

} // namespace Plexar
