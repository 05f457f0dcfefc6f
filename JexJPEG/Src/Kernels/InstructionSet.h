// Which vector code may run. SSE2 is the floor; wider forms give the same results.
#pragma once

namespace JexJPEG::Impl {

enum class InstructionSet { SSE2, AVX2 };

// The widest set of this processor, asked once.
InstructionSet AvailableInstructionSet();

} // namespace JexJPEG::Impl
