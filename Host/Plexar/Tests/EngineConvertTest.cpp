// Conversions for the engines behind the codecs.
#include "Plexar/Color.h"
#include "Plexar/Convert.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

namespace {

// The seed is fixed, so every run sees the same values, and two calls with the same count and
// limit return the same vector. Callers that need planes to differ must pass different limits.
template<typename T>
std::vector<T> MakeRandom(size_t count, uint32_t limit) {
    std::mt19937 random(11);
    std::vector<T> values(count);
    for (T& value : values)
        value = T(random() % limit);
    return values;
}

// A big-endian word of three samples and two spare bits.
uint32_t PackRGB10(uint32_t red, uint32_t green, uint32_t blue) {
    // Red takes bits 22 to 31, green 12 to 21 and blue 2 to 11, then the swap puts red's high bits
    // into the first byte in memory. Each sample must be below 1024, or it spills into its
    // neighbour.
    return __builtin_bswap32(red << 22 | green << 12 | blue << 2);
}

// White is 65535 on one side and 32768, not 32767, on the other, so neither way is a plain shift.
TEST(Scale15To16, IsExactForEveryValue) {
    std::vector<uint16_t> full(65536);
    std::iota(full.begin(), full.end(), uint16_t(0));
    std::vector<uint16_t> scaled(65536);
    // A row of 1024 pixels with four samples of two bytes takes 8192 bytes, and 16 such rows hold
    // each 16-bit value once.
    ASSERT_EQ(Plexar_Scale16uBufferTo15uSIMD(full.data(), 1024 * 8, scaled.data(), 1024 * 8, 1024,
                                             16, false),
              0);
    // The result must be rounded, not cut: 1 gives 0.5000076 and so becomes 1, while 2 gives
    // 1.000015 and becomes 1 too.
    for (size_t i = 0; i < full.size(); ++i)
        ASSERT_EQ(scaled[i], std::lround(double(i) * 32768 / 65535)) << i;

    std::vector<uint16_t> back = full;
    // The input runs past the 15-bit white on purpose: values above 32768 must stop at 65535
    // instead of wrapping.
    ASSERT_EQ(Plexar_Convert_15u_To_16u_InPlace(back.data(), 1024 * 8, 1024, 16), 0);
    for (size_t i = 0; i < back.size(); ++i)
        ASSERT_EQ(back[i], std::lround(double(std::min<size_t>(i, 32768)) * 65535 / 32768)) << i;
}

TEST(Scale15To16, TurnsPicturesRoundAndKeepsToOddWidths) {
    const uint16_t from[2][4] = {{65535, 2, 4, 6}, {8, 10, 12, 14}};
    uint16_t to[2][4];
    // The target begins at its last row and steps back by 8 bytes, so the first source row lands
    // in to[1] and the second in to[0]. There 14 becomes 7.
    ASSERT_EQ(Plexar_Scale16uBufferTo15uSIMD(from, 8, to[1], -8, 1, 2, false), 0);
    EXPECT_EQ(to[1][0], 32768);
    EXPECT_EQ(to[0][3], 7);
    EXPECT_NE(Plexar_Scale16uBufferTo15uSIMD(from, 8, nullptr, 8, 1, 2, false), 0);
}

TEST(DNx, KeepsTenBitRGBThroughSixteenBits) {
    std::vector<uint32_t> words(1024);
    // Green falls while red rises, and blue goes in steps of 7, so swapped channels would show.
    for (uint32_t i = 0; i < 1024; ++i)
        words[i] = PackRGB10(i, 1023 - i, i * 7 % 1024);
    std::vector<uint16_t> samples(4 * 1024);
    // Only 1023 of the 1024 pixels are converted: an odd width leaves a remainder after any whole
    // vectors.
    ASSERT_EQ(
        Plexar_Convert_RGB_444_10u_To_DNxHD16u(words.data(), 1023 * 4, samples.data(), 1023, 1), 0);
    for (uint32_t i = 0; i < 1023; ++i) {
        // Ten bits stretch over the whole sixteen, so 1023 becomes 65535 and 1 becomes 64. Red is
        // the third sample of a pixel and the fourth is opaque; blue, the first, is only checked
        // by the way back.
        ASSERT_EQ(samples[4 * i + 2], std::lround(i * 65535 / 1023.0));
        ASSERT_EQ(samples[4 * i + 1], std::lround((1023 - i) * 65535 / 1023.0));
        ASSERT_EQ(samples[4 * i + 3], 65535);
    }
    std::vector<uint32_t> back(1023);
    ASSERT_EQ(
        Plexar_Convert_DNxHD16u_To_RGB_444_10u(samples.data(), back.data(), 1023 * 4, 1023, 1), 0);
    // The last word was never converted, so it must go before the comparison.
    words.resize(1023);
    EXPECT_EQ(back, words);
}

TEST(DNx, HalvesTheChromaOfPairsAndKeepsAlpha) {
    const uint8_t from[3][4] = {{10, 20, 30, 40}, {20, 40, 50, 60}, {7, 8, 9, 11}}; // V U Y A
    uint8_t samples[13] = {};
    ASSERT_EQ(Plexar_Convert_YUVA_4444_8u_To_DNx8u(from, 12, samples, 12, 3, 1), 0);
    // A pair is stored as U Y A V Y A with averaged chroma: U is (20 + 40) / 2 = 30 and V is (10 +
    // 20) / 2 = 15. The third pixel has no partner, so it fills a pair by itself with Y and A
    // repeated. The thirteenth byte must stay 0, as it lies past the row.
    const std::vector<uint8_t> expected{30, 30, 40, 15, 50, 60, 8, 9, 11, 7, 9, 11, 0};
    EXPECT_EQ(std::vector(samples, samples + 13), expected);

    uint8_t back[3][4];
    // Averaging can't be undone: both pixels of the first pair get V 15 and U 30, while their Y
    // and A return unchanged.
    ASSERT_EQ(Plexar_DNX_Convert_DNxHR_To_VUYA_4444(samples, 12, back, 12, 3, 1, 1), 0);
    const uint8_t spread[3][4] = {{15, 30, 30, 40}, {15, 30, 50, 60}, {7, 8, 9, 11}};
    EXPECT_EQ(std::memcmp(back, spread, sizeof(spread)), 0);
    // The last argument is 1 for bytes here and 2 for 16-bit samples in the next test; 3 must be
    // refused.
    EXPECT_NE(Plexar_DNX_Convert_DNxHR_To_VUYA_4444(samples, 12, back, 12, 3, 1, 3), 0);
}

TEST(DNx, StoresFloatsInVideoRange) {
    const float from[2][4] = {{-0.5f, 0.5f, 0, 1}, {-0.5f, 0.5f, 1, 0.25f}};
    uint16_t samples[6];
    ASSERT_EQ(Plexar_Convert_YUVA_4444_32f_To_DNx16u(from, 32, samples, 12, 2, 1), 0);
    // Chroma of -0.5 to 0.5 spans 4096 to 61440 and luma of 0 to 1 spans 4096 to 60160, but alpha
    // uses the full range: 0.25 * 65535 = 16383.75 becomes 16384.
    const uint16_t expected[6] = {61440, 4096, 65535, 4096, 60160, 16384};
    EXPECT_EQ(std::vector(samples, samples + 6), std::vector(expected, expected + 6));
    float back[2][4];
    ASSERT_EQ(Plexar_DNX_Convert_DNxHR_To_VUYA_4444(samples, 12, back, 32, 2, 1, 2), 0);
    for (int i = 0; i < 8; ++i)
        EXPECT_NEAR(back[i / 4][i % 4], from[i / 4][i % 4], 1e-5);
}

TEST(Jpeg2000, MovesTenBitRGB) {
    constexpr int kWidth = 7;
    const auto values = MakeRandom<uint16_t>(3 * kWidth, 1024); // B G R
    std::vector<uint32_t> words(kWidth);
    for (size_t i = 0; i < kWidth; ++i)
        words[i] = PackRGB10(values[3 * i + 2], values[3 * i + 1], values[3 * i]);
    std::vector<uint16_t> samples(3 * kWidth);
    // The ten bits stay at the low end of each 16-bit sample, so the result equals the random
    // values without scaling.
    ASSERT_EQ(Plexar_Convert_j2k_RGB_444_10u_To_10_Bits_Within_BGR16u(
                  words.data(), kWidth * 4, samples.data(), kWidth * 6, kWidth, 1),
              0);
    EXPECT_EQ(samples, values);

    // The way back takes full 16-bit samples. Repeating the top four bits below fills the range:
    // 1023 becomes 65472 | 63 = 65535.
    for (uint16_t& sample : samples)
        sample = uint16_t(sample << 6 | sample >> 4);
    std::vector<uint32_t> back(kWidth);
    ASSERT_EQ(Plexar_Convert_j2k_BGR16u_To_RGB_444_10u(samples.data(), kWidth * 6, back.data(),
                                                       kWidth * 4, kWidth, 1),
              0);
    EXPECT_EQ(back, words);
}

TEST(Jpeg2000, MovesTenBitYCbCr) {
    // Eleven lumas need six chroma pairs, the last of which serves a single pixel.
    constexpr int kWidth = 11, kPairs = 6;
    // The three limits differ because the seed is the same: with equal limits blue and red would
    // be identical, and swapped planes would pass.
    const auto luma = MakeRandom<uint16_t>(kWidth, 1024);
    const auto blue = MakeRandom<uint16_t>(kPairs, 1000);
    const auto red = MakeRandom<uint16_t>(kPairs, 900);
    const void* planes[3] = {luma.data(), blue.data(), red.data()};
    const int32_t rowBytes[3] = {kWidth * 2, kPairs * 2, kPairs * 2};
    uint32_t words[8];
    ASSERT_EQ(Plexar_ConvertW210toV210(planes, rowBytes, kWidth, 1, words, 32, 5), 0);
    // Each word holds three ten-bit samples from the low bits up, and four words hold six pixels.
    // Eleven pixels therefore take two groups, or 32 bytes.
    EXPECT_EQ(words[0], uint32_t(blue[0] | luma[0] << 10 | red[0] << 20));
    EXPECT_EQ(words[1], uint32_t(luma[1] | blue[1] << 10 | luma[2] << 20));
    EXPECT_EQ(words[2], uint32_t(red[1] | luma[3] << 10 | blue[2] << 20));
    EXPECT_EQ(words[3], uint32_t(luma[4] | red[2] << 10 | luma[5] << 20));

    uint16_t samples[4 * kPairs];
    ASSERT_EQ(Plexar_Convert_j2k_V210_To_10_Bits_Within_UYVY16u(words, 32, samples, 8 * kPairs,
                                                                kWidth, 1),
              0);
    // The second luma of a pair isn't read here, since the last pair has none in the source; the
    // way back covers the others.
    for (int i = 0; i < kPairs; ++i) {
        EXPECT_EQ(samples[4 * i], blue[size_t(i)]);
        EXPECT_EQ(samples[4 * i + 1], luma[size_t(2 * i)]);
        EXPECT_EQ(samples[4 * i + 2], red[size_t(i)]);
    }
    uint32_t back[8];
    ASSERT_EQ(Plexar_ConvertUYVY_422_10uToV210_422_10u(samples, 8 * kPairs, back, 32, kWidth, 1),
              0);
    // All 32 bytes are compared, so the slot of the absent twelfth luma must survive the trip as
    // well.
    EXPECT_EQ(std::memcmp(back, words, sizeof(words)), 0);
}

TEST(Jpeg2000, ShiftsChromaAroundZero) {
    float pair[4] = {0.5f, 0.25f, 1, 0.75f};
    // Only the samples at 0 and 2 are chroma and lose 0.5; the lumas between them stay. A width of
    // 1 still reaches both chromas of the pair.
    ASSERT_EQ(Plexar_Convert_j2k_UYVY_422_32f_Offset_In_Place(pair, 16, 1, 1), 0);
    EXPECT_EQ(std::vector(pair, pair + 4), (std::vector<float>{0, 0.25f, 0.5f, 0.75f}));
}

TEST(Jpeg2000, TurnsCinemaWhiteIntoWhite) {
    // Digital cinema stores light to the power of 1 / 2.6, which the conversion has to undo before
    // its matrix can apply.
    const auto code = [](double light) { return float(std::pow(light, 1 / 2.6)); };
    // Z, Y, X of white and of Rec. 709's red.
    float pixels[2][4] = {{code(1.0890578), 1, code(0.9504559), 7},
                          {code(0.0193308), code(0.2126390), code(0.4123908), 7}};
    ASSERT_EQ(Plexar_Convert_j2k_ZYXx_32f_To_BGRX_32f_In_Place(pixels, 32, 2, 1), 0);
    // The order turns from Z Y X to B G R, so red ends in the third sample, and the fourth passes
    // through as 7.
    const float expected[2][4] = {{1, 1, 1, 7}, {0, 0, 1, 7}};
    for (int i = 0; i < 8; ++i)
        EXPECT_NEAR(pixels[i / 4][i % 4], expected[i / 4][i % 4], 2e-3) << i;
}

TEST(ProRes, ReversesBytes) {
    const auto from = MakeRandom<uint8_t>(4 * 5 * 2, 256);
    std::vector<uint8_t> pixels = from;
    ASSERT_EQ(ReverseSamplesIn4444Pixel8u(pixels.data(), 20, pixels.data(), 20, 5, 2), 0);
    // Flipping the two low bits of the index mirrors each group of four: 0 takes from 3 and 1 from
    // 2. Source and target are the same memory, so a pixel must be read whole before it is
    // written.
    for (size_t i = 0; i < from.size(); ++i)
        EXPECT_EQ(pixels[i], from[i ^ 3]);
}

TEST(ProRes, GivesBothPixelsOfAPairItsChroma) {
    for (const int width : {1, 2, 3, 4, 7, 10}) {
        constexpr int kRows = 2;
        // An odd width still has a whole last pair in the source: 3 pixels take 8 bytes, and the
        // final luma is left unused.
        const int fromBytes = (width + 1) / 2 * 4, toBytes = width * 4;
        const auto from = MakeRandom<uint8_t>(size_t(fromBytes * kRows), 256);
        std::vector<uint8_t> pixels(size_t(toBytes * kRows)), expected;
        for (int y = 0; y < kRows; ++y)
            for (int x = 0; x < width; ++x) {
                const uint8_t* const pair = from.data() + y * fromBytes + x / 2 * 4;
                // The source order is U Y V Y, so the luma sits at 1 for an even x and at 3 for an
                // odd one. Alpha, which the source lacks, becomes opaque.
                expected.insert(expected.end(), {pair[2], pair[0], pair[x % 2 * 2 + 1], 255});
            }
        ASSERT_EQ(Plexar_Convert_UYVY_422_8u_To_VUYA_4444_8u(from.data(), fromBytes, pixels.data(),
                                                             toBytes, width, kRows),
                  0);
        EXPECT_EQ(pixels, expected) << width;
    }
}

TEST(ProRes, TurnsVideoRangeIntoFloats) {
    const uint16_t pair[4] = {4096, 4096, 61440, 60160}; // U Y V Y
    float floats[4];
    ASSERT_EQ(Plexar_Convert_UYVY_422_16u_To_UYVY_422_32f(pair, 8, floats, 16, 2, 1), 0);
    const float expected[4] = {-0.5f, 0, 0.5f, 1};
    for (int i = 0; i < 4; ++i)
        EXPECT_NEAR(floats[i], expected[i], 1e-6);

    const uint16_t pixel[4] = {32768, 60160, 4096, 61440}; // A Y U V
    // Without alpha the stored 32768 is ignored and the pixel becomes opaque. With it, alpha is
    // divided by 65535, not by the video range of the other samples.
    for (const bool alpha : {true, false}) {
        ASSERT_EQ(Plexar_Convert_AYUV_4444_16u_To_VUYA_4444_32f(pixel, 8, floats, 16, 1, 1, alpha),
                  0);
        EXPECT_NEAR(floats[0], 0.5f, 1e-6);
        EXPECT_NEAR(floats[1], -0.5f, 1e-6);
        EXPECT_NEAR(floats[2], 1, 1e-6);
        EXPECT_NEAR(floats[3], alpha ? 32768 / 65535.0f : 1, 1e-6);
    }
}

// Gives candelas per square metre for a PQ value from 0 to 1. At 1 the fraction is (21 / 128) /
// (21 / 128), hence 10000; at 0 the maximum keeps a negative base away from the fractional power.
double DecodePQ(double value) {
    const double root = std::pow(value, 32 / 2523.0);
    return 10000 *
           std::pow(std::max(root - 107 / 128.0, 0.0) / (2413 / 128.0 - 2392 / 128.0 * root),
                    8192 / 1305.0);
}

TEST(PQ, TurnsHundredCandelasIntoWhite) {
    const Plexar::PQColorSpace space(true, false);
    // 0.5080784 is the PQ value of 100 candelas, which the scale of 0.01 brings to 1. The fourth
    // sample isn't light and must come out untouched.
    float white[4] = {0.5080784f, 0.5080784f, 0.5080784f, -3};
    space.ConvertPixelsToRec709(white, white, 1, false, Plexar::CSMatrix::Scale(0.01f));
    for (int i = 0; i < 3; ++i)
        EXPECT_NEAR(white[i], 1, 2e-4);
    EXPECT_EQ(white[3], -3);
}

TEST(PQ, FollowsTheCurveAndThePrimaries) {
    // The same primaries: only the curves act.
    const Plexar::PQColorSpace same(false, false);
    for (double value = 0; value <= 1; value += 0.01) {
        float pixel[4] = {0, float(value), 0, 0};
        same.ConvertPixelsToRec709(pixel, pixel, 1, false, Plexar::CSMatrix::Scale(0.01f));
        const double light = DecodePQ(value) / 100;
        const double expected = light < 0.018 ? 4.5 * light : 1.099 * std::pow(light, 0.45) - 0.099;
        // The allowed error grows with the result, which reaches about 8.6 for 10000 candelas.
        EXPECT_NEAR(pixel[1], expected, 5e-4 * (1 + expected)) << value;
        EXPECT_NEAR(pixel[0], 0, 1e-4 * (1 + expected));
    }
    // Rec. 2020's red lies outside Rec. 709's: more red, negative green and blue.
    float red[4] = {0, 0, 0.5080784f, 0};
    Plexar::PQColorSpace(true, false)
        .ConvertPixelsToRec709(red, red, 1, false, Plexar::CSMatrix::Scale(0.01f));
    // Light of 1 in Rec. 2020's red becomes 1.6605, -0.1246 and -0.0182 in Rec. 709's primaries.
    // Negative light takes the curve of its absolute value and gets its sign back, so green ends
    // near -0.33.
    EXPECT_NEAR(red[2], 1.099 * std::pow(1.6605, 0.45) - 0.099, 2e-3);
    EXPECT_NEAR(red[1], -(1.099 * std::pow(0.1246, 0.45) - 0.099), 2e-3);
    EXPECT_NEAR(red[0], -(1.099 * std::pow(0.0182, 0.45) - 0.099), 2e-3);
}

} // namespace
