// Rows first in 32 bits, then columns in 16 bits with multiply-high instructions.
#include "Kernels/LanesSSE2.h"
#include "Kernels/Transform8.h"

namespace JexJPEG::Impl {

namespace {

// Eight 16-bit words. Overflow wraps.
struct Lanes8 {
    __m128i v;

    Lanes8(__m128i from) : v(from) {}

    friend Lanes8 operator+(Lanes8 a, Lanes8 b) { return _mm_add_epi16(a.v, b.v); }
    friend Lanes8 operator-(Lanes8 a, Lanes8 b) { return _mm_sub_epi16(a.v, b.v); }
};

Lanes8 MultiplyHigh(Lanes8 a, int16_t factor) {
    return _mm_mulhi_epi16(a.v, _mm_set1_epi16(factor));
}

// The part beyond the whole number is multiplied: 1 + 27146 / 65536, and so on.
Lanes8 Times1414(Lanes8 x) {
    return MultiplyHigh(x, 27146) + x;
}
Lanes8 Times1848(Lanes8 x) {
    return MultiplyHigh(x, -9977) + x + x;
}
Lanes8 Times2613(Lanes8 x) {
    return x + x + x - MultiplyHigh(x, 25354);
}
Lanes8 Times1082(Lanes8 x) {
    return MultiplyHigh(x, 5400) + x;
}

struct Block {
    int16_t* out;
    ptrdiff_t step;

    void StorePair(int row, Lanes8 even, Lanes8 odd) const {
        StoreClamped(out + row * step, (even + odd).v);
        StoreClamped(out + (7 - row) * step, (even - odd).v);
    }
};

// The row pass over four rows; the first "Inputs" coefficients of each count.
template<int Inputs>
void TransformRows(const int16_t* coefficients, const DequantTable& table, int firstRow,
                   __m128i (&rows)[4]) {
    Lanes4 left[4], right[4], columns[8];
    for (int row = 0; row < (Inputs == 2 ? 2 : 4); ++row)
        DequantiseRow(coefficients, table, firstRow + row, left[row], right[row]);
    Transpose4x4(left, columns);
    if constexpr (Inputs == 8)
        Transpose4x4(right, columns + 4);
    Transform8<Inputs, Inputs == 4>(columns);
    PackRows(columns, rows);
}

void IDCT8x8Fast16(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                   const DequantTable& table) {
    __m128i upper[4], lower[4];
    TransformRows<8>(coefficients, table, 0, upper);
    TransformRows<8>(coefficients, table, 4, lower);
    const Lanes8 x0 = upper[0], x1 = upper[1], x2 = upper[2], x3 = upper[3];
    const Lanes8 x4 = lower[0], x5 = lower[1], x6 = lower[2], x7 = lower[3];

    const Lanes8 t10 = x0 + x4, t11 = x0 - x4, t13 = x2 + x6, t12 = Times1414(x2 - x6) - t13;
    const Lanes8 z13 = x5 + x3, z10 = x5 - x3, z11 = x1 + x7, z12 = x1 - x7;
    const Lanes8 t7 = z11 + z13, z5 = Times1848(z10 + z12);
    const Lanes8 t6 = z5 - Times2613(z10) - t7, t5 = Times1414(z11 - z13) - t6;
    const Lanes8 t4 = z5 - Times1082(z12) - t5;

    const Block block{out, step};
    block.StorePair(0, t10 + t13, t7);
    block.StorePair(1, t11 + t12, t6);
    block.StorePair(2, t11 - t12, t5);
    block.StorePair(3, t10 - t13, t4);
}

void IDCT8x8Fast16Corner4(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                          const DequantTable& table) {
    __m128i rows[4];
    TransformRows<4>(coefficients, table, 0, rows);
    const Lanes8 x0 = rows[0], x1 = rows[1], x2 = rows[2], x3 = rows[3];

    const Lanes8 t12 = MultiplyHigh(x2, 27146); // 0.414 * x2
    const Lanes8 t7 = x1 + x3, z5 = Times1848(x1 - x3);
    const Lanes8 t6 = z5 + Times2613(x3) - t7, t5 = Times1414(x1 - x3) - t6;
    const Lanes8 t4 = z5 - Times1082(x1) - t5;

    const Block block{out, step};
    block.StorePair(0, x0 + x2, t7);
    block.StorePair(1, x0 + t12, t6);
    block.StorePair(2, x0 - t12, t5);
    block.StorePair(3, x0 - x2, t4);
}

void IDCT8x8Fast16Corner2(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                          const DequantTable& table) {
    __m128i rows[4];
    TransformRows<2>(coefficients, table, 0, rows);
    const Lanes8 x0 = rows[0], x1 = rows[1];

    const Block block{out, step};
    block.StorePair(0, x0, x1);
    block.StorePair(1, x0, MultiplyHigh(x1, -9977) + x1);  // 0.847763
    block.StorePair(2, x0, MultiplyHigh(x1, -28413) + x1); // 0.566452
    block.StorePair(3, x0, MultiplyHigh(x1, 13036));       // 0.198913
}

} // namespace

const InverseDCTTable kInverseDCTFast16 = {IDCT8x8Fast16, IDCT8x8Fast16Corner4,
                                           IDCT8x8Fast16Corner2};

} // namespace JexJPEG::Impl
