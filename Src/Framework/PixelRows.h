#pragma once

#include <KrSDK/KrSDK.h>
#include <quonmediatypes/PixelFormat.h>

#include <cstddef>
#include <cstdint>
#include <optional>

namespace Wendrix::Framework {

// The rows of a pixel buffer from the top of the picture, whatever their order in memory.
struct PixelRows {
    uint8_t* top;
    ptrdiff_t step; // to the row below

    uint8_t* Row(int y) const { return top + step * y; }
};

// A picture smaller than its buffer takes the first rows in memory: in formats that store the
// bottom row first, it stands at the foot of the buffer. Empty without memory, when the buffer is
// smaller than the picture, and when its samples lie otherwise than the format says.
std::optional<PixelRows> FindPixelRows(KPixHand pixels, const quonmediatypes::PixelFormat& format,
                                       int width, int height);

// Whether what a compressor gets holds the picture: so many bytes, in rows that lie this far apart,
// in either order. The last row needs no padding.
bool HoldsPicture(const void* pixels, size_t pixelBytes, int rowBytes,
                  const quonmediatypes::PixelFormat& format, int width, int height);

} // namespace Wendrix::Framework
