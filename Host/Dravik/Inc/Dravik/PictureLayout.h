#pragma once

#include "quoncore/Export.h"
#include "quonmediatypes/PixelFormat.h"

#include <cstdint>

namespace Dravik {

// How pictures lie in the memory of a device. Packed rows have no padding. NV12 has luma rows of
// the width rounded up to 4, an even number of them, then chroma rows of the same length.
struct PictureLayout {
    int32_t rowBytes = 0;
    int32_t lumaRows = 0; // before the chroma begins
    uint64_t size = 0;
};

// All 0 for other formats, sizes below 1 and those that are too large.
QUON_API PictureLayout GetPictureLayout(const quonmediatypes::PixelFormat& format, int32_t width,
                                        int32_t height);

} // namespace Dravik
