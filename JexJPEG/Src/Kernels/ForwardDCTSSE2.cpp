#include "Kernels/ForwardDCT.h"

#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

constexpr size_t kBlocks = 1;

struct Words {
    __m128i v;
};

Words LoadForAll(const int16_t* from) {
    return {_mm_loadu_si128(reinterpret_cast<const __m128i*>(from))};
}
Words Load(const int16_t* first, const int16_t*) {
    return LoadForAll(first);
}
void Store(int16_t* first, int16_t*, Words words) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(first), words.v);
}

Words Splat16(int value) {
    return {_mm_set1_epi16(int16_t(value))};
}
Words Splat32(int32_t value) {
    return {_mm_set1_epi32(value)};
}

Words operator+(Words a, Words b) {
    return {_mm_add_epi16(a.v, b.v)};
}
Words operator-(Words a, Words b) {
    return {_mm_sub_epi16(a.v, b.v)};
}
template<int Bits>
Words ShiftRight(Words a) {
    return {_mm_srai_epi16(a.v, Bits)};
}
template<int Bits>
Words ShiftRightUnsigned(Words a) {
    return {_mm_srli_epi16(a.v, Bits)};
}
Words MultiplyHigh(Words a, Words b) {
    return {_mm_mulhi_epi16(a.v, b.v)};
}
Words MultiplyLow(Words a, Words b) {
    return {_mm_mullo_epi16(a.v, b.v)};
}
Words SubtractSaturatedUnsigned(Words a, Words b) {
    return {_mm_subs_epu16(a.v, b.v)};
}
Words Magnitude(Words a) {
    return {_mm_max_epi16(a.v, _mm_subs_epi16(_mm_setzero_si128(), a.v))};
}
Words IsEqual(Words a, Words b) {
    return {_mm_cmpeq_epi16(a.v, b.v)};
}
Words IsGreater(Words a, Words b) {
    return {_mm_cmpgt_epi16(a.v, b.v)};
}
Words ClearWhere(Words mask, Words a) {
    return {_mm_andnot_si128(mask.v, a.v)};
}

Words Add32(Words a, Words b) {
    return {_mm_add_epi32(a.v, b.v)};
}
Words Subtract32(Words a, Words b) {
    return {_mm_sub_epi32(a.v, b.v)};
}
template<int Bits>
Words ShiftRight32(Words a) {
    return {_mm_srai_epi32(a.v, Bits)};
}
Words MultiplyPairs(Words a, Words b) {
    return {_mm_madd_epi16(a.v, b.v)};
}
Words Pack32(Words low, Words high) {
    return {_mm_packs_epi32(low.v, high.v)};
}

Words InterleaveLow16(Words a, Words b) {
    return {_mm_unpacklo_epi16(a.v, b.v)};
}
Words InterleaveHigh16(Words a, Words b) {
    return {_mm_unpackhi_epi16(a.v, b.v)};
}
Words InterleaveLow32(Words a, Words b) {
    return {_mm_unpacklo_epi32(a.v, b.v)};
}
Words InterleaveHigh32(Words a, Words b) {
    return {_mm_unpackhi_epi32(a.v, b.v)};
}
Words InterleaveLow64(Words a, Words b) {
    return {_mm_unpacklo_epi64(a.v, b.v)};
}
Words InterleaveHigh64(Words a, Words b) {
    return {_mm_unpackhi_epi64(a.v, b.v)};
}

} // namespace

} // namespace JexJPEG::Impl

#include "Kernels/ForwardDCTVector.h"

const JexJPEG::Impl::ForwardDCTTable JexJPEG::Impl::kForwardDCTSSE2 = ExactKernels::kTable;
const JexJPEG::Impl::ForwardDCTTable JexJPEG::Impl::kForwardDCTFast16SSE2 = Fast16Kernels::kTable;
