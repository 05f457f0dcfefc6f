#pragma once

#include <cstddef>
#include <cstdint>

namespace Wendrix::IntelVPL {

// Four floats a pixel, V U Y A, into luma and interleaved chroma of half the size, with 10 bits in
// the high end of their words. Luma goes from 0 to 1, chroma from -0.5 to 0.5; what is outside
// becomes the nearest sample of the video range. Sizes and steps as in PackedToNV12Rows.
void PackedToP010(const uint8_t* from, ptrdiff_t fromStep, uint8_t* luma, uint8_t* chroma,
                  ptrdiff_t step, size_t width, size_t height);

} // namespace Wendrix::IntelVPL
