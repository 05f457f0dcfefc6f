// Turns "v210" rows into "v216".
#pragma once

#include "Sources/RowConverter.h"

namespace ProResEncoder {

// Writes whole pairs of pixels, 8 bytes for every two or one left over. The source holds whole
// groups of six pixels; nothing is written when its rows are too short for that.
RowConverter UnpackV210Rows;

// The forms behind it: groups of 16 bytes become 24.
using V210GroupKernel = void(const uint8_t* src, uint8_t* dst, int32_t groups);
V210GroupKernel UnpackV210GroupsSSE2, UnpackV210GroupsAVX2;
V210GroupKernel UnpackV210GroupsAVX512; // for Processor::HasFastAVX512()

} // namespace ProResEncoder
