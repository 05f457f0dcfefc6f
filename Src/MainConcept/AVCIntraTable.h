// Parameter sets of AVC-Intra streams that come without their own.
#pragma once

#include <cstdint>

namespace Wendrix::MainConcept {

// What importers count as a table entry: "none".
inline constexpr int kNoSPSTableEntry = 34;

// For an index from 0 to 33: start codes, sequence and picture parameter set in 512 bytes, which
// stay where they are. False for others, with size 0 and the pointer as it was.
bool GetSPSTableEntry(int index, const uint8_t*& entry, int& size);

} // namespace Wendrix::MainConcept
