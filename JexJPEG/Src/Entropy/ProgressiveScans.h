#pragma once

#include "Entropy/EntropyState.h"

#include <span>

namespace JexJPEG::Impl {

// One component's coefficients of a whole image, zeroed before its first scan. Blocks stand as
// BlockIndex orders them; "step" is the distance between two coefficients of a block, above 1 where
// components are interleaved value by value.
struct CoefficientArea {
    int16_t* coefficients = nullptr;
    uint32_t step = 1;
};

// Passes all of the context's blocks at once where that is the same as decoding them, because none
// takes anything from the stream: their data is lost, or their bands end before they begin. False
// where they must be looked at. "areZero" says that so far they have no coefficients.
bool PassBlocks(const ScanContext& context, bool areZero, EntropyState& state);

// One scan into the areas, which are by frame component. The state starts with StartScan; after
// tolerated damage the coefficients that the scan did not reach stay as they were. False when the
// state has an error.
bool DecodeProgressiveScan(std::span<const CoefficientArea> areas, const ScanContext& context,
                           EntropyState& state);

} // namespace JexJPEG::Impl
