#include "Processor/InstructionSet.h"

#include <cstdlib>
#include <string_view>

namespace Processor {

namespace {

InstructionSet FindInstructionSet() {
    const char* const limit = std::getenv("WENDRIX_INSTRUCTION_SET");
    if (limit && std::string_view(limit) == "SSE2")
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

} // namespace Processor
