// Keeps a picture within its byte budget: first by the quantisers of its slices, whose sizes are
// predicted from the statistics of the first pass, then by a budget for each slice.
#pragma once

#include "Encoder/SliceQuantiser.h"
#include "Encoder/SliceRecord.h"

#include <cstdint>
#include <functional>
#include <span>

namespace ProResEncoder {

// What every pass does with a slice once its coefficients are transformed: quantise, then measure
// or write, by the slice's mode, writeBits and quantiser.
void CodeSliceWithRateControl(ProResQuantState& state, ProResSliceRecord& slice);

} // namespace ProResEncoder

namespace ProResRateControl {

struct PictureBudget {
    int64_t maxBytes;    // hard limit, picture header and index table included
    int64_t targetBytes; // what the search aims at
    uint32_t slices;
    uint32_t macroblocks;
    uint32_t initialQuantiser;
};

// What the slices of a picture add up to: all that decisions about the whole picture need. Small
// slices keep what they take, the busy ones share the rest.
struct PictureSums {
    struct Sizes {
        int64_t small = 0;
        int64_t busy = 0;
        int64_t busyBefore = 0; // a step earlier; of coded slices, the DC codes alone

        int64_t Total() const { return small + busy; }
    };
    Sizes coded;
    Sizes predicted[kSearchSteps + 1]; // from step 1

    PictureSums& operator+=(const PictureSums& other);
};

// What a pass does with one slice; a thread has its own state and sums.
using SliceStep =
    std::function<void(ProResQuantState& state, ProResSliceRecord& slice, PictureSums& sums)>;
// Calls the step for every slice, on any thread and in any order, and returns the sums of all
// threads when all are done. May throw.
using RunPass = std::function<PictureSums(const SliceStep& step)>;

// Runs the passes of a picture. Afterwards every slice's codedData is written. The picture keeps
// maxBytes unless headers and DC codes alone take more. Answers whether it does so at its initial
// quantiser.
//
// The first pass may measure or write. After writing, a picture that fits needs no second pass, and
// one that doesn't is measured first; the bytes are the same.
bool FitPicture(const PictureBudget& budget, bool writeFirst, const RunPass& runPass);

} // namespace ProResRateControl
