// The pieces that the SSE2 transforms share.
#pragma once

#include "Kernels/InverseDCT.h"

#include <emmintrin.h>

namespace JexJPEG::Impl {

// Four 32-bit words as Transform8 takes them. Overflow wraps.
struct Lanes4 {
    __m128i v = _mm_setzero_si128();

    Lanes4() = default;
    Lanes4(__m128i from) : v(from) {}

    friend Lanes4 operator+(Lanes4 a, Lanes4 b) { return _mm_add_epi32(a.v, b.v); }
    friend Lanes4 operator-(Lanes4 a, Lanes4 b) { return _mm_sub_epi32(a.v, b.v); }
    friend Lanes4 operator>>(Lanes4 a, int bits) { return _mm_srai_epi32(a.v, bits); }
};

// The dequantised coefficients of one row: columns 0 to 3 and 4 to 7.
inline void DequantiseRow(const int16_t* coefficients, const DequantTable& table, int row,
                          Lanes4& left, Lanes4& right) {
    const auto load = [row](const int16_t* from) {
        return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + 8 * row));
    };
    const __m128i c = load(coefficients), factorLow = load(table.scaledLow);
    const __m128i low = _mm_mullo_epi16(c, factorLow);
    const __m128i high =
        _mm_add_epi16(_mm_mulhi_epi16(c, factorLow), _mm_mullo_epi16(c, load(table.scaledHigh)));
    left = _mm_unpacklo_epi16(low, high);
    right = _mm_unpackhi_epi16(low, high);
}

inline void Transpose4x4(const Lanes4* rows, Lanes4* columns) {
    const __m128i a = _mm_unpacklo_epi32(rows[0].v, rows[1].v);
    const __m128i b = _mm_unpacklo_epi32(rows[2].v, rows[3].v);
    const __m128i c = _mm_unpackhi_epi32(rows[0].v, rows[1].v);
    const __m128i d = _mm_unpackhi_epi32(rows[2].v, rows[3].v);
    columns[0] = _mm_unpacklo_epi64(a, b);
    columns[1] = _mm_unpackhi_epi64(a, b);
    columns[2] = _mm_unpacklo_epi64(c, d);
    columns[3] = _mm_unpackhi_epi64(c, d);
}

// Eight columns of four rows, each word shifted right by 16, into four rows of eight samples.
inline void PackRows(const Lanes4 (&columns)[8], __m128i (&rows)[4]) {
    const auto pack = [&columns](int column) {
        return _mm_packs_epi32((columns[column] >> 16).v, (columns[column + 1] >> 16).v);
    };
    const __m128i c01 = pack(0), c23 = pack(2), c45 = pack(4), c67 = pack(6);
    const __m128i c02 = _mm_unpacklo_epi16(c01, c23), c13 = _mm_unpackhi_epi16(c01, c23);
    const __m128i c46 = _mm_unpacklo_epi16(c45, c67), c57 = _mm_unpackhi_epi16(c45, c67);
    const __m128i left01 = _mm_unpacklo_epi16(c02, c13), left23 = _mm_unpackhi_epi16(c02, c13);
    const __m128i right01 = _mm_unpacklo_epi16(c46, c57), right23 = _mm_unpackhi_epi16(c46, c57);
    rows[0] = _mm_unpacklo_epi64(left01, right01);
    rows[1] = _mm_unpackhi_epi64(left01, right01);
    rows[2] = _mm_unpacklo_epi64(left23, right23);
    rows[3] = _mm_unpackhi_epi64(left23, right23);
}

inline void StoreClamped(int16_t* out, __m128i samples) {
    samples = _mm_max_epi16(samples, _mm_set1_epi16(-1024));
    samples = _mm_min_epi16(samples, _mm_set1_epi16(1016));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out), samples);
}

} // namespace JexJPEG::Impl
