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
// bottom row first, it stands at the foot of the buffer. Empty without memory, or when the buffer
// is smaller than the picture.
std::optional<PixelRows> FindPixelRows(KPixHand pixels, const quonmediatypes::PixelFormat& format,
                                       int width, int height);

} // namespace Wendrix::Framework
