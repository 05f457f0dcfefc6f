#include "Kernels/RowConversion.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

constexpr int32_t kGroup = 16;
constexpr const RowConverterTable& kNarrower = kRowConvertersScalar;

struct Vector {
    __m128i v;
};

struct Words {
    Vector low, high;
};

Vector Load(const void* from) {
    return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(from))};
}

void Store(uint8_t* to, Vector a) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), a.v);
}

Vector SplatWords(int value) {
    return {_mm_set1_epi16(int16_t(value))};
}

Vector Splat32(int32_t value) {
    return {_mm_set1_epi32(value)};
}

Vector operator+(Vector a, Vector b) {
    return {_mm_add_epi16(a.v, b.v)};
}

Vector operator-(Vector a, Vector b) {
    return {_mm_sub_epi16(a.v, b.v)};
}

Vector operator&(Vector a, Vector b) {
    return {_mm_and_si128(a.v, b.v)};
}

Vector operator^(Vector a, Vector b) {
    return {_mm_xor_si128(a.v, b.v)};
}

Vector operator>(Vector a, Vector b) {
    return {_mm_cmpgt_epi16(a.v, b.v)};
}

Vector Magnitude(Vector a) {
    return {_mm_max_epi16(a.v, _mm_sub_epi16(_mm_setzero_si128(), a.v))};
}

template<int Bits>
Vector ShiftLeft(Vector a) {
    return {_mm_slli_epi16(a.v, Bits)};
}

template<int Bits>
Vector ShiftRight(Vector a) {
    return {_mm_srai_epi16(a.v, Bits)};
}

template<int Bits>
Vector ShiftRightUnsigned(Vector a) {
    return {_mm_srli_epi16(a.v, Bits)};
}

Vector MultiplyLow(Vector a, Vector b) {
    return {_mm_mullo_epi16(a.v, b.v)};
}

Vector MultiplyHigh(Vector a, Vector b) {
    return {_mm_mulhi_epi16(a.v, b.v)};
}

Vector MultiplyPairs(Vector a, Vector b) {
    return {_mm_madd_epi16(a.v, b.v)};
}

Vector Add32(Vector a, Vector b) {
    return {_mm_add_epi32(a.v, b.v)};
}

template<int Bits>
Vector ShiftRight32(Vector a) {
    return {_mm_srai_epi32(a.v, Bits)};
}

Vector Pack32(Vector low, Vector high) {
    return {_mm_packs_epi32(low.v, high.v)};
}

Vector PackWords(Vector low, Vector high) {
    return {_mm_packus_epi16(low.v, high.v)};
}

Vector InterleaveLow8(Vector a, Vector b) {
    return {_mm_unpacklo_epi8(a.v, b.v)};
}

Vector InterleaveHigh8(Vector a, Vector b) {
    return {_mm_unpackhi_epi8(a.v, b.v)};
}

Vector InterleaveLow16(Vector a, Vector b) {
    return {_mm_unpacklo_epi16(a.v, b.v)};
}

Vector InterleaveHigh16(Vector a, Vector b) {
    return {_mm_unpackhi_epi16(a.v, b.v)};
}

Words LoadWords(const int16_t* from) {
    return {Load(from), Load(from + 8)};
}

void SortHalves(Vector (&)[2]) {}
void SortQuarters(Vector (&)[4]) {}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/RowConversionVector.h"

const JexJPEG::Impl::RowConverterTable JexJPEG::Impl::kRowConvertersSSE2 = kVectorConverters;
