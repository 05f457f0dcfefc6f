#include "Hardware/HWDecoderSlot.h"
#include "Wendrix/HWDecoderLimits.h"

#include <Dravik/SoftwareDevice.h>
#include <quonappsupport/feature.h>

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace Wendrix;
using Hardware::HWDecoderSlot;

TEST(HWDecoderLimits, NeverMoreThanTheLimitUnderLoad) {
    constexpr int kLimit = 8;
    std::atomic<int> holders{0}, mostHolders{0}, taken{0};
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 32; ++i)
            threads.emplace_back([&, i] {
                for (int round = 0; round < 2000; ++round) {
                    const int amount = i % 4 == 0 ? 2 : 1;
                    auto slot = HWDecoderSlot::TryTake(CodecVendor::NVIDIA, true, kLimit, amount);
                    if (!slot)
                        continue;
                    ++taken;
                    const int now = ++holders;
                    int most = mostHolders;
                    while (most < now && !mostHolders.compare_exchange_weak(most, now))
                        ;
                    HWDecoderSlot moved = std::move(*slot);
                    --holders;
                }
            });
    }
    EXPECT_GT(taken, 0);
    EXPECT_LE(mostHolders, kLimit);
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::NVIDIA, true), 0);
}

TEST(HWDecoderLimits, SurplusDecrementsNeverLeaveACountBelowZero) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([] {
            for (int round = 0; round < 2000; ++round) {
                if (TryIncrementHWDecoderCount(CodecVendor::AMD, false, 0, 4))
                    DecrementHWDecoderCount(CodecVendor::AMD, false);
                DecrementHWDecoderCount(CodecVendor::AMD, false);
                EXPECT_GE(GetHWDecoderCount(CodecVendor::AMD, false), 0);
            }
        });
    threads.clear();
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::AMD, false), 0);
}

TEST(HWDecoderLimits, APlaceThatSomebodyElseGaveBackIsntSubtractedTwice) {
    HWDecoderSlot slot = HWDecoderSlot::Take(CodecVendor::Intel, true, 2);
    DecrementHWDecoderCount(CodecVendor::Intel, true);
    slot.Release();
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::Intel, true), 0);
}

TEST(HWDecoderLimits, CountsBySizeAndVendor) {
    EXPECT_TRUE(IsUHDResolution(3840, 2160));
    EXPECT_TRUE(IsUHDResolution(2160, 3840));
    EXPECT_FALSE(IsUHDResolution(3839, 3839));

    const HWDecoderSlot one = HWDecoderSlot::Take(CodecVendor::MainConcept, true);
    const auto two = HWDecoderSlot::TryTake(CodecVendor::MainConcept, true, 2);
    ASSERT_TRUE(two);
    EXPECT_FALSE(TryIncrementHWDecoderCount(CodecVendor::MainConcept, true, 2, 4));
    EXPECT_FALSE(CheckInstanceLimit(true, CodecVendor::MainConcept, 2, 4));
    EXPECT_TRUE(CheckInstanceLimit(false, CodecVendor::MainConcept, 2, 4));
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::MainConcept, true), 2);

    EXPECT_FALSE(CheckInstanceLimit(true, CodecVendor::Software, 8, 8));
    EXPECT_FALSE(TryIncrementHWDecoderCount(CodecVendor::Software, true, 8, 8));
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::Software, true), 0);
}

TEST(HWDecoderLimits, AMDLimitFollowsMemoryAndSwitch) {
    constexpr uint64_t kGiB = uint64_t(1) << 30;
    constexpr char kSwitch[] = "IncreaseAMDDecoderInstanceLimit";
    struct {
        uint64_t memory;
        int off, on;
    } const cases[] = {{4 * kGiB, 2, 2}, {4 * kGiB + 1, 3, 3}, {6 * kGiB - 1, 3, 3},
                       {6 * kGiB, 3, 8}, {6 * kGiB + 1, 4, 8}, {24 * kGiB, 4, 8}};
    EXPECT_EQ(GetMaxNumberOfUHDInstanceToUse(CodecVendor::AMD), 0);
    for (const auto& c : cases) {
        const auto device = Dravik::SoftwareDevice::Register(
            {.vendor = Dravik::DeviceVendor::AMD, .memorySize = c.memory});
        quonappsupport::feature::SetFeatureEnabled(kSwitch, false);
        EXPECT_EQ(GetMaxNumberOfUHDInstanceToUse(CodecVendor::AMD), c.off) << c.memory;
        quonappsupport::feature::SetFeatureEnabled(kSwitch, true);
        EXPECT_EQ(GetMaxNumberOfUHDInstanceToUse(CodecVendor::AMD), c.on) << c.memory;
        EXPECT_EQ(GetMaxNumberOfUHDInstanceToUse(CodecVendor::Intel), 0);
        EXPECT_EQ(GetMaxNumberOfUHDInstanceToUse(CodecVendor::Software), 0);
        device->Unregister();
    }
    quonappsupport::feature::SetFeatureEnabled(kSwitch, false);
}
