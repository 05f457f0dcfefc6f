/*
 * Decides whether a picture can be worked on before a row of it is touched. The format is checked
 * first, and only then are the addresses and row steps held against the sizes that SizeOfPlane
 * derives from it.
 */
#include "Pictures/PictureChecks.h"

#include "Pictures/PackedOrder.h"
#include "Pictures/Sampling.h"

#include <cstdlib>

namespace FFmpegBridge {
namespace {

bool IsDescribed(const PictureFormat& format) {
    const bool isFull = format.chroma == ChromaSampling::Full444;
    if (format.bits < 8 || format.bits > 16 || (format.isRGB && !isFull))
        return false;
    switch (format.order) {
    case SampleOrder::Unknown:
        return false;
    case SampleOrder::Planar:
        return true;
    case SampleOrder::BiPlanar:
        // The second plane consists of Cb and Cr pairs, so there must be chroma, and there is no
        // place for RGB or alpha.
        return !format.isRGB && !format.hasAlpha && format.chroma != ChromaSampling::None;
    case SampleOrder::UYVY:
    case SampleOrder::YUYV:
    case SampleOrder::UYAVYA:
        return format.chroma == ChromaSampling::Half422;
    case SampleOrder::V210:
        return format.chroma == ChromaSampling::Half422 && format.bits == 10;
    case SampleOrder::VUYA:
    case SampleOrder::AYUV:
        return isFull && !format.isRGB;
    default:
        return format.isRGB == IsRGBOrder(format.order);
    }
}

} // namespace

bool IsUsable(const PictureView& picture) {
    if (!IsDescribed(picture.format) || picture.width < 1 || picture.height < 1)
        return false;
    for (int plane = 0; plane < kComponents; ++plane) {
        const PlaneSize size = SizeOfPlane(picture.format, picture.width, picture.height, plane);
        if (size.rows > 0 && !picture.planes[size_t(plane)])
            return false;
        // Steps may be negative, for pictures stored from the bottom up, so their length is
        // compared. A single row has no next one, and its step doesn't matter.
        if (size.rows > 1 && size_t(std::abs(picture.rowSteps[size_t(plane)])) < size.rowBytes)
            return false;
    }
    return true;
}

} // namespace FFmpegBridge
