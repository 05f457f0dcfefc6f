#include "Framework/PixelRows.h"

namespace Wendrix::Framework {

std::optional<PixelRows> FindPixelRows(KPixHand pixels, const quonmediatypes::PixelFormat& format,
                                       int width, int height) {
    auto* const first = reinterpret_cast<uint8_t*>(kpixGetPixels(pixels));
    Rect bounds;
    kpixGetBounds(pixels, &bounds);
    const ptrdiff_t rowBytes = kpixGetRowbytes(pixels);
    if (!first || width <= 0 || height <= 0 || width > bounds.Width() || height > bounds.Height() ||
        rowBytes < quonmediatypes::UncompressedPixelFormatRowBytes(format, width))
        return std::nullopt;
    if (format.IsBottomRowFirst())
        return PixelRows{first + rowBytes * (height - 1), -rowBytes};
    return PixelRows{first, rowBytes};
}

} // namespace Wendrix::Framework
