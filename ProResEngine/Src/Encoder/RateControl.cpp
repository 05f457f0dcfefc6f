#include "Encoder/RateControl.h"

#include "Encoder/SizePrediction.h"
#include "Encoder/SliceCoder.h"
#include "Syntax/Macroblock.h"
#include "Syntax/Quantisation.h"

#include <algorithm>

using namespace ProResCodec;

namespace {

constexpr uint32_t kFindQuantiser = 4; // a slice's mode when it has to keep a budget

constexpr int64_t kOne = 65536; // fixed point, 16 fraction bits
constexpr int64_t kHalf = kOne / 2;

int32_t ScaleOf(uint32_t quantiser) {
    return ScaleFromQuantiser(std::clamp(int32_t(quantiser), 1, kMaxQuantiser));
}

uint32_t QuantiserOf(int64_t scale) {
    return uint32_t(QuantiserFromScale(int32_t(std::clamp<int64_t>(scale, 1, kMaxScale))));
}

int64_t Payload(const ProResSliceRecord& slice) {
    return int64_t(slice.codedBytes) - slice.headerBytes;
}

ProResPlaneSizes MeasuredSizes(const ProResSliceRecord& slice) {
    ProResPlaneSizes sizes;
    std::copy_n(slice.planeBytes, kPlaneCount, sizes.plane);
    sizes.total = int32_t(Payload(slice));
    return sizes;
}

// The scale at which a slice should reach its share, and the plane sizes expected there.
struct SliceChoice {
    int32_t scale;
    ProResPlaneSizes sizes;
};

SliceChoice FindScale(ProResSliceRecord& slice) {
    int32_t scale = ScaleOf(slice.quantiser);
    slice.results[0] = MeasuredSizes(slice);
    uint32_t step = 0;
    while (scale < kMaxScale) {
        scale *= 3;
        ++step;
        slice.results[step] = ProResRateControl::EstimatePlaneSizes(slice, step);
        if (slice.results[step].total <= slice.share)
            break;
    }
    const ProResPlaneSizes& high = slice.results[step];
    if (step == 0 || high.total > slice.share)
        return {kMaxScale, high};

    const ProResPlaneSizes& low = slice.results[step - 1];
    const int64_t wanted =
        ProResRateControl::Interpolate(slice.share, scale / 3, low.total, scale, high.total);
    SliceChoice choice{ScaleOf(QuantiserOf((wanted + kHalf) >> 16)), {}};
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        choice.sizes.plane[plane] = ProResRateControl::BlendPlane(
            choice.scale, scale / 3, low.plane[plane], high.plane[plane]);
        choice.sizes.total += choice.sizes.plane[plane];
    }
    return choice;
}

// Each plane gets its DC codes, when the budget holds them all, and its part of the rest.
void SplitBudget(const ProResSliceRecord& slice, const ProResPlaneSizes& sizes,
                 int32_t (&budgets)[kPlaneCount]) {
    const bool reserveDc = slice.minBytes < slice.budget;
    const int64_t rest = slice.budget - (reserveDc ? slice.minBytes : 0);
    const int64_t ratio = rest * kOne / std::max(sizes.total, 1);
    budgets[kPlaneY] = slice.budget;
    for (const ProResPlane plane : {kPlaneCb, kPlaneCr}) {
        budgets[plane] = int32_t((sizes.plane[plane] * ratio + kHalf) >> 16);
        if (reserveDc)
            budgets[plane] += int32_t((slice.statistics[plane].dcBits + 7) / 8);
        budgets[kPlaneY] -= budgets[plane];
    }
}

} // namespace

void ProResEncoder::CodeSliceWithRateControl(ProResQuantState& state, ProResSliceRecord& slice) {
    alignas(32) int16_t levels[kMaxSliceCoefficients];
    const auto quantise = [&](int32_t scale) {
        ScaleQuantMatrices(state, scale, int32_t(slice.matrixIndex));
        QuantiseSlice(state, slice, levels);
    };
    const int32_t scale = ScaleOf(slice.quantiser);
    if (slice.mode != kFindQuantiser) {
        quantise(scale);
        if (slice.writeBits)
            CodeSliceBudgeted(slice, levels, QuantiserOf(scale), nullptr);
        else
            MeasureSlice(slice, levels, QuantiserOf(scale));
        return;
    }
    if (Payload(slice) <= slice.budget)
        return;

    // The pass before has written the slice, so the statistics of its levels are still missing.
    quantise(scale);
    MeasureSlice(slice, levels, QuantiserOf(scale));
    const SliceChoice choice = FindScale(slice);
    int32_t budgets[kPlaneCount];
    SplitBudget(slice, choice.sizes, budgets);
    quantise(choice.scale);
    CodeSliceBudgeted(slice, levels, QuantiserOf(choice.scale), budgets);
}

