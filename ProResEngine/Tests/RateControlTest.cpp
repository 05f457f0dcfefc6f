/*
 * Checks how pictures are coded to a byte limit, from the arithmetic of size prediction up to
 * whole pictures. Small tests pin interpolation, quantiser matrices and size estimates to known
 * numbers. The others build a Picture of noise, whose Fit() gives the rate control a callback that
 * runs one pass over the slices; the slice records then show quantisers, sizes and coded bytes.
 * The slices of a Picture point into one coefficient buffer and share one quantiser state, so a
 * pass takes them one after another. The random numbers are seeded, so results repeat.
 */
#include "Encoder/RateControl.h"

#include "Encoder/SizePrediction.h"
#include "Encoder/SliceTransform.h"
#include "Syntax/Quantisation.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <random>
#include <utility>
#include <vector>

namespace {

using ProResRateControl::BlendPlane;
using ProResRateControl::Interpolate;

TEST(RateControl, SizesFallGeometricallyBetweenScales) {
    // Results are in units of 1/65536. Size 7 belongs to 1024 and size 21 to 0; 512 lies halfway,
    // which gives 7 times the root of 3, and 65536 * 1.73205 rounds to 113512.
    EXPECT_EQ(Interpolate(512, 7, 1024, 21, 0), 7 * 113512);
    // Both ends lie at 10, so there is no distance to divide by; the second size is expected.
    EXPECT_EQ(Interpolate(5, 7, 10, 21, 10), 21 * 65536);
    // The blend follows the logarithm of the ratio and ends at a ratio of 3. For 20 against 10 it
    // has gone ln 2 / ln 3 = 0.631 of the way from 3000 to 1000, which is 1262.
    EXPECT_EQ(BlendPlane(20, 10, 3000, 1000), 3000 - 1262);
    EXPECT_EQ(BlendPlane(10, 10, 3000, 1000), 3000);
    EXPECT_EQ(BlendPlane(30, 10, 3000, 1000), 1000);
    for (int i = 0; i < 1024; ++i)
        ASSERT_EQ(Interpolate(1024 - i, 1, 1024, 3, 0),
                  std::lround(65536 * std::pow(3, i / 1024.0)));
    // 342 is the first value with 1024 / i below 3; further down the blend has reached its end.
    for (int i = 342; i < 1024; ++i)
        ASSERT_EQ(BlendPlane(1024, i, 65536, 0) - 65536,
                  std::lround(65536 * std::log(i / 1024.0) / std::log(3)));
}

TEST(RateControl, ScaledMatrices) {
    ProResQuantState state;
    ProResEncoder::ScaleQuantMatrices(state, 3, 4, ProResCodec::kProgressiveScan);
    // A reciprocal is 32768 over quantiser times weight, rounded down: 12 is 3 * 4, and 45 below
    // is 3 * 15.
    EXPECT_EQ(state.lumaReciprocals[0], 32768 / 12);
    EXPECT_EQ(state.lumaReciprocals[21], 32768 / 45); // the seventh of the first row
    EXPECT_EQ(state.lumaReciprocals[22], 0);          // the eighth
    EXPECT_EQ(state.chromaReciprocals[21], 0);
    ProResEncoder::ScaleQuantMatrices(state, 3, 4, ProResCodec::kInterlacedScan);
    // The reciprocals lie in scan order, so index 21 meets another weight in the interlaced scan:
    // 39 is 3 * 13. The state is reused on purpose, as a call has to replace what the last one
    // left.
    EXPECT_EQ(state.lumaReciprocals[21], 32768 / 39);
    ProResEncoder::ScaleQuantMatrices(state, 1, 0, ProResCodec::kInterlacedScan);
    EXPECT_EQ(state.lumaReciprocals[0], 16384);
    EXPECT_EQ(state.chromaReciprocals[63], 32768 / 7);
}

TEST(RateControl, EstimateFollowsTheStatistics) {
    ProResSliceRecord slice;
    slice.log2Width = slice.log2ChromaWidth = 3;
    slice.statistics[kPlaneY] = {30, {900, 700, 400, 130, 20, 3, 0, 0}, 300, 6000, 1500};
    slice.statistics[kPlaneCb] = {0, {0, 0, 0, 0, 0, 0, 0, 0}, 20, 0, 0};
    slice.statistics[kPlaneCr] = {16, {10, 9, 9, 9, 9, 9, 9, 9}, 100, 300, 40};
    // The total is the sum of the planes: 788 + 3 + 20 = 811.
    slice.results[0] = {{788, 3, 20}, 811};
    // One row a step, in the order Y', Cb, Cr. Sizes may only fall or stay: Cb, with all its
    // counts at 0, keeps its 3 bytes throughout.
    const int32_t expected[6][3] = {{531, 3, 20}, {279, 3, 20}, {102, 3, 20},
                                    {26, 3, 19},  {12, 3, 17},  {8, 3, 14}};
    for (uint32_t step = 1; step <= 6; ++step) {
        const ProResPlaneSizes sizes = ProResRateControl::EstimatePlaneSizes(slice, step);
        for (uint32_t plane = 0; plane < kPlaneCount; ++plane)
            EXPECT_EQ(sizes.plane[plane], expected[step - 1][plane]) << step << ' ' << plane;
        EXPECT_EQ(sizes.total, sizes.plane[0] + sizes.plane[1] + sizes.plane[2]);
    }
}

// A picture of 8-macroblock 4:2:2 slices, the noise of each given by its amplitude.
class Picture {
public:
    // The seed is the number of slices, so equal arguments make equal pictures; tests that compare
    // two ways of fitting depend on it. The coefficient buffer gets its full size here and must
    // not grow later, since the slices point into it.
    Picture(const std::vector<int>& amplitudes, uint32_t initialQuantiser, uint32_t matrixIndex,
            uint32_t log2Width = 3)
        : mSlices(amplitudes.size()), mCoefficients((amplitudes.size() * 8 * 64) << log2Width),
          mInitialQuantiser(initialQuantiser), mLog2Width(log2Width) {
        std::mt19937 random(uint32_t(amplitudes.size()));
        int16_t* next = mCoefficients.data();
        for (size_t i = 0; i < amplitudes.size(); ++i) {
            ProResSliceRecord& slice = mSlices[i];
            slice.log2Width = slice.log2ChromaWidth = log2Width;
            slice.matrixIndex = matrixIndex;
            slice.coefficients = next;
            std::vector<int16_t> samples;
            // Eight blocks a macroblock: four of luma and two each of Cb and Cr.
            for (uint32_t block = 0; block < 8u << log2Width; ++block) {
                // A block is a flat level from 0 to 399 with noise of at most the amplitude on
                // either side. Amplitude 0 leaves it flat, with nothing but DC to code.
                const int mean = int(random() % 400);
                for (int j = 0; j < 64; ++j)
                    samples.push_back(int16_t(
                        mean + int(random() % uint32_t(2 * amplitudes[i] + 1)) - amplitudes[i]));
            }
            ProResEncoder::TransformSlice(ProResEncoder::GetBlockKernels(), slice, samples.data());
            next += samples.size();
        }
    }

