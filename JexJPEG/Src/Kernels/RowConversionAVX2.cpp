// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Kernels/RowConversion.h"

#include <algorithm>
#include <cstring>
#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace JexJPEG::Impl {

namespace {

using Samples = __m128i; // one byte for each pixel of a group

struct Words {
    __m256i words;
};

struct Sums {
    __m256i low, high; // of each half's first and last four pixels
};

Words Load(const int16_t* from) {
    return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from))};
}

Words Splat(int32_t value) {
    return {_mm256_set1_epi16(int16_t(value))};
}

Words Widen(Samples samples) {
    return {_mm256_cvtepu8_epi16(samples)};
}

Samples Pack(Words a) {
    return _mm_packus_epi16(_mm256_castsi256_si128(a.words), _mm256_extracti128_si256(a.words, 1));
}

Words operator+(Words a, Words b) {
    return {_mm256_add_epi16(a.words, b.words)};
}

Words operator-(Words a, Words b) {
    return {_mm256_sub_epi16(a.words, b.words)};
}

Words operator&(Words a, Words b) {
    return {_mm256_and_si256(a.words, b.words)};
}

Words operator|(Words a, Words b) {
    return {_mm256_or_si256(a.words, b.words)};
}

// All ones where it is so.
Words operator>(Words a, Words b) {
    return {_mm256_cmpgt_epi16(a.words, b.words)};
}

template<int Bits>
Words ShiftLeft(Words a) {
    return {_mm256_slli_epi16(a.words, Bits)};
}

template<int Bits>
Words ShiftRight(Words a) {
    return {_mm256_srai_epi16(a.words, Bits)};
}

template<int Bits>
Words ShiftRightUnsigned(Words a) {
    return {_mm256_srli_epi16(a.words, Bits)};
}

Words MultiplyLow(Words a, Words b) {
    return {_mm256_mullo_epi16(a.words, b.words)};
}

Words MultiplyHigh(Words a, Words b) {
    return {_mm256_mulhi_epi16(a.words, b.words)};
}

Sums Multiply(Words a, int16_t factorA, Words b, int16_t factorB) {
    const __m256i factors =
        _mm256_unpacklo_epi16(_mm256_set1_epi16(factorA), _mm256_set1_epi16(factorB));
    return {_mm256_madd_epi16(_mm256_unpacklo_epi16(a.words, b.words), factors),
            _mm256_madd_epi16(_mm256_unpackhi_epi16(a.words, b.words), factors)};
}

Sums operator+(const Sums& a, const Sums& b) {
    return {_mm256_add_epi32(a.low, b.low), _mm256_add_epi32(a.high, b.high)};
}

template<int Bits>
Words Descale(const Sums& a, int32_t offset) {
    const __m256i offsets = _mm256_set1_epi32(offset);
    return {_mm256_packs_epi32(_mm256_srai_epi32(_mm256_add_epi32(a.low, offsets), Bits),
                               _mm256_srai_epi32(_mm256_add_epi32(a.high, offsets), Bits))};
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/RowConversionVector.h"

#include <Processor/EndAVX2.h>

const JexJPEG::Impl::RowConverterTable JexJPEG::Impl::kRowConvertersAVX2 = kVectorConverters;
