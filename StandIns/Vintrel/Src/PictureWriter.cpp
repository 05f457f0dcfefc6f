#include "PictureWriter.h"

#include <FFmpegBridge/Planes.h>
#include <Plexar/Convert.h>
#include <Plexar/Copy.h>
#include <quonmediatypes/ChromaRows.h>

#include <algorithm>

namespace Vintrel {

using namespace FFmpegBridge;
using quonmediatypes::PixelFormat;
using quonmediatypes::PixelFormatEntry;
using quonmediatypes::SampleLayout;

namespace {

constexpr PictureFormat Full444(SampleOrder order, int bits) {
    return {order, ChromaSampling::Full444, uint8_t(bits), false, true};
}

struct LayoutFormat {
    SampleLayout layout;
    PictureFormat format;
};
constexpr LayoutFormat kLayouts[] = {
    {SampleLayout::BGRA8, kBGRA},
    {SampleLayout::ARGB8, kARGB},
    {SampleLayout::BGRA16, kBGRA16},
    {SampleLayout::VUYA8, Full444(SampleOrder::VUYA, 8)},
    {SampleLayout::VUYA16, Full444(SampleOrder::VUYA, 16)},
    {SampleLayout::AYUV16, Full444(SampleOrder::AYUV, 16)},
    {SampleLayout::UYVY8, kUYVY},
    {SampleLayout::YUYV8, kYUYV},
    {SampleLayout::YUYV10, kY210},
    {SampleLayout::V210, kV210},
    {SampleLayout::NV12, kNV12},
    {SampleLayout::P010, kP010},
    {SampleLayout::P216, kP216},
    {SampleLayout::YV12, kI420}, // its planes are handed over as Y, Cb, Cr
};

// The host's own conversions bring these to layouts that only it knows.
struct Detour {
    SampleLayout layout;
    SampleLayout through;
};
constexpr Detour kDetours[] = {
    {SampleLayout::BGRA15, SampleLayout::BGRA16},  {SampleLayout::ARGB15, SampleLayout::BGRA16},
    {SampleLayout::BGRA32F, SampleLayout::BGRA16}, {SampleLayout::RGB10, SampleLayout::BGRA16},
    {SampleLayout::VUYA32F, SampleLayout::AYUV16}, {SampleLayout::UYVY32F, SampleLayout::V210},
};

// A format of this layout whose samples mean the same as the other's.
PixelFormat FindRelative(const PixelFormat& format, SampleLayout layout) {
    const auto isRelative = [&](const PixelFormatEntry& entry) {
        const PixelFormat& other = entry.format;
        return entry.layout == layout && other.IsYCbCr() == format.IsYCbCr() &&
               (!format.IsYCbCr() || (other.Matrix() == format.Matrix() &&
                                      other.IsVideoRange() == format.IsVideoRange()));
    };
    const auto formats = quonmediatypes::ListPixelFormats();
    const auto found = std::ranges::find_if(formats, isRelative);
    return found != formats.end() ? found->format : PixelFormat();
}

ColorMatrix MatrixOf(const PixelFormat& format) {
    using enum quonmediatypes::YCbCrMatrix;
    switch (format.Matrix()) {
    case BT601:
        return ColorMatrix::BT601;
    case BT709:
        return ColorMatrix::BT709;
    case Rec2020:
    case Rec2020PQ:
        return ColorMatrix::BT2020;
    }
    return ColorMatrix::Unspecified;
}

bool HasNumbers(ColorMatrix matrix) {
    using enum ColorMatrix;
    return matrix == BT709 || matrix == BT470BG || matrix == BT601 || matrix == SMPTE240M ||
           matrix == BT2020;
}

// A stream without a word about its matrix has the one that its pixel format names, or the one that
// is usual for its size.
YCbCrCoding SourceCoding(const Picture& picture, const Levels& levels, const PixelFormat& target) {
    constexpr int kMostRowsOfSD = 576;
    YCbCrCoding coding = picture.coding;
    coding.isFullRange = coding.isFullRange && !levels.fromVideoRange;
    if (HasNumbers(coding.matrix))
        return coding;
    if (target.IsYCbCr())
        coding.matrix = MatrixOf(target);
    else
        coding.matrix =
            picture.view.height > kMostRowsOfSD ? ColorMatrix::BT709 : ColorMatrix::BT601;
    return coding;
}

bool IsRec2020(const PixelFormat& format) {
    return format.IsYCbCr() && MatrixOf(format) == ColorMatrix::BT2020;
}

bool Convert(const Picture& picture, const Levels& levels, const PixelFormat& format,
             const PictureTarget& target) {
    const YCbCrCoding source = SourceCoding(picture, levels, format);
    YCbCrCoding wanted{MatrixOf(format), levels.toFullRange || !format.IsVideoRange()};
    if (levels.keepsVideoRange && !wanted.isFullRange)
        wanted.isFullRange = source.isFullRange;
    return ConvertPlanes(picture.view, source, target, wanted);
}

} // namespace

bool PictureWriter::ArrangeChroma(PictureView& view, bool isInterlaced) {
    if (view.isInterlaced != isInterlaced && view.format.chroma == ChromaSampling::Quarter420) {
        PictureFormat format = view.format;
        format.chroma = ChromaSampling::Half422;
        mWholeChroma.resize(PictureBytes(format, view.width, view.height));
        const PictureTarget whole =
            LayOutPicture(format, view.width, view.height, mWholeChroma.data());
        if (!CopyPlanes(view, whole))
            return false;
        view = whole;
    }
    view.isInterlaced = isInterlaced;
    return true;
}

bool PictureWriter::Write(const Picture& picture, const Levels& levels,
                          const Destination& destination) {
    const PictureView& view = picture.view;
    if (view.width != destination.width || view.height != destination.height) {
        Picture resized = picture;
        if (destination.width < 1 || destination.height < 1 || !ArrangeChroma(resized.view, false))
            return false;
        const PictureFormat& format = resized.view.format;
        mScaled.resize(PictureBytes(format, destination.width, destination.height));
        const PictureTarget scaled =
            LayOutPicture(format, destination.width, destination.height, mScaled.data());
        if (!mScaler.Scale(resized.view, scaled))
            return false;
        resized.view = scaled;
        return Write(resized, levels, destination);
    }

    if (IsRec2020(destination.format) && !levels.toFullRange &&
        SourceCoding(picture, levels, destination.format).matrix != ColorMatrix::BT2020)
        return WriteInRec2020(picture, levels, destination);
    const SampleLayout layout = quonmediatypes::GetSampleLayout(destination.format);
    const auto known = std::ranges::find(kLayouts, layout, &LayoutFormat::layout);
    if (known == std::end(kLayouts))
        return WriteThroughHost(picture, levels, destination);
    PictureTarget target;
    target.format = known->format;
    target.width = destination.width;
    target.height = destination.height;
    for (size_t plane = 0; plane < destination.planes.size(); ++plane) {
        target.planes[plane] = destination.planes[plane];
        target.rowSteps[plane] = destination.rowBytes[plane];
    }
    Picture arranged = picture;
    if (target.format.chroma == ChromaSampling::Quarter420 &&
        !ArrangeChroma(arranged.view, quonmediatypes::HasInterlacedChroma(destination.format)))
        return false;
    return Convert(arranged, levels, destination.format, target);
}

bool PictureWriter::WriteThroughHost(const Picture& picture, const Levels& levels,
                                     const Destination& destination) {
    const SampleLayout layout = quonmediatypes::GetSampleLayout(destination.format);
    const auto detour = std::ranges::find(kDetours, layout, &Detour::layout);
    if (detour == std::end(kDetours))
        return false;
    const PixelFormat through = FindRelative(destination.format, detour->through);
    const int32_t rowBytes =
        quonmediatypes::UncompressedPixelFormatRowBytes(through, destination.width);
    mHostPixels.resize(
        quonmediatypes::PixelFormatSize(through, destination.width, destination.height));
    const Destination pixels{
        {mHostPixels.data()}, {rowBytes}, through, destination.width, destination.height};
    constexpr int32_t kQuality = 4;
    return !mHostPixels.empty() && Write(picture, levels, pixels) &&
           Plexar_Convert(mHostPixels.data(), rowBytes,
                          Plexar_QUONPixelFormatToPlexarPixelFormat(through), destination.planes[0],
                          destination.rowBytes[0],
                          Plexar_QUONPixelFormatToPlexarPixelFormat(destination.format),
                          destination.width, destination.height, kQuality) == kPlexar_Success;
}

// Primaries and curve are the host's matter. All of its formats in Rec. 2020 have two planes.
bool PictureWriter::WriteInRec2020(const Picture& picture, const Levels& levels,
                                   const Destination& destination) {
    using namespace quonmediatypes;
    const PixelFormat& format = destination.format;
    const int32_t width = destination.width, height = destination.height;
    const int32_t rec709RowBytes = UncompressedPixelFormatRowBytes(kPixelFormat_y417, width);
    const int32_t rowBytes = UncompressedPixelFormatRowBytes(format, width);
    mHostPixels.resize(PixelFormatSize(kPixelFormat_y417, width, height));
    std::vector<uint8_t> planes(PixelFormatSize(format, width, height));
    const Destination rec709{
        {mHostPixels.data()}, {rec709RowBytes}, kPixelFormat_y417, width, height};
    Levels between = levels;
    between.keepsVideoRange = levels.keepsVideoRange && format.IsVideoRange();
    constexpr int32_t kQuality = 4, kSampleBytes = 2;
    const int32_t rowLength = (width + width % 2) * kSampleBytes;
    return !planes.empty() && Write(picture, between, rec709) &&
           Plexar_Convert(mHostPixels.data(), rec709RowBytes,
                          Plexar_QUONPixelFormatToPlexarPixelFormat(kPixelFormat_y417),
                          planes.data(), rowBytes,
                          Plexar_QUONPixelFormatToPlexarPixelFormat(format), width, height,
                          kQuality) == kPlexar_Success &&
           Plexar_CopyPlane(planes.data(), rowBytes, destination.planes[0],
                            int32_t(destination.rowBytes[0]), width * kSampleBytes,
                            height) == kPlexar_Success &&
           Plexar_CopyPlane(planes.data() + size_t(rowBytes) * size_t(height), rowBytes,
                            destination.planes[1], int32_t(destination.rowBytes[1]), rowLength,
                            (height + 1) / 2) == kPlexar_Success;
}

} // namespace Vintrel
