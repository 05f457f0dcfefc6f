// Frames in Rec. 709 for streams in Rec. 2020.
#pragma once

#include <quonmediatypes/PixelFormat.h>

#include <cstdint>

namespace Wendrix::H26x {

// The address of the first row to read or write, and the signed step to the next. Planes follow
// each other at row bytes × height.
struct FrameRows {
    void* pixels;
    int32_t rowBytes;
    quonmediatypes::PixelFormat format;
};

// What frames in a stream's own colours are called.
quonmediatypes::YCbCrMatrix StreamMatrix(bool isPQ);

// Into Rec. 2020's colours, with the transfer curve of PQ or of Rec. 709, also where the target's
// format names others: not every layout has a name for these. White becomes 100 cd/m² in PQ. False
// without memory, or where the host has no conversion for a format.
bool ConvertFrameForHDR(const FrameRows& from, const FrameRows& to, int32_t width, int32_t height,
                        bool isPQ);

} // namespace Wendrix::H26x
