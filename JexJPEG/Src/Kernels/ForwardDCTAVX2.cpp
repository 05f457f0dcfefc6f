#include "Kernels/ForwardDCT.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace JexJPEG::Impl {

namespace {

constexpr size_t kBlocks = 2;

struct Words {
    __m256i v;
};

__m128i LoadRow(const int16_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}
Words LoadForAll(const int16_t* from) {
    return {_mm256_broadcastsi128_si256(LoadRow(from))};
}
Words Load(const int16_t* first, const int16_t* last) {
    return {_mm256_inserti128_si256(_mm256_castsi128_si256(LoadRow(first)), LoadRow(last), 1)};
}
void Store(int16_t* first, int16_t* last, Words words) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(first), _mm256_castsi256_si128(words.v));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(last), _mm256_extracti128_si256(words.v, 1));
}

Words Splat16(int value) {
    return {_mm256_set1_epi16(int16_t(value))};
}
Words Splat32(int32_t value) {
    return {_mm256_set1_epi32(value)};
}

Words operator+(Words a, Words b) {
    return {_mm256_add_epi16(a.v, b.v)};
}
Words operator-(Words a, Words b) {
    return {_mm256_sub_epi16(a.v, b.v)};
}
template<int Bits>
Words ShiftRight(Words a) {
    return {_mm256_srai_epi16(a.v, Bits)};
}
template<int Bits>
Words ShiftRightUnsigned(Words a) {
    return {_mm256_srli_epi16(a.v, Bits)};
}
Words MultiplyHigh(Words a, Words b) {
    return {_mm256_mulhi_epi16(a.v, b.v)};
}
Words MultiplyLow(Words a, Words b) {
    return {_mm256_mullo_epi16(a.v, b.v)};
}
Words SubtractSaturatedUnsigned(Words a, Words b) {
    return {_mm256_subs_epu16(a.v, b.v)};
}
Words Magnitude(Words a) {
    return {_mm256_max_epi16(a.v, _mm256_subs_epi16(_mm256_setzero_si256(), a.v))};
}
Words IsEqual(Words a, Words b) {
    return {_mm256_cmpeq_epi16(a.v, b.v)};
}
Words IsGreater(Words a, Words b) {
    return {_mm256_cmpgt_epi16(a.v, b.v)};
}
Words ClearWhere(Words mask, Words a) {
    return {_mm256_andnot_si256(mask.v, a.v)};
}

Words Add32(Words a, Words b) {
    return {_mm256_add_epi32(a.v, b.v)};
}
Words Subtract32(Words a, Words b) {
    return {_mm256_sub_epi32(a.v, b.v)};
}
template<int Bits>
Words ShiftRight32(Words a) {
    return {_mm256_srai_epi32(a.v, Bits)};
}
Words MultiplyPairs(Words a, Words b) {
    return {_mm256_madd_epi16(a.v, b.v)};
}
Words Pack32(Words low, Words high) {
    return {_mm256_packs_epi32(low.v, high.v)};
}

Words InterleaveLow16(Words a, Words b) {
    return {_mm256_unpacklo_epi16(a.v, b.v)};
}
Words InterleaveHigh16(Words a, Words b) {
    return {_mm256_unpackhi_epi16(a.v, b.v)};
}
Words InterleaveLow32(Words a, Words b) {
    return {_mm256_unpacklo_epi32(a.v, b.v)};
}
Words InterleaveHigh32(Words a, Words b) {
    return {_mm256_unpackhi_epi32(a.v, b.v)};
}
Words InterleaveLow64(Words a, Words b) {
    return {_mm256_unpacklo_epi64(a.v, b.v)};
}
Words InterleaveHigh64(Words a, Words b) {
    return {_mm256_unpackhi_epi64(a.v, b.v)};
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/ForwardDCTVector.h"

#include <Processor/EndAVX2.h>

const JexJPEG::Impl::ForwardDCTTable JexJPEG::Impl::kForwardDCTAVX2 = ExactKernels::kTable;
const JexJPEG::Impl::ForwardDCTTable JexJPEG::Impl::kForwardDCTFast16AVX2 = Fast16Kernels::kTable;
