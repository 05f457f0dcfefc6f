// The forward transform and the quantiser of one 8 x 8 block in raster order. No alignment needed.
#pragma once

#include <cstdint>

namespace ProResEncoder {

// Half the orthonormal DCT of centred 12-bit samples; source and destination may be the same block.
void ForwardDct8x8(const int16_t* source, int16_t* destination);

// Levels come out as 2 * magnitude + sign (1: negative). A reciprocal is 32768 / step, 0 drops the
// coefficient.
void QuantiseBlock(const int16_t* coefficients, int16_t* levels, const int16_t* reciprocal);

// The forms behind the two.
struct BlockKernels {
    void (*transform)(const int16_t* source, int16_t* destination);
    void (*quantise)(const int16_t* coefficients, int16_t* levels, const int16_t* reciprocal);
};
extern const BlockKernels kBlockKernelsSSE2;
extern const BlockKernels kBlockKernelsAVX2;

// Those for this processor, asked once.
const BlockKernels& GetBlockKernels();

} // namespace ProResEncoder