namespace {

constexpr uint32_t kUndecided = 0; // a quantiser that the search still has to find

using Slices = std::span<ProResSliceRecord>;

int64_t TotalPayload(Slices slices) {
    int64_t total = 0;
    for (const ProResSliceRecord& slice : slices)
        total += Payload(slice);
    return total;
}

// What the search for a common quantiser ends with.
struct SearchResult {
    int32_t scale; // 3^step times the initial one
    uint32_t step;
    int64_t threshold;     // a macroblock's bytes below which a slice counts as small
    int64_t predictedSize; // of the whole picture at that scale
};

// Coarser in steps of 3 until the prediction meets the target. On the way, slices that have become
// small keep the quantiser they have reached, so that plain areas don't pay for busy ones.
SearchResult SearchScale(Slices slices, int32_t scale, int64_t target, int64_t macroblockTarget) {
    static constexpr int64_t kDivisors[] = {5, 5, 4, 3, 2};
    SearchResult search{scale, 0, 0, 0};
    for (ProResSliceRecord& slice : slices) {
        slice.results[0] = MeasuredSizes(slice);
        slice.quantiser = kUndecided;
    }
    do {
        ++search.step;
        search.threshold = macroblockTarget / (search.step < 5 ? kDivisors[search.step] : 1);
        search.predictedSize = 0;
        for (ProResSliceRecord& slice : slices) {
            const ProResPlaneSizes& previous = slice.results[search.step - 1];
            if (slice.quantiser == kUndecided &&
                previous.total < search.threshold * (1 << slice.log2Width)) {
                slice.quantiser = QuantiserOf(search.scale);
                slice.share = previous.total;
            }
            if (slice.quantiser != kUndecided) {
                search.predictedSize += slice.share;
                continue;
            }
            slice.results[search.step] = ProResRateControl::EstimatePlaneSizes(slice, search.step);
            search.predictedSize += slice.results[search.step].total;
        }
        search.scale *= 3;
    } while (search.predictedSize > target && search.scale < kMaxScale);
    return search;
}

// The quantiser of all slices that the search left undecided.
uint32_t ChooseQuantiser(Slices slices, const SearchResult& search, int64_t target, int64_t limit) {
    if (search.predictedSize > target)
        return kMaxQuantiser;
    int64_t decided = 0, sizeLow = 0, sizeHigh = 0;
    for (const ProResSliceRecord& slice : slices)
        if (slice.quantiser != kUndecided) {
            decided += slice.share;
        } else {
            sizeLow += slice.results[search.step - 1].total;
            sizeHigh += slice.results[search.step].total;
        }
    const auto scaleFor = [&](int64_t size) {
        return ProResRateControl::Interpolate(size - decided, search.scale / 3, sizeLow,
                                              search.scale, sizeHigh);
    };

    const int64_t wanted = scaleFor(target);
    int64_t rounded = (wanted + kHalf) >> 16;
    if (rounded > 36) {
        const int64_t grid = rounded <= 128 ? 2 : 4;
        rounded = grid * ((wanted / grid + kHalf) >> 16);
    }
    uint32_t quantiser = QuantiserOf(rounded);
    const int64_t smallest = sizeLow < limit - decided ? kOne : scaleFor(limit);
    if (smallest > ScaleOf(quantiser) * kOne && quantiser < kMaxQuantiser)
        ++quantiser;
    return quantiser;
}

// Gives every slice a budget, so that all together stay below the limit. False when the small
// slices leave nothing to share out.
bool AllocateBudgets(Slices slices, int64_t target, int64_t limit, int64_t threshold) {
    const int64_t total = TotalPayload(slices);
    const auto isSmall = [threshold](const ProResSliceRecord& slice) {
        return Payload(slice) < threshold * (1 << slice.log2Width);
    };

    // Busy slices keep their DC codes where the target allows it, and share what is left.
    bool keepDc = true;
    int64_t smallSizes = 0, dcSizes = 0;
    for (const ProResSliceRecord& slice : slices) {
        if (isSmall(slice))
            smallSizes += Payload(slice);
        else
            dcSizes += slice.minBytes;
    }
    if (target <= smallSizes + dcSizes) {
        keepDc = false;
        dcSizes = 0;
    }
    const int64_t fixedSizes = smallSizes + dcSizes;
    if (target <= fixedSizes || total <= fixedSizes)
        return false;

    const int64_t ratio = (target - fixedSizes) * kOne / (total - fixedSizes);
    int64_t shares = 0;
    for (ProResSliceRecord& slice : slices) {
        const int64_t size = Payload(slice), base = keepDc ? slice.minBytes : 0;
        if (isSmall(slice)) {
            slice.share = int32_t(size);
        } else {
            slice.share = int32_t((((size - base) * ratio) >> 16) + base);
            shares += slice.share;
        }
    }
    if (shares <= 0)
        return false;

    const int64_t budgetRatio = (limit - smallSizes) * kOne / shares;
    for (ProResSliceRecord& slice : slices) {
        slice.budget = isSmall(slice) ? slice.share : int32_t((slice.share * budgetRatio) >> 16);
        slice.mode = kFindQuantiser;
    }
    return true;
}

} // namespace

void ProResRateControl::FitPicture(Slices slices, const PictureBudget& budget,
                                   const std::function<void()>& runPass) {
    // A slice takes 8 bytes for its index entry and header, the picture 8 for its own header.
    const int64_t overhead = 8 * int64_t(slices.size()) + 8;
    const int64_t limit = budget.maxBytes - overhead;
    const int64_t target = budget.targetBytes - overhead;
    const auto codeAll = [&](bool writeBits) {
        for (ProResSliceRecord& slice : slices)
            slice.writeBits = writeBits;
        runPass();
    };

    const bool isWritten = slices.front().writeBits;
    if (TotalPayload(slices) <= limit) {
        if (!isWritten)
            codeAll(true);
        return;
    }
    if (isWritten)
        codeAll(false); // the search goes by statistics that only measuring takes

    const SearchResult search =
        SearchScale(slices, ScaleOf(budget.initialQuantiser), target, target / budget.macroblocks);
    const uint32_t quantiser = ChooseQuantiser(slices, search, target, limit);
    for (ProResSliceRecord& slice : slices)
        if (slice.quantiser == kUndecided)
            slice.quantiser = quantiser;
    codeAll(true);

    if (TotalPayload(slices) > limit && AllocateBudgets(slices, target, limit, search.threshold))
        runPass();
}
