#include "Encoder/SizePrediction.h"

#include <algorithm>

namespace {

constexpr int64_t kOne = 65536; // fixed point, 16 fraction bits
constexpr int64_t kHalf = kOne / 2;

// 3^x, sqrt(x) and log3(x) of x = i / 1024, in fixed point.
struct Curves {
    int32_t power[1024];
    int32_t squareRoot[1024];
    int32_t logarithm[1024];
};

constexpr int32_t ToFixed(double value) {
    return int32_t(value * double(kOne) + (value < 0 ? -0.5 : 0.5));
}

// The standard functions aren't constexpr, and their last digits differ between systems.
constexpr Curves MakeCurves() {
    double natural[1025] = {}; // ln i = ln(i - 1) + 2 artanh(1 / (2i - 1))
    for (int i = 2; i <= 1024; ++i) {
        const double x = 1.0 / (2 * i - 1);
        double sum = 0, power = x;
        for (int k = 1; power > 1e-18; k += 2, power *= x * x)
            sum += power / k;
        natural[i] = natural[i - 1] + 2 * sum;
    }

    Curves curves{};
    for (int i = 0; i < 1024; ++i) {
        const double exponent = natural[3] * i / 1024;
        double exponential = 0, term = 1;
        for (int k = 1; term > 1e-18; term *= exponent / k++)
            exponential += term;
        curves.power[i] = ToFixed(exponential);

        double root = 1;
        for (int step = 0; step < 12; ++step)
            root = (root + i / 1024.0 / root) / 2;
        curves.squareRoot[i] = i == 0 ? 0 : ToFixed(root);

        curves.logarithm[i] = i == 0 ? 0 : ToFixed((natural[i] - natural[1024]) / natural[3]);
    }
    return curves;
}
constexpr Curves kCurves = MakeCurves();

// From a ratio in fixed point to the nearest table index.
uint32_t CurveIndex(int64_t ratio) {
    return uint32_t(std::clamp<int64_t>((ratio + 32) >> 6, 0, 1023));
}

// Predicts the run and level bits that are left of a plane at 3^step times its scale.
int64_t EstimateAcBits(const ProResPlaneStatistics& statistics, uint32_t step) {
    // What a level costs on average when its magnitude lies between the thresholds.
    static constexpr int64_t kLevelBits[8] = {131072, 140247, 202506, 79953,
                                              213647, 148111, 297533, 32768};
    int64_t levelBits = 0;
    for (uint32_t i = step; i < 8; ++i)
        levelBits += kLevelBits[i - step] * statistics.levelCounts[i];
    levelBits = (levelBits + kHalf) >> 16;

    const int64_t before = statistics.levelCounts[0], after = statistics.levelCounts[step];
    if (before == 0)
        return levelBits;
    const int64_t kept = (after << 16) / before;
    const int64_t growth =
        (((before + 1 + after) * (before - after)) << 16) / (2 * (after + 1) * before);
    const int64_t longerRuns =
        (kCurves.squareRoot[CurveIndex(std::min<int64_t>(kept, 45875))] * growth + kHalf) >> 16;
    const int64_t oldRuns = (int64_t(statistics.runBits) << 16) * after / before;
    const int64_t runBits = (longerRuns * after + kHalf + oldRuns) >> 16;
    return levelBits + std::min<int64_t>(runBits, statistics.runBits);
}

int32_t EstimatePlaneBytes(const ProResPlaneStatistics& statistics, uint32_t blocks,
                           uint32_t step) {
    const int64_t dcBits = statistics.dcBits;
    const int64_t fewerDcBits = std::max(dcBits - 2 * int64_t(step) * statistics.nonzeroDc,
                                         std::min<int64_t>(2 * blocks, dcBits));
    return int32_t((EstimateAcBits(statistics, step) + 7 + fewerDcBits) / 8);
}

} // namespace

ProResPlaneSizes ProResRateControl::EstimatePlaneSizes(const ProResSliceRecord& slice,
                                                       uint32_t step) {
    ProResPlaneSizes sizes{};
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        sizes.plane[plane] =
            std::min(EstimatePlaneBytes(slice.statistics[plane], BlockCount(slice, plane), step),
                     slice.results[0].plane[plane]);
        sizes.total += sizes.plane[plane];
    }
    return sizes;
}

int64_t ProResRateControl::Interpolate(int64_t want, int32_t scaleLow, int64_t sizeLow,
                                       int32_t scaleHigh, int64_t sizeHigh) {
    if (sizeLow <= sizeHigh)
        return scaleHigh * kOne;
    const int64_t ratio = ((sizeLow - want) * kOne) / (sizeLow - sizeHigh);
    return int64_t(scaleLow) * kCurves.power[CurveIndex(ratio)];
}

int32_t ProResRateControl::BlendPlane(int32_t scale, int32_t scaleLow, int32_t sizeLow,
                                      int32_t sizeHigh) {
    if (scale <= scaleLow || scale == 0 || scaleLow == 0)
        return sizeLow;
    if (scale >= 3 * scaleLow)
        return sizeHigh;
    const int64_t logarithm = kCurves.logarithm[CurveIndex(scaleLow * kOne / scale)];
    return int32_t((logarithm * (sizeLow - sizeHigh) + kHalf) >> 16) + sizeLow;
}
