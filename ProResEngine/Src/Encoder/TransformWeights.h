// The numbers of the forward transform's row pass.
#pragma once

#include "Syntax/TransformConstants.h"

#include <cstdint>

namespace ProResTransform {

inline constexpr int kRowShift = 18;
inline constexpr int32_t kHalf = 1 << (kRowShift - 1);
inline constexpr int32_t kHalves[4] = {kHalf, kHalf, kHalf, kHalf};

// Each F[v][0] also gets back what the truncating products of the column pass take from it on
// average.
inline constexpr int32_t kFirstRounding[8] = {kHalf, 330955, 216699, 28439,
                                              kHalf, 79581,  216699, 149153};

// Weights of the row pass. A lane holds two pairs twice, (s0 s1)(d0 d1) or (s2 s3)(d2 d3), with
// s = x + mirrored x and d = x - mirrored x.
struct alignas(16) RowPairWeights {
    int16_t low01[8]; // for outputs 0 to 3
    int16_t low23[8];
    int16_t high01[8]; // for outputs 4 to 7
    int16_t high23[8];
    int32_t lowRounding[4];
};

constexpr RowPairWeights MakeRowPairWeights(int row) {
    const int rowClass = kRowClass[row];
    const int16_t(&weights)[8] = kRowWeights[rowClass];
    const auto w = [&](int k) { return k < 0 ? int16_t(-weights[-k]) : weights[k]; };
    const int16_t w0 = weights[0];
    // Rows without a scale factor balance the rounding of the last two terms.
    const int16_t up = int16_t(w0 + (rowClass == 0)), down = int16_t(w0 - (rowClass == 0));
    return {
        {w0, up, w(1), w(3), w(2), w(6), w(3), w(-7)},
        {w0, down, w(5), w(7), w(-6), w(-2), w(-1), w(-5)},
        {w0, int16_t(-up), w(5), w(-1), w(6), w(-2), w(7), w(-5)},
        {int16_t(-w0), down, w(7), w(3), w(2), w(-6), w(3), w(-1)},
        {kFirstRounding[row], kHalf, kHalf, kHalf},
    };
}

inline constexpr RowPairWeights kRowPairWeights[8] = {
    MakeRowPairWeights(0), MakeRowPairWeights(1), MakeRowPairWeights(2), MakeRowPairWeights(3),
    MakeRowPairWeights(4), MakeRowPairWeights(5), MakeRowPairWeights(6), MakeRowPairWeights(7)};

} // namespace ProResTransform
