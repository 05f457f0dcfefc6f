// Quantises the transformed coefficients of a slice.
#pragma once

#include "Encoder/SliceRecord.h"

#include <cstdint>

// A worker's quantisation matrices in coding order, scaled for the last slice it had.
struct ProResQuantState {
    int16_t lumaReciprocals[64] = {};
    int16_t chromaReciprocals[64] = {};
    int32_t cachedScale = 0;
    int32_t cachedMatrixIndex = -1;
    const uint8_t* cachedScan = nullptr;
};

namespace ProResEncoder {

void ScaleQuantMatrices(ProResQuantState& state, int32_t scale, int32_t matrixIndex,
                        const uint8_t* scan);

// `levels` takes (blocksPerMacroblock * 64) << log2Width values, at most kMaxSliceCoefficients.
// They lie as the slice's coefficients do.
void QuantiseSlice(const ProResQuantState& state, const ProResSliceRecord& slice, int16_t* levels);

} // namespace ProResEncoder
