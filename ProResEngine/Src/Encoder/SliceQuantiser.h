// Quantises the transformed coefficients of a slice.
#pragma once

#include "Encoder/SliceRecord.h"

#include <cstdint>

// A worker's quantisation matrices, scaled for the last quantiser it used.
struct ProResQuantState {
    alignas(32) int16_t lumaReciprocal[64] = {};
    alignas(32) int16_t chromaReciprocal[64] = {};
    int32_t cachedScale = 0;
    int32_t cachedMatrixIndex = -1;
};

namespace ProResEncoder {

void ScaleQuantMatrices(ProResQuantState& state, int32_t scale, int32_t matrixIndex);

// `levels` takes (blocksPerMacroblock * 64) << log2Width values, at most kMaxSliceCoefficients.
void QuantiseSlice(const ProResQuantState& state, const ProResSliceRecord& slice, int16_t* levels);

} // namespace ProResEncoder
