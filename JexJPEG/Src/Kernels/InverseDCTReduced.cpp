// Transforms that give 4 x 4, 2 x 2 or 6 x 6 samples from a block's low frequencies. Their
// constants have 13 fraction bits.
#include "Kernels/InverseDCT.h"
#include "Kernels/WrappingInt.h"

#include <algorithm>
#include <array>

namespace JexJPEG::Impl {

namespace {

// From a descaled value, taken modulo 1024 as -512 to 511, to centred eighths of the clamped
// sample. The output rows add 3 before they shift, hence 1027.
constexpr auto kRangeLimit = [] {
    std::array<int16_t, 1024> table{};
    for (int i = 0; i < 1024; ++i)
        table[i] = int16_t(std::clamp((i < 512 ? i : i - 1024) + 128, 0, 255) * 8 - 1027);
    return table;
}();

int16_t LimitRange(WrappingInt value) {
    return kRangeLimit[value.value & 1023];
}

// Products keep 16 bits.
WrappingInt Dequantise(const int16_t* coefficients, const DequantTable& table, int position) {
    return int16_t((WrappingInt(coefficients[position]) * table.values[position]).value);
}

void Transform4(const WrappingInt (&in)[4], WrappingInt (&out)[4]) {
    const WrappingInt t0 = in[0] << 14;
    const WrappingInt t2 = in[2] * 15137;                // 1.847759065
    const WrappingInt p0 = in[1] * 8697 - in[3] * 17799; // 1.061594337, 2.172734803
    const WrappingInt p2 = in[1] * 20995 + in[3] * 7373; // 2.562915447, 0.899976223
    out[0] = t0 + t2 + p2;
    out[3] = t0 + t2 - p2;
    out[1] = t0 - t2 + p0;
    out[2] = t0 - t2 - p0;
}

} // namespace

void IDCTReduced4x4(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                    const DequantTable& table) {
    WrappingInt rows[4][4];
    for (int column = 0; column < 4; ++column) {
        WrappingInt in[4], columnOut[4];
        for (int row = 0; row < 4; ++row)
            in[row] = Dequantise(coefficients, table, 8 * row + column);
        Transform4(in, columnOut);
        for (int row = 0; row < 4; ++row)
            rows[row][column] = (columnOut[row] + 2048) >> 12;
    }
    for (const auto& row : rows) {
        WrappingInt rowOut[4];
        Transform4(row, rowOut);
        for (int column = 0; column < 4; ++column)
            out[column] = LimitRange((rowOut[column] + 262144) >> 19);
        out += step;
    }
}

void IDCTReduced2x2(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                    const DequantTable& table) {
    constexpr int32_t k3624 = 29692; // 3.624509785
    WrappingInt rows[2][2];
    for (int column = 0; column < 2; ++column) {
        const WrappingInt even = Dequantise(coefficients, table, column) << 15;
        const WrappingInt odd = Dequantise(coefficients, table, 8 + column) * k3624;
        rows[0][column] = (even + odd + 4096) >> 13;
        rows[1][column] = (even - odd + 4096) >> 13;
    }
    for (const auto& row : rows) {
        const WrappingInt even = row[0] << 15, odd = row[1] * k3624;
        out[0] = LimitRange((even + odd + 524288) >> 20);
        out[1] = LimitRange((even - odd + 524288) >> 20);
        out += step;
    }
}

void IDCTReduced6x6(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                    const DequantTable& table) {
    constexpr int32_t k0707 = 5793, k1225 = 10033, k0366 = 2998;
    WrappingInt rows[6][6];
    for (int column = 0; column < 6; ++column) {
        WrappingInt w[6];
        for (int row = 0; row < 6; ++row)
            w[row] = Dequantise(coefficients, table, 8 * row + column);
        const WrappingInt t0 = (w[0] << 13) + 1024, u = w[4] * k0707, v = w[2] * k1225;
        const WrappingInt t10 = t0 + u + v, t12 = t0 + u - v, t11 = (t0 - u - u) >> 11;
        const WrappingInt k = (w[1] + w[5]) * k0366;
        const WrappingInt p0 = k + ((w[1] + w[3]) << 13), p2 = k + ((w[5] - w[3]) << 13);
        const WrappingInt p1 = (w[1] - w[3] - w[5]) << 2;
        rows[0][column] = (t10 + p0) >> 11;
        rows[5][column] = (t10 - p0) >> 11;
        rows[1][column] = t11 + p1;
        rows[4][column] = t11 - p1;
        rows[2][column] = (t12 + p2) >> 11;
        rows[3][column] = (t12 - p2) >> 11;
    }
    for (const auto& w : rows) {
        const WrappingInt t0 = (w[0] + 16) << 13, u = w[4] * k0707, v = w[2] * k1225;
        const WrappingInt t10 = t0 + u + v, t12 = t0 + u - v, t11 = t0 - u - u;
        const WrappingInt k = (w[1] + w[5]) * k0366;
        const WrappingInt p0 = k + ((w[1] + w[3]) << 13), p2 = k + ((w[5] - w[3]) << 13);
        const WrappingInt p1 = (w[1] - w[3] - w[5]) << 13;
        out[0] = LimitRange((t10 + p0) >> 18);
        out[5] = LimitRange((t10 - p0) >> 18);
        out[1] = LimitRange((t11 + p1) >> 18);
        out[4] = LimitRange((t11 - p1) >> 18);
        out[2] = LimitRange((t12 + p2) >> 18);
        out[3] = LimitRange((t12 - p2) >> 18);
        out += step;
    }
}

} // namespace JexJPEG::Impl
