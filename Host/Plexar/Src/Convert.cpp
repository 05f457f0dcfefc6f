#include "Plexar/Convert.h"

#include "FloatPath.h"
#include "IntegerPath.h"

#include <cstring>

namespace Plexar {

namespace {

using quonmediatypes::PixelFormat;

// Whole groups of pixels of the same format, row by row.
bool CopyPart(const Picture& from, const Picture& to, const Part& part) {
    const int group = to.layout->group;
    const bool wholeGroups = part.fromX % group == 0 && part.toX % group == 0 &&
                             (part.width % group == 0 || part.toX + part.width == to.width);
    if (from.format != to.format || !wholeGroups)
        return false;
    // Shared chroma rows are only copied with all of their luma rows.
    const bool wholePicture =
        part.fromY == 0 && part.toY == 0 && part.height == to.height && part.height == from.height;
    if (to.HasHalfChromaRows() && !wholePicture)
        return false;

    for (int plane = 0; plane < 3 && to.planes[plane]; ++plane) {
        const int rows = plane > 0 && to.HasHalfChromaRows() ? (part.height + 1) / 2 : part.height;
        const size_t bytes =
            size_t((part.width + group - 1) / group) * size_t(to.layout->groupBytes[plane]);
        for (int y = 0; y < rows; ++y)
            std::memcpy(to.planes[plane] + (part.toY + y) * to.rowBytes[plane] +
                            ptrdiff_t(part.toX / group) * to.layout->groupBytes[plane],
                        from.planes[plane] + (part.fromY + y) * from.rowBytes[plane] +
                            ptrdiff_t(part.fromX / group) * to.layout->groupBytes[plane],
                        bytes);
    }
    return true;
}

void ChangeLight(const ColorStage& color, const Picture& from, const Picture& to, const Part& part,
                 bool keepsAlpha) {
    for (int y = 0; y < part.height; ++y) {
        const ConstRow source = from.RowAt<const uint8_t>(part.fromX, part.fromY + y);
        const MutableRow target = to.RowAt<uint8_t>(part.toX, part.toY + y);
        color.ChangeLight(reinterpret_cast<const float*>(source[0]), part.width, keepsAlpha,
                          reinterpret_cast<float*>(target[0]));
    }
}

void ConvertPart(const Picture& from, const Picture& to, const Part& part) {
    if (CopyPart(from, to, part))
        return;
    const ColorStage color(from.format, to.format);
    const IntegerLayout* fromLayout = FindIntegerLayout(GetSampleLayout(from.format));
    const IntegerLayout* toLayout = FindIntegerLayout(GetSampleLayout(to.format));
    const bool keepsAlpha = from.format.HasAlpha() && to.format.HasAlpha();
    if (color.ChangesLight() && !color.ChangesAlpha() && !color.ChangesColors() &&
        HasCommonForm(from.format) && HasCommonForm(to.format)) {
        ChangeLight(color, from, to, part, keepsAlpha);
    } else if (!toLayout || color.ChangesAlpha() || color.ChangesLight() || color.ChangesSpace()) {
        RectConversion(FloatPath(from, to, color), from, to, part).Run();
    } else if (fromLayout) {
        const IntegerSource source(from.format, *fromLayout, to.format, *toLayout);
        RectConversion(IntegerPath(source, *toLayout, keepsAlpha), from, to, part).Run();
    } else if (color.ChangesColors()) {
        const FloatSource source(from, to.format, *toLayout);
        RectConversion(IntegerPath(source, *toLayout, keepsAlpha), from, to, part).Run();
    } else {
        RectConversion(FloatPath(from, to, color), from, to, part).Run();
    }
}

} // namespace
} // namespace Plexar

using namespace Plexar;

int32_t Plexar_Convert(const void* from, int32_t fromRowBytes, Plexar_PixelFormat fromFormat,
                       void* to, int32_t toRowBytes, Plexar_PixelFormat toFormat, int32_t width,
                       int32_t height, int32_t) {
    const Picture source =
        MakePicture(const_cast<void*>(from), fromRowBytes,
                    Plexar_PlexarPixelFormatToQUONPixelFormat(fromFormat), width, height);
    const Picture target = MakePicture(
        to, toRowBytes, Plexar_PlexarPixelFormatToQUONPixelFormat(toFormat), width, height);
    if (!source.layout || !target.layout)
        return kPlexar_Failed;
    ConvertPart(source, target, {0, 0, 0, 0, width, height});
    return kPlexar_Success;
}

namespace {

Picture MakeTopDown(const Plexar_Picture& picture) {
    const PixelFormat format = Plexar_PlexarPixelFormatToQUONPixelFormat(picture.format);
    Picture result =
        MakePicture(picture.pixels, picture.rowBytes, format, picture.width, picture.height);
    if (result.layout && format.IsBottomRowFirst()) {
        result.planes[0] += (picture.height - 1) * result.rowBytes[0];
        result.rowBytes[0] = -result.rowBytes[0];
    }
    return result;
}

bool IsInside(const Picture& picture, int32_t x, int32_t y, int32_t width, int32_t height) {
    return x >= 0 && y >= 0 && width > 0 && height > 0 && width <= picture.width - x &&
           height <= picture.height - y;
}

} // namespace

int32_t Plexar_ConvertPart(const Plexar_Picture& from, int32_t fromX, int32_t fromY,
                           const Plexar_Picture& to, int32_t toX, int32_t toY, int32_t width,
                           int32_t height) {
    const Picture source = MakeTopDown(from);
    const Picture target = MakeTopDown(to);
    if (!source.layout || !target.layout || !IsInside(source, fromX, fromY, width, height) ||
        !IsInside(target, toX, toY, width, height))
        return kPlexar_Failed;
    ConvertPart(source, target, {fromX, fromY, toX, toY, width, height});
    return kPlexar_Success;
}
