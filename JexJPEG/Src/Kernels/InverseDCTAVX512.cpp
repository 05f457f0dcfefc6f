// Two blocks side by side in one register: all their columns, then all their rows.
//
// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Kernels/InverseDCT.h"

#include <algorithm>

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

#include "Kernels/Transform8.h"

namespace JexJPEG::Impl {

namespace {

struct Lanes16 {
    __m512i v = _mm512_setzero_si512();

    Lanes16() = default;
    Lanes16(__m512i from) : v(from) {}
};

Lanes16 operator+(Lanes16 a, Lanes16 b) {
    return _mm512_add_epi32(a.v, b.v);
}
Lanes16 operator-(Lanes16 a, Lanes16 b) {
    return _mm512_sub_epi32(a.v, b.v);
}
Lanes16 operator>>(Lanes16 a, int bits) {
    return _mm512_srai_epi32(a.v, uint32_t(bits));
}

// Blocks of four to ten coefficients take the product of the negated input.
struct Product1082 {
    __mmask16 isNegated;

    Lanes16 operator()(Lanes16 x) const { return Negate(Times1082(Negate(x))); }

private:
    Lanes16 Negate(Lanes16 x) const {
        return _mm512_mask_sub_epi32(x.v, isNegated, _mm512_setzero_si512(), x.v);
    }
};

bool IsNegated(int32_t count) {
    return count > 3 && count <= 10;
}

__m256i LoadRows(const int16_t* first, const int16_t* second) {
    const __m128i left = _mm_loadu_si128(reinterpret_cast<const __m128i*>(first));
    return _mm256_inserti128_si256(_mm256_castsi128_si256(left),
                                   _mm_loadu_si128(reinterpret_cast<const __m128i*>(second)), 1);
}

// Lanes of 128 bits: columns 0 to 3 and 4 to 7 of the first block, then of the second.
Lanes16 DequantiseRows(const int16_t* first, const int16_t* second, const int32_t* factors) {
    const __m512i both = _mm512_cvtepi16_epi32(LoadRows(first, second));
    const __m256i row = _mm256_load_si256(reinterpret_cast<const __m256i*>(factors));
    return _mm512_mullo_epi32(both, _mm512_broadcast_i64x4(row));
}

// Within each 128 bits.
void Transpose4x4(const Lanes16* rows, __m512i (&columns)[4]) {
    const __m512i a = _mm512_unpacklo_epi32(rows[0].v, rows[1].v);
    const __m512i b = _mm512_unpacklo_epi32(rows[2].v, rows[3].v);
    const __m512i c = _mm512_unpackhi_epi32(rows[0].v, rows[1].v);
    const __m512i d = _mm512_unpackhi_epi32(rows[2].v, rows[3].v);
    columns[0] = _mm512_unpacklo_epi64(a, b);
    columns[1] = _mm512_unpackhi_epi64(a, b);
    columns[2] = _mm512_unpacklo_epi64(c, d);
    columns[3] = _mm512_unpackhi_epi64(c, d);
}

// The upper 16 bits of both, in turn.
__m512i JoinHighWords(Lanes16 even, Lanes16 odd) {
    return _mm512_mask_blend_epi16(0xAAAAAAAA, _mm512_srli_epi32(even.v, 16), odd.v);
}

// One row of both blocks, and the fourth after it.
void StoreRows(int16_t* out, ptrdiff_t step, __m512i samples) {
    samples = _mm512_max_epi16(samples, _mm512_set1_epi16(-1024));
    samples = _mm512_min_epi16(samples, _mm512_set1_epi16(1016));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), _mm512_castsi512_si256(samples));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + 4 * step),
                        _mm512_extracti64x4_epi64(samples, 1));
}

