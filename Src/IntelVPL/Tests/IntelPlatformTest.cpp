#include "IntelVPL/IntelPlatform.h"

#include "IntelVPL/EncodingPipeline.h"

#include <Calls/Calls.h>
#include <VPLRuntime/IntelMachine.h>

#include <gtest/gtest.h>

#include <cstdlib>

using namespace Wendrix;

namespace {

constexpr uint32_t kHardware = 2;

uint32_t Ask(uint32_t implementation = kHardware) {
    return CEncodingPipeline::GetModeAvailabilityOnCurrentDevice(implementation, D3D11_MEMORY);
}

// The first answer holds for a process: each case has one of its own.
template<class Function>
void ExpectInOwnProcess(const Function& isTrue) {
    EXPECT_EXIT(std::_Exit(isTrue() ? EXIT_SUCCESS : EXIT_FAILURE),
                testing::ExitedWithCode(EXIT_SUCCESS), "");
}

} // namespace

TEST(IntelPlatform, HardwareIsAvailableWhereASessionOpens) {
    ExpectInOwnProcess([] { return Ask() == 0; });
    ExpectInOwnProcess([] {
        const VPLRuntime::IntelMachine machine;
        return Ask() == kHardware && Ask(1) == kHardware && Calls::AliveCount("VPL session") == 0;
    });
    ExpectInOwnProcess([] {
        const VPLRuntime::IntelMachine machine;
        return Ask(1) == 0 && Ask() == 0 && Calls::CallCount("MFXInitialize") == 0;
    });
    ExpectInOwnProcess([] {
        const VPLRuntime::IntelMachine machine;
        Calls::Fail("MFXInitialize", {.count = Calls::kEvery});
        return Ask() == 0;
    });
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
