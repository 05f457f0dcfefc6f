// Forward DCT and quantisation of 8 x 8 blocks, in place.
//
// Samples come as centred sixteenths: v stands for the sample 128 + v / 16, from -2048 to 2040. A
// block's 64 values stand row by row, and blocks one behind the other.
#pragma once

#include "Kernels/EncoderQuantTable.h"

#include <Processor/InstructionSet.h>

#include <cstddef>
#include <cstdint>

namespace JexJPEG::Impl {

// One accuracy and instruction set. A transform's coefficients are the DCT's times 8 and their AAN
// factors, and times this table's scale; quantising needs those of the same table.
struct ForwardDCTTable {
    void (*transformAndQuantize)(int16_t* blocks, size_t blockCount, const EncoderQuantTable&);
    void (*transform)(int16_t* blocks, size_t blockCount);
    void (*quantize)(int16_t* blocks, size_t blockCount, const EncoderQuantTable&);
    int32_t scale;
};
// Exact in 32 bits; all three are equal.
extern const ForwardDCTTable kForwardDCTScalar;
extern const ForwardDCTTable kForwardDCTSSE2;
extern const ForwardDCTTable kForwardDCTAVX2;
// In 16 bits, which costs a few units of accuracy; both are equal.
extern const ForwardDCTTable kForwardDCTFast16SSE2;
extern const ForwardDCTTable kForwardDCTFast16AVX2;

// What the encoder parameters ask for.
const ForwardDCTTable&
ChooseForwardDCT(bool vectorKernels, bool fastTransform,
                 Processor::InstructionSet available = Processor::AvailableInstructionSet());

} // namespace JexJPEG::Impl
