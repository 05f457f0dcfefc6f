#include "Kernels/RowConversion.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

using Samples = __m128i; // one byte for each pixel of a group

struct Words {
    __m128i low, high; // pixels 0 to 7 and 8 to 15
};

struct Sums {
    __m128i sums[4]; // in the order in which Descale packs them
};

Words Load(const int16_t* from) {
    const auto* const words = reinterpret_cast<const __m128i*>(from);
    return {_mm_loadu_si128(words), _mm_loadu_si128(words + 1)};
}

Words Splat(int32_t value) {
    const __m128i words = _mm_set1_epi16(int16_t(value));
    return {words, words};
}

Words Widen(Samples samples) {
    const __m128i zero = _mm_setzero_si128();
    return {_mm_unpacklo_epi8(samples, zero), _mm_unpackhi_epi8(samples, zero)};
}

Samples Pack(Words a) {
    return _mm_packus_epi16(a.low, a.high);
}

Words operator+(Words a, Words b) {
    return {_mm_add_epi16(a.low, b.low), _mm_add_epi16(a.high, b.high)};
}

Words operator-(Words a, Words b) {
    return {_mm_sub_epi16(a.low, b.low), _mm_sub_epi16(a.high, b.high)};
}

Words operator&(Words a, Words b) {
    return {_mm_and_si128(a.low, b.low), _mm_and_si128(a.high, b.high)};
}

Words operator|(Words a, Words b) {
    return {_mm_or_si128(a.low, b.low), _mm_or_si128(a.high, b.high)};
}

// All ones where it is so.
Words operator>(Words a, Words b) {
    return {_mm_cmpgt_epi16(a.low, b.low), _mm_cmpgt_epi16(a.high, b.high)};
}

template<int Bits>
Words ShiftLeft(Words a) {
    return {_mm_slli_epi16(a.low, Bits), _mm_slli_epi16(a.high, Bits)};
}

template<int Bits>
Words ShiftRight(Words a) {
    return {_mm_srai_epi16(a.low, Bits), _mm_srai_epi16(a.high, Bits)};
}

template<int Bits>
Words ShiftRightUnsigned(Words a) {
    return {_mm_srli_epi16(a.low, Bits), _mm_srli_epi16(a.high, Bits)};
}

Words MultiplyLow(Words a, Words b) {
    return {_mm_mullo_epi16(a.low, b.low), _mm_mullo_epi16(a.high, b.high)};
}

Words MultiplyHigh(Words a, Words b) {
    return {_mm_mulhi_epi16(a.low, b.low), _mm_mulhi_epi16(a.high, b.high)};
}

Sums Multiply(Words a, int16_t factorA, Words b, int16_t factorB) {
    const __m128i factors = _mm_unpacklo_epi16(_mm_set1_epi16(factorA), _mm_set1_epi16(factorB));
    return {{_mm_madd_epi16(_mm_unpacklo_epi16(a.low, b.low), factors),
             _mm_madd_epi16(_mm_unpackhi_epi16(a.low, b.low), factors),
             _mm_madd_epi16(_mm_unpacklo_epi16(a.high, b.high), factors),
             _mm_madd_epi16(_mm_unpackhi_epi16(a.high, b.high), factors)}};
}

Sums operator+(const Sums& a, const Sums& b) {
    return {{_mm_add_epi32(a.sums[0], b.sums[0]), _mm_add_epi32(a.sums[1], b.sums[1]),
             _mm_add_epi32(a.sums[2], b.sums[2]), _mm_add_epi32(a.sums[3], b.sums[3])}};
}

template<int Bits>
Words Descale(const Sums& a, int32_t offset) {
    const auto descale = [offset](__m128i sums) {
        return _mm_srai_epi32(_mm_add_epi32(sums, _mm_set1_epi32(offset)), Bits);
    };
    return {_mm_packs_epi32(descale(a.sums[0]), descale(a.sums[1])),
            _mm_packs_epi32(descale(a.sums[2]), descale(a.sums[3]))};
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/RowConversionVector.h"

const JexJPEG::Impl::RowConverterTable JexJPEG::Impl::kRowConvertersSSE2 = kVectorConverters;
