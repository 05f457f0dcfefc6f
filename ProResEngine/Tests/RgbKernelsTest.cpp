#include "Sources/RgbKernels.h"

#include "GuardedPicture.h"
#include "ReferenceBlocks.h"
#include "ReferenceRgb.h"
#include "Sources/RgbPixels.h"

#include <gtest/gtest.h>
#include <xmmintrin.h>

using namespace ProResEncoder;

namespace {

struct KernelCase {
    BlockKernel* kernel;
    bool is444;
    const ReferenceLayout& layout;
};

const KernelCase kCases[] = {
    {ConvertArgb8Block422, false, kReferenceArgb8}, {ConvertArgb8Block444, true, kReferenceArgb8},
    {ConvertB64aBlock422, false, kReferenceB64a},   {ConvertB64aBlock444, true, kReferenceB64a},
    {ConvertB64vBlock422, false, kReferenceB64v},   {ConvertB64vBlock444, true, kReferenceB64v},
    {ConvertR10kBlock444, true, kReferenceR10k},    {ConvertR210Block444, true, kReferenceR210},
    {ConvertN302Block444, true, kReferenceN302},
};

std::vector<int16_t> ConvertPicture(const KernelCase& test, GuardedPicture& picture,
                                    uint32_t matrix) {
    std::vector<int16_t> blocks(test.is444 ? 12 * 64 : 8 * 64);
    test.kernel(picture.Row(0), picture.RowBytes(), blocks.data(), matrix);
    return blocks;
}

// The samples of a macroblock in one colour.
ReferenceSample Colour(BlockKernel* kernel, std::vector<uint8_t> pixel, uint32_t matrix) {
    std::vector<uint8_t> pixels;
    for (int32_t i = 0; i < 16 * 16; ++i)
        pixels.insert(pixels.end(), pixel.begin(), pixel.end());
    int16_t blocks[12 * 64];
    kernel(pixels.data(), int32_t(16 * pixel.size()), blocks, matrix);
    return {blocks[0], blocks[4 * 64], blocks[5 * 64]};
}

void ExpectColour(const ReferenceSample& sample, int32_t y, int32_t cb, int32_t cr) {
    EXPECT_EQ(sample.y, y);
    EXPECT_EQ(sample.cb, cb);
    EXPECT_EQ(sample.cr, cr);
}

} // namespace

TEST(RgbKernels, MatchTheirFormulas) {
    std::mt19937 random(3);
    for (const KernelCase& test : kCases)
        for (const uint32_t matrix : {0u, 1u, 6u, 9u}) {
            SCOPED_TRACE(testing::Message() << test.layout.name << " matrix " << matrix);
            const int32_t used = 16 * test.layout.bytesPerPixel;
            const ReferenceMatrix reference(matrix, test.layout, 16, 1);
            for (const int32_t rowBytes : {used, used + 5, -used})
                for (const GuardedEnd end : {GuardedEnd::First, GuardedEnd::Last}) {
                    GuardedPicture picture(size_t(used), 16, rowBytes, end);
                    picture.FillRandomly(random);
                    const auto expected =
                        ReferenceBlocks(test.is444, [&](int32_t row, int32_t column) {
                            const ReferenceYCbCr value =
                                reference.Apply(test.layout.pixelAt(picture.Row(row), column));
                            return ReferenceSample{RoundAndSaturate(value.y) - 1792,
                                                   RoundAndSaturate(value.cb),
                                                   RoundAndSaturate(value.cr)};
                        });
                    ASSERT_EQ(ConvertPicture(test, picture, matrix), expected);
                }
        }
}

TEST(RgbKernels, KnownColours) {
    ExpectColour(Colour(ConvertArgb8Block444, {9, 0, 0, 0}, 1), -1792, 0, 0);
    ExpectColour(Colour(ConvertArgb8Block444, {9, 255, 255, 255}, 1), 1712, 0, 0);
    ExpectColour(Colour(ConvertArgb8Block444, {9, 128, 128, 128}, 1), -33, 0, 0);
    ExpectColour(Colour(ConvertArgb8Block444, {9, 255, 0, 0}, 1), -1047, -411, 1792);
    ExpectColour(Colour(ConvertArgb8Block444, {9, 0, 0, 255}, 1), -1539, 1792, -164);
    for (const uint32_t bt601 : {6u, 0u, 2u})
        ExpectColour(Colour(ConvertArgb8Block444, {9, 255, 0, 0}, bt601), -744, -605, 1792);
    ExpectColour(Colour(ConvertArgb8Block444, {9, 255, 0, 0}, 9), -871, -500, 1792);

    // The same red in the other layouts.
    ExpectColour(Colour(ConvertR10kBlock444, {0xFF, 0xC0, 0, 3}, 1), -1047, -411, 1792);
    ExpectColour(Colour(ConvertR210Block444, {0xFF, 0xF0, 0, 0}, 1), -1047, -411, 1792);
    ExpectColour(Colour(ConvertN302Block444, {3, 0, 0xC0, 0xFF}, 1), -1047, -411, 1792);
    ExpectColour(Colour(ConvertB64aBlock444, {9, 9, 255, 255, 0, 0, 0, 0}, 1), -1047, -411, 1792);

    const auto grey = [](int32_t value) {
        const uint8_t high = uint8_t(value >> 8), low = uint8_t(value);
        return Colour(ConvertB64vBlock444, {9, 9, high, low, high, low, high, low}, 1).y;
    };
    EXPECT_EQ(grey(4096), -1792);
    EXPECT_EQ(grey(60160), 1712);
    EXPECT_EQ(grey(0), -2048);
    EXPECT_EQ(grey(65535), 2048);
}

