// The forms behind PackW216RowsToV210.
#pragma once

#include <cstdint>

namespace ProResDecoder {

// Packs groups of six pixels, 24 bytes each, into 16. The low six bits of the samples are 0.
using V210GroupKernel = void(const uint8_t* src, uint8_t* dst, int32_t groups);
V210GroupKernel PackV210GroupsSSE2, PackV210GroupsAVX2;

} // namespace ProResDecoder
