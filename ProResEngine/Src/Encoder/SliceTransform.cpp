/*
 * Lists where each block's samples lie and where its coefficients go, then transforms the blocks
 * in groups as large as the kernel takes. Samples come by macroblock, but coefficients leave by
 * plane, and within a plane by scan position: first that of all blocks, then the next. Slices too
 * narrow for the smallest kernel go through a buffer instead.
 */
#include "Encoder/SliceTransform.h"

#include "Syntax/Macroblock.h"

#include <algorithm>

using namespace ProResCodec;
using ProResEncoder::TransformedBlock;

namespace {

constexpr uint32_t kMaxBlocks = kMaxSliceCoefficients / kBlockSamples;

// By plane, in the order in which a plane codes them.
void ListBlocks(const ProResSliceRecord& slice, const int16_t* samples,
                TransformedBlock (&blocks)[kMaxBlocks]) {
    TransformedBlock* next = blocks;
    int16_t* coefficients = slice.coefficients;
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        const uint32_t count = BlockCount(slice, plane), inMacroblock = count >> slice.log2Width;
        // Cb starts at block 4 of a macroblock and Cr at block 5. In 4:2:2, Cr thus has blocks 5
        // and 7.
        const uint32_t first = plane == kPlaneY ? 0 : kLumaBlocks + plane - kPlaneCb;
        const uint32_t distance = plane == kPlaneY ? 1 : 2; // Cb and Cr alternate
        const int16_t* macroblock = samples + first * kBlockSamples;
        for (uint32_t i = 0; i < count; i += inMacroblock) {
            for (uint32_t j = 0; j < inMacroblock; ++j)
                *next++ = {macroblock + j * distance * kBlockSamples, coefficients + i + j, count};
            macroblock += slice.blocksPerMacroblock * kBlockSamples;
        }
        coefficients += count * kBlockSamples;
    }
}

// For planes of two or four blocks: eight at a time are transformed into memory of their own.
void TransformNarrowPlane(const TransformedBlock* blocks, uint32_t count,
                          const uint8_t* positions) {
    int16_t coefficients[8 * kBlockSamples];
    TransformedBlock repeated[8];
    // The kernel needs eight blocks, so two are repeated as 0, 1, 0, 1 and so on. Of every eight
    // results the first `count` are kept.
    for (uint32_t i = 0; i < 8; ++i)
        repeated[i] = {blocks[i % count].samples, coefficients + i, 8};
    ProResEncoder::kBlockKernelsSSE2.transform(repeated, positions);
    for (uint32_t position = 0; position < kBlockSamples; ++position)
        std::copy_n(coefficients + 8 * position, count, blocks->coefficients + count * position);
}

} // namespace

void ProResEncoder::TransformSlice(const BlockKernels& kernels, const ProResSliceRecord& slice,
                                   const int16_t* samples) {
    TransformedBlock blocks[kMaxBlocks];
    ListBlocks(slice, samples, blocks);
    uint8_t positions[kBlockSamples];
    // The inverse of the scan: if scan[5] is 9, positions[9] is 5, and the kernel can store
    // coefficient 9 directly in coding order.
    for (uint32_t i = 0; i < kBlockSamples; ++i)
        positions[slice.scan[i]] = uint8_t(i);

    // Only the last slices of a row are narrower than a group of blocks.
    const uint32_t lumaBlocks = BlockCount(slice, kPlaneY);
    if (lumaBlocks < kBlockKernelsSSE2.blockCount) {
        const TransformedBlock* plane = blocks;
        for (uint32_t i = 0; i < kPlaneCount; ++i) {
            const uint32_t count = BlockCount(slice, i);
            TransformNarrowPlane(plane, count, positions);
            plane += count;
        }
        return;
    }
    // A group may span two planes, but each half of it must stay within one, as a kernel takes one
    // address and step for each half. Two macroblocks of 4:2:2 have 8, 4 and 4 blocks: a group of
    // eight holds Cb and Cr in its halves, while one of 16 would mix them in its upper half.
    const BlockKernels& fitting = lumaBlocks < kernels.blockCount ? kBlockKernelsSSE2 : kernels;
    for (uint32_t i = 0; i < CoefficientCount(slice) / kBlockSamples; i += fitting.blockCount)
        fitting.transform(blocks + i, positions);
}
