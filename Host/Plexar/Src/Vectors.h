// Unaligned loads and stores, shuffles and packing that SSE2 lacks; and how samples are grouped in
// a plane.
#pragma once

#include <emmintrin.h>

#include <cstdint>
#include <cstring>

namespace Plexar {

// So many bytes for so many pixels.
struct PlaneGroup {
    int pixels = 1;
    int bytes = 0;
};

constexpr int GetBytesOf(const PlaneGroup& group, int pixels) {
    return (pixels + group.pixels - 1) / group.pixels * group.bytes;
}

inline constexpr int kMaxBlockBytes = 64;

inline __m128i LoadBytes4(const void* from) {
    int32_t bytes;
    std::memcpy(&bytes, from, 4);
    return _mm_cvtsi32_si128(bytes);
}
inline __m128i LoadBytes8(const void* from) {
    return _mm_loadl_epi64(static_cast<const __m128i*>(from));
}
inline __m128i LoadBytes16(const void* from) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}
inline void StoreBytes4(void* to, __m128i value) {
    const int32_t bytes = _mm_cvtsi128_si32(value);
    std::memcpy(to, &bytes, 4);
}
inline void StoreBytes8(void* to, __m128i value) {
    _mm_storel_epi64(static_cast<__m128i*>(to), value);
}
inline void StoreBytes16(void* to, __m128i value) {
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
}

// Words from 0 to 65535, which SSE2 packs only with a sign.
inline __m128i PackWords(__m128i low, __m128i high) {
    const __m128i offset = _mm_set1_epi32(32768);
    const __m128i packed = _mm_packs_epi32(_mm_sub_epi32(low, offset), _mm_sub_epi32(high, offset));
    return _mm_xor_si128(packed, _mm_set1_epi16(int16_t(-32768)));
}

inline __m128 Select(__m128 mask, __m128 yes, __m128 no) {
    return _mm_or_ps(_mm_and_ps(mask, yes), _mm_andnot_ps(mask, no));
}

template<int a, int b, int c, int d>
__m128 Pick(__m128 low, __m128 high) {
    return _mm_shuffle_ps(low, high, _MM_SHUFFLE(d, c, b, a));
}

} // namespace Plexar
