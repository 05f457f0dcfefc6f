#include "Kernels/InverseDCT.h"

#include "Kernels/Transform8.h"
#include "Kernels/WrappingInt.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

// An exact half goes down.
int16_t SampleFromFixedPoint(WrappingInt value) {
    return int16_t(std::clamp(((value + 32767) >> 16).value, -1024, 1016));
}

// Reads the top-left Corner x Corner coefficients.
template<int Corner>
void IDCT8x8(int16_t* out, const int16_t* coefficients, ptrdiff_t step, const DequantTable& table) {
    WrappingInt rows[8][8];
    for (int column = 0; column < Corner; ++column) {
        WrappingInt words[8];
        bool isFlat = true;
        for (int row = 0; row < Corner; ++row) {
            const int position = 8 * row + column;
            words[row] = WrappingInt(coefficients[position]) * table.scaled[position];
            isFlat = isFlat && (row == 0 || coefficients[position] == 0);
        }
        if (isFlat)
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

void FillBlock(int16_t* out, ptrdiff_t step, int16_t sample) {
    for (int row = 0; row < 8; ++row, out += step)
        std::fill_n(out, 8, sample);
}

} // namespace

const InverseDCTTable kInverseDCTScalar = {IDCT8x8<8>, IDCT8x8<4>, IDCT8x8<2>};

const InverseDCTTable& ChooseInverseDCT(bool vectorKernels, bool fastTransform,
                                        Processor::InstructionSet available) {
    if (!vectorKernels)
        return kInverseDCTScalar;
    if (fastTransform)
        return kInverseDCTFast16;
    return available == Processor::InstructionSet::AVX2 ? kInverseDCTAVX2 : kInverseDCTSSE2;
}

void TransformBlock(const InverseDCTTable& transforms, int size, int16_t* out,
                    const int16_t* coefficients, ptrdiff_t step, const DequantTable& table,
                    int32_t count) {
    switch (size) {
    case 6:
        return IDCTReduced6x6(out, coefficients, step, table);
    case 4:
        return IDCTReduced4x4(out, coefficients, step, table);
    case 2:
        return IDCTReduced2x2(out, coefficients, step, table);
    }
    // 1, 3 and 10 zigzag positions fill the top-left 1 x 1, 2 x 2 and 4 x 4 corners.
    if (size == 8 && count > 10)
        return transforms.full(out, coefficients, step, table);
    if (size == 8 && count > 3)
        return transforms.corner4(out, coefficients, step, table);
    if (size == 8 && count > 1)
        return transforms.corner2(out, coefficients, step, table);
    const int16_t sample = SampleFromFixedPoint(WrappingInt(coefficients[0]) * table.scaled[0]);
    if (size == 1)
        *out = sample;
    else
        FillBlock(out, step, sample);
}

} // namespace JexJPEG::Impl
