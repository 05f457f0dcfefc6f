/*
 * Runs two copy functions of ArriRawUtils over a picture of 7 x 3 pixels in four memory layouts.
 * Expect works out the wanted floats in a plain vector, lets the function write into separate
 * aligned memory of the same length, and compares both from end to end. Both begin filled with -1,
 * so a write into a gap between rows, or before or behind the picture, makes the test fail too.
 */
#include "ArriRaw/ArriRawUtils.h"

#include <gtest/gtest.h>

#include <vector>

using namespace Wendrix;

namespace {

struct Layout {
    const char* name;
    int firstValue; // in the buffer, which is aligned to a pixel
    // A length that isn't a multiple of four, such as 4 * 7 + 1 = 29, moves each row 4 bytes
    // further off alignment than the one before.
    int rowValues;  // of four a pixel
    bool isBottomRowFirst;
};
constexpr int kWidth = 7, kHeight = 3;
constexpr float kUnwritten = -1;

// Aligned pixels take another road than others.
class PixelCopies : public testing::TestWithParam<Layout> {
protected:
    using Copy = void (*)(const float*, int, int, const Framework::PixelRows&);

    void Expect(Copy copy, int channels, const std::array<int, 3>& channelOfColor) {
        const Layout& layout = GetParam();
        std::vector<float> source;
        // Thirds from -5 to beyond 1, so that clamping or rounding on the way would show.
        for (int i = 0; i < kWidth * kHeight * channels; ++i)
            source.push_back(float(i) / 3 - 5);
        // The 8 spare values leave room for firstValue, at most 4 here, and some unwritten ones
        // behind the last row.
        std::vector<float> expected(size_t(layout.rowValues) * kHeight + 8, kUnwritten);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                // With the bottom row first, source row 0 is wanted in memory row 2, and row 2 in
                // memory row 0.
                const int row = layout.isBottomRowFirst ? kHeight - 1 - y : y;
                float* const pixel = &expected[RowStart(row) + size_t(4 * x)];
                for (int i = 0; i < 3; ++i)
                    pixel[i] = source[size_t((y * kWidth + x) * channels + channelOfColor[i])];
                pixel[3] = 0;
            }

        struct alignas(16) Pixel {
            float values[4];
        };
        // A vector of floats needn't start on 16 bytes, but one of these pixels does. The extra
        // pixel makes up for the division: 95 floats need 24 pixels, and 95 / 4 is 23.
        std::vector<Pixel> memory(expected.size() / 4 + 1);
        float* const values = memory.front().values;
        std::fill_n(values, expected.size(), kUnwritten);
        const ptrdiff_t step = ptrdiff_t(layout.rowValues) * ptrdiff_t(sizeof(float));
        // The copy gets the address of the picture's top row. If that is the last in memory, a
        // negative step leads back to the first.
        const int top = layout.isBottomRowFirst ? kHeight - 1 : 0;
        copy(source.data(), kWidth, kHeight,
             {reinterpret_cast<uint8_t*>(values + RowStart(top)),
              layout.isBottomRowFirst ? -step : step});
        EXPECT_EQ(std::vector(values, values + expected.size()), expected);
    }

private:
    static size_t RowStart(int row) {
        return size_t(GetParam().firstValue + row * GetParam().rowValues);
    }
};

TEST_P(PixelCopies, RgbTurnsRound) {
    Expect(ArriRawUtils::CopyRgbFloatToBgraFlipped, 3, {2, 1, 0});
}

TEST_P(PixelCopies, GrayFillsAllColors) {
    Expect(ArriRawUtils::CopyGrayFloatToRgbaFlipped, 1, {0, 0, 0});
}

INSTANTIATE_TEST_SUITE_P(Layouts, PixelCopies,
                         testing::Values(Layout{"Aligned", 0, 4 * kWidth, true},
                                         Layout{"AlignedWithGaps", 4, 4 * kWidth + 4, false},
                                         Layout{"UnalignedStart", 1, 4 * kWidth, true},
                                         Layout{"UnalignedRows", 4, 4 * kWidth + 1, true}),
                         [](const auto& layout) { return layout.param.name; });

} // namespace
