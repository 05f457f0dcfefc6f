/*
 * Checks the kernels that turn RGB pixels into blocks of YCbCr samples or rows of v216 pairs.
 * Random and extreme pictures go through a kernel and through the scalar reference, and the two
 * outputs must be equal to the bit, so the reference has to repeat the kernels' order of float
 * operations. Fixed colours and coefficients are checked against literal numbers as well, which
 * catches an error that the kernels and the reference share. A last test changes the rounding mode
 * of the thread and expects the same samples.
 */
#include "Sources/RgbKernels.h"

#include "GuardedPicture.h"
#include "KernelForms.h"
#include "ReferenceBlocks.h"
#include "ReferenceRgb.h"
#include "Sources/RgbPixels.h"

#include <cstring>
#include <vector>
#include <xmmintrin.h>

using namespace ProResEncoder;

namespace {

constexpr int32_t kRows = 3;

// Pairs the scalar reader of a layout with the member of `RgbKernels` that holds its kernels. The
// member pointer lets one loop serve whichever instruction set's table a test has selected.
const struct {
    const ReferenceLayout& layout;
    RgbLayoutKernels RgbKernels::*kernels;
} kLayouts[] = {
    {kReferenceArgb8, &RgbKernels::argb8}, {kReferenceR10k, &RgbKernels::r10k},
    {kReferenceR210, &RgbKernels::r210},   {kReferenceN302, &RgbKernels::n302},
    {kReferenceB64a, &RgbKernels::b64a},   {kReferenceB64v, &RgbKernels::b64v},
};

class RgbKernelForms : public KernelForms {
protected:
    static const RgbKernels& Kernels() { return Select(kRgbKernelsSSE2, kRgbKernelsAVX2); }
};
INSTANTIATE_KERNEL_FORMS(RgbKernelForms);

// A 4:4:4 macroblock has 12 blocks of 64 samples, four for each component; 4:2:2 halves the chroma
// and has 8. `is444` must agree with the kernel, since it alone sets the size of the buffer.
std::vector<int16_t> ConvertBlocks(BlockKernel* kernel, bool is444, GuardedPicture& picture,
                                   uint32_t matrix) {
    std::vector<int16_t> blocks(is444 ? 12 * 64 : 8 * 64);
    kernel(picture.Row(0), picture.RowBytes(), blocks.data(), matrix);
    return blocks;
}

// Returns void because ASSERT_EQ leaves the function at the first mismatch. The seed is fixed, so
// a failing picture comes up again on the next run.
void ExpectReferenceBlocks(BlockKernel* kernel, bool is444, const ReferenceLayout& layout) {
    std::mt19937 random(3);
    const int32_t used = 16 * layout.bytesPerPixel;
    for (const uint32_t matrix : {0u, 1u, 6u, 9u}) {
        const ReferenceMatrix reference(matrix, layout, 16, 1);
        // Besides packed rows, this covers a stride that breaks the alignment of rows and a
        // negative one, where each row lies before the previous one in memory.
        for (const int32_t rowBytes : {used, used + 5, -used})
            for (const GuardedEnd end : {GuardedEnd::First, GuardedEnd::Last}) {
                SCOPED_TRACE(testing::Message() << layout.name << " matrix " << matrix);
                GuardedPicture picture(size_t(used), 16, rowBytes, end);
                if (end == GuardedEnd::First)
                    picture.FillWithExtremes(random);
                else
                    picture.FillRandomly(random);
                const auto expected = ReferenceBlocks(is444, [&](int32_t row, int32_t column) {
                    const ReferenceYCbCr value =
                        reference.Apply(layout.pixelAt(picture.Row(row), column));
                    // Luma is rounded before the offset is taken off. In 12 bits black is 256 and
                    // the middle is 2048, so black becomes 256 - 2048 = -1792 and white 3504 -
                    // 1792 = 1712. Chroma is already centred on 0.
                    return ReferenceSample{RoundAndSaturate(value.y) - 1792,
                                           RoundAndSaturate(value.cb), RoundAndSaturate(value.cr)};
                });
                ASSERT_EQ(ConvertBlocks(kernel, is444, picture, matrix), expected);
            }
    }
}

// Builds one row of Cb, Y, Cr, Y words. Chroma sits on the even pixel and is filtered 1-2-1 with
// its neighbours; the matrix has already divided it by 4, the sum of those weights.
std::vector<uint8_t> V216Row(const ReferenceLayout& layout, const uint8_t* row, int32_t width,
                             uint32_t matrix) {
    const ReferenceMatrix reference(matrix, layout, 256, 4);
    const auto at = [&](int32_t x) {
        // Clamping repeats the edge pixels. At x = 0 the left neighbour is pixel 0 itself, and
        // with an odd width the last pair takes both its right neighbour and its second luma from
        // the last pixel.
        return reference.Apply(layout.pixelAt(row, std::clamp(x, 0, width - 1)));
    };
    std::vector<uint16_t> pairs;
    for (int32_t x = 0; x < width; x += 2) {
        const ReferenceYCbCr left = at(x - 1), pixel = at(x), right = at(x + 1);
        const auto chroma = [](float before, float center, float after) {
            // Saturation happens around 0 and the offset moves the result to unsigned, so chroma
            // that is too large stops at 65535 and does not wrap. The outer pixels are added to
            // each other first, which matters to the last bit.
            return uint16_t(RoundAndSaturate(2 * center + (after + before)) + 32768);
        };
        // 28672 is 32768 - 4096: the signed saturation then ends at the limits of a 16-bit word,
        // and black comes out as 4096. White gives 56064 - 28672 + 32768 = 60160.
        const auto luma = [](float y) { return uint16_t(RoundAndSaturate(y - 28672.0f) + 32768); };
        pairs.push_back(chroma(left.cb, pixel.cb, right.cb));
        pairs.push_back(luma(pixel.y));
        pairs.push_back(chroma(left.cr, pixel.cr, right.cr));
        pairs.push_back(luma(right.y));
    }
    std::vector<uint8_t> bytes(pairs.size() * 2);
    std::memcpy(bytes.data(), pairs.data(), bytes.size());
    return bytes;
}

// An odd width is rounded up to a whole pair, so a single pixel still yields four words.
std::vector<uint16_t> ConvertOneRow(RowConverter* convert, const std::vector<uint8_t>& row,
                                    int32_t width, uint32_t matrix = 1) {
    std::vector<uint16_t> pairs(size_t(width + 1) / 2 * 4);
    convert(row.data(), int32_t(row.size()), reinterpret_cast<uint8_t*>(pairs.data()),
            int32_t(pairs.size() * 2), width, 1, matrix);
    return pairs;
}

// The samples of a macroblock in one colour.
ReferenceSample Color(BlockKernel* kernel, std::vector<uint8_t> pixel, uint32_t matrix) {
    std::vector<uint8_t> pixels;
    for (int32_t i = 0; i < 16 * 16; ++i)
        pixels.insert(pixels.end(), pixel.begin(), pixel.end());
    int16_t blocks[12 * 64];
    kernel(pixels.data(), int32_t(16 * pixel.size()), blocks, matrix);
    return {blocks[0], blocks[4 * 64], blocks[5 * 64]};
}

void ExpectColor(const ReferenceSample& sample, int32_t y, int32_t cb, int32_t cr) {
    EXPECT_EQ(sample.y, y);
    EXPECT_EQ(sample.cb, cb);
    EXPECT_EQ(sample.cr, cr);
}

} // namespace

