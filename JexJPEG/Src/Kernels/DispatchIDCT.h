// The choice of a block's transform, the same in every family.
#pragma once

#include "Kernels/InverseDCT.h"

#include <algorithm>

namespace JexJPEG::Impl {

// 1, 3 and 10 zigzag positions fill the top-left 1 x 1, 2 x 2 and 4 x 4 corners.
template<IDCTKernel Full, IDCTKernel Corner4, IDCTKernel Corner2>
inline void DispatchIDCT(int16_t* out, const int16_t* coefficients, int32_t step,
                         const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                         uint16_t verticalReduction) {
    if (horizontalReduction == 1 && verticalReduction == 1) {
        if (count > 10)
            return Full(out, coefficients, step, table);
        if (count > 3)
            return Corner4(out, coefficients, step, table);
        if (count > 1)
            return Corner2(out, coefficients, step, table);
        const int16_t sample = DCOnlySample(coefficients[0], table);
        for (int row = 0; row < 8; ++row, out += step)
            std::fill_n(out, 8, sample);
        return;
    }
    if (horizontalReduction == 2 && verticalReduction == 2)
        return IDCTReduced4x4(out, coefficients, step, table);
    if (horizontalReduction == 4 && verticalReduction == 4)
        return IDCTReduced2x2(out, coefficients, step, table);
    return IDCTReduced6x6(out, coefficients, step, table);
}

} // namespace JexJPEG::Impl
