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
    uint32_t macroblocks;
    uint32_t initialQuantiser;
};

// Called when the first pass has run over all slices (mode 0, the initial quantiser). `runPass` has
// to run CodeSliceWithRateControl on every slice and to return when all are done; it may throw.
// Afterwards every slice's codedData is written. The picture keeps maxBytes unless headers and
// DC codes alone take more.
//
// The first pass may measure or write (writeBits, the same for all slices). After writing, a
// picture that fits needs no second pass, and one that doesn't is measured first; the bytes are the
// same.
void FitPicture(std::span<ProResSliceRecord> slices, const PictureBudget& budget,
                const std::function<void()>& runPass);

} // namespace ProResRateControl
