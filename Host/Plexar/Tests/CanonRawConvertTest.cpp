/*
 * Checks two conversions for camera pictures: bytes of R, G, B to B, G, R with filler, and 16-bit
 * words to floats with or without a change of curve. The first is compared with pixels written out
 * by hand. The second runs through all 65536 words and is compared with the curves computed here
 * in double precision.
 */
#include "Plexar/Convert.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace {

// 1 is white. OpenColorIO has the same.
double LightOfCanonLog3(double code) {
    // Below this code the curve is the upper part mirrored, and light is negative: code 0 gives
    // about -0.074.
    if (code < 0.097465473)
        return -0.9 * (std::pow(10, (0.12783901 - code) / 0.36726845) - 1) / 14.98325;
    // The straight middle part crosses zero light at code 0.12512219.
    if (code <= 0.15277891)
        return 0.9 * (code - 0.12512219) / 1.9754798;
    // Code 1 gives about 14.7 times white, so results go far beyond 1.
    return 0.9 * (std::pow(10, (code - 0.12240537) / 0.36726845) - 1) / 14.98325;
}

// Negative light gets the curve of its size with the sign put back: -0.01 becomes -0.045.
double Rec709(double light) {
    const double size = std::abs(light);
    return std::copysign(size < 0.018 ? 4.5 * size : 1.099 * std::pow(size, 0.45) - 0.099, light);
}

} // namespace

TEST(CanonRawConvert, BytesWithWhiteFillerAndEveryRowInItsPlace) {
    const uint8_t from[2][8] = {{1, 2, 3, 4, 5, 6, 99, 99}, {7, 8, 9, 10, 11, 12, 99, 99}};
    uint8_t to[2][9] = {};
    // The target starts at its last row with a negative step, so the first source row ends up in
    // to[1]. The bytes 99 are padding and must not appear; the ninth target byte must stay 0.
    ASSERT_EQ(Plexar_ConvertRGB_444_8uToBGRA_4444_8u(from, 8, to[1], -9, 2, 2), 0);
    const uint8_t expected[2][9] = {{9, 8, 7, 255, 12, 11, 10, 255, 0},
                                    {3, 2, 1, 255, 6, 5, 4, 255, 0}};
    for (int y = 0; y < 2; ++y)
        for (int i = 0; i < 9; ++i)
            EXPECT_EQ(to[y][i], expected[y][i]) << y << " " << i;
    EXPECT_NE(Plexar_ConvertRGB_444_8uToBGRA_4444_8u(nullptr, 8, to, 9, 2, 2), 0);
    EXPECT_NE(Plexar_ConvertRGB_444_8uToBGRA_4444_8u(from, 8, to, 9, 0, 2), 0);
}

TEST(CanonRawConvert, EveryWordOfCanonLog3) {
    constexpr int kPixels = 65536;
    std::vector<uint16_t> argb;
    // One pixel of A, R, G, B. Red runs up through all words and green down, so the channels
    // differ and a swap is noticed.
    for (int i = 0; i < kPixels; ++i)
        for (const int word : {65535, i, 65535 - i, i / 2})
            argb.push_back(uint16_t(word));
    std::vector<float> bgrx(argb.size());
    for (const bool isCanonLog3 : {true, false}) {
        ASSERT_EQ(Plexar_Convert_16uARGB_To_32fBGRX_Remove_CanonLog3_Apply_709(
                      argb.data(), 8 * 256, bgrx.data(), 16 * 256, 256, 256, isCanonLog3),
                  0);
        for (size_t i = 0; i < argb.size(); i += 4) {
            for (size_t channel = 0; channel < 3; ++channel) {
                // Channels are reversed: B, channel 0 of the result, is word 3 of the source.
                const double code = argb[i + 3 - channel] / 65535.;
                ASSERT_NEAR(bgrx[i + channel], isCanonLog3 ? Rec709(LightOfCanonLog3(code)) : code,
                            2e-6)
                    << argb[i + 3 - channel];
            }
            ASSERT_EQ(bgrx[i + 3], 1);
        }
    }
}
