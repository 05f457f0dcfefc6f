// Dequantisation and inverse DCT of one 8 x 8 block, at full or reduced size.
//
// Samples leave as centred eighths: v stands for the sample 128 + v / 8.
#pragma once

#include <Processor/InstructionSet.h>

#include <cstddef>
#include <cstdint>

namespace JexJPEG::Impl {

// A quantisation table as the transforms multiply with it, by natural position (8 * row + column).
struct DequantTable {
    // Table value times AAN factor, 16 fraction bits; and the same number in two parts,
    // high * 65536 + low, for processors that multiply 16 bits at a time.
    alignas(32) int32_t scaled[64];
    alignas(16) int16_t scaledLow[64];
    alignas(16) int16_t scaledHigh[64];
    // The plain table values, for the reduced sizes.
    uint16_t values[64];
};

// Coefficients are in natural order. Writes row r, column c to out[r * step + c]; step may be
// negative.
using InverseDCT = void (*)(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                            const DequantTable& table);

// The full-size transforms of one instruction set. Those for a corner read only the top-left 4 x 4
// or 2 x 2 coefficients.
struct InverseDCTTable {
    InverseDCT full;
    InverseDCT corner4;
    InverseDCT corner2;
};
extern const InverseDCTTable kInverseDCTScalar;
extern const InverseDCTTable kInverseDCTSSE2; // equal but for single units from the 4 x 4 corner
extern const InverseDCTTable kInverseDCTAVX2; // equal to those for SSE2
// For SSE2. Its second stage has 16 bits, which costs a few units of accuracy.
extern const InverseDCTTable kInverseDCTFast16;

// What the decode options ask for.
const InverseDCTTable&
ChooseInverseDCT(bool vectorKernels, bool fastTransform,
                 Processor::InstructionSet available = Processor::AvailableInstructionSet());

// Two blocks at once, equal to TransformBlock with the transforms for SSE2 and AVX2.
struct BlockPair {
    const int16_t* coefficients[2];
    int32_t counts[2]; // coefficients at zigzag positions from there on are zero
};
// The second block's samples stand beside the first one's, from out + 8 on.
using InverseDCTPair = void (*)(int16_t* out, ptrdiff_t step, const BlockPair& blocks,
                                const DequantTable& table);
void IDCTPairAVX512(int16_t* out, ptrdiff_t step, const BlockPair& blocks,
                    const DequantTable& table);

// Low frequencies to fewer samples, the same for every instruction set.
void IDCTReduced6x6(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                    const DequantTable& table);
void IDCTReduced4x4(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                    const DequantTable& table);
void IDCTReduced2x2(int16_t* out, const int16_t* coefficients, ptrdiff_t step,
                    const DequantTable& table);

// One block with the cheapest transform that serves it. It becomes size x size samples: 8, 6, 4, 2,
// or 1 for the DC coefficient alone. Coefficients at zigzag positions from "count" on are zero.
void TransformBlock(const InverseDCTTable& transforms, int size, int16_t* out,
                    const int16_t* coefficients, ptrdiff_t step, const DequantTable& table,
                    int32_t count);

} // namespace JexJPEG::Impl
