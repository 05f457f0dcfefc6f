#pragma once

#include <cstddef>
#include <cstdint>

namespace Wendrix::IntelVPL {

// Four bytes a pixel, V U Y A, into luma and interleaved chroma of half the size. The last row and
// column of odd sizes aren't written. Steps are bytes from row to row, downwards or upwards;
// nothing overlaps.
struct PackedToNV12Rows {
    const uint8_t* from;
    ptrdiff_t fromStep;
    uint8_t* luma;
    uint8_t* chroma;
    ptrdiff_t step;
    size_t width;
    size_t height;
};
using PackedToNV12Function = void (*)(const PackedToNV12Rows& rows);

extern const PackedToNV12Function kPackedToNV12; // scalar
extern const PackedToNV12Function kPackedToNV12SSSE3;

void PackedToNV12(const PackedToNV12Rows& rows); // the fastest that the processor can do

} // namespace Wendrix::IntelVPL
