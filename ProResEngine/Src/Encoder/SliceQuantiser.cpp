/*
 * Turns coefficients into levels by multiplying with reciprocals instead of dividing.
 * ScaleQuantMatrices has to prepare a worker's state for the slice's scale, matrix and scan before
 * QuantiseSlice reads it. The state remembers what it was made for, so slices in succession with
 * the same quantiser share the work.
 */
#include "Encoder/SliceQuantiser.h"

#include "Encoder/ForwardTransform.h"
#include "Syntax/Macroblock.h"
#include "Syntax/Quantisation.h"

#include <algorithm>

using namespace ProResCodec;

void ProResEncoder::ScaleQuantMatrices(ProResQuantState& state, int32_t scale, int32_t matrixIndex,
                                       const uint8_t* scan) {
    // The scan is compared by address, not by content. A new state has scale 0 and index -1, so
    // that its first real request fills it.
    if (state.cachedScale == scale && state.cachedMatrixIndex == matrixIndex &&
        state.cachedScan == scan)
        return;
    const auto fill = [&](int16_t(&reciprocals)[64], const QuantMatrix& matrix) {
        for (int i = 0; i < 64; ++i) {
            const uint8_t weight = matrix[scan[i]];
            // Weight 4 at scale 2 gives 32768 / 8 = 4096. A product of 1 would give 32768, one
            // more than int16_t holds, hence the limit. The reciprocal 0 makes every level of a
            // dropped coefficient 0.
            const int32_t quotient = int32_t(32768.0f / float(weight * scale));
            reciprocals[i] =
                weight == kDroppedCoefficient ? int16_t(0) : int16_t(std::min(quotient, 32767));
        }
    };
    fill(state.lumaReciprocals, *kLumaMatrices[matrixIndex]);
    fill(state.chromaReciprocals, *kChromaMatrices[matrixIndex]);
    state.cachedScale = scale;
    state.cachedMatrixIndex = matrixIndex;
    state.cachedScan = scan;
}

namespace {

// Kept coefficients come from memory: the next slice's, which lie behind these, are on their way
// while this one is coded.
void PrefetchNextSlice(const ProResSliceRecord& slice) {
    constexpr uint32_t kCacheLine = 64 / sizeof(int16_t);
    const int16_t* const next = slice.coefficients + CoefficientCount(slice);
    // Assumes that the next slice is as large as this one. Behind the last slice the addresses are
    // of no use, but a prefetch is a hint and doesn't fault.
    for (uint32_t i = 0; i < CoefficientCount(slice); i += kCacheLine)
        __builtin_prefetch(next + i, 0, 2);
}

} // namespace

void ProResEncoder::QuantiseSlice(const ProResQuantState& state, const ProResSliceRecord& slice,
                                  int16_t* levels) {
    const auto quantise = GetBlockKernels().quantise;
    if (slice.coefficients == slice.keptCoefficients)
        PrefetchNextSlice(slice);
    const int16_t* coefficients = slice.coefficients;
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        // With 8 macroblocks of 4:2:2 the planes have 32, 16 and 16 blocks, so Cb starts at value
        // 2048 and Cr at 3072.
        const uint32_t blocks = BlockCount(slice, plane);
        quantise(coefficients, blocks,
                 plane == kPlaneY ? state.lumaReciprocals : state.chromaReciprocals, levels);
        coefficients += blocks * kBlockSamples;
        levels += blocks * kBlockSamples;
    }
}
