// The forward transform and the quantiser. Both leave a plane in coding order: all blocks of a scan
// position, then those of the next one. No alignment needed.
#pragma once

#include <cstdint>

namespace ProResEncoder {

// An 8 x 8 block of samples in raster order, and where its coefficients go.
struct TransformedBlock {
    const int16_t* samples;
    int16_t* coefficients; // the one of scan position 0
    uint32_t step;         // from a scan position to the next: the blocks of the plane
};

struct BlockKernels {
    // How many blocks `transform` takes at a time. The coefficients of each half of them stand side
    // by side in a plane.
    uint32_t blockCount;

    // Half the orthonormal DCT of centred 12-bit samples. `positions` has the scan position of each
    // coefficient in raster order.
    void (*transform)(const TransformedBlock* blocks, const uint8_t* positions);

    // The levels of a plane of 2 to 32 blocks, a power of two. They come out as 2 * magnitude +
    // sign (1: negative), with magnitudes up to 8192. A reciprocal, one for each scan position, is
    // 32768 / step; 0 drops the coefficient.
    void (*quantise)(const int16_t* coefficients, uint32_t blocks, const int16_t* reciprocals,
                     int16_t* levels);
};
extern const BlockKernels kBlockKernelsSSE2;
extern const BlockKernels kBlockKernelsAVX2;
extern const BlockKernels kBlockKernelsAVX512; // for Processor::HasFastAVX512()

// Those for this processor, asked once.
const BlockKernels& GetBlockKernels();

} // namespace ProResEncoder
