#pragma once

#include "Framework/PixelRows.h"

#include <JexJPEG/Records.h>

namespace Wendrix::JPEG {

constexpr int kPixelBytes = 4;

// A host format, and where the JPEG library's samples go in its pixels.
struct PixelOrder {
    quonmediatypes::PixelFormat format;
    uint32_t colorType; // what the library is asked for
    int positions[4];   // of each plane that it delivers, as a byte of the pixel

    JexJPEGPlaneLayout LayOut(const Framework::PixelRows& rows) const {
        JexJPEGPlaneLayout layout{{}, kPixelBytes, rows.step, 4};
        for (int plane = 0; plane < 4; ++plane)
            layout.planes[plane] = rows.top + positions[plane];
        return layout;
    }
};

} // namespace Wendrix::JPEG
