/*
 * Checks the defaults that an encode starts from, and the small helpers of the trace. Tables hold
 * inputs with their expected results: bit rates, frame rates as ratios, and the API version that
 * features need. The tests share no state and can run in any order.
 */
#include "IntelVPL/Encoder/EncodeDefaults.h"

#include "Wendrix/VPLTrace.h"

#include <gtest/gtest.h>

#include <limits>
#include <sstream>

using namespace Wendrix;

// Target usage 1 gives a third more than 4, and 7 a third less: 5009 and 2504 against 3757. For
// HEVC, eight times the pixels a second at usage 1 gives 45000 * 8 * 4 / 3 = 480000. No pixels or
// no frames give 0, and a rate too large for 32 bits stops at their maximum.
TEST(EncodeDefaults, RateFollowsPixelsAndTargetUsage) {
    const struct {
        uint32_t codec, targetUsage;
        int32_t width, height;
        double frameRate;
        uint32_t kbps;
    } cases[] = {
        {MFX_CODEC_AVC, 4, 1920, 1080, 30, 3757},
        {MFX_CODEC_AVC, 1, 1920, 1080, 30, 5009},
        {MFX_CODEC_AVC, 7, 1920, 1080, 30, 2504},
        {MFX_CODEC_AVC, 4, 176, 144, 30, 168}, // exactly on a point
        {MFX_CODEC_AVC, 1, 352, 288, 15, 483}, // between two
        {MFX_CODEC_HEVC, 4, 1920, 1080, 30, 45000},
        {MFX_CODEC_HEVC, 1, 3840, 2160, 60, 480000}, // more than 16 bits hold
        {MFX_CODEC_HEVC, 1, 1920, 1080, 0, 0},
        {MFX_CODEC_HEVC, 1, 0, 1080, 30, 0},
        {MFX_CODEC_HEVC, 1, 65534, 65534, 1e9, std::numeric_limits<uint32_t>::max()},
    };
    for (const auto& rate : cases)
        EXPECT_EQ(CalculateDefaultBitrate(rate.codec, rate.targetUsage, rate.width, rate.height,
                                          rate.frameRate),
                  rate.kbps)
            << rate.width << " x " << rate.height << ", target usage " << rate.targetUsage;
}

// The NTSC rates get 1001 as denominator and 25 gets 1. The others are counted in ten-thousandths
// and not reduced: 12.5 becomes 125000 / 10000.
TEST(EncodeDefaults, FrameRatesBecomeRatios) {
    const struct {
        double rate;
        uint32_t numerator, denominator;
    } cases[] = {{29.97, 30000, 1001}, {25, 25, 1},           {23.976, 24000, 1001},
                 {59.94, 60000, 1001}, {12.5, 125000, 10000}, {0.1, 1000, 10000},
                 {0.002, 20, 10000}};
    for (const auto& one : cases) {
        uint32_t numerator = 0, denominator = 0;
        EXPECT_EQ(ConvertFrameRate(one.rate, &numerator, &denominator), MFX_ERR_NONE);
        EXPECT_EQ(std::pair(numerator, denominator), std::pair(one.numerator, one.denominator))
            << one.rate;
    }
    // Still 7 at the end, so no refused call has written to its outputs, not even the one with a
    // single null pointer.
    uint32_t unused = 7;
    for (const double rate : {0.0, -25.0, 1e9, std::numeric_limits<double>::quiet_NaN()})
        EXPECT_EQ(ConvertFrameRate(rate, &unused, &unused), MFX_ERR_UNSUPPORTED) << rate;
    EXPECT_EQ(ConvertFrameRate(25, nullptr, &unused), MFX_ERR_NULL_PTR);
    EXPECT_EQ(unused, 7u);
}

// A combination needs the highest version among its features: view output with JPEG encoding gives
// 1.6, and nothing special gives 1.1.
TEST(EncodeDefaults, LaterFeaturesNeedLaterVersions) {
    const std::pair<ApiFeatures, int> cases[] = {
        {{}, 1},
        {{.multiView = true}, 3},
        {{.multiView = true, .viewOutput = true}, 4},
        {{.viewOutput = true, .jpegEncoding = true}, 6},
        {{.jpegEncoding = true, .lookAhead = true}, 7},
    };
    for (const auto& [features, minor] : cases) {
        EXPECT_EQ(GetMinimalApiVersion(features).Major, 1);
        EXPECT_EQ(GetMinimalApiVersion(features).Minor, minor);
    }
}

TEST(VPLTrace, GivesNames) {
    std::wostringstream text;
    // Levels 5 and 0x80000000 have no name and add just their blank, hence three blanks after
    // DEBUG.
    for (const uint32_t level : {0u, 1u, 2u, 3u, 4u, 5u, 0x80000000u})
        text << VplTraceLevel(level) << L' ';
    EXPECT_EQ(text.str(), L"CRITICAL ERROR WARNING INFO DEBUG   ");
    EXPECT_EQ(vpl_trace_get_level(), 3);

    // Either kind of slash separates, and the last one counts. A path that ends in one leaves an
    // empty name.
    EXPECT_EQ(NoFullPath(u"X:/dir\\file.h264"), u"file.h264");
    EXPECT_EQ(NoFullPath(u"file.h264"), u"file.h264");
    EXPECT_EQ(NoFullPath(u"dir\\"), u"");
    EXPECT_EQ(NoFullPath(u""), u"");
}
