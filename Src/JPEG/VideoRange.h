#pragma once

#include <cstddef>
#include <cstdint>

namespace Wendrix::JPEG {

// From the full range that JPEG stores to video range, for 'vuyx' pixels: luma 0 to 255 becomes 16
// to 235, chroma 16 to 240. The fourth byte stays.
void ScaleToVideoRange(uint8_t* pixels, size_t count);

} // namespace Wendrix::JPEG
