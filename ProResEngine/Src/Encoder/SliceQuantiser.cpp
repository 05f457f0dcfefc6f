#include "Encoder/SliceQuantiser.h"

#include "Encoder/ForwardTransform.h"
#include "Syntax/Macroblock.h"
#include "Syntax/Quantisation.h"

#include <algorithm>

using namespace ProResCodec;

void ProResEncoder::ScaleQuantMatrices(ProResQuantState& state, int32_t scale,
                                       int32_t matrixIndex) {
    if (state.cachedScale == scale && state.cachedMatrixIndex == matrixIndex)
        return;
    const auto fill = [scale](int16_t(&reciprocal)[64], const QuantMatrix& matrix) {
        for (int i = 0; i < 64; ++i) {
            const int32_t quotient = int32_t(32768.0f / float(matrix[i] * scale));
            reciprocal[i] =
                matrix[i] == kDroppedCoefficient ? int16_t(0) : int16_t(std::min(quotient, 32767));
        }
    };
    fill(state.lumaReciprocal, *kLumaMatrices[matrixIndex]);
    fill(state.chromaReciprocal, *kChromaMatrices[matrixIndex]);
    state.cachedScale = scale;
    state.cachedMatrixIndex = matrixIndex;
}

void ProResEncoder::QuantiseSlice(const ProResQuantState& state, const ProResSliceRecord& slice,
                                  int16_t* levels) {
    const auto quantise = GetBlockKernels().quantise;
    const int16_t* block = slice.coefficients;
    int16_t* luma = levels;
    int16_t* chroma = levels + ((kLumaBlocks * kBlockSamples) << slice.log2Width);
    for (uint32_t macroblock = 0; macroblock < 1u << slice.log2Width; ++macroblock)
        for (uint32_t i = 0; i < slice.blocksPerMacroblock; ++i, block += kBlockSamples) {
            int16_t*& next = i < kLumaBlocks ? luma : chroma;
            quantise(block, next, i < kLumaBlocks ? state.lumaReciprocal : state.chromaReciprocal);
            next += kBlockSamples;
        }
}
