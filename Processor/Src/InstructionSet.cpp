#include "Processor/InstructionSet.h"

#include <cstdlib>
#include <string_view>

namespace Processor {

namespace {

bool IsLimitedTo(std::string_view name) {
    const char* const limit = std::getenv("WENDRIX_INSTRUCTION_SET");
    return limit && limit == name;
}

InstructionSet FindInstructionSet() {
    if (IsLimitedTo("SSE2"))
        return InstructionSet::SSE2;
    const bool hasAVX2 = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2") &&
                         __builtin_cpu_supports("popcnt");
    return hasAVX2 ? InstructionSet::AVX2 : InstructionSet::SSE2;
}

} // namespace

InstructionSet AvailableInstructionSet() {
    static const InstructionSet available = FindInstructionSet();
    return available;
}

// The first processors with AVX-512 slow down for it; they lack VBMI.
bool HasFastAVX512() {
    static const bool hasIt =
        !IsLimitedTo("AVX2") && __builtin_cpu_supports("avx512f") &&
        __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512dq") &&
        __builtin_cpu_supports("avx512vl") && __builtin_cpu_supports("avx512vbmi") &&
        __builtin_cpu_supports("avx512vbmi2");
    return hasIt;
}

} // namespace Processor
