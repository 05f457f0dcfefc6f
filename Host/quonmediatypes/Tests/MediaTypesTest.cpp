/*
 * Checks the time, rate and aspect conversions with tables of inputs and exact results. The cases
 * gather at the borders: halves, negative values, products beyond 64 bits, results that must be
 * clamped, and rates or ratios that count as none.
 */
#include "quonmediatypes/MediaTypes.h"

#include <gtest/gtest.h>

using namespace quonmediatypes;

namespace {

constexpr int64_t kMin = std::numeric_limits<int64_t>::min();
constexpr int64_t kMax = std::numeric_limits<int64_t>::max();

// The first four durations divide a second into well-known rates. 8475675676 is 29.97 rounded to
// whole ticks: only 4 divides both numbers, which leaves large ones. kMax - 1 is the longest
// duration that still is a rate, as kMax itself means none.
TEST(FrameRate, BecomesAnExactRatio) {
    struct Case {
        int64_t duration;
        Ratio ratio;
    };
    constexpr Case kCases[] = {
        {10160640000, {25, 1}},
        {10594584000, {24000, 1001}},
        {8475667200, {30000, 1001}},
        {4237833600, {60000, 1001}},
        {8475675676, {63504000000, 2118918919}}, // 29.97 in whole ticks
        {1, {kTicksPerSecond, 1}},
        {kMax - 1, {kTicksPerSecond / 6, (kMax - 1) / 6}},
        {kMax, {0, 1}},
        {0, {0, 1}},
        {-10160640000, {0, 1}},
    };
    for (const auto& [duration, ratio] : kCases) {
        const FrameRate rate(duration);
        EXPECT_EQ(FrameRateToRatio(rate), ratio) << duration;
        EXPECT_DOUBLE_EQ(rate.ToDouble(), double(ratio.numerator) / double(ratio.denominator));
    }
    EXPECT_FALSE(FrameRate().HasRate());
    EXPECT_EQ(FrameRate().GetFrameDuration(), kMax);
}

// The pair of 2 and -2 elevenths shows that rounding is symmetric about 0. One second at kMax
// units must survive the large product, while kMax seconds must stop at the limit.
TEST(TickTime, CountsAtAnyRate) {
    struct Case {
        int64_t count, unitsPerSecond, ticks;
    };
    constexpr Case kCases[] = {
        {1, 27'000'000, 9408},
        {-1024, 48000, -5419008000},
        {1, 7, 36288000000},
        {2, 11, 46184727273}, // 46184727272.7
        {-2, 11, -46184727273},
        {kMax, kMax, kTicksPerSecond}, // the product needs more than 64 bits
        {kMax, 1, kMax},
        {kMin, 1, kMin},
        {5, 0, 0},
        {5, -25, 0},
    };
    for (const auto& [count, unitsPerSecond, ticks] : kCases)
        EXPECT_EQ(TickTime(count, unitsPerSecond).GetTicks(), ticks)
            << count << '/' << unitsPerSecond;
}

// One second holds 27,000,000 frames of 9408 ticks. The times one tick beside a frame border tell
// rounding down from truncation: -18815 ticks lie in frame -2.
TEST(TickTime, CountsWholeFrames) {
    constexpr int64_t kFrame = 9408;
    EXPECT_EQ(TickTime(90000, 90000).ToFrameCount(kFrame), 27'000'000);
    EXPECT_EQ(TickTime(2 * kFrame - 1).ToFrameCount(kFrame), 1);
    EXPECT_EQ(TickTime(-2 * kFrame).ToFrameCount(kFrame), -2);
    EXPECT_EQ(TickTime(-2 * kFrame + 1).ToFrameCount(kFrame), -2);
    // The remainder is 0 here, so nothing is taken off the lowest value, which would overflow.
    EXPECT_EQ(TickTime(kMin).ToFrameCount(1), kMin);
    EXPECT_EQ(TickTime(kFrame).ToFrameCount(0), 0);
    EXPECT_LT(TickTime(-1), TickTime());
}

// 720 * 768 / 702 = 787.7 rounds up to 788. The widest picture at the widest ratio is clamped, and
// ratios with a zero or negative part leave the size alone.
TEST(SquarePixels, KeepTheHeightAndRoundTheWidth) {
    struct Case {
        Point size;
        PixelAspectRatio ratio;
        int32_t width;
    };
    constexpr int32_t kWidest = std::numeric_limits<int32_t>::max();
    const Case kCases[] = {
        {{1440, 1080}, {4, 3}, 1920},          {{720, 480}, {10, 11}, 655}, // 654.5
        {{720, 576}, {768, 702}, 788},         {{1920, 1080}, kPixelAspectRatio_Square, 1920},
        {{kWidest, 1}, {kWidest, 1}, kWidest}, {{1920, 1080}, {1, 0}, 1920},
        {{1920, 1080}, {-4, 3}, 1920},
    };
    for (const auto& [size, ratio, width] : kCases)
        EXPECT_EQ(AdjustPixelAspectDimensionToSquarePixelDimension(size, ratio),
                  (Point{width, size.y}))
            << size.x << " * " << ratio.GetNumerator() << '/' << ratio.GetDenominator();
}

} // namespace