    // Answers whether the picture keeps the limit.
    bool Fit(int64_t maxBytes, bool writeFirst = false) {
        // Besides the hard limit it gets a target of 8/9 of it: 20000 bytes give 17777. The answer
        // of FitPicture() is kept apart from that of Fit(), which counts the bytes really coded.
        mFitsAtOnce = ProResRateControl::FitPicture(
            {maxBytes, maxBytes * 8 / 9, uint32_t(mSlices.size()),
             uint32_t(mSlices.size()) << mLog2Width, mInitialQuantiser},
            writeFirst, [this](const ProResRateControl::SliceStep& step) { return RunPass(step); });
        return Bytes() <= maxBytes;
    }

    int64_t Bytes() const {
        // Counts 8 bytes for the picture and 2 for each slice on top of its data: four slices of
        // 100 bytes make 8 + 4 * 102 = 416.
        int64_t bytes = 8;
        for (const ProResSliceRecord& slice : mSlices)
            bytes += slice.codedBytes + 2;
        return bytes;
    }

    const std::vector<ProResSliceRecord>& Slices() const { return mSlices; }
    int Passes() const { return mPasses; }
    bool FitsAtOnce() const { return mFitsAtOnce; }

private:
    // One call is one pass over the picture. The sums start afresh, while the slice records and
    // the quantiser state carry over from the pass before.
    ProResRateControl::PictureSums RunPass(const ProResRateControl::SliceStep& step) {
        ++mPasses;
        ProResRateControl::PictureSums sums;
        for (ProResSliceRecord& slice : mSlices)
            step(mState, slice, sums);
        return sums;
    }

