#include "Kernels/InstructionSet.h"

namespace JexJPEG::Impl {

InstructionSet AvailableInstructionSet() {
    static const InstructionSet available =
        __builtin_cpu_supports("avx2") ? InstructionSet::AVX2 : InstructionSet::SSE2;
    return available;
}

} // namespace JexJPEG::Impl
