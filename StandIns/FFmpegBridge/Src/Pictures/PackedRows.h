// Rows of packed pixels, taken apart into their components and put together.
#pragma once

#include "FFmpegBridge/Picture.h"

namespace FFmpegBridge {

// Samples lie at the low end of their words. Y'CbCr 4:2:2 has (width + 1) / 2 samples of Cb and Cr.
struct PackedRowFunctions {
    // Writes whole groups of pixels: up to five samples of luma more than `width`, two of chroma.
    // Components that the order hasn't stay as they are.
    void (*split)(const uint8_t* row, const std::array<uint16_t*, 4>& components, int width,
                  int wordShift);
    // Reads `width` pixels, writes whole groups: the last sample is repeated.
    void (*join)(const std::array<const uint16_t*, 4>& components, uint8_t* row, int width,
                 int wordShift);
};

// Both null for orders that aren't packed.
PackedRowFunctions PackedRowsOf(const PictureFormat& format);

inline constexpr int kSplitExcess = 5;

} // namespace FFmpegBridge