template<int Corner>
[[gnu::always_inline]] inline void
TransformPair(int16_t* out, ptrdiff_t step, const BlockPair& blocks, const DequantTable& table) {
    const bool isFirstNegated = IsNegated(blocks.counts[0]);
    const bool isSecondNegated = IsNegated(blocks.counts[1]);

    Lanes16 rows[8];
    for (int row = 0; row < Corner; ++row)
        rows[row] = DequantiseRows(blocks.coefficients[0] + 8 * row,
                                   blocks.coefficients[1] + 8 * row, table.scaled + 8 * row);
    // What rounds the samples goes the same way as the DC coefficient, which is only ever added.
    constexpr __mmask16 kFirstColumns = 0x0101;
    rows[0] = _mm512_mask_add_epi32(rows[0].v, kFirstColumns, rows[0].v, _mm512_set1_epi32(32767));
    Transform8<Corner>(
        rows, Product1082{__mmask16((isFirstNegated ? 0xFF : 0) | (isSecondNegated ? 0xFF00 : 0))});

    __m512i upper[4], lower[4]; // columns c and c + 4 of both blocks share a register
    Transpose4x4(rows, upper);
    Transpose4x4(rows + 4, lower);
    Lanes16 columns[8]; // four rows of the first block, of the second, and the rest of each
    for (int column = 0; column < 4; ++column) {
        columns[column] = _mm512_shuffle_i64x2(upper[column], lower[column], 0x88);
        if constexpr (Corner == 8)
            columns[column + 4] = _mm512_shuffle_i64x2(upper[column], lower[column], 0xDD);
    }
    Transform8<Corner>(columns, Product1082{__mmask16((isFirstNegated ? 0x0F0F : 0) |
                                                      (isSecondNegated ? 0xF0F0 : 0))});

    const __m512i c01 = JoinHighWords(columns[0], columns[1]);
    const __m512i c23 = JoinHighWords(columns[2], columns[3]);
    const __m512i c45 = JoinHighWords(columns[4], columns[5]);
    const __m512i c67 = JoinHighWords(columns[6], columns[7]);
    const __m512i left01 = _mm512_unpacklo_epi32(c01, c23);
    const __m512i left23 = _mm512_unpackhi_epi32(c01, c23);
    const __m512i right01 = _mm512_unpacklo_epi32(c45, c67);
    const __m512i right23 = _mm512_unpackhi_epi32(c45, c67);
    StoreRows(out, step, _mm512_unpacklo_epi64(left01, right01));
    StoreRows(out + step, step, _mm512_unpackhi_epi64(left01, right01));
    StoreRows(out + 2 * step, step, _mm512_unpacklo_epi64(left23, right23));
    StoreRows(out + 3 * step, step, _mm512_unpackhi_epi64(left23, right23));
}

// The DC coefficients alone.
void FillPair(int16_t* out, ptrdiff_t step, const BlockPair& blocks, const DequantTable& table) {
    const __m128i dc = _mm_set_epi32(0, 0, blocks.coefficients[1][0], blocks.coefficients[0][0]);
    __m128i samples = _mm_mullo_epi32(dc, _mm_set1_epi32(table.scaled[0]));
    samples = _mm_srai_epi32(_mm_add_epi32(samples, _mm_set1_epi32(32767)), 16);
    samples = _mm_min_epi32(_mm_max_epi32(samples, _mm_set1_epi32(-1024)), _mm_set1_epi32(1016));
    const __m256i row = _mm256_inserti128_si256(
        _mm256_broadcastw_epi16(samples), _mm_broadcastw_epi16(_mm_srli_si128(samples, 4)), 1);
    for (int i = 0; i < 8; ++i)
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + i * step), row);
}

} // namespace

void IDCTPairAVX512(int16_t* out, ptrdiff_t step, const BlockPair& blocks,
                    const DequantTable& table) {
    const int32_t most = std::max(blocks.counts[0], blocks.counts[1]);
    if (most > 10)
        TransformPair<8>(out, step, blocks, table);
    else if (most > 3)
        TransformPair<4>(out, step, blocks, table);
    else if (most > 1)
        TransformPair<2>(out, step, blocks, table);
    else
        FillPair(out, step, blocks, table);
}

} // namespace JexJPEG::Impl

#include <Processor/EndAVX2.h>
