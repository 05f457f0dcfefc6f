#include "IntelVPL/IntelPlatform.h"

#include <gtest/gtest.h>

using namespace Wendrix;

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
