// Finds where the MCU rows of a scan without restart markers begin, so that they can be decoded
// side by side like restart intervals.
//
// Several threads begin anywhere in the data, as if an MCU did. Huffman codes fall into step with
// the true ones after some blocks, and from then on only the DC values are off, all by the same.
// Where two pieces meet, the first one goes on until it stands where the second one stood between
// two MCUs: this proves the step, and gives the difference of the DC values.
#pragma once

#include "Entropy/EntropyState.h"
#include "Stream/InputBuffer.h"
#include "Threading/WorkItems.h"

#include <cstdint>
#include <vector>

namespace JexJPEG::Impl {

// Between two MCUs.
struct McuStart {
    uint64_t bit = 0; // of the data without stuffing
    int16_t predictions[kMaxComponents] = {};
};

// Whether the scan's tables let pieces fall into step. Asked before its data is read.
bool CanSearchRows(const ScanContext& context);

// By MCU row. Empty when the search finds nothing: the scheduler has no threads, the scan is too
// short or damaged, the pieces don't fall into step, or memory runs out. Time and memory follow the
// image's MCUs, whatever the data holds. It is the scan's, as its only interval, and open.
std::vector<McuStart> FindRowStarts(const ScanContext& context, const InputBuffer& data,
                                    uint32_t threadCount, TaskScheduler& scheduler);

// The state of a decoder that has come so far. The view reads the data for it.
void StartAt(const McuStart& start, uint32_t mcusToGo, const InputBuffer& data, InputBuffer& view,
             EntropyState& state);

} // namespace JexJPEG::Impl
