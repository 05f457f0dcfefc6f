#include "Kernels/DispatchIDCT.h"
#include "Kernels/Transform8.h"
#include "Kernels/WrappingInt.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

// An exact half goes down.
int16_t SampleFromFixedPoint(WrappingInt value) {
    return static_cast<int16_t>(std::clamp(((value + 32767) >> 16).value, -1024, 1016));
}

// Reads the top-left Corner x Corner coefficients.
template<int Corner>
void InverseTransform(int16_t* out, const int16_t* coefficients, int32_t step,
                      const DequantTable& table) {
    WrappingInt rows[8][8];
    for (int column = 0; column < Corner; ++column) {
        WrappingInt words[8];
        bool flat = true;
        for (int row = 0; row < Corner; ++row) {
            const int position = 8 * row + column;
            words[row] = WrappingInt(coefficients[position]) * table.scaled[position];
            flat = flat && (row == 0 || coefficients[position] == 0);
        }
        if (flat)
            std::fill(words + 1, words + 8, words[0]);
        else
            Transform8<Corner>(words);
        for (int row = 0; row < 8; ++row)
            rows[row][column] = words[row];
    }
    for (auto& row : rows) {
        Transform8<Corner>(row);
        std::transform(row, row + 8, out, SampleFromFixedPoint);
        out += step;
    }
}

} // namespace

int16_t DCOnlySample(int16_t dc, const DequantTable& table) {
    return SampleFromFixedPoint(WrappingInt(dc) * table.scaled[0]);
}

void IDCT8x8(int16_t* out, const int16_t* coefficients, int32_t step, const DequantTable& table) {
    InverseTransform<8>(out, coefficients, step, table);
}

void IDCT8x8Corner4(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table) {
    InverseTransform<4>(out, coefficients, step, table);
}

void IDCT8x8Corner2(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table) {
    InverseTransform<2>(out, coefficients, step, table);
}

void IDCTDispatchScalar(int16_t* out, const int16_t* coefficients, int32_t step,
                        const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                        uint16_t verticalReduction) {
    DispatchIDCT<IDCT8x8, IDCT8x8Corner4, IDCT8x8Corner2>(out, coefficients, step, table, count,
                                                          horizontalReduction, verticalReduction);
}

} // namespace JexJPEG::Impl
