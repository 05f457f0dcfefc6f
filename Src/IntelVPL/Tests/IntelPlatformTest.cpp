#include "IntelVPL/IntelPlatform.h"

#include "IntelVPL/EncodingPipeline.h"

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

TEST(IntelPlatform, HardwareIsAvailableWhereASessionOpens) {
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
    EXPECT_EQ(Ask(1), 0u);
    EXPECT_EQ(Ask(), 0u);
    EXPECT_EQ(Calls::CallCount("MFXInitialize"), 0u);

    CEncodingPipeline::ForgetModeAvailability();
    Calls::Fail("MFXInitialize", {.count = Calls::kEvery});
    EXPECT_EQ(Ask(), 0u);
    Calls::Reset();
}

TEST(IntelPlatform, HasAName) {
    EXPECT_STREQ(PlatformCodeNameToString(7), "SKYLAKE");
    EXPECT_STREQ(PlatformCodeNameToString(40), "Tiger Lake");
    for (const uint16_t unknown : {0, 12, 30, 42})
        EXPECT_STREQ(PlatformCodeNameToString(unknown), "Unknown platform");
    mfxVideoParam parameters{};
    parameters.mfx.CodecId = MFX_CODEC_MPEG2;
    EXPECT_STREQ(CodecIdToString(parameters), "Unknown Codec");
}

TEST(IntelPlatform, OldRuntimesDontKnowThem) {
    EXPECT_FALSE(IntelVPL::KnowsPlatforms({{.Minor = 18, .Major = 1}}));
    EXPECT_TRUE(IntelVPL::KnowsPlatforms({{.Minor = 19, .Major = 1}}));
    EXPECT_TRUE(IntelVPL::KnowsPlatforms({{.Minor = 0, .Major = 2}}));
}
