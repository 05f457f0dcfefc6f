// Where the rows of a picture lie, whatever its layout.
#pragma once

#include "Rows.h"

#include <cstddef>

namespace Plexar {

struct Picture {
    quonmediatypes::PixelFormat format;
    const RowLayout* layout = nullptr;
    int width = 0;
    int height = 0;
    std::array<uint8_t*, 3> planes{};    // the first row of each
    std::array<ptrdiff_t, 3> rowBytes{}; // may be negative

    bool HasHalfChromaRows() const { return layout->writeChroma != nullptr; }
    int ChromaRowOf(int y) const;

    // Of the group of pixels that starts at x.
    template<typename Byte>
    std::array<Byte*, 3> RowAt(int x, int y) const {
        std::array<Byte*, 3> row{};
        for (int plane = 0; plane < 3; ++plane)
            if (planes[plane])
                row[plane] = planes[plane] + (plane == 0 ? y : ChromaRowOf(y)) * rowBytes[plane] +
                             ptrdiff_t(x / layout->group) * layout->groupBytes[plane];
        return row;
    }
};

// A picture in one block. The row bytes are those of the first plane; only packed ones may be
// negative, and only a format with three planes may leave them 0. The layout is null when that
// doesn't fit.
Picture MakePicture(void* pixels, int32_t rowBytes, const quonmediatypes::PixelFormat& format,
                    int32_t width, int32_t height);

} // namespace Plexar
