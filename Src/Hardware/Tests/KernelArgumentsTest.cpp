#include "Hardware/KernelArguments.h"

#include <Dravik/KernelArguments.h>

#include <gtest/gtest.h>

using namespace Wendrix;

TEST(KernelArguments, TheFirstFailureStays) {
    const auto arguments = std::make_shared<Dravik::KernelArguments>();
    int32_t status = -5;
    SetGPUKernelArgument(arguments, status, 1);
    EXPECT_EQ(status, -5);
    EXPECT_EQ(arguments->Count(), 0u);
    status = 0;
    SetGPUKernelArgument(arguments, status, 0x01020304);
    ASSERT_EQ(arguments->Count(), 1u);
    EXPECT_EQ(arguments->Get(0)[0], std::byte(4));
    SetGPUKernelArgument(nullptr, status, 1);
    EXPECT_EQ(status, 0);
}
