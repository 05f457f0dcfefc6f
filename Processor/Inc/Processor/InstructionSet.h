// Which vector code may run. SSE2 is the floor; wider forms give the same results.
#pragma once

namespace Processor {

enum class InstructionSet {
    SSE2,
    AVX2, // with BMI2 and POPCNT
};

// The widest set that kernels may use, asked once a process: the processor's, or SSE2 where the
// environment has WENDRIX_INSTRUCTION_SET=SSE2.
InstructionSet AvailableInstructionSet();

// Whether kernels of AVX2 may have a form for AVX-512 (F, BW, DQ, VL, VBMI, VBMI2) as well: it
// gives the same results. False where the processor slows down for it, and where the environment
// has WENDRIX_INSTRUCTION_SET=AVX2.
bool HasFastAVX512();

} // namespace Processor
