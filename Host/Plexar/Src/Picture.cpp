/*
 * Works out where the planes of a picture in one block of memory start and how far apart their
 * rows are. MakePicture checks the arguments and fills in the planes; ChromaRowOf then maps a row
 * of pixels to its row of chroma. A null layout marks failure and must be tested first, as the
 * other methods read through it.
 */
#include "Picture.h"

#include <quonmediatypes/ChromaRows.h>

#include <algorithm>

namespace Plexar {

int Picture::ChromaRowOf(int y) const {
    const int row = quonmediatypes::ChromaRowOf(format, y);
    // Keeps the row inside the chroma plane: 5 rows of pixels have 3 of chroma, so the last is row
    // 2.
    return HasHalfChromaRows() ? std::min(row, (height + 1) / 2 - 1) : row;
}

Picture MakePicture(void* pixels, int32_t rowBytes, const quonmediatypes::PixelFormat& format,
                    int32_t width, int32_t height) {
    using enum quonmediatypes::SampleLayout;
    const quonmediatypes::SampleLayout sampleLayout = GetSampleLayout(format);
    if (!pixels || width < 1 || height < 1)
        return {};
    Picture picture{format, FindRowLayout(sampleLayout), width, height, {}, {}};
    if (!picture.layout)
        return {};

    if (sampleLayout == YV12 && rowBytes == 0)
        rowBytes = UncompressedPixelFormatRowBytes(format, width);
    const auto* layout = picture.layout;
    // Whole groups, rounded up: for V210, 1280 pixels are 214 groups of 16 bytes, or 3424. 64 bits
    // keep a large width from overflowing.
    const int64_t used =
        (int64_t(width) + layout->group - 1) / layout->group * layout->groupBytes[0];
    // The chroma is found by stepping past `height` rows, which needs positive row bytes.
    const bool planar = format.IsPlanar();
    // A single row has no step that could be too small.
    if (rowBytes == 0 || (planar && rowBytes < 0) ||
        (height > 1 && std::abs(int64_t(rowBytes)) < used))
        return {};

    auto* first = static_cast<uint8_t*>(pixels);
    picture.planes[0] = first;
    picture.rowBytes = {rowBytes, 0, 0};
    if (!planar)
        return picture;

    uint8_t* const chroma = first + ptrdiff_t(rowBytes) * height;
    const ptrdiff_t chromaRows = picture.HasHalfChromaRows() ? (ptrdiff_t(height) + 1) / 2 : height;
    if (sampleLayout == YV12) {
        const ptrdiff_t step = rowBytes / 2;
        // With 720 by 480 pixels and 720 row bytes, V starts at byte 345600 and U at 432000. The
        // array still lists U before V, as ThreePlanesOfBytes expects.
        picture.planes = {first, chroma + step * chromaRows, chroma}; // V comes first
        picture.rowBytes = {rowBytes, step, step};
    } else {
        picture.planes = {first, chroma, nullptr};
        picture.rowBytes = {rowBytes, rowBytes, 0};
    }
    return picture;
}

} // namespace Plexar
