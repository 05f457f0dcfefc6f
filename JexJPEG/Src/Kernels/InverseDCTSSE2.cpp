#include "Kernels/LanesSSE2.h"
#include "Kernels/Transform8.h"

namespace JexJPEG::Impl {

namespace {

template<int Corner>
void IDCT8x8(int16_t* out, const int16_t* coefficients, ptrdiff_t step, const DequantTable& table) {
    constexpr bool kNegatedProduct = Corner == 4;

    Lanes4 left[8], right[8]; // rows of columns 0 to 3 and 4 to 7
    for (int row = 0; row < Corner; ++row)
        DequantiseRow(coefficients, table, row, left[row], right[row]);
    Transform8<Corner, kNegatedProduct>(left);
    if constexpr (Corner == 8)
        Transform8<Corner, kNegatedProduct>(right);

    for (int half = 0; half < 8; half += 4) {
        Lanes4 columns[8];
        Transpose4x4(left + half, columns);
        if constexpr (Corner == 8)
            Transpose4x4(right + half, columns + 4);
        Transform8<Corner, kNegatedProduct>(columns);

        const Lanes4 rounding = _mm_set1_epi32(32767);
        for (auto& column : columns)
            column = column + rounding;
        __m128i rows[4];
        PackRows(columns, rows);
        for (const __m128i row : rows) {
            StoreClamped(out, row);
            out += step;
        }
    }
}

} // namespace

const InverseDCTTable kInverseDCTSSE2 = {IDCT8x8<8>, IDCT8x8<4>, IDCT8x8<2>};

} // namespace JexJPEG::Impl
