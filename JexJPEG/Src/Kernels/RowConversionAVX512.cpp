// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Kernels/RowConversion.h"

#include <algorithm>
#include <cstring>

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

namespace JexJPEG::Impl {

namespace {

constexpr int32_t kGroup = 64;
constexpr const RowConverterTable& kNarrower = kRowConvertersAVX2;

struct Vector {
    __m512i v;
};

struct Words {
    Vector low, high;
};

Vector Load(const void* from) {
    return {_mm512_loadu_si512(from)};
}

void Store(uint8_t* to, Vector a) {
    _mm512_storeu_si512(to, a.v);
}

Vector SplatWords(int value) {
    return {_mm512_set1_epi16(int16_t(value))};
}

Vector Splat32(int32_t value) {
    return {_mm512_set1_epi32(value)};
}

Vector operator+(Vector a, Vector b) {
    return {_mm512_add_epi16(a.v, b.v)};
}

Vector operator-(Vector a, Vector b) {
    return {_mm512_sub_epi16(a.v, b.v)};
}

Vector operator&(Vector a, Vector b) {
    return {_mm512_and_si512(a.v, b.v)};
}

Vector operator^(Vector a, Vector b) {
    return {_mm512_xor_si512(a.v, b.v)};
}

Vector operator>(Vector a, Vector b) {
    return {_mm512_movm_epi16(_mm512_cmpgt_epi16_mask(a.v, b.v))};
}

Vector Magnitude(Vector a) {
    return {_mm512_max_epi16(a.v, _mm512_sub_epi16(_mm512_setzero_si512(), a.v))};
}

template<int Bits>
Vector ShiftLeft(Vector a) {
    return {_mm512_slli_epi16(a.v, Bits)};
}

template<int Bits>
Vector ShiftRight(Vector a) {
    return {_mm512_srai_epi16(a.v, Bits)};
}

template<int Bits>
Vector ShiftRightUnsigned(Vector a) {
    return {_mm512_srli_epi16(a.v, Bits)};
}

Vector MultiplyLow(Vector a, Vector b) {
    return {_mm512_mullo_epi16(a.v, b.v)};
}

Vector MultiplyHigh(Vector a, Vector b) {
    return {_mm512_mulhi_epi16(a.v, b.v)};
}

Vector MultiplyPairs(Vector a, Vector b) {
    return {_mm512_madd_epi16(a.v, b.v)};
}

Vector Add32(Vector a, Vector b) {
    return {_mm512_add_epi32(a.v, b.v)};
}

template<int Bits>
Vector ShiftRight32(Vector a) {
    return {_mm512_srai_epi32(a.v, Bits)};
}

Vector Pack32(Vector low, Vector high) {
    return {_mm512_packs_epi32(low.v, high.v)};
}

Vector PackWords(Vector low, Vector high) {
    return {_mm512_packus_epi16(low.v, high.v)};
}

Vector InterleaveLow8(Vector a, Vector b) {
    return {_mm512_unpacklo_epi8(a.v, b.v)};
}

Vector InterleaveHigh8(Vector a, Vector b) {
    return {_mm512_unpackhi_epi8(a.v, b.v)};
}

Vector InterleaveLow16(Vector a, Vector b) {
    return {_mm512_unpacklo_epi16(a.v, b.v)};
}

Vector InterleaveHigh16(Vector a, Vector b) {
    return {_mm512_unpackhi_epi16(a.v, b.v)};
}

// The first, third, ... or the second, fourth, ... 128 bits of both.
Vector EvenLanes(Vector a, Vector b) {
    return {_mm512_shuffle_i64x2(a.v, b.v, 0x88)};
}

Vector OddLanes(Vector a, Vector b) {
    return {_mm512_shuffle_i64x2(a.v, b.v, 0xDD)};
}

Words LoadWords(const int16_t* from) {
    const Vector first = Load(from), last = Load(from + 32);
    return {EvenLanes(first, last), OddLanes(first, last)};
}

void SortHalves(Vector (&v)[2]) {
    const Vector even = EvenLanes(v[0], v[1]), odd = OddLanes(v[0], v[1]); // a0 a2 b0 b2
    const __m512i first = _mm512_setr_epi64(0, 1, 4, 5, 8, 9, 12, 13);
    const __m512i last = _mm512_setr_epi64(2, 3, 6, 7, 10, 11, 14, 15);
    v[0] = {_mm512_permutex2var_epi64(even.v, first, odd.v)};
    v[1] = {_mm512_permutex2var_epi64(even.v, last, odd.v)};
}

void SortQuarters(Vector (&v)[4]) {
    const Vector even01 = EvenLanes(v[0], v[1]), odd01 = OddLanes(v[0], v[1]);
    const Vector even23 = EvenLanes(v[2], v[3]), odd23 = OddLanes(v[2], v[3]);
    v[0] = EvenLanes(even01, even23);
    v[1] = EvenLanes(odd01, odd23);
    v[2] = OddLanes(even01, even23);
    v[3] = OddLanes(odd01, odd23);
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/RowConversionVector.h"

#include <Processor/EndAVX2.h>

const JexJPEG::Impl::RowConverterTable JexJPEG::Impl::kRowConvertersAVX512 = kVectorConverters;
