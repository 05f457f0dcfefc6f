#include "MallocHooks.h"

#include "Quantization/JPEGLilliput.h"
#include "Syntax/AANFactors.h"

#include <gtest/gtest.h>

#include <cmath>
#include <string>

using namespace JexJPEG;
using namespace JexJPEG::Impl;

namespace {

// The steps as digits, row by row, when every coefficient takes the magnitudes from 0 on equally
// often: then a step follows from the coefficient's place in the block alone.
std::string ChooseSteps(uint32_t method, uint32_t component, int magnitudeCount) {
    constexpr int32_t kScale = 64; // so large that rounding doesn't matter
    JPEGLilliput optimizer(method, 4);
    for (int magnitude = 0; magnitude < magnitudeCount; ++magnitude) {
        int16_t block[64];
        for (int k = 0; k < 64; ++k)
            block[k] = int16_t(std::lround(float(-magnitude * 8 * kScale) * kAANFactors[k]));
        for (uint32_t c = 0; c < 4; ++c)
            optimizer.AddBlocks(block, 1, c, kScale);
    }
    std::string steps;
    for (const uint16_t step : optimizer.ChooseTable(component))
        steps += char('0' + step);
    return steps;
}

TEST(JPEGLilliputTest, HigherFrequenciesHaveCoarserSteps) {
    const std::string luma = "11155555"
                             "11155555"
                             "11555555"
                             "15555556"
                             "55555666"
                             "55556888"
                             "55568888"
                             "55566888";
    EXPECT_EQ(ChooseSteps(kOptimizedTables402, 0, 5), luma);
    EXPECT_EQ(ChooseSteps(kOptimizedTables402, 3, 5), luma); // black
    EXPECT_EQ(ChooseSteps(kOptimizedTables403, 0, 5), "11114446"
                                                      "11144666"
                                                      "11446647"
                                                      "14466677"
                                                      "44666777"
                                                      "46667777"
                                                      "46677777"
                                                      "66777777");
    EXPECT_EQ(ChooseSteps(kOptimizedTables403, 1, 8), "12244888"
                                                      "22448899"
                                                      "24488999"
                                                      "44889999"
                                                      "48899999"
                                                      "88999999"
                                                      "99999999"
                                                      "99999999");
}

} // namespace
