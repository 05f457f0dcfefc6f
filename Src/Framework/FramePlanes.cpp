#include "Framework/FramePlanes.h"

#include "Framework/PixelRows.h"

#include <Plexar/Format.h>
#include <Tarvel/KPix.h>

namespace Wendrix::Framework {

std::optional<FramePlanes> FindFramePlanes(KPixHand pixels, int width, int height) {
    const quonmediatypes::PixelFormat format = Tarvel::GetUnderlyingVideoFramePixelFormat(pixels);
    auto* const first = reinterpret_cast<uint8_t*>(kpixGetPixels(pixels));
    if (!format.IsPlanar())
        return GetSampleLayout(format) != quonmediatypes::SampleLayout::Unknown &&
                       FindPixelRows(pixels, format, width, height)
                   ? std::optional(FramePlanes{{first}, {kpixGetRowbytes(pixels)}})
                   : std::nullopt;
    // Where chroma begins depends on the whole frame's size.
    Rect bounds;
    kpixGetBounds(pixels, &bounds);
    FramePlanes frame;
    if (width < 1 || height < 1 || width > bounds.Width() || height > bounds.Height() ||
        Plexar_GetPlanarBuffers(first, Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                                bounds.Width(), bounds.Height(), frame.planes.data(),
                                frame.rowBytes.data()) != kPlexar_Success)
        return std::nullopt;
    return frame;
}

} // namespace Wendrix::Framework
