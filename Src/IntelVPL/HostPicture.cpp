#include "IntelVPL/HostPicture.h"

#include <Plexar/Format.h>
#include <Tarvel/KPix.h>

namespace Wendrix::IntelVPL {

using quonmediatypes::PixelFormat;
using quonmediatypes::SampleLayout;

namespace {

bool IsHalf(int size, int streamSize) {
    return size > 0 && (size == streamSize / 2 || size == streamSize - streamSize / 2);
}

} // namespace

SampleLayout LayoutForPictures(const PixelFormat& format) {
    const SampleLayout layout = GetSampleLayout(format);
    switch (layout) {
    case SampleLayout::NV12:
    case SampleLayout::P010:
    case SampleLayout::YV12:
    case SampleLayout::YUYV10:
        return layout;
    default:
        return SampleLayout::Unknown;
    }
}

SampleLayout LayoutOfSurface(const mfxFrameInfo& surface) {
    switch (surface.FourCC) {
    case MFX_FOURCC_NV12:
        return SampleLayout::NV12;
    case MFX_FOURCC_P010:
        return SampleLayout::P010;
    case MFX_FOURCC_Y210:
        return SampleLayout::YUYV10;
    default:
        return SampleLayout::Unknown;
    }
}

std::optional<HostPicture> DescribePicture(KPixHand pixels, int streamWidth, int streamHeight) {
    const PixelFormat format = Tarvel::GetUnderlyingVideoFramePixelFormat(pixels);
    auto* const memory = reinterpret_cast<uint8_t*>(kpixGetPixels(pixels));
    Rect bounds;
    kpixGetBounds(pixels, &bounds);
    HostPicture picture{
        .layout = LayoutForPictures(format), .width = bounds.Width(), .height = bounds.Height()};
    const bool isWhole = picture.width == streamWidth && picture.height == streamHeight;
    picture.isHalfSize = !isWhole;
    if (!memory || picture.layout == SampleLayout::Unknown ||
        Tarvel::GetUnderlyingVideoFrameReadOnly(pixels) ||
        (!isWhole && !(IsHalf(picture.width, streamWidth) && IsHalf(picture.height, streamHeight))))
        return std::nullopt;
    if (picture.layout == SampleLayout::YUYV10) {
        picture.planes[0] = memory;
        picture.rowBytes[0] = kpixGetRowbytes(pixels);
        return picture;
    }
    const int32_t found =
        Plexar_GetPlanarBuffers(memory, Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                                picture.width, picture.height, picture.planes, picture.rowBytes);
    return found == kPlexar_Success ? std::optional(picture) : std::nullopt;
}

} // namespace Wendrix::IntelVPL