TEST_P(RgbKernelForms, BlocksMatchTheirFormulas) {
    for (const auto& [layout, kernels] : kLayouts)
        ExpectReferenceBlocks((Kernels().*kernels).block444, true, layout);
}

TEST(RgbKernels, Blocks422MatchTheirFormulas) {
    ExpectReferenceBlocks(ConvertArgb8Block422, false, kReferenceArgb8);
    ExpectReferenceBlocks(ConvertB64aBlock422, false, kReferenceB64a);
    ExpectReferenceBlocks(ConvertB64vBlock422, false, kReferenceB64v);
}

TEST_P(RgbKernelForms, BandsMatchTheirFormulas) {
    std::mt19937 random(6);
    for (const auto& [layout, kernels] : kLayouts) {
        // The band converter is optional in the table, and a layout that has none is skipped.
        RowConverter* const convert = (Kernels().*kernels).bandToV216;
        if (!convert)
            continue;
        for (const uint32_t matrix : {1u, 6u, 9u})
            for (const int32_t width : kGuardedWidths) {
                SCOPED_TRACE(testing::Message()
                             << layout.name << " width " << width << " matrix " << matrix);
                const int32_t used = width * layout.bytesPerPixel;
                const int32_t pairBytes = (width + 1) / 2 * 8;
                const GuardedEnd end = matrix == 1 ? GuardedEnd::First : GuardedEnd::Last;
                // Odd widths get a padded stride and even ones a negative stride. The strip below
                // stays packed, so that its bytes can be compared with the reference rows joined
                // end to end.
                GuardedPicture source(size_t(used), kRows, width % 2 ? used + 3 : -used, end);
                GuardedPicture strip(size_t(pairBytes), kRows, pairBytes, end);
                if (matrix == 9)
                    source.FillWithExtremes(random);
                else
                    source.FillRandomly(random);
                std::vector<uint8_t> expected;
                for (int32_t row = 0; row < kRows; ++row)
                    for (const uint8_t byte : V216Row(layout, source.Row(row), width, matrix))
                        expected.push_back(byte);
                source.MakeReadOnly();
                convert(source.Row(0), source.RowBytes(), strip.Row(0), strip.RowBytes(), width,
                        kRows, matrix);
                ASSERT_EQ(strip.Bytes(), expected);
            }
    }
}

