/*
 * Checks the colour spaces against the published curves and matrix, computed here in double
 * precision. Random colours go through decoding, change of primaries and encoding, as in
 * ExpectPixel. Greys, which the matrix leaves alone, allow much tighter limits on the curves. The
 * remaining tests cover infinities and NaN, and the luma weights of Rec. 2020. Pixels are stored
 * as B, G, R and a fourth sample, while the matrix is in the order R, G, B.
 */
#include "Plexar/Color.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <limits>
#include <random>

namespace {

using Plexar::CSMatrix;
using Pixel = std::array<float, 4>; // B, G, R, x

// ITU-R BT.2020 with all digits; Rec. 709's curve is the same one.
constexpr double kAlpha = 1.09929682680944, kBeta = 0.018053968510807;

// The inverse of EncodeRec709. The limit is the encoded one, 4.5 * kBeta or about 0.081; above it
// 0.5 decodes to about 0.26.
double DecodeRec709(double value) {
    return value < 4.5 * kBeta ? value / 4.5 : std::pow((value + kAlpha - 1) / kAlpha, 1 / 0.45);
}
double EncodeRec709(double light) {
    return light < kBeta ? light * 4.5 : kAlpha * std::pow(light, 0.45) - (kAlpha - 1);
}
// Takes absolute light. 10000 gives exactly 2520 / 2520 = 1, 100 gives about 0.508, and 0 a value
// just above 0.
double EncodePQ(double candelas) {
    const double power = std::pow(candelas / 10000, 1305 / 8192.0);
    return std::pow((107 / 128.0 + 2413 / 128.0 * power) / (1 + 2392 / 128.0 * power), 2523 / 32.0);
}

// ITU-R BT.2087: R, G, B of Rec. 709 in Rec. 2020's primaries.
constexpr double kFrom709[3][3] = {
    {0.6274, 0.3293, 0.0433}, {0.0691, 0.9195, 0.0114}, {0.0164, 0.0880, 0.8956}};

// Applies the matrix to decoded light, not to the stored values, and then encodes. The fourth
// sample has to come through unchanged.
template<typename Encode>
void ExpectPixel(const Pixel& original, const Pixel& converted, const Encode& encode,
                 double tolerance) {
    for (int color = 0; color < 3; ++color) {
        double light = 0;
        // Index 2 - i turns the order R, G, B of the matrix into the B, G, R of the pixel.
        for (int i = 0; i < 3; ++i)
            light += kFrom709[color][i] * DecodeRec709(original[2 - i]);
        EXPECT_NEAR(converted[2 - color], encode(light), tolerance)
            << color << " of " << original[0] << ' ' << original[1] << ' ' << original[2];
    }
    EXPECT_EQ(converted[3], original[3]);
}

TEST(Rec709To2020, FollowsCurvesAndPrimaries) {
    std::mt19937 random(3);
    std::uniform_real_distribution<float> sample(0, 1);
    for (int i = 0; i < 10000; ++i) {
        // A third of the samples is dark: there the curves bend most.
        const float scale = i % 3 ? 1 : 0.1f;
        // The fourth sample is outside 0 to 1, so that clamping it or computing with it would
        // show.
        const Pixel pixel{scale * sample(random), scale * sample(random), scale * sample(random),
                          -3};
        Pixel converted = pixel;
        // Converts in place, while the calls below have separate source and target. The scale
        // makes white 100 cd/m2, hence the factor in the expected value.
        Plexar::PQColorSpace(true, false)
            .ConvertPixelsFromRec709(converted.data(), converted.data(), 1, false,
                                     CSMatrix::Scale(100));
        // The published matrix has four digits.
        ExpectPixel(
            pixel, converted, [](double light) { return EncodePQ(100 * light); }, 5e-4);

        const Plexar::Rec2020ColorSpace rec2020;
        rec2020.ConvertPixelsFromRec709(pixel.data(), converted.data(), 1, true,
                                        CSMatrix::Scale(100));
        ExpectPixel(pixel, converted, EncodeRec709, 5e-4);
        // Unscaled light with the flag false must give the same as light scaled by 100 with the
        // flag true.
        Pixel relative;
        rec2020.ConvertPixelsFromRec709(pixel.data(), relative.data(), 1, false, {});
        for (int color = 0; color < 3; ++color)
            EXPECT_NEAR(relative[color], converted[color], 1e-5);
    }
}

// Grey has no primaries: what remains is the curves alone, over all ranges.
TEST(Rec709To2020, GreysAreExactTo16Bits) {
    // The step is a power of two and adds up without rounding. The range goes past 1 to include
    // values brighter than white.
    for (float value = 0; value < 1.2f; value += 1 / 4096.0f) {
        Pixel pixel{value, value, value, 1};
        Plexar::PQColorSpace(true, false)
            .ConvertPixelsFromRec709(pixel.data(), pixel.data(), 1, false, CSMatrix::Scale(100));
        EXPECT_NEAR(pixel[1], EncodePQ(100 * DecodeRec709(value)), 1.5e-5) << value;
        // At a scale of 10000 white is already the top of the curve, so larger values must stop at
        // 1. The negative green must come out as 0.
        pixel = {value, -value, value, 1};
        // The same primaries on both sides.
        Plexar::PQColorSpace(false, false)
            .ConvertPixelsFromRec709(pixel.data(), pixel.data(), 1, false, CSMatrix::Scale(10000));
        EXPECT_NEAR(pixel[0], std::min(EncodePQ(10000 * DecodeRec709(value)), 1.0), 1.5e-5);
        EXPECT_NEAR(pixel[1], 0, 1e-4);

        // Both curves are the same, so a grey must return to itself, above 1 as well.
        pixel = {value, value, value, 1};
        Plexar::Rec2020ColorSpace().ConvertPixelsFromRec709(pixel.data(), pixel.data(), 1, true,
                                                            CSMatrix::Scale(100));
        EXPECT_NEAR(pixel[1], value, 3e-5);
    }
}

TEST(Rec709To2020, WhatIsNoNumberStaysInRange) {
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Puts a NaN and both infinities in the colours. The range check below also fails for NaN, as
    // comparisons with it are false.
    Pixel pixel{kNaN, kInfinity, -kInfinity, kNaN};
    Plexar::PQColorSpace(false, false)
        .ConvertPixelsFromRec709(pixel.data(), pixel.data(), 1, false, CSMatrix::Scale(100));
    for (int color = 0; color < 3; ++color)
        EXPECT_TRUE(pixel[color] >= 0 && pixel[color] <= 1) << color << ": " << pixel[color];
}

// For pure red Y is the weight 0.2627, and U is (0 - 0.2627) / 1.8814 = -0.1396. V reaches its
// limit of 0.5.
TEST(Rec2020, HasItsOwnLuma) {
    struct {
        Pixel rgb, yuv; // B G R x and V U Y x
    } const cases[] = {
        {{1, 1, 1, 5}, {0, 0, 1, 5}},
        {{0, 0, 1, 5}, {0.5f, -0.1396f, 0.2627f, 5}},
        {{1, 0, 0, 5}, {-0.0402f, 0.5f, 0.0593f, 5}},
    };
    for (const auto& c : cases) {
        Pixel pixel = c.rgb;
        Plexar::Rec2020ColorSpace().ConvertPixelsFromRGBtoYUV(pixel.data(), pixel.data(), 1);
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(pixel[i], c.yuv[i], 1e-4) << i;
    }
}

} // namespace
