// Which row of chroma belongs to a row of luma.
#pragma once

#include "quonmediatypes/PixelFormat.h"

namespace quonmediatypes {

// 4:2:0 as in 'nvi2': the chroma rows alternate between the fields, as the luma rows do. In the
// others two neighbouring rows share one.
constexpr bool HasInterlacedChroma(const PixelFormat& format) {
    return (format.properties & 0x78000) == 0x68000;
}

// Where a picture ends between the fields' rows, its last ones share the last row of chroma.
constexpr int ChromaRowOf(const PixelFormat& format, int row) {
    if (format.Chroma() != ChromaSampling::Quarter420)
        return row;
    return HasInterlacedChroma(format) ? row / 4 * 2 + row % 2 : row / 2;
}

} // namespace quonmediatypes
