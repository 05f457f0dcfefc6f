// A fixture for what every form of a kernel family has to pass.
#pragma once

#include <Processor/InstructionSet.h>

#include <gtest/gtest.h>

#include <ostream>

namespace Processor {

// GoogleTest finds this by argument-dependent lookup, so it has to lie in the namespace of the
// enum. The text also becomes the suffix of the test's name, where a hyphen or a space would not
// be accepted.
inline void PrintTo(InstructionSet set, std::ostream* stream) {
    *stream << (set == InstructionSet::SSE2 ? "SSE2" : "AVX2");
}

} // namespace Processor

class KernelForms : public testing::TestWithParam<Processor::InstructionSet> {
protected:
    // Relies on the enumerators rising with capability. A skip here also keeps the test body from
    // running, so no AVX2 code is reached on a machine without it.
    void SetUp() override {
        if (GetParam() > Processor::AvailableInstructionSet())
            GTEST_SKIP() << "AVX2 may not run here";
    }

    // Hands back a reference to one of its arguments, so the kernel tables have to outlive the
    // result.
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

// The same for families that have a form for AVX-512 as well.
enum class WideKernelForm { SSE2, AVX2, AVX512 };

inline void PrintTo(WideKernelForm form, std::ostream* stream) {
    // Indexed by the enumerator's value, so the names must stay in the order of the enum.
    static constexpr const char* kNames[] = {"SSE2", "AVX2", "AVX512"};
    *stream << kNames[int(form)];
}

class WideKernelForms : public testing::TestWithParam<WideKernelForm> {
protected:
    void SetUp() override {
        const bool hasAVX2 =
            Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2;
        // AVX-512 needs both conditions: without AVX2 it is skipped here, before HasFastAVX512()
        // is asked.
        if (GetParam() != WideKernelForm::SSE2 && !hasAVX2)
            GTEST_SKIP() << "AVX2 may not run here";
        if (GetParam() == WideKernelForm::AVX512 && !Processor::HasFastAVX512())
            GTEST_SKIP() << "AVX-512 may not run here";
    }

    template<typename Kernels>
    static const Kernels& Select(const Kernels& sse2, const Kernels& avx2, const Kernels& avx512) {
        // The order of the enum again: AVX512 has the value 2 and picks the third table.
        const Kernels* const forms[] = {&sse2, &avx2, &avx512};
        return *forms[int(GetParam())];
    }
};

#define INSTANTIATE_WIDE_KERNEL_FORMS(Fixture)                                                     \
    INSTANTIATE_TEST_SUITE_P(                                                                      \
        Forms, Fixture,                                                                            \
        testing::Values(WideKernelForm::SSE2, WideKernelForm::AVX2, WideKernelForm::AVX512),       \
        testing::PrintToStringParamName())
