// A fixture for what every form of a kernel family has to pass.
#pragma once

#include <Processor/InstructionSet.h>

#include <gtest/gtest.h>

#include <ostream>

namespace Processor {

inline void PrintTo(InstructionSet set, std::ostream* stream) {
    *stream << (set == InstructionSet::SSE2 ? "SSE2" : "AVX2");
}

} // namespace Processor

class KernelForms : public testing::TestWithParam<Processor::InstructionSet> {
protected:
    void SetUp() override {
        if (GetParam() > Processor::AvailableInstructionSet())
            GTEST_SKIP() << "AVX2 may not run here";
    }

    template<typename Kernels>
    static const Kernels& Select(const Kernels& sse2, const Kernels& avx2) {
        return GetParam() == Processor::InstructionSet::AVX2 ? avx2 : sse2;
    }
};

// Of a fixture derived from KernelForms, one a file.
#define INSTANTIATE_KERNEL_FORMS(Fixture)                                                          \
    INSTANTIATE_TEST_SUITE_P(                                                                      \
        Forms, Fixture,                                                                            \
        testing::Values(Processor::InstructionSet::SSE2, Processor::InstructionSet::AVX2),         \
        testing::PrintToStringParamName())
