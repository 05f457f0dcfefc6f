#include "Kernels/SourceColors.h"

#include <cstring>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

struct Words {
    __m128i low, high;
};

Words Widen(__m128i bytes) {
    const __m128i zero = _mm_setzero_si128();
    return {_mm_unpacklo_epi8(bytes, zero), _mm_unpackhi_epi8(bytes, zero)};
}
__m128i AddNeighbours(__m128i bytes) {
    return _mm_add_epi16(_mm_and_si128(bytes, _mm_set1_epi16(255)), _mm_srli_epi16(bytes, 8));
}

Words Splat(int value) {
    const __m128i words = _mm_set1_epi16(int16_t(value));
    return {words, words};
}
void Store(int16_t* to, Words words) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), words.low);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to) + 1, words.high);
}

Words operator+(Words a, Words b) {
    return {_mm_add_epi16(a.low, b.low), _mm_add_epi16(a.high, b.high)};
}
Words operator-(Words a, Words b) {
    return {_mm_sub_epi16(a.low, b.low), _mm_sub_epi16(a.high, b.high)};
}
template<int Bits>
Words ShiftLeft(Words a) {
    return {_mm_slli_epi16(a.low, Bits), _mm_slli_epi16(a.high, Bits)};
}
Words MultiplyHighUnsigned(Words a, uint16_t factor) {
    const __m128i factors = _mm_set1_epi16(int16_t(factor));
    return {_mm_mulhi_epu16(a.low, factors), _mm_mulhi_epu16(a.high, factors)};
}
Words RoundedHalf(Words a) {
    const __m128i zero = _mm_setzero_si128();
    return {_mm_avg_epu16(a.low, zero), _mm_avg_epu16(a.high, zero)};
}

// By the byte's position in the pixel. Each round interleaves the first half of the bytes with the
// second one, which doubles the distance of neighbours.
template<uint32_t Step>
void SplitRow(const uint8_t* from, __m128i (&bytes)[Step]) {
    for (uint32_t i = 0; i < Step; ++i)
        bytes[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from) + i);
    const auto upper = [](__m128i v) { return _mm_unpackhi_epi64(v, v); };
    for (int round = 0; round < 4; ++round) {
        const __m128i a = bytes[0], b = bytes[1], c = bytes[2];
        if constexpr (Step == 3) {
            bytes[0] = _mm_unpacklo_epi8(a, upper(b));
            bytes[1] = _mm_unpacklo_epi8(upper(a), c);
            bytes[2] = _mm_unpacklo_epi8(b, upper(c));
        } else {
            const __m128i d = bytes[3];
            bytes[0] = _mm_unpacklo_epi8(a, c);
            bytes[1] = _mm_unpackhi_epi8(a, c);
            bytes[2] = _mm_unpacklo_epi8(b, d);
            bytes[3] = _mm_unpackhi_epi8(b, d);
        }
    }
}

struct GroupPair {
    __m128i left, right;
};

template<uint32_t Step>
void SplitBytes(const uint8_t* upper, const uint8_t* lower, GroupPair (&groups)[Step]) {
    __m128i upperBytes[Step], lowerBytes[Step];
    SplitRow(upper, upperBytes);
    SplitRow(lower, lowerBytes);
    for (uint32_t i = 0; i < Step; ++i)
        groups[i] = {_mm_unpacklo_epi64(upperBytes[i], lowerBytes[i]),
                     _mm_unpackhi_epi64(upperBytes[i], lowerBytes[i])};
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/SourceColorsVector.h"

const JexJPEG::Impl::SourceColorsTable JexJPEG::Impl::kSourceColorsSSE2 = kVectorColors;