    std::vector<ProResSliceRecord> mSlices;
    std::vector<int16_t> mCoefficients;
    ProResQuantState mState;
    uint32_t mInitialQuantiser, mLog2Width;
    int mPasses = 0;
    bool mFitsAtOnce = false;
};

std::vector<uint8_t> CodedData(const Picture& picture) {
    std::vector<uint8_t> data;
    for (const ProResSliceRecord& slice : picture.Slices())
        data.insert(data.end(), slice.codedData.Data(), slice.codedData.Data() + slice.codedBytes);
    return data;
}

// Every slice again, at the quantiser its header names.
void ExpectHeadersTellTheQuantiser(const Picture& picture) {
    for (const ProResSliceRecord& slice : picture.Slices()) {
        // The second byte of a coded slice holds the quantiser as it is.
        ASSERT_EQ(slice.codedData.Data()[1], slice.quantiser);
        ProResSliceRecord again;
        again.log2Width = again.log2ChromaWidth = slice.log2Width;
        again.matrixIndex = slice.matrixIndex;
        again.coefficients = slice.coefficients;
        again.quantiser = slice.quantiser;
        again.writeBits = true;
        // A fresh state, so that nothing scaled for another slice can hide a wrong quantiser.
        ProResQuantState state;
        ProResEncoder::CodeSliceWithRateControl(state, again);
        if (again.codedBytes == slice.codedBytes) // else its budget has cut it
            ASSERT_TRUE(std::equal(again.codedData.Data(),
                                   again.codedData.Data() + again.codedBytes,
                                   slice.codedData.Data()));
        else
            ASSERT_GT(again.codedBytes, slice.codedBytes);
    }
}

TEST(RateControl, PictureThatFitsKeepsTheInitialQuantiser) {
    Picture measured({5, 0, 5, 9}, 8, 4), written({5, 0, 5, 9}, 8, 4);
    EXPECT_TRUE(measured.Fit(20000));
    EXPECT_TRUE(written.Fit(20000, true));
    // Measuring first takes a second pass to write. Writing at once is done after one if the
    // picture fits, and the bytes must be the same.
    EXPECT_EQ(measured.Passes(), 2);
    EXPECT_EQ(written.Passes(), 1);
    EXPECT_TRUE(measured.FitsAtOnce() && written.FitsAtOnce());
    EXPECT_EQ(CodedData(measured), CodedData(written));
    for (const ProResSliceRecord& slice : measured.Slices())
        EXPECT_EQ(slice.quantiser, 8u);
}

TEST(RateControl, HardPicturesUseTheirBudgetAndKeepIt) {
    std::mt19937 random(7);
    int budgets = 0; // shared out in a third pass, kept in a fourth
    for (int i = 0; i < 120; ++i) {
        std::vector<int> amplitudes(10 + random() % 20);
        // From 2 to 2048 in powers of two. About a third of the slices get amplitude 0, so that
        // plain and loud ones share a limit.
        const uint32_t loudest = 2u << random() % 11;
        for (int& amplitude : amplitudes)
            amplitude = random() % 3 ? int(random() % loudest) : 0;
        static constexpr uint32_t kQuantisers[5] = {1, 1, 2, 3, 8};
        const uint32_t matrix = uint32_t(i % 5), log2Width = random() % 4;
        // 25 to 84 bytes a macroblock: ten slices of 8 macroblocks get at least 2000 bytes.
        const int64_t limit = int64_t(amplitudes.size() * (25 + random() % 60)) << log2Width;
        SCOPED_TRACE(testing::Message() << "picture " << i << ", limit " << limit);

        Picture picture(amplitudes, kQuantisers[matrix], matrix, log2Width);
        ASSERT_TRUE(picture.Fit(limit));
        ExpectHeadersTellTheQuantiser(picture);
        budgets += picture.Passes() == 4;

        Picture again(amplitudes, kQuantisers[matrix], matrix, log2Width);
        // Writing in the first pass may save work but must not change a byte of the result.
        again.Fit(limit, true);
        ASSERT_EQ(CodedData(again), CodedData(picture));
    }
    // Makes sure that enough of the pictures needed the fourth pass, or the budgets would go
    // untested.
    EXPECT_GT(budgets, 5);

    Picture noise(std::vector<int>(40, 200), 1, 1);
    ASSERT_TRUE(noise.Fit(40000));
    EXPECT_FALSE(noise.FitsAtOnce());
    // Keeping the limit is not enough: at least four fifths of it, 32000 bytes, must be used.
    EXPECT_GT(noise.Bytes(), 40000 * 8 / 10);
}

TEST(RateControl, PlainSlicesKeepTheirQuality) {
    std::vector<int> amplitudes(30, 600);
    // Every third slice is nearly flat. It has to keep the initial quantiser while its loud
    // neighbours pay for the limit.
    for (int i = 0; i < 30; i += 3)
        amplitudes[i] = 1;
    Picture picture(amplitudes, 2, 2);
    EXPECT_TRUE(picture.Fit(30000));
    EXPECT_EQ(picture.Slices()[0].quantiser, 2u);
    EXPECT_GT(picture.Slices()[1].quantiser, 8u);
}

TEST(RateControl, ImpossibleBudgetsEndWithWholeDcCodes) {
    for (const int64_t limit : {-5000, 0, 700, 1100, 1500, 2300}) {
        Picture picture(std::vector<int>(60, 900), 8, 4, 0);
        // The answer is ignored, since the smallest limits cannot be kept: 60 slices count 8 + 60
        // * 2 = 128 bytes before any data. The passes must still end, and the DC codes stay whole.
        picture.Fit(limit);
        EXPECT_LE(picture.Passes(), 4);
        for (const ProResSliceRecord& slice : picture.Slices())
            for (uint32_t plane = 0; plane < kPlaneCount; ++plane)
                ASSERT_GE(slice.planeBytes[plane] * 8, slice.statistics[plane].dcBits);
    }
}

// Scales far from 1 differ little, so that a coarser grid serves there: of 2 above 36, of 4 above
// 128, where a quantiser stands for 4.
TEST(RateControl, CoarseScalesLieOnAGrid) {
    const auto chooseQuantiser = [](int64_t limit) {
        Picture noise(std::vector<int>(30, 900), 1, 0, 0);
        EXPECT_TRUE(noise.Fit(limit));
        return noise.Slices()[0].quantiser;
    };
    std::vector<uint32_t> chosen, expected;
    // Limits shrink by about 1/300 at a time, finely enough to meet each quantiser on the way.
    // Only changes are recorded, so a skipped value or a step back would break the comparison.
    for (int64_t limit = 27000; limit > 6640; limit -= limit / 300) {
        const uint32_t quantiser = chooseQuantiser(limit);
        if (chosen.empty() || quantiser != chosen.back())
            chosen.push_back(quantiser);
    }
    // 1 to 36 one by one, then 38, 40 and so on up to 128.
    for (uint32_t quantiser = 1; quantiser <= 128; quantiser += quantiser < 36 ? 1 : 2)
        expected.push_back(quantiser);
    EXPECT_EQ(chosen, expected);

    // The last limits before a step of the grid, and the first behind it.
    const std::pair<int64_t, uint32_t> steps[] = {{6714, 126}, {6713, 128}, {6628, 128},
                                                  {6627, 129}, {6509, 129}, {6508, 130}};
    for (const auto& [limit, quantiser] : steps)
        EXPECT_EQ(chooseQuantiser(limit), quantiser) << limit;
}

// Every build has to make the same frame of a picture, so what is chosen is part of the result.
TEST(RateControl, KnownChoices) {
    // The cases cover fits in two passes and in four. Quiet slices stay finer than loud ones: in
    // the first case the slice of amplitude 2 gets 3 and the others 6. A deliberate change to the
    // rate control means new numbers here.
    const struct {
        std::vector<int> amplitudes;
        uint32_t initialQuantiser, matrixIndex, log2Width;
        int64_t limit;
        int passes;
        std::vector<uint32_t> quantisers;
        uint32_t planeBytes[kPlaneCount]; // of all slices
    } cases[] = {
        {{30, 33, 28, 30, 31, 2, 30}, 1, 1, 3, 7000, 2, {6, 6, 6, 6, 6, 3, 6}, {3239, 1616, 1604}},
        {{667, 490, 227, 572, 3, 0}, 1, 0, 2, 624, 2, {218, 218, 157, 218, 27, 81}, {403, 35, 33}},
        {{900, 140, 1866, 1525, 1492, 1115},
         1,
         1,
         0,
         600,
         4,
         {172, 81, 210, 207, 207, 206},
         {221, 125, 114}},
        {{77, 2, 209, 214, 186, 225, 2},
         2,
         2,
         3,
         2128,
         4,
         {48, 18, 58, 58, 57, 58, 18},
         {792, 399, 403}},
        {{506, 4, 124, 348, 1, 213}, 1, 1, 1, 840, 4, {93, 9, 76, 90, 3, 76}, {364, 177, 187}},
        {{496, 1, 1554, 3, 272, 1380, 119},
         1,
         0,
         3,
         2576,
         4,
         {224, 9, 224, 9, 157, 224, 97},
         {1677, 362, 369}},
        {{848, 3, 3, 16, 810, 459, 451},
         2,
         2,
         0,
         343,
         4,
         {139, 18, 18, 18, 140, 139, 131},
         {118, 55, 57}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.limit);
        Picture picture(c.amplitudes, c.initialQuantiser, c.matrixIndex, c.log2Width);
        EXPECT_TRUE(picture.Fit(c.limit));
        EXPECT_EQ(picture.Passes(), c.passes);
        std::vector<uint32_t> quantisers;
        // Summed over the slices, so a change that moves bytes between planes shows even where the
        // quantisers agree.
        uint32_t planeBytes[kPlaneCount] = {};
        for (const ProResSliceRecord& slice : picture.Slices()) {
            quantisers.push_back(slice.quantiser);
            for (uint32_t plane = 0; plane < kPlaneCount; ++plane)
                planeBytes[plane] += slice.planeBytes[plane];
        }
        EXPECT_EQ(quantisers, c.quantisers);
        EXPECT_TRUE(std::ranges::equal(planeBytes, c.planeBytes));
    }
}

} // namespace
