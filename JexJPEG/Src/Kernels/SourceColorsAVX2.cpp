#include "Kernels/SourceColors.h"

#include <cstring>
#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace JexJPEG::Impl {

namespace {

struct Words {
    __m256i v;
};

Words Widen(__m128i bytes) {
    return {_mm256_cvtepu8_epi16(bytes)};
}
__m128i AddNeighbours(__m128i bytes) {
    return _mm_maddubs_epi16(bytes, _mm_set1_epi8(1));
}

Words Splat(int value) {
    return {_mm256_set1_epi16(int16_t(value))};
}
void Store(int16_t* to, Words words) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), words.v);
}

Words operator+(Words a, Words b) {
    return {_mm256_add_epi16(a.v, b.v)};
}
Words operator-(Words a, Words b) {
    return {_mm256_sub_epi16(a.v, b.v)};
}
template<int Bits>
Words ShiftLeft(Words a) {
    return {_mm256_slli_epi16(a.v, Bits)};
}
Words MultiplyHighUnsigned(Words a, uint16_t factor) {
    return {_mm256_mulhi_epu16(a.v, _mm256_set1_epi16(int16_t(factor)))};
}
Words RoundedHalf(Words a) {
    return {_mm256_avg_epu16(a.v, _mm256_setzero_si256())};
}

// Sixteen bytes of either row.
__m256i LoadRows(const uint8_t* upper, const uint8_t* lower) {
    return _mm256_inserti128_si256(
        _mm256_castsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(upper))),
        _mm_loadu_si128(reinterpret_cast<const __m128i*>(lower)), 1);
}

__m256i Shuffle(__m256i bytes, __m128i order) {
    return _mm256_shuffle_epi8(bytes, _mm256_broadcastsi128_si256(order));
}

// Three loads have a position's bytes in different places, so that they fit one register.
void SplitRows(const __m256i (&loaded)[3], __m256i (&bytes)[3]) {
    const __m256i from1 = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(0, -1, 0, 0, -1, 0, 0, -1, 0, 0, -1, 0, 0, -1, 0, 0));
    const __m256i from2 = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(0, 0, -1, 0, 0, -1, 0, 0, -1, 0, 0, -1, 0, 0, -1, 0));
    const auto merge = [&](__m256i a, __m256i b, __m256i c) {
        return _mm256_blendv_epi8(_mm256_blendv_epi8(a, b, from1), c, from2);
    };
    const auto& [a, b, c] = loaded;
    bytes[0] = Shuffle(merge(a, c, b),
                       _mm_setr_epi8(0, 3, 6, 9, 12, 15, 2, 5, 8, 11, 14, 1, 4, 7, 10, 13));
    bytes[1] = Shuffle(merge(b, a, c),
                       _mm_setr_epi8(1, 4, 7, 10, 13, 0, 3, 6, 9, 12, 15, 2, 5, 8, 11, 14));
    bytes[2] = Shuffle(merge(c, b, a),
                       _mm_setr_epi8(2, 5, 8, 11, 14, 1, 4, 7, 10, 13, 0, 3, 6, 9, 12, 15));
}

void SplitRows(const __m256i (&loaded)[4], __m256i (&bytes)[4]) {
    const __m128i byPosition = _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
    const __m256i a = Shuffle(loaded[0], byPosition), b = Shuffle(loaded[1], byPosition);
    const __m256i c = Shuffle(loaded[2], byPosition), d = Shuffle(loaded[3], byPosition);
    const __m256i low01 = _mm256_unpacklo_epi32(a, b), low23 = _mm256_unpacklo_epi32(c, d);
    const __m256i high01 = _mm256_unpackhi_epi32(a, b), high23 = _mm256_unpackhi_epi32(c, d);
    bytes[0] = _mm256_unpacklo_epi64(low01, low23);
    bytes[1] = _mm256_unpackhi_epi64(low01, low23);
    bytes[2] = _mm256_unpacklo_epi64(high01, high23);
    bytes[3] = _mm256_unpackhi_epi64(high01, high23);
}

struct GroupPair {
    __m128i left, right;
};

template<uint32_t Step>
void SplitBytes(const uint8_t* upper, const uint8_t* lower, GroupPair (&groups)[Step]) {
    __m256i loaded[Step], bytes[Step];
    for (uint32_t i = 0; i < Step; ++i)
        loaded[i] = LoadRows(upper + 16 * i, lower + 16 * i);
    SplitRows(loaded, bytes);
    for (uint32_t i = 0; i < Step; ++i) {
        const __m256i byGroup = _mm256_permute4x64_epi64(bytes[i], _MM_SHUFFLE(3, 1, 2, 0));
        groups[i] = {_mm256_castsi256_si128(byGroup), _mm256_extracti128_si256(byGroup, 1)};
    }
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/SourceColorsVector.h"

#include <Processor/EndAVX2.h>

const JexJPEG::Impl::SourceColorsTable JexJPEG::Impl::kSourceColorsAVX2 = kVectorColors;
