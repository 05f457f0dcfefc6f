#include "IntelVPL/HostPicture.h"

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
    Rect bounds;
    kpixGetBounds(pixels, &bounds);
    const int32_t width = bounds.Width(), height = bounds.Height();
    const SampleLayout layout =
        LayoutForPictures(Tarvel::GetUnderlyingVideoFramePixelFormat(pixels));
    const auto planes = Framework::FindFramePlanes(pixels, width, height);
    const bool isWhole = width == streamWidth && height == streamHeight;
    if (!planes || layout == SampleLayout::Unknown ||
        Tarvel::GetUnderlyingVideoFrameReadOnly(pixels) ||
        (!isWhole && !(IsHalf(width, streamWidth) && IsHalf(height, streamHeight))))
        return std::nullopt;
    return HostPicture{*planes, layout, width, height, !isWhole};
}

} // namespace Wendrix::IntelVPL
