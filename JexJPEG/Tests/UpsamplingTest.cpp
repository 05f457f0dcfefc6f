/*
 * Checks UpsampleRow twice over: against small rows with known results, and against itself when a
 * longer row is expanded in pieces. Each call gets the samples beside its piece as extra
 * arguments, which is what lets separately expanded pieces join without a seam.
 */
#include "Decoding/Upsampling.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;

TEST(Upsampling, FiltersGiveTheKnownRows) {
    // For {10, 20} mode 211 puts the mean 15 between the samples and repeats the last. In mode 212
    // the 20 between 10 and 40 becomes 15 and 25, while the end samples stay flat. Ratios 3 and 4
    // repeat samples whichever mode is given.
    struct {
        std::vector<int16_t> samples;
        uint32_t ratio;
        int mode;
        std::vector<int16_t> expected;
    } const cases[] = {
        {{10, 20}, 2, 211, {10, 15, 20, 20}},
        {{10, 20, 40}, 2, 212, {10, 10, 15, 25, 40, 40}},
        {{40, 20, 10}, 2, 212, {40, 40, 25, 15, 10, 10}},
        {{10, 20}, 2, 0, {10, 10, 20, 20}},
        {{10, 20}, 3, 212, {10, 10, 10, 20, 20, 20}},
        {{10, 20}, 4, 211, {10, 10, 10, 10, 20, 20, 20, 20}},
        {{10, 20}, 1, 211, {10, 20}},
    };
    for (const auto& test : cases) {
        std::vector<int16_t> out(test.expected.size());
        UpsampleRow(out.data(), test.samples.data(), uint32_t(test.samples.size()), test.ratio,
                    UpsamplingMode(test.mode), test.samples.front(), test.samples.back());
        EXPECT_EQ(out, test.expected) << test.ratio << " " << test.mode;
    }
}

TEST(Upsampling, ARowInPiecesEqualsTheWholeRow) {
    std::mt19937 random(4);
    for (const auto mode : {UpsamplingMode::Repeat, UpsamplingMode::Average, UpsamplingMode::Slope})
        for (uint32_t count = 1; count < 60; ++count) {
            std::vector<int16_t> row(count);
            for (auto& sample : row)
                sample = int16_t(int(random() % 2044) - 1027);
            // 0x5a5a is 23130, far outside the samples' range of -1027 to 1016, so a stray write
            // can't pass for an untouched element.
            constexpr int16_t kGuard = 0x5a5a;
            const auto expand = [&](uint32_t piece) {
                std::vector<int16_t> out(2 * count + 16, kGuard);
                for (uint32_t at = 0; at < count; at += piece) {
                    const uint32_t length = std::min(piece, count - at);
                    // With 30 samples in pieces of 11, the second piece gets row[10] and row[22]
                    // as neighbours. At the row's ends the outermost sample is its own neighbour.
                    UpsampleRow(out.data() + 2 * at, row.data() + at, length, 2, mode,
                                row[at == 0 ? 0 : at - 1], row[std::min(at + length, count - 1)]);
                }
                EXPECT_EQ(std::count(out.begin() + 2 * count, out.end(), kGuard), 16);
                return out;
            };
            // Pieces of one sample never reach the vector code.
            const auto expected = expand(1);
            ASSERT_EQ(expand(count), expected) << count;
            // Pieces of 11 also start at odd positions and end in a shorter rest: 30 samples split
            // into 11, 11 and 8.
            ASSERT_EQ(expand(11), expected) << count;
        }
}
