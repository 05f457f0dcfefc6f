#include "Encoder/ForwardTransform.h"
#include "Encoder/LevelCoder.h"
#include "Sources/RgbKernels.h"

#include <Processor/InstructionSet.h>

#include <cstdlib>
#include <gtest/gtest.h>
#include <string_view>

using namespace ProResEncoder;

TEST(InstructionSet, TheWidestAllowedFormsRun) {
    const bool isWide = Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2;
    const char* const limit = std::getenv("WENDRIX_INSTRUCTION_SET");
    if (limit && std::string_view(limit) == "SSE2") {
        EXPECT_FALSE(isWide);
    }
    EXPECT_EQ(&GetBlockKernels(), isWide ? &kBlockKernelsAVX2 : &kBlockKernelsSSE2);
    EXPECT_EQ(&GetLevelCoder(), isWide ? &kLevelCoderAVX2 : &kLevelCoderSSE2);
    EXPECT_EQ(&GetRgbKernels(), isWide ? &kRgbKernelsAVX2 : &kRgbKernelsSSE2);
}
