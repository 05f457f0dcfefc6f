#include "Framework/PixelRows.h"

#include <Tarvel/KPix.h>

#include <cstdlib>

namespace Wendrix::Framework {

using quonmediatypes::GetSampleLayout;

std::optional<PixelRows> FindPixelRows(KPixHand pixels, const quonmediatypes::PixelFormat& format,
                                       int width, int height) {
    auto* const first = reinterpret_cast<uint8_t*>(kpixGetPixels(pixels));
    Rect bounds;
    kpixGetBounds(pixels, &bounds);
    const ptrdiff_t rowBytes = kpixGetRowbytes(pixels);
    if (!first || width <= 0 || height <= 0 || width > bounds.Width() || height > bounds.Height() ||
        rowBytes < quonmediatypes::UncompressedPixelFormatRowBytes(format, width) ||
        GetSampleLayout(Tarvel::GetUnderlyingVideoFramePixelFormat(pixels)) !=
            GetSampleLayout(format))
        return std::nullopt;
    if (format.IsBottomRowFirst())
        return PixelRows{first + rowBytes * (height - 1), -rowBytes};
    return PixelRows{first, rowBytes};
}

bool HoldsPicture(const void* pixels, size_t pixelBytes, int rowBytes,
                  const quonmediatypes::PixelFormat& format, int width, int height) {
    const auto rowStep = size_t(std::abs(int64_t(rowBytes)));
    const auto rowLength = size_t(quonmediatypes::UncompressedPixelFormatRowBytes(format, width));
    return pixels && height > 0 && rowLength > 0 && rowStep >= rowLength &&
           pixelBytes >= rowStep * size_t(height - 1) + rowLength;
}

} // namespace Wendrix::Framework
