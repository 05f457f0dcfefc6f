/*
 * Checks both conversions against GetValue, which decodes a half float by plain arithmetic in
 * double: first the bit patterns there and back, then the rounding of floats that fall between two
 * neighbours.
 */
#include "Dravik/HalfFloat.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numeric>
#include <vector>

namespace {

// Normal numbers have a hidden leading 1: 0x3C00 has exponent 15 and mantissa 0, so 1024 * 2^-10 =
// 1. Exponent 0 has none and counts in steps of 2^-24.
double GetValue(uint16_t half) {
    const int exponent = half >> 10 & 31;
    const int mantissa = half & 0x3FF;
    const double sign = half & 0x8000 ? -1 : 1;
    if (exponent == 31)
        return mantissa ? std::numeric_limits<double>::quiet_NaN()
                        : sign * std::numeric_limits<double>::infinity();
    return sign *
           (exponent ? std::ldexp(1024 + mantissa, exponent - 25) : std::ldexp(mantissa, -24));
}

TEST(HalfFloat, EveryNumberIsExactBothWays) {
    std::vector<uint16_t> halves(0x10000 - 1), back(halves.size()); // an odd count
    std::iota(halves.begin(), halves.end(), uint16_t(0));
    std::vector<float> floats(halves.size());
    Dravik::ConvertHalfToFloat(halves.data(), floats.data(), halves.size());
    Dravik::ConvertFloatToHalf(floats.data(), back.data(), back.size());
    for (size_t i = 0; i < halves.size(); ++i) {
        const double expected = GetValue(halves[i]);
        if (std::isnan(expected)) {
            ASSERT_TRUE(std::isnan(floats[i])) << i;
            ASSERT_TRUE(std::isnan(GetValue(back[i]))) << i;
        } else {
            ASSERT_EQ(floats[i], expected) << i;
            // Comparing bits also tells -0 from 0, which are equal as floats.
            ASSERT_EQ(back[i], halves[i]) << i;
        }
    }
}

TEST(HalfFloat, RoundsToTheNearestAndTiesToEven) {
    const auto convert = [](float value) {
        uint16_t half;
        Dravik::ConvertFloatToHalf(&value, &half, 1);
        return half;
    };
    for (uint32_t i = 0; i < 0x7BFF; ++i) {
        const auto lower = uint16_t(i), upper = uint16_t(i + 1);
        // The middle needs one bit more than a half has, so a float holds it exactly. Between
        // 0x3C01 and 0x3C02 it goes to the even 0x3C02.
        const auto middle = float((GetValue(lower) + GetValue(upper)) / 2);
        ASSERT_EQ(convert(middle), i % 2 ? upper : lower) << i;
        ASSERT_EQ(convert(std::nextafter(middle, 0.0f)), lower) << i;
        ASSERT_EQ(convert(std::nextafter(middle, 1e9f)), upper) << i;
        ASSERT_EQ(convert(-middle), (i % 2 ? upper : lower) | 0x8000) << i;
    }
    // 65504 is the largest finite half; 65520 is midway to 65536, and that tie goes up to
    // infinity.
    EXPECT_EQ(convert(65519), 0x7BFF);
    EXPECT_EQ(convert(65520), 0x7C00);
    EXPECT_EQ(convert(1e30f), 0x7C00);
    EXPECT_EQ(convert(-1e-30f), 0x8000);
}

} // namespace
