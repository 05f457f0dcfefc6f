// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Kernels/RowConversion.h"

#include <algorithm>
#include <cstring>
#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace JexJPEG::Impl {

namespace {

constexpr int32_t kGroup = 32;
constexpr const RowConverterTable& kNarrower = kRowConvertersSSE2;

struct Vector {
    __m256i v;
};

struct Words {
    Vector low, high;
};

Vector Load(const void* from) {
    return {_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from))};
}

void Store(uint8_t* to, Vector a) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), a.v);
}

Vector SplatWords(int value) {
    return {_mm256_set1_epi16(int16_t(value))};
}

Vector Splat32(int32_t value) {
    return {_mm256_set1_epi32(value)};
}

Vector operator+(Vector a, Vector b) {
    return {_mm256_add_epi16(a.v, b.v)};
}

Vector operator-(Vector a, Vector b) {
    return {_mm256_sub_epi16(a.v, b.v)};
}

Vector operator&(Vector a, Vector b) {
    return {_mm256_and_si256(a.v, b.v)};
}

Vector operator^(Vector a, Vector b) {
    return {_mm256_xor_si256(a.v, b.v)};
}

Vector operator>(Vector a, Vector b) {
    return {_mm256_cmpgt_epi16(a.v, b.v)};
}

Vector Magnitude(Vector a) {
    return {_mm256_max_epi16(a.v, _mm256_sub_epi16(_mm256_setzero_si256(), a.v))};
}

template<int Bits>
Vector ShiftLeft(Vector a) {
    return {_mm256_slli_epi16(a.v, Bits)};
}

template<int Bits>
Vector ShiftRight(Vector a) {
    return {_mm256_srai_epi16(a.v, Bits)};
}

template<int Bits>
Vector ShiftRightUnsigned(Vector a) {
    return {_mm256_srli_epi16(a.v, Bits)};
}

Vector MultiplyLow(Vector a, Vector b) {
    return {_mm256_mullo_epi16(a.v, b.v)};
}

Vector MultiplyHigh(Vector a, Vector b) {
    return {_mm256_mulhi_epi16(a.v, b.v)};
}

Vector MultiplyPairs(Vector a, Vector b) {
    return {_mm256_madd_epi16(a.v, b.v)};
}

Vector Add32(Vector a, Vector b) {
    return {_mm256_add_epi32(a.v, b.v)};
}

template<int Bits>
Vector ShiftRight32(Vector a) {
    return {_mm256_srai_epi32(a.v, Bits)};
}

Vector Pack32(Vector low, Vector high) {
    return {_mm256_packs_epi32(low.v, high.v)};
}

Vector PackWords(Vector low, Vector high) {
    return {_mm256_packus_epi16(low.v, high.v)};
}

Vector InterleaveLow8(Vector a, Vector b) {
    return {_mm256_unpacklo_epi8(a.v, b.v)};
}

Vector InterleaveHigh8(Vector a, Vector b) {
    return {_mm256_unpackhi_epi8(a.v, b.v)};
}

Vector InterleaveLow16(Vector a, Vector b) {
    return {_mm256_unpacklo_epi16(a.v, b.v)};
}

Vector InterleaveHigh16(Vector a, Vector b) {
    return {_mm256_unpackhi_epi16(a.v, b.v)};
}

Words LoadWords(const int16_t* from) {
    const Vector first = Load(from), last = Load(from + 16);
    return {{_mm256_permute2x128_si256(first.v, last.v, 0x20)},
            {_mm256_permute2x128_si256(first.v, last.v, 0x31)}};
}

void SortHalves(Vector (&v)[2]) {
    const auto [a, b] = v;
    v[0] = {_mm256_permute2x128_si256(a.v, b.v, 0x20)};
    v[1] = {_mm256_permute2x128_si256(a.v, b.v, 0x31)};
}

void SortQuarters(Vector (&v)[4]) {
    const auto [a, b, c, d] = v;
    v[0] = {_mm256_permute2x128_si256(a.v, b.v, 0x20)};
    v[1] = {_mm256_permute2x128_si256(c.v, d.v, 0x20)};
    v[2] = {_mm256_permute2x128_si256(a.v, b.v, 0x31)};
    v[3] = {_mm256_permute2x128_si256(c.v, d.v, 0x31)};
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/RowConversionVector.h"

#include <Processor/EndAVX2.h>

const JexJPEG::Impl::RowConverterTable JexJPEG::Impl::kRowConvertersAVX2 = kVectorConverters;
