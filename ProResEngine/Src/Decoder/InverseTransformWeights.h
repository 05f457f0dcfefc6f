// The numbers of the row pass, which comes first and prepares the column pass, for all forms.
#pragma once

#include "Syntax/TransformConstants.h"

#include <cstdint>
#include <cstring>

namespace ProResTransform {

inline constexpr int kInverseRowShift = 14;

struct InverseRowPass {
    uint8_t rowClass;
    // Gives back what the truncating products of the column pass take on average.
    int32_t rounding;
};

// By the number of rows.
template<int Height>
inline constexpr InverseRowPass kInverseRowPasses[Height] = {};
template<>
inline constexpr InverseRowPass kInverseRowPasses<8>[8] = {
    {0, 8192}, {1, 23212}, {2, 18081}, {3, 13635}, {0, 8192}, {3, 3637}, {2, 4096}, {1, 2988}};
template<>
inline constexpr InverseRowPass kInverseRowPasses<4>[4] = {
    {0, 0}, {2, 18081}, {0, 8192}, {2, 4096}};

// What coefficient k adds to sample n, for rows of 8, 4 or 2.
template<int Width>
constexpr int16_t InverseRowWeight(int rowClass, int n, int k) {
    const int16_t(&weights)[8] = kRowWeights[rowClass];
    const int sixteenths = (2 * n + 1) * k * (8 / Width) % 32; // of pi
    const int folded = sixteenths > 16 ? 32 - sixteenths : sixteenths;
    return folded > 8 ? int16_t(-weights[16 - folded]) : weights[folded];
}

// ---- As vectors take them ----

// The weights of two coefficients for four samples.
struct alignas(16) WeightPairs {
    int16_t values[8];
};

template<int Width>
constexpr WeightPairs MakeWeightPairs(int rowClass, int first, int second) {
    WeightPairs pairs = {};
    for (int i = 0; i < 8; ++i)
        pairs.values[i] = InverseRowWeight<Width>(rowClass, i / 2, i % 2 ? second : first);
    return pairs;
}

// Samples 4 to 7 mirror 0 to 3: even coefficients add, odd ones subtract.
struct RowPairs8 {
    WeightPairs even02, even46, odd13, odd57;
    constexpr explicit RowPairs8(int rowClass)
        : even02(MakeWeightPairs<8>(rowClass, 0, 2)), even46(MakeWeightPairs<8>(rowClass, 4, 6)),
          odd13(MakeWeightPairs<8>(rowClass, 1, 3)), odd57(MakeWeightPairs<8>(rowClass, 5, 7)) {}
};
inline constexpr RowPairs8 kRowPairs8[4] = {RowPairs8(0), RowPairs8(1), RowPairs8(2), RowPairs8(3)};

struct RowPairs4 {
    WeightPairs first01, last23;
    constexpr explicit RowPairs4(int rowClass)
        : first01(MakeWeightPairs<4>(rowClass, 0, 1)), last23(MakeWeightPairs<4>(rowClass, 2, 3)) {}
};
inline constexpr RowPairs4 kRowPairs4[4] = {RowPairs4(0), RowPairs4(1), RowPairs4(2), RowPairs4(3)};

// The matrix entries of a narrow block, closed up; a block of four samples has them twice.
template<int Width, int Height>
struct alignas(16) BlockSteps {
    static constexpr int kCount = Width * Height < 8 ? 8 : Width * Height;
    uint16_t values[kCount];
    explicit BlockSteps(const uint16_t* matrix) {
        for (int i = 0; i < kCount; i += Width)
            std::memcpy(values + i, matrix + i / Width % Height * 8, Width * sizeof(uint16_t));
    }
};

} // namespace ProResTransform
