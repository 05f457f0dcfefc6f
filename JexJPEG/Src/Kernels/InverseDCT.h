// Dequantisation and inverse DCT of one 8 x 8 block, at full or reduced size.
//
// Samples leave as centred eighths: v stands for the sample 128 + v / 8.
#pragma once

#include "Kernels/InstructionSet.h"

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

// The decoder's inverse-DCT entry. Writes row r, column c to out[r * step + c]; step may be
// negative. Coefficients are in natural order; those at zigzag positions from "count" on are zero.
// The reduction factors are (1, 1) for 8 x 8 samples, (2, 2) for 4 x 4, (4, 4) for 2 x 2, any
// other pair for 6 x 6; the rows of a reduced block lie step / 2, step / 4 or step * 3 / 4 apart.
using IDCTEntry = void (*)(int16_t* out, const int16_t* coefficients, int32_t step,
                           const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                           uint16_t verticalReduction);

void IDCTDispatchScalar(int16_t* out, const int16_t* coefficients, int32_t step,
                        const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                        uint16_t verticalReduction);
// Equal to the scalar family but for single units from the 4 x 4 corner.
void IDCTDispatchVector(int16_t* out, const int16_t* coefficients, int32_t step,
                        const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                        uint16_t verticalReduction);
void IDCTDispatchVectorAVX2(int16_t* out, const int16_t* coefficients, int32_t step,
                            const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                            uint16_t verticalReduction);
// Its second stage has 16 bits, which costs a few units of accuracy.
void IDCTDispatchFast16(int16_t* out, const int16_t* coefficients, int32_t step,
                        const DequantTable& table, int32_t count, uint16_t horizontalReduction,
                        uint16_t verticalReduction);

// The entry that the decode options ask for.
IDCTEntry SelectIDCTEntry(bool vectorKernels, bool fastTransform,
                          InstructionSet available = AvailableInstructionSet());

// The sample of a block of which only the DC coefficient counts.
int16_t DCOnlySample(int16_t dc, const DequantTable& table);

// The transforms behind the entries. The corner forms read only the top-left 4 x 4 or 2 x 2
// coefficients.
using IDCTKernel = void (*)(int16_t* out, const int16_t* coefficients, int32_t step,
                            const DequantTable& table);

void IDCT8x8(int16_t* out, const int16_t* coefficients, int32_t step, const DequantTable& table);
void IDCT8x8Corner4(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table);
void IDCT8x8Corner2(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table);

void IDCT8x8Vector(int16_t* out, const int16_t* coefficients, int32_t step,
                   const DequantTable& table);
void IDCT8x8VectorCorner4(int16_t* out, const int16_t* coefficients, int32_t step,
                          const DequantTable& table);
void IDCT8x8VectorCorner2(int16_t* out, const int16_t* coefficients, int32_t step,
                          const DequantTable& table);

void IDCT8x8VectorAVX2(int16_t* out, const int16_t* coefficients, int32_t step,
                       const DequantTable& table);
void IDCT8x8VectorCorner4AVX2(int16_t* out, const int16_t* coefficients, int32_t step,
                              const DequantTable& table);
void IDCT8x8VectorCorner2AVX2(int16_t* out, const int16_t* coefficients, int32_t step,
                              const DequantTable& table);

void IDCT8x8Fast16(int16_t* out, const int16_t* coefficients, int32_t step,
                   const DequantTable& table);
void IDCT8x8Fast16Corner4(int16_t* out, const int16_t* coefficients, int32_t step,
                          const DequantTable& table);
void IDCT8x8Fast16Corner2(int16_t* out, const int16_t* coefficients, int32_t step,
                          const DequantTable& table);

// Every family uses the same reduced sizes.
void IDCTReduced4x4(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table);
void IDCTReduced2x2(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table);
void IDCTReduced6x6(int16_t* out, const int16_t* coefficients, int32_t step,
                    const DequantTable& table);

} // namespace JexJPEG::Impl
