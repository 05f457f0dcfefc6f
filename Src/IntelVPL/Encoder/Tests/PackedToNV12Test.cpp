/*
 * Compares the conversions of packed 4:4:4 pixels to two-plane 4:2:0 with each other and with
 * values worked out by hand. The 8-bit forms run through Convert, which fills Planes with a marker
 * byte first, so that writes outside the picture show up in the comparison. The 10-bit form is
 * checked sample by sample against the same formula written plainly.
 */
#include "IntelVPL/Encoder/PackedToNV12.h"

#include "IntelVPL/Encoder/PackedToP010.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

using namespace Wendrix::IntelVPL;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint8_t kUntouched = 0xCD;

// Two planes with a pitch beyond the picture, as surfaces have them.
struct Planes {
    // A width of 3 gives a step of 6 bytes; with a height of 3, luma has 18 bytes and chroma, with
    // 3 / 2 = 1 row, has 6.
    Planes(size_t width, size_t height, size_t sampleBytes = 1)
        : step((width + 3) * sampleBytes), luma(step * height, kUntouched),
          chroma(step * (height / 2), kUntouched) {}

    // Compares the bytes beyond the picture as well, so a form that writes past a row's end
    // differs from one that doesn't.
    bool operator==(const Planes&) const = default;

    size_t step;
    Bytes luma, chroma;
};

Planes Convert(PackedToNV12Function convert, const Bytes& pixels, size_t width, size_t height,
               bool isBottomFirst) {
    Planes planes(width, height);
    const auto rowBytes = ptrdiff_t(4 * width);
    // For a bottom-first picture the first row to read is the last in memory, and the step is
    // negative: at 3 x 3, reading starts at byte 24 and goes back 12 bytes per row.
    const uint8_t* const top = pixels.data() + (isBottomFirst ? rowBytes * (height - 1) : 0);
    convert({top, isBottomFirst ? -rowBytes : rowBytes, planes.luma.data(), planes.chroma.data(),
             ptrdiff_t(planes.step), width, height});
    return planes;
}

} // namespace

TEST(PackedToNV12, FormsAgree) {
    if (!__builtin_cpu_supports("ssse3"))
        GTEST_SKIP() << "no SSSE3";
    std::minstd_rand random(1);
    // The widths lie around multiples of 16 and include odd ones and some below 16, so that whole
    // blocks, rests and rows without any block all occur.
    for (const size_t width : {2, 3, 15, 16, 18, 31, 33, 66, 322})
        for (const size_t height : {2, 3, 6})
            for (const bool isBottomFirst : {false, true})
                for (const bool isExtreme : {false, true}) {
                    Bytes pixels(4 * width * height); // exact: sanitizers see what lies behind
                    std::ranges::generate(pixels, [&] {
                        // Bit 6 of the random number chooses between 0 and 255, which drives sums
                        // and rounding to their limits.
                        return isExtreme ? uint8_t(random() & 64 ? 255 : 0) : uint8_t(random());
                    });
                    EXPECT_TRUE(Convert(kPackedToNV12, pixels, width, height, isBottomFirst) ==
                                Convert(kPackedToNV12SSSE3, pixels, width, height, isBottomFirst))
                        << width << " x " << height;
                }
}

TEST(PackedToNV12, AveragesRowsFirst) {
    // V U Y A; the last row and column have no partners.
    const Bytes pixels{10, 0,  1, 9, 20, 0,  2, 9, 99, 99, 3, 9, //
                       30, 0,  4, 9, 41, 1,  5, 9, 99, 99, 6, 9, //
                       99, 99, 7, 9, 99, 99, 8, 9, 99, 99, 9, 9};
    // The order of averaging shows in the result. V gives (20 + 31) / 2 = 25.5, so 26, while one
    // average of all four would be 25.25, so 25; U gives 1 instead of 0. The 99s would show if the
    // last column or row were mixed in.
    const Planes planes = Convert(kPackedToNV12, pixels, 3, 3, false);
    constexpr uint8_t no = kUntouched;
    EXPECT_EQ(planes.luma, (Bytes{1, 2, no, no, no, no, //
                                  4, 5, no, no, no, no, //
                                  no, no, no, no, no, no}));
    // 20 and 31 (30.5 rounded up) are the averages of V's columns; of U, 0 and 1.
    EXPECT_EQ(planes.chroma, (Bytes{1, 26, no, no, no, no}));
}

TEST(PackedToP010, CutsToWholeStepsInVideoRange) {
    std::minstd_rand random(1);
    // The range goes beyond both ends, so that clamping happens: luma of -0.7 must end at 64 and
    // luma of 1.3 at 940.
    std::uniform_real_distribution<float> sample(-0.7f, 1.3f);
    constexpr size_t kWidth = 34, kHeight = 6;
    std::vector<float> pixels(4 * kWidth * kHeight);
    std::ranges::generate(pixels, [&] { return sample(random); });
    // These are V and Y of the first pixel. U of that pixel stays a number, so the first block's U
    // is still compared below.
    pixels[0] = std::nanf("");
    pixels[2] = std::nanf("");
    Planes planes(kWidth, kHeight, 2);
    PackedToP010(reinterpret_cast<const uint8_t*>(pixels.data()), 16 * kWidth, planes.luma.data(),
                 planes.chroma.data(), ptrdiff_t(planes.step), kWidth, kHeight);

    const auto at = [&](size_t x, size_t y, size_t channel) {
        return pixels[4 * (y * kWidth + x) + channel];
    };
    // Samples are 16-bit words with the low byte first.
    const auto read = [&](const Bytes& plane, size_t x, size_t y) {
        const uint8_t* const word = &plane[y * planes.step + 2 * x];
        return word[0] | word[1] << 8;
    };
    // Cuts instead of rounding, then moves the 10 bits to the top of the word: luma 0.3 gives
    // 326.8 steps, so 326, stored as 326 << 6 = 20864.
    const auto cut = [](float steps, float highest) {
        return int(std::min(std::max(steps, 64.0f), highest)) << 6;
    };
    for (size_t y = 0; y < kHeight; ++y)
        for (size_t x = 0; x < kWidth; ++x) {
            if (x + y > 0) {
                EXPECT_EQ(read(planes.luma, x, y), cut(876 * at(x, y, 2) + 64, 940)) << x << y;
            }
            // Chroma alternates U and V, so an even x reads channel 1 and an odd x channel 0. For
            // x = 5 and y = 3 the block starts at column 4, row 2, and its V is in chroma row 1.
            const size_t left = x / 2 * 2, top = y / 2 * 2, channel = x % 2 ? 0 : 1;
            const float sum = at(left, top, channel) + at(left + 1, top, channel) +
                              at(left, top + 1, channel) + at(left + 1, top + 1, channel);
            // A NaN in the block makes the sum NaN, for which there is no expected value to
            // compare with.
            if (!std::isnan(sum)) {
                EXPECT_EQ(read(planes.chroma, x, y / 2), cut((sum * 0.25f + 0.5f) * 896 + 64, 960))
                    << x << y;
            }
        }
    EXPECT_EQ(read(planes.luma, 0, 0), 64 << 6); // any sample of the video range would do
}