TEST(RgbKernels, KnownBlockColors) {
    ExpectColor(Color(ConvertArgb8Block444, {9, 0, 0, 0}, 1), -1792, 0, 0);
    ExpectColor(Color(ConvertArgb8Block444, {9, 255, 255, 255}, 1), 1712, 0, 0);
    // Grey 128 gives 3504 * 128 / 255 = 1758.9, which rounds to 1759, and 1759 - 1792 = -33. The
    // leading 9 is alpha and must not show in the result.
    ExpectColor(Color(ConvertArgb8Block444, {9, 128, 128, 128}, 1), -33, 0, 0);
    ExpectColor(Color(ConvertArgb8Block444, {9, 255, 0, 0}, 1), -1047, -411, 1792);
    ExpectColor(Color(ConvertArgb8Block444, {9, 0, 0, 255}, 1), -1539, 1792, -164);
    // Codes 0 and 2 must fall back to the weights of 6. Red then has luma 0.299 * 3504 = 1047.7,
    // so 1048 - 1792 = -744.
    for (const uint32_t bt601 : {6u, 0u, 2u})
        ExpectColor(Color(ConvertArgb8Block444, {9, 255, 0, 0}, bt601), -744, -605, 1792);
    ExpectColor(Color(ConvertArgb8Block444, {9, 255, 0, 0}, 9), -871, -500, 1792);

    // The same red in the other layouts.
    ExpectColor(Color(ConvertR10kBlock444, {0xFF, 0xC0, 0, 3}, 1), -1047, -411, 1792);
    ExpectColor(Color(ConvertR210Block444, {0xFF, 0xF0, 0, 0}, 1), -1047, -411, 1792);
    ExpectColor(Color(ConvertN302Block444, {3, 0, 0xC0, 0xFF}, 1), -1047, -411, 1792);
    ExpectColor(Color(ConvertB64aBlock444, {9, 9, 255, 255, 0, 0, 0, 0}, 1), -1047, -411, 1792);

    const auto grey = [](int32_t value) {
        const uint8_t high = uint8_t(value >> 8), low = uint8_t(value);
        return Color(ConvertB64vBlock444, {9, 9, high, low, high, low, high, low}, 1).y;
    };
    EXPECT_EQ(grey(4096), -1792);
    EXPECT_EQ(grey(60160), 1712);
    // Values outside video range are carried through: (0 - 4096) / 16 - 1792 = -2048. At the top,
    // 61439 / 16 rounds to 3840 and gives 2048, one more than a signed 12-bit sample could hold.
    EXPECT_EQ(grey(0), -2048);
    EXPECT_EQ(grey(65535), 2048);
}

