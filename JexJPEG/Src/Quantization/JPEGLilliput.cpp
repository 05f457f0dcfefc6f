/*
 * Picks quantisation steps from statistics of the image itself. AddBlocks counts the magnitudes of
 * each coefficient into one histogram for each component and position, and ChooseTable turns a
 * component's 64 histograms into a table. It judges how lively each coefficient is, derives a
 * permitted error and a largest step from that and the frequency region, and raises the step until
 * one of the two is reached. Means and errors are divided by the block count of component 0, so
 * all blocks must be in before a table is chosen, and each component needs as many blocks as the
 * first.
 */
#include "Quantization/JPEGLilliput.h"

#include "Syntax/AANFactors.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace JexJPEG::Impl {

namespace {

// How high a coefficient's frequency is, from 0 to 3, in natural order.
using Regions = uint8_t[64];
constexpr Regions kLumaRegions = {
    0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 1, 1, 1, 1, 1, 1, 0, 1, 1, 1, 1, 1, 1, 2,
    1, 1, 1, 1, 1, 2, 2, 2, 1, 1, 1, 1, 2, 3, 3, 3, 1, 1, 1, 2, 3, 3, 3, 3, 1, 1, 1, 2, 2, 3, 3, 3,
};
constexpr Regions kFineLumaRegions = {
    0, 0, 0, 0, 1, 1, 1, 2, 0, 0, 0, 1, 1, 2, 2, 2, 0, 0, 1, 1, 2, 2, 1, 3, 0, 1, 1, 2, 2, 2, 3, 3,
    1, 1, 2, 2, 2, 3, 3, 3, 1, 2, 2, 2, 3, 3, 3, 3, 1, 2, 2, 3, 3, 3, 3, 3, 2, 2, 3, 3, 3, 3, 3, 3,
};
constexpr Regions kChromaRegions = {
    0, 0, 0, 1, 1, 2, 2, 2, 0, 0, 1, 1, 2, 2, 3, 3, 0, 1, 1, 2, 2, 3, 3, 3, 1, 1, 2, 2, 3, 3, 3, 3,
    1, 2, 2, 3, 3, 3, 3, 3, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3,
};

// How much a coefficient varies over the image.
enum Activity { kStill, kCalm, kLively, kBusy };

// Errors that a step may bring, in percent of the coefficient's mean magnitude.
struct Targets {
    double lowest; // for the region of the lowest frequencies
    double lowestChroma;
    double byActivity[4];
    double chroma[4];           // more for chroma
    double higherRegions[4][2]; // more in the regions 2 and 3
};
// ChooseTable takes the last row for method 403, the middle one for 402 and the first otherwise.
// The empty pairs are zeros: still and busy coefficients get no extra for a high region.
constexpr Targets kTargets[3] = {
    {2.5, 17.5, {100, 70, 35, 20}, {0, 20, 35, 25}, {{}, {25, 40}, {20, 50}, {}}},
    {2.5, 10, {100, 55, 20, 12}, {0, 35, 30, 13}, {{}, {25, 40}, {20, 45}, {}}},
    {2, 8, {100, 32, 8, 4}, {0, 33, 12, 11}, {{}, {35, 54}, {25, 40}, {}}},
};

constexpr double kNoSearch = 99.9; // from here on the error doesn't matter
// Magnitudes up to 10 vanish with this step, as RelativeError rounds them: (10 + 9) / 20 is 0.
constexpr uint16_t kStepOfUnseen = 20;

// A mean of 3 with a deviation of 4 gives a range of 11, which is kLively.
Activity Judge(double mean, double deviation) {
    const double range = 2 * deviation + mean;
    return range > 25 ? kBusy : range > 8 ? kLively : range > 2 ? kCalm : kStill;
}

// Where much of a block is busy, errors add up.
uint32_t LargestStep(Activity activity, uint32_t region, double busyShare, double livelyShare) {
    if (region == 0)
        return busyShare > 0.5 ? 4 : 6;
    // With a busy share of 0.4 the limit is 10, and 14 in region 3.
    if (activity == kBusy) {
        const uint32_t step = busyShare > 0.5 ? 8 : busyShare > 0.3 ? 10 : 14;
        return region == 3 ? step + 4 : step;
    }
    if (activity == kLively)
        return livelyShare > 0.5 ? 10 : livelyShare > 0.3 ? 12 : 14;
    return 14;
}

double ChooseTarget(const Targets& targets, Activity activity, uint32_t region, bool isChroma) {
    if (region == 0)
        return targets.lowest + (isChroma ? targets.lowestChroma : 0);
    // For the first row of kTargets, lively chroma in region 3 comes to 35 + 35 + 50 = 120 and is
    // cut to 100, which means no search; lively luma in region 2 stays at 35 + 20 = 55.
    const double target = targets.byActivity[activity] + (isChroma ? targets.chroma[activity] : 0) +
                          (region >= 2 ? targets.higherRegions[activity][region - 2] : 0);
    return std::min(target, 100.0);
}

} // namespace

JPEGLilliput::JPEGLilliput(uint32_t method, uint32_t componentCount)
    : mMethod(method), mHistograms(uint64_t{componentCount} * 64 * kBins) {}

