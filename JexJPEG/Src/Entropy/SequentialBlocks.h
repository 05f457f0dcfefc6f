#pragma once

#include "Entropy/EntropyState.h"

#include <span>

namespace JexJPEG::Impl {

// Where a scan component's next blocks go, one behind the other as they are coded: in each MCU its
// rows from top to bottom. A block is 64 quantised coefficients in natural order. The end position
// is 1 more than the last coefficient's zigzag index, 0 for a block without data; may be null.
struct BlockRun {
    int16_t* blocks;
    uint8_t* endPositions;
};

// Decodes the scan's next MCUs, one run for each scan component. Every block is written: where data
// is missing and that is tolerated, with zeros. False when the state has an error.
bool DecodeMCUs(std::span<const BlockRun> runs, uint32_t mcuCount, const ScanContext& context,
                EntropyState& state);

// A whole scan, into areas that hold all of the frame by component, blocks as BlockIndex orders
// them.
bool DecodeSequentialScan(std::span<int16_t* const> areas, const ScanContext& context,
                          EntropyState& state);

} // namespace JexJPEG::Impl
