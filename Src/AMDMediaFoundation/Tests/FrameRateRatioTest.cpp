#include "AMDMediaFoundation/FrameRateRatio.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

using Wendrix::ReduceRatio;

TEST(FrameRateRatio, TurnsDurationsIntoRates) {
    constexpr int64_t kTicksPerSecond = 254016000000;
    struct {
        int64_t duration;
        uint32_t numerator, denominator;
        bool isExact;
    } const cases[] = {
        {10594584000, 24000, 1001, true},
        {kTicksPerSecond / 30000 * 1001, 30000, 1001, true},
        {10584000000, 24, 1, true},
        {-10584000000, 24, 1, true},
        {0, 1, 0, true},
        {1, 65535, 1, false},
        {INT64_MAX, 0, 1, false},
        {INT64_MIN, 0, 1, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.duration);
        uint32_t numerator = 7, denominator = 7;
        EXPECT_EQ(ReduceRatio(numerator, denominator, kTicksPerSecond, c.duration, 65535),
                  c.isExact);
        EXPECT_EQ(numerator, c.numerator);
        EXPECT_EQ(denominator, c.denominator);
    }
}

TEST(FrameRateRatio, NoOtherFractionWithinTheBoundIsNearer) {
    std::minstd_rand random(1);
    for (int i = 0; i < 2000; ++i) {
        const int64_t n = 1 + int64_t(random() % 100000), d = 1 + int64_t(random() % 100000);
        const int64_t bound = 1 + int64_t(random() % 60);
        uint32_t numerator = 0, denominator = 0;
        const bool isExact = ReduceRatio(numerator, denominator, n, d, bound);
        ASSERT_LE(std::max(numerator, denominator), bound);
        if (denominator == 0)
            continue; // beyond the bound
        const double value = double(n) / double(d);
        const double error = std::abs(value - double(numerator) / denominator);
        EXPECT_EQ(isExact, numerator * d == denominator * n);
        for (int64_t k = 1; k <= bound; ++k) {
            const int64_t h = std::min(int64_t(std::llround(value * double(k))), bound);
            EXPECT_GE(std::abs(value - double(h) / double(k)), error * (1 - 1e-9))
                << n << "/" << d << " within " << bound;
        }
    }
}
