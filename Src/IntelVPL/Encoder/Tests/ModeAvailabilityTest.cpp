/*
 * Checks how the pipeline answers whether hardware encoding is available. The answer is kept for
 * the whole process, so each part begins with ForgetModeAvailability; without it, the earlier
 * answer would hide a change of the machine.
 */
#include "IntelVPL/Encoder/EncodingPipeline.h"

#include <Calls/Calls.h>
#include <VPLRuntime/IntelMachine.h>

#include <gtest/gtest.h>

using namespace Wendrix;

namespace {

constexpr uint32_t kHardware = 2;

uint32_t Ask(uint32_t implementation = kHardware) {
    return CEncodingPipeline::GetModeAvailabilityOnCurrentDevice(implementation, D3D11_MEMORY);
}

} // namespace

TEST(ModeAvailability, HardwareIsAvailableWhereASessionOpens) {
    CEncodingPipeline::ForgetModeAvailability();
    EXPECT_EQ(Ask(), 0u);
    const VPLRuntime::IntelMachine machine;
    EXPECT_EQ(Ask(), 0u); // the first answer holds
    CEncodingPipeline::ForgetModeAvailability();
    EXPECT_EQ(Ask(), kHardware);
    EXPECT_EQ(Ask(1), kHardware);
    EXPECT_EQ(Calls::AliveCount("VPL session"), 0);

    CEncodingPipeline::ForgetModeAvailability();
    Calls::Reset();
    // Unlike above, nothing is remembered now, and asking for 1 gives 0 without opening a session.
    // That answer is kept too, so the hardware question after it doesn't reach MFXInitialize
    // either.
    EXPECT_EQ(Ask(1), 0u);
    EXPECT_EQ(Ask(), 0u);
    EXPECT_EQ(Calls::CallCount("MFXInitialize"), 0u);

    CEncodingPipeline::ForgetModeAvailability();
    Calls::Fail("MFXInitialize", {.count = Calls::kEvery});
    EXPECT_EQ(Ask(), 0u);
    Calls::Reset();
}