void JPEGLilliput::AddBlocks(const int16_t* blocks, uint64_t blockCount, uint32_t component,
                             int32_t scale) {
    // Takes out the factors that an AAN transform leaves in its output, so that the bins count
    // true coefficient magnitudes.
    float normalizers[64];
    for (int k = 0; k < 64; ++k)
        normalizers[k] = 1 / (kAANFactors[k] * 8 * float(scale));
    uint32_t* histograms = &mHistograms[size_t{component} * 64 * kBins];
    for (uint64_t b = 0; b < blockCount; ++b, blocks += 64)
        for (uint32_t k = 0; k < 64; ++k) {
            const uint32_t magnitude =
                uint32_t(float(std::abs(int32_t(blocks[k]))) * normalizers[k] + 0.5f);
            // Magnitudes from 2047 on share the last bin; a larger index would count for the next
            // position.
            ++histograms[k * kBins + std::min(magnitude, kBins - 1)];
        }
    if (component == 0)
        mBlockCount += blockCount;
}

QuantValues JPEGLilliput::ChooseTable(uint32_t component) const {
    // Components 1 and 2 are chroma; a fourth one is treated like luma.
    const bool isChroma = component % 3 != 0;
    const bool isFinest = mMethod == kOptimizedTables403;
    const Targets& targets = kTargets[isFinest ? 2 : mMethod == kOptimizedTables402 ? 1 : 0];
    const Regions& regions = isChroma ? kChromaRegions : isFinest ? kFineLumaRegions : kLumaRegions;

    Moments moments[64];
    Activity activities[64];
    for (uint32_t k = 0; k < 64; ++k) {
        moments[k] = Measure(Histogram(component, k));
        activities[k] = Judge(moments[k].mean, moments[k].deviation);
    }
    const double busyShare = double(std::ranges::count(activities, kBusy)) / 64;
    const double livelyShare = double(std::ranges::count(activities, kLively)) / 64;

    QuantValues table;
    for (uint32_t k = 0; k < 64; ++k) {
        const uint32_t* histogram = Histogram(component, k);
        // What is still on the whole may matter in a few places.
        constexpr double kSeenShare = 0.005;
        // Blocks where the magnitude is 3 or more. Among 10000 blocks, 50 of them are enough to
        // make a still coefficient calm, which can spare it the step for unseen ones.
        uint64_t seen = 0;
        for (uint32_t bin = 3; bin < kBins; ++bin)
            seen += histogram[bin];
        if (activities[k] == kStill && double(seen) / double(mBlockCount) >= kSeenShare)
            activities[k] = kCalm;

        double target = ChooseTarget(targets, activities[k], regions[k], isChroma);
        uint32_t limit = LargestStep(activities[k], regions[k], busyShare, livelyShare);
        // The DC coefficient ignores the general targets and limits and gets much stricter ones.
        if (k == 0) {
            target = isChroma ? 0.4 : 0.2;
            limit = 4;
        }
        table[k] = target > kNoSearch ? kStepOfUnseen
                                      : FindStep(histogram, moments[k].mean, target, limit);
    }
    return table;
}

JPEGLilliput::Moments JPEGLilliput::Measure(const uint32_t* histogram) const {
    const double count = double(mBlockCount);
    double mean = 0, variance = 0;
    // Magnitudes 0, 0, 0 and 4 in four blocks give a mean of 1, a variance of (3 * 1 + 9) / 4 = 3
    // and a deviation of about 1.73.
    for (uint32_t bin = 0; bin < kBins; ++bin)
        mean += double(uint64_t{bin} * histogram[bin]) / count;
    for (uint32_t bin = 0; bin < kBins; ++bin)
        variance += (mean - bin) * (mean - bin) / count * histogram[bin];
    return {mean, std::sqrt(variance)};
}

double JPEGLilliput::RelativeError(const uint32_t* histogram, double mean, uint32_t step) const {
    uint64_t error = 0;
    for (uint32_t bin = 1; bin < kBins; ++bin) {
        // The nearest multiple of the step, with halves going down: for step 4, 2 becomes 0 and 3
        // becomes 4.
        const uint32_t restored = (bin + (step - 1) / 2) / step * step;
        // The unsigned difference wraps when the value was rounded up; the cast gives it its sign
        // back.
        error += uint64_t(std::abs(int32_t(bin - restored))) * histogram[bin];
    }
    return double(error) / double(mBlockCount) * 100 / mean;
}

uint16_t JPEGLilliput::FindStep(const uint32_t* histogram, double mean, double target,
                                uint32_t limit) const {
    constexpr double kTolerance = 0.001;
    constexpr double kFarAbove = 5;
    constexpr double kStrict = 16;
    // RelativeError divides by the mean, so a coefficient that is zero in each block must not get
    // there.
    if (mean == 0)
        return 1;
    uint32_t step = 1;
    double error = RelativeError(histogram, mean, step);
    while (error < target - kTolerance && step < limit)
        error = RelativeError(histogram, mean, ++step);
    // A strict target takes the last step back if it overshot by more than 5: with target 2.5, an
    // error of 9 at step 3 gives step 2, while 7 keeps step 3. Step 1 has no error, so the result
    // can't drop to 0.
    return uint16_t(target < kStrict && error - kFarAbove > target ? step - 1 : step);
}

} // namespace JexJPEG::Impl
