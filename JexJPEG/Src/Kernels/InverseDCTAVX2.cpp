// All eight columns, then all eight rows, in one register.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Kernels/InverseDCT.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

#include "Kernels/Transform8.h"

namespace JexJPEG::Impl {

namespace {

struct Lanes8 {
    __m256i v = _mm256_setzero_si256();

    Lanes8() = default;
    Lanes8(__m256i from) : v(from) {}
};

Lanes8 operator+(Lanes8 a, Lanes8 b) {
    return _mm256_add_epi32(a.v, b.v);
}
Lanes8 operator-(Lanes8 a, Lanes8 b) {
    return _mm256_sub_epi32(a.v, b.v);
}
Lanes8 operator>>(Lanes8 a, int bits) {
    return _mm256_srai_epi32(a.v, bits);
}

// Within each 128-bit half.
void Transpose4x4(const Lanes8* rows, __m256i (&columns)[4]) {
    const __m256i a = _mm256_unpacklo_epi32(rows[0].v, rows[1].v);
    const __m256i b = _mm256_unpacklo_epi32(rows[2].v, rows[3].v);
    const __m256i c = _mm256_unpackhi_epi32(rows[0].v, rows[1].v);
    const __m256i d = _mm256_unpackhi_epi32(rows[2].v, rows[3].v);
    columns[0] = _mm256_unpacklo_epi64(a, b);
    columns[1] = _mm256_unpackhi_epi64(a, b);
    columns[2] = _mm256_unpacklo_epi64(c, d);
    columns[3] = _mm256_unpackhi_epi64(c, d);
}

// The upper 16 bits of both, in turn.
__m256i JoinHighWords(Lanes8 even, Lanes8 odd) {
    return _mm256_blend_epi16(_mm256_srli_epi32(even.v, 16), odd.v, 0xAA);
}

void StoreRows(int16_t* out, ptrdiff_t step, int row, __m256i samples) {
    samples = _mm256_max_epi16(samples, _mm256_set1_epi16(-1024));
    samples = _mm256_min_epi16(samples, _mm256_set1_epi16(1016));
    int16_t* upper = out + row * step;
    _mm_storeu_si128(reinterpret_cast<__m128i*>(upper), _mm256_castsi256_si128(samples));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(upper + 4 * step),
                     _mm256_extracti128_si256(samples, 1));
}

template<int Corner>
void IDCT8x8(int16_t* out, const int16_t* coefficients, ptrdiff_t step, const DequantTable& table) {
    constexpr bool kNegatedProduct = Corner == 4;

    Lanes8 rows[8];
    for (int row = 0; row < Corner; ++row) {
        const __m128i c = _mm_loadu_si128(reinterpret_cast<const __m128i*>(coefficients + 8 * row));
        const __m256i factors =
            _mm256_load_si256(reinterpret_cast<const __m256i*>(table.scaled + 8 * row));
        rows[row] = _mm256_mullo_epi32(_mm256_cvtepi16_epi32(c), factors);
    }
    // What rounds the samples goes the same way as the DC coefficient, which is only ever added.
    rows[0] = rows[0] + _mm256_setr_epi32(32767, 0, 0, 0, 0, 0, 0, 0);
    Transform8<Corner, kNegatedProduct>(rows);

    __m256i upper[4], lower[4]; // columns c and c + 4 share a register
    Transpose4x4(rows, upper);
    Transpose4x4(rows + 4, lower);
    Lanes8 columns[8];
    for (int column = 0; column < 4; ++column) {
        columns[column] = _mm256_permute2x128_si256(upper[column], lower[column], 0x20);
        if constexpr (Corner == 8)
            columns[column + 4] = _mm256_permute2x128_si256(upper[column], lower[column], 0x31);
    }
    Transform8<Corner, kNegatedProduct>(columns);

    const __m256i c01 = JoinHighWords(columns[0], columns[1]);
    const __m256i c23 = JoinHighWords(columns[2], columns[3]);
    const __m256i c45 = JoinHighWords(columns[4], columns[5]);
    const __m256i c67 = JoinHighWords(columns[6], columns[7]);
    const __m256i left01 = _mm256_unpacklo_epi32(c01, c23);
    const __m256i left23 = _mm256_unpackhi_epi32(c01, c23);
    const __m256i right01 = _mm256_unpacklo_epi32(c45, c67);
    const __m256i right23 = _mm256_unpackhi_epi32(c45, c67);
    StoreRows(out, step, 0, _mm256_unpacklo_epi64(left01, right01));
    StoreRows(out, step, 1, _mm256_unpackhi_epi64(left01, right01));
    StoreRows(out, step, 2, _mm256_unpacklo_epi64(left23, right23));
    StoreRows(out, step, 3, _mm256_unpackhi_epi64(left23, right23));
}

} // namespace

} // namespace JexJPEG::Impl

#include <Processor/EndAVX2.h>

const JexJPEG::Impl::InverseDCTTable JexJPEG::Impl::kInverseDCTAVX2 = {IDCT8x8<8>, IDCT8x8<4>,
                                                                       IDCT8x8<2>};