// EXPECT_EQ compares floats exactly, where EXPECT_FLOAT_EQ would allow a few units in the last
// place.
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
    // Against the block factors, luma here is 16 times as large and chroma only 4 times, because
    // the 1-2-1 filter multiplies chroma by 4 afterwards: 7.02745 * 16 / 4 = 28.1098.
    expect(SelectCoefficients<Argb8Layout, 8, 4>(6),
           {65.7377853f, 129.057129f, 25.0639057f, -9.48626518f, -18.623539f, 28.1098042f,
            28.1098042f, -23.5384521f, -4.57135201f});
    expect(SelectCoefficients<Argb8Layout, 8, 4>(1),
           {46.7419853f, 157.243027f, 15.873807f, -6.44119883f, -21.6686058f, 28.1098042f,
            28.1098042f, -25.532299f, -2.57750559f});
    expect(SelectCoefficients<Argb8Layout, 8, 4>(9),
           {57.7569122f, 149.064285f, 13.0376282f, -7.84994745f, -20.2598572f, 28.1098042f,
            28.1098042f, -25.8489723f, -2.26083183f});
    // The inner parentheses keep the commas between the template arguments from splitting the
    // macro's arguments.
    EXPECT_EQ((SelectCoefficients<R10kLayout, 4, 1>(1).y[1]), 2.44971728f);
    EXPECT_EQ((SelectCoefficients<R10kLayout, 8, 4>(1).y[1]), 39.1954765f);
    EXPECT_EQ((SelectCoefficients<B64aLayout, 4, 1>(1).y[1]), 0.0382400379f);
    EXPECT_EQ((SelectCoefficients<B64aLayout, 8, 4>(1).y[1]), 0.611840606f);
    EXPECT_EQ((SelectCoefficients<B64vLayout, 4, 1>(1).y[1]), 0.0447000004f);
    EXPECT_EQ((SelectCoefficients<B64vLayout, 8, 4>(1).y[1]), 0.715200007f);
}

TEST(RgbKernels, KnownBandColors) {
    using Pair = std::vector<uint16_t>;
    const auto argb = [](uint8_t red, uint8_t green, uint8_t blue) {
        return ConvertOneRow(ConvertArgb8BandToV216, {9, red, green, blue}, 1);
    };
    EXPECT_EQ(argb(0, 0, 0), Pair({32768, 4096, 32768, 4096}));
    EXPECT_EQ(argb(255, 255, 255), Pair({32768, 60160, 32768, 60160}));
    // Luma is 0.2126 * 56064 + 4096 = 16015 and Cr is 28672 + 32768 = 61440. The row is one pixel
    // wide, so the filter sees the same colour three times and both lumas are equal.
    EXPECT_EQ(argb(255, 0, 0), Pair({26198, 16015, 61440, 16015}));
    EXPECT_EQ(argb(0, 0, 255)[0], 61440);
    EXPECT_EQ(argb(0, 0, 255)[1], 8144);

    const auto b64v = [](uint8_t red, uint8_t green, uint8_t blue) {
        return ConvertOneRow(ConvertB64vBandToV216, {9, 9, red, red, green, green, blue, blue}, 1);
    };
    // Input 0 lies 4096 under black and lands on word 0 exactly. Full blue in the third case
    // pushes Cb past the signed range, which has to saturate at 65535.
    EXPECT_EQ(b64v(0, 0, 0)[1], 0);
    EXPECT_EQ(b64v(255, 255, 255)[1], 65535);
    EXPECT_EQ(b64v(0, 0, 255)[0], 65535);
}

TEST_P(RgbKernelForms, IgnoreTheCallersRounding) {
    std::mt19937 random(4);
    for (const auto& [layout, kernels] : kLayouts) {
        const int32_t used = 16 * layout.bytesPerPixel;
        GuardedPicture picture(size_t(used), 16, used, GuardedEnd::Last);
        picture.FillRandomly(random);
        const auto convert = [&, &forms = Kernels().*kernels] {
            std::vector<int16_t> samples = ConvertBlocks(forms.block444, true, picture, 1);
            const size_t blockSamples = samples.size();
            // The band output goes behind the blocks: 16 rows of 8 pairs are 16 * 32 samples, or
            // 64 bytes a row. Without a band converter this part stays zero in both runs.
            samples.resize(blockSamples + 16 * 16 * 2);
            if (forms.bandToV216)
                forms.bandToV216(picture.Row(0), used,
                                 reinterpret_cast<uint8_t*>(&samples[blockSamples]), 64, 16, 16, 1);
            return samples;
        };
        const std::vector<int16_t> expected = convert();
        const unsigned saved = _MM_GET_ROUNDING_MODE();
        _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
        const std::vector<int16_t> samples = convert();
        // The mode is read before it is restored, to prove that the kernels leave the caller's
        // mode as they found it. Restoring it before the checks keeps later code from running with
        // round-down.
        const unsigned left = _MM_GET_ROUNDING_MODE();
        _MM_SET_ROUNDING_MODE(saved);
        EXPECT_EQ(left, unsigned(_MM_ROUND_DOWN));
        EXPECT_EQ(samples, expected) << layout.name;
    }
}