TEST(RgbKernels, FactorsToTheLastBit) {
    const auto expect = [](const RgbToYCbCrCoefficients& factors, const float(&values)[9]) {
        for (int32_t i = 0; i < 3; ++i) {
            EXPECT_EQ(factors.y[i], values[i]);
            EXPECT_EQ(factors.cb[i], values[3 + i]);
            EXPECT_EQ(factors.cr[i], values[6 + i]);
        }
    };
    expect(SelectCoefficients<Argb8Layout, 4, 1>(6),
           {4.10861158f, 8.06607056f, 1.56649411f, -2.3715663f, -4.65588474f, 7.02745104f,
            7.02745104f, -5.88461304f, -1.142838f});
    expect(SelectCoefficients<Argb8Layout, 4, 1>(1),
           {2.92137408f, 9.82768917f, 0.992112935f, -1.61029971f, -5.41715145f, 7.02745104f,
            7.02745104f, -6.38307476f, -0.644376397f});
    expect(SelectCoefficients<Argb8Layout, 4, 1>(9),
           {3.60980701f, 9.31651783f, 0.814851761f, -1.96248686f, -5.06496429f, 7.02745104f,
            7.02745104f, -6.46224308f, -0.565207958f});
    expect(SelectCoefficients<Argb8Layout, 8, 4>(6),
           {65.7377853f, 129.057129f, 25.0639057f, -9.48626518f, -18.623539f, 28.1098042f,
            28.1098042f, -23.5384521f, -4.57135201f});
    expect(SelectCoefficients<Argb8Layout, 8, 4>(1),
           {46.7419853f, 157.243027f, 15.873807f, -6.44119883f, -21.6686058f, 28.1098042f,
            28.1098042f, -25.532299f, -2.57750559f});
    expect(SelectCoefficients<Argb8Layout, 8, 4>(9),
           {57.7569122f, 149.064285f, 13.0376282f, -7.84994745f, -20.2598572f, 28.1098042f,
            28.1098042f, -25.8489723f, -2.26083183f});
    EXPECT_EQ((SelectCoefficients<R10kLayout, 4, 1>(1).y[1]), 2.44971728f);
    EXPECT_EQ((SelectCoefficients<R10kLayout, 8, 4>(1).y[1]), 39.1954765f);
    EXPECT_EQ((SelectCoefficients<B64aLayout, 4, 1>(1).y[1]), 0.0382400379f);
    EXPECT_EQ((SelectCoefficients<B64aLayout, 8, 4>(1).y[1]), 0.611840606f);
    EXPECT_EQ((SelectCoefficients<B64vLayout, 4, 1>(1).y[1]), 0.0447000004f);
    EXPECT_EQ((SelectCoefficients<B64vLayout, 8, 4>(1).y[1]), 0.715200007f);
}

TEST(RgbKernels, IgnoreTheCallersRounding) {
    std::mt19937 random(4);
    for (const KernelCase& test : kCases) {
        const int32_t used = 16 * test.layout.bytesPerPixel;
        GuardedPicture picture(size_t(used), 16, used, GuardedEnd::Last);
        picture.FillRandomly(random);
        const std::vector<int16_t> expected = ConvertPicture(test, picture, 1);
        const unsigned saved = _MM_GET_ROUNDING_MODE();
        _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
        const std::vector<int16_t> blocks = ConvertPicture(test, picture, 1);
        const unsigned left = _MM_GET_ROUNDING_MODE();
        _MM_SET_ROUNDING_MODE(saved);
        EXPECT_EQ(left, unsigned(_MM_ROUND_DOWN));
        EXPECT_EQ(blocks, expected) << test.layout.name;
    }
}
