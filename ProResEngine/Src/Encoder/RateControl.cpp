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
        ScaleQuantMatrices(state, scale, int32_t(slice.matrixIndex), slice.scan);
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

ProResRateControl::PictureSums&
ProResRateControl::PictureSums::operator+=(const PictureSums& other) {
    const auto add = [](Sizes& sum, const Sizes& sizes) {
        sum.small += sizes.small;
        sum.busy += sizes.busy;
        sum.busyBefore += sizes.busyBefore;
    };
    add(coded, other.coded);
    for (uint32_t step = 1; step <= kSearchSteps; ++step)
        add(predicted[step], other.predicted[step]);
    return *this;
}

namespace {

using namespace ProResRateControl;

// The search for a common quantiser tries coarser scales in steps of 3. On the way, slices that
// have become small keep the quantiser they have reached, so that plain areas don't pay for busy
// ones.
struct Search {
    int32_t initialScale;
    int64_t target; // bytes of all slices
    int64_t limit;
    int64_t macroblockTarget;

    // A macroblock's bytes below which a slice counts as small.
    int64_t Threshold(uint32_t step) const {
        static constexpr int64_t kDivisors[] = {5, 5, 4, 3, 2};
        return macroblockTarget / (step < 5 ? kDivisors[step] : 1);
    }
};

bool IsSmall(const ProResSliceRecord& slice, int64_t payload, int64_t threshold) {
    return payload < threshold * (1 << slice.log2Width);
}

// Goes through all steps, though the search may end before: the slice is still in the cache of the
// worker that has measured it.
void PredictSlice(const Search& search, ProResSliceRecord& slice, PictureSums& sums) {
    slice.results[0] = MeasuredSizes(slice);
    slice.smallFromStep = kSearchSteps + 1;
    int32_t scale = search.initialScale;
    for (uint32_t step = 1; step <= kSearchSteps; ++step, scale *= 3) {
        const int32_t before = slice.results[step - 1].total;
        if (step < slice.smallFromStep && IsSmall(slice, before, search.Threshold(step))) {
            slice.smallFromStep = step;
            slice.quantiser = QuantiserOf(scale);
            slice.share = before;
        }
        PictureSums::Sizes& predicted = sums.predicted[step];
        if (step >= slice.smallFromStep) {
            predicted.small += slice.share;
            continue;
        }
        slice.results[step] = EstimatePlaneSizes(slice, step);
        predicted.busy += slice.results[step].total;
        predicted.busyBefore += before;
    }
}

// The first step whose prediction meets the target, or the last.
struct SearchResult {
    uint32_t step;
    int32_t scale;
    PictureSums::Sizes sizes;
};

SearchResult FindStep(const Search& search, const PictureSums& sums) {
    SearchResult found{0, search.initialScale, {}};
    do {
        found.sizes = sums.predicted[++found.step];
        found.scale *= 3;
    } while (found.sizes.Total() > search.target && found.scale < kMaxScale);
    return found;
}

// The quantiser of all slices that are still busy there.
uint32_t ChooseQuantiser(const Search& search, const SearchResult& found) {
    const PictureSums::Sizes& sizes = found.sizes;
    if (sizes.Total() > search.target)
        return kMaxQuantiser;
    const auto scaleFor = [&](int64_t size) {
        return Interpolate(size - sizes.small, found.scale / 3, sizes.busyBefore, found.scale,
                           sizes.busy);
    };

    const int64_t wanted = scaleFor(search.target);
    int64_t rounded = (wanted + kHalf) >> 16;
    if (rounded > 36) {
        const int64_t grid = rounded <= 128 ? 2 : 4;
        rounded = grid * ((wanted / grid + kHalf) >> 16);
    }
    uint32_t quantiser = QuantiserOf(rounded);
    const int64_t smallest =
        sizes.busyBefore < search.limit - sizes.small ? kOne : scaleFor(search.limit);
    if (smallest > ScaleOf(quantiser) * kOne && quantiser < kMaxQuantiser)
        ++quantiser;
    return quantiser;
}

// Gives every busy slice a budget, so that all together stay below the limit, and codes those that
// exceed theirs again. Not when the small slices leave nothing to share out.
void KeepBudgets(const Search& search, const PictureSums::Sizes& sizes, int64_t threshold,
                 const RunPass& runPass) {
    // Busy slices keep their DC codes where the target allows it, and share what is left.
    const bool keepDc = search.target > sizes.small + sizes.busyBefore;
    const int64_t fixed = sizes.small + (keepDc ? sizes.busyBefore : 0);
    if (search.target <= fixed || sizes.Total() <= fixed)
        return;

    const int64_t ratio = (search.target - fixed) * kOne / (sizes.Total() - fixed);
    const auto setShare = [&](ProResQuantState&, ProResSliceRecord& slice, PictureSums& sums) {
        const int64_t size = Payload(slice), base = keepDc ? slice.minBytes : 0;
        if (IsSmall(slice, size, threshold))
            return;
        slice.share = int32_t((((size - base) * ratio) >> 16) + base);
        sums.coded.busy += slice.share;
    };
    const int64_t shares = runPass(setShare).coded.busy;
    if (shares <= 0)
        return;

    const int64_t budgetRatio = (search.limit - sizes.small) * kOne / shares;
    runPass([&](ProResQuantState& state, ProResSliceRecord& slice, PictureSums&) {
        if (IsSmall(slice, Payload(slice), threshold))
            return;
        slice.budget = int32_t((slice.share * budgetRatio) >> 16);
        slice.mode = kFindQuantiser;
        ProResEncoder::CodeSliceWithRateControl(state, slice);
    });
}

// Codes a picture that is too large at its initial quantiser, where it has been measured.
void CodeCoarser(const Search& search, const PictureSums& measured, const RunPass& runPass) {
    const SearchResult found = FindStep(search, measured);
    const uint32_t quantiser = ChooseQuantiser(search, found);
    const int64_t threshold = search.Threshold(found.step);
    const auto codeSlice = [&](ProResQuantState& state, ProResSliceRecord& slice,
                               PictureSums& sums) {
        if (slice.smallFromStep > found.step)
            slice.quantiser = quantiser;
        slice.writeBits = true;
        ProResEncoder::CodeSliceWithRateControl(state, slice);
        const int64_t size = Payload(slice);
        if (IsSmall(slice, size, threshold)) {
            sums.coded.small += size;
        } else {
            sums.coded.busy += size;
            sums.coded.busyBefore += slice.minBytes;
        }
    };
    const PictureSums::Sizes coded = runPass(codeSlice).coded;
    if (coded.Total() > search.limit)
        KeepBudgets(search, coded, threshold, runPass);
}

} // namespace

bool ProResRateControl::FitPicture(const PictureBudget& budget, bool writeFirst,
                                   const RunPass& runPass) {
    // A slice takes 8 bytes for its index entry and header, the picture 8 for its own header.
    const int64_t overhead = 8 * int64_t(budget.slices) + 8;
    const int64_t target = budget.targetBytes - overhead;
    const Search search{ScaleOf(budget.initialQuantiser), target, budget.maxBytes - overhead,
                        target / budget.macroblocks};

    const auto code = [&](bool writeBits) {
        return runPass([&](ProResQuantState& state, ProResSliceRecord& slice, PictureSums& sums) {
            slice.mode = 0;
            slice.writeBits = writeBits;
            slice.quantiser = budget.initialQuantiser;
            ProResEncoder::CodeSliceWithRateControl(state, slice);
            sums.coded.busy += Payload(slice);
            if (!writeBits) // only measuring takes the statistics
                PredictSlice(search, slice, sums);
        });
    };
    const PictureSums sums = code(writeFirst);
    const bool fits = sums.coded.Total() <= search.limit;
    if (!fits)
        CodeCoarser(search, writeFirst ? code(false) : sums, runPass);
    else if (!writeFirst)
        code(true);
    return fits;
}
