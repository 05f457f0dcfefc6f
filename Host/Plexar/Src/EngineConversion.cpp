/*
 * Converts rows held in up to three planes into rows of a single plane, by way of floats. Each row
 * is cut into strips of at most kStrip pixels: the source layout's read function fills a small
 * buffer with four floats a pixel, and the target layout's write function empties it into the
 * destination. The two format makers pair a row layout with the levels that these functions work
 * by.
 */
#include "EngineConversion.h"

#include <algorithm>

namespace Plexar {

int32_t ConvertRows(const PlanesOfRows& from, const EngineFormat& fromFormat, void* to,
                    int32_t toRowBytes, const EngineFormat& toFormat, int32_t width, int32_t height,
                    bool fourthSample) {
    if (!to || toRowBytes == 0 || width < 1 || height < 1)
        return kPlexar_Failed;
    const RowLayout& source = fromFormat.layout;
    const RowLayout& target = toFormat.layout;
    // Only planes that the source layout uses need a pointer. Row bytes may be negative, but not
    // zero.
    for (int plane = 0; plane < 3; ++plane)
        if (source.groupBytes[plane] && (!from.planes[plane] || from.rowBytes[plane] == 0))
            return kPlexar_Failed;

    alignas(16) float pixels[4 * kStrip];
    for (ptrdiff_t y = 0; y < height; ++y)
        for (int x = 0; x < width; x += kStrip) {
            const int count = std::min(kStrip, width - x);
            ConstRow row{};
            // The division counts whole groups, so a strip has to start on a group's first pixel:
            // with 2 pixels in 4 bytes, x = 32 lies 64 bytes in.
            for (int plane = 0; plane < 3; ++plane)
                if (source.groupBytes[plane])
                    row[plane] = static_cast<const uint8_t*>(from.planes[plane]) +
                                 y * from.rowBytes[plane] +
                                 ptrdiff_t(x / source.group) * source.groupBytes[plane];
            uint8_t* const toRow = static_cast<uint8_t*>(to) + y * toRowBytes +
                                   ptrdiff_t(x / target.group) * target.groupBytes[0];
            source.read(row, count, fromFormat.levels, fourthSample, pixels);
            target.write(pixels, count, toFormat.levels, {toRow});
        }
    return kPlexar_Success;
}

EngineFormat HostFormat(const quonmediatypes::PixelFormat& format) {
    return {*FindRowLayout(GetSampleLayout(format)), GetLevels(format)};
}

EngineFormat RawHostFormat(const quonmediatypes::PixelFormat& format, float high) {
    return {*FindRowLayout(GetSampleLayout(format)), RawLevels(high)};
}

} // namespace Plexar
