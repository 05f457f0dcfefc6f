/*
 * Brings a host frame into an encoder surface, by a plain copy where both have the same layout and
 * by a conversion elsewhere. FindSource first checks the frame against the surface and describes
 * it by its top row and a signed step, so that the processor's copies and conversions needn't care
 * which row comes first in memory. Load then lets Fill choose the way; formats that can't be
 * written straight into the surface go through a buffer that the loader keeps between frames. The
 * GPU's way shares the checks of FindSource but takes only two planes in the surface's own layout.
 */
#include "IntelVPL/Encoder/FrameLoading.h"

#include "Framework/FramePlanes.h"
#include "IntelVPL/Encoder/PackedToNV12.h"
#include "IntelVPL/Encoder/PackedToP010.h"
#include "IntelVPL/Encoder/PipelineTrace.h"
#include "IntelVPL/MappedFrameData.h"
#include "IntelVPL/ReturnOnError.h"

#include <Plexar/Convert.h>
#include <Plexar/Copy.h>
#include <quoncore/exceptions.h>
#include <Tarvel/KPix.h>

#include <algorithm>
#include <chrono>
#include <optional>

namespace Wendrix::IntelVPL {

using namespace quonmediatypes;

namespace {

// A frame of the host, from its top row on.
struct Source {
    PixelFormat format;
    SampleLayout layout;
    const uint8_t* top;
    const uint8_t* chroma; // of two planes
    // Negative when the bottom row comes first in memory.
    ptrdiff_t step;        // to the row below
    int32_t width;
    int32_t height;

    bool HasTwoPlanes() const {
        return layout == SampleLayout::NV12 || layout == SampleLayout::P010;
    }
};

// Throws for a handle without a frame, before anything else asks about it.
PixelFormat GetFormat(KPixHand frame) {
    if (!Tarvel::GetVideoFrameFromKPix(frame))
        quoncore::config::DoThrowNullPtrException();
    return Tarvel::GetUnderlyingVideoFramePixelFormat(frame);
}

// Bytes of a row that belong to the picture: planes pad theirs.
int32_t GetRowLength(const PixelFormat& format, int32_t width) {
    switch (GetSampleLayout(format)) {
    // A chroma row has half as many samples as a luma row, but two values in each, so one length
    // serves both planes: 1920 bytes for a width of 1920 in NV12, 3840 in P010.
    case SampleLayout::NV12:
        return width;
    case SampleLayout::P010:
        return 2 * width;
    default:
        return UncompressedPixelFormatRowBytes(format, width);
    }
}

SampleLayout GetLayout(const mfxFrameInfo& surface) {
    switch (surface.FourCC) {
    case MFX_FOURCC_NV12:
        return SampleLayout::NV12;
    case MFX_FOURCC_P010:
        return SampleLayout::P010;
    case MFX_FOURCC_RGB4:
        return SampleLayout::BGRA8;
    default:
        return SampleLayout::Unknown;
    }
}

// Empty unless the frame is exactly the surface's picture, in even sizes, and of one plane or two.
std::optional<Source> FindSource(KPixHand frame, const mfxFrameInfo& surface) {
    const PixelFormat format = GetFormat(frame);
    Rect bounds;
    kpixGetBounds(frame, &bounds);
    // The picture's size, not the surface's allocated one, which may be larger.
    const int32_t width = surface.CropW, height = surface.CropH;
    const auto found = Framework::FindFramePlanes(frame, width, height);
    // Copies write from the start of the surface's planes, so its crop must begin at 0, 0. Even
    // sizes are needed because a chroma sample covers two by two pixels: 1920 by 1080 passes, 1920
    // by 1079 doesn't.
    if (!found || found->planes[2] || bounds.Width() != width || bounds.Height() != height ||
        width % 2 != 0 || height % 2 != 0 || surface.CropX != 0 || surface.CropY != 0)
        return std::nullopt;
    Source source{format,
                  GetSampleLayout(format),
                  found->planes[0],
                  found->planes[1],
                  found->rowBytes[0],
                  width,
                  height};
    if (format.IsBottomRowFirst()) {
        // The top row is the last one in memory. With 1080 rows and a step of 7680, the pointer
        // moves on by 1079 * 7680 bytes and the step becomes -7680.
        source.top += source.step * (height - 1);
        source.step = -source.step;
    }
    return source;
}

bool CopyRows(const uint8_t* from, ptrdiff_t fromStep, uint8_t* to, const mfxFrameData& surface,
              int32_t rowLength, int32_t rows) {
    // Both sides have their own distance between rows, and only rowLength bytes of each are
    // written, so padding in the surface stays as it was.
    return Plexar_CopyPlane(from, int32_t(fromStep), to, int32_t(GetPitch(surface)), rowLength,
                            rows) == kPlexar_Success;
}

// Equal layouts.
bool Copy(const Source& source, const mfxFrameData& surface) {
    const int32_t rowLength = GetRowLength(source.format, source.width);
    // The only layout of one plane that a surface can share is BGRA8, whose pixels begin with B.
    if (!source.HasTwoPlanes())
        return CopyRows(source.top, source.step, surface.B, surface, rowLength, source.height);
    // Chroma has the same step and row length as luma but half the rows: 540 for a height of 1080.
    return CopyRows(source.top, source.step, surface.Y, surface, rowLength, source.height) &&
           CopyRows(source.chroma, source.step, surface.UV, surface, rowLength, source.height / 2);
}

// What players assume of a picture in RGB that says nothing of its matrix.
YCbCrMatrix GetMatrix(const Source& source) {
    constexpr int32_t kHighestSD = 576;
    if (source.format.IsYCbCr())
        return source.format.Matrix();
    // A height of 576 still gives BT601, 720 gives BT709.
    return source.height > kHighestSD ? YCbCrMatrix::BT709 : YCbCrMatrix::BT601;
}

// Some rows of a packed source, from the top row down.
bool Convert(const Source& source, int32_t firstRow, int32_t rows, const PixelFormat& format,
             uint8_t* to, int32_t rowBytes) {
    return Plexar_Convert(source.top + source.step * firstRow, int32_t(source.step),
                          Plexar_QUONPixelFormatToPlexarPixelFormat(source.format), to, rowBytes,
                          Plexar_QUONPixelFormatToPlexarPixelFormat(format), source.width, rows,
                          4) == kPlexar_Success;
}

bool ToNV12(const Source& source, const mfxFrameSurface1& surface,
            std::vector<uint8_t>& converted) {
    const mfxFrameData& data = surface.Data;
    // Whatever isn't marked progressive counts as having fields, an unknown structure included.
    // The surface decides, not the frame.
    const bool hasFields = surface.Info.PicStruct != MFX_PICSTRUCT_PROGRESSIVE;
    // Written straight into the surface, without the buffer. A picture with fields can't go this
    // way and takes the general conversion below.
    if (source.layout == SampleLayout::VUYA8 && !hasFields) {
        PackedToNV12({source.top, source.step, data.Y, data.UV, GetPitch(data),
                      size_t(source.width), size_t(source.height)});
        return true;
    }
    // Any matrix other than BT601 ends up with the BT709 formats.
    const PixelFormat format = GetMatrix(source) == YCbCrMatrix::BT601
                                   ? (hasFields ? kPixelFormat_nvi3 : kPixelFormat_nv13)
                                   : (hasFields ? kPixelFormat_nvi2 : kPixelFormat_nv12);
    const int32_t rowBytes = UncompressedPixelFormatRowBytes(format, source.width);
    converted.resize(PixelFormatSize(format, source.width, source.height));
    // The buffer holds luma and right behind it chroma: with 1920 bytes a row and 1080 rows,
    // chroma starts at byte 2073600. The copy then spreads both planes over the surface with its
    // own pitch.
    return Convert(source, 0, source.height, format, converted.data(), rowBytes) &&
           Copy({format, SampleLayout::NV12, converted.data(),
                 converted.data() + size_t(rowBytes) * size_t(source.height), rowBytes,
                 source.width, source.height},
                data);
}

bool ToP010(const Source& source, const mfxFrameData& surface, std::vector<uint8_t>& converted) {
    const auto store = [&](const uint8_t* pixels, ptrdiff_t step, int32_t firstRow, int32_t rows) {
        const size_t pitch = GetPitch(surface);
        // Two luma rows share one chroma row, so firstRow must be even: row 16 starts at chroma
        // row 8.
        PackedToP010(pixels, step, surface.Y + pitch * size_t(firstRow),
                     surface.UV + pitch * size_t(firstRow / 2), ptrdiff_t(pitch),
                     size_t(source.width), size_t(rows));
    };
    if (source.layout == SampleLayout::VUYA32F) {
        store(source.top, source.step, 0, source.height);
        return true;
    }
    constexpr int32_t kBand = 16; // rows at a time, so that they stay in the cache
    const PixelFormat format =
        GetMatrix(source) == YCbCrMatrix::BT601 ? kPixelFormat_VUyx : kPixelFormat_VUx7;
    const int32_t rowBytes = UncompressedPixelFormatRowBytes(format, source.width);
    converted.resize(size_t(rowBytes) * kBand);
    // A height of 1080 takes 67 full bands and a last one of 8 rows. As the band and the height
    // are even, no pair of rows that shares its chroma is split between two bands.
    for (int32_t row = 0; row < source.height; row += kBand) {
        const int32_t rows = std::min(kBand, source.height - row);
        if (!Convert(source, row, rows, format, converted.data(), rowBytes))
            return false;
        store(converted.data(), rowBytes, row, rows);
    }
    return true;
}

bool Fill(const Source& source, const mfxFrameSurface1& surface, std::vector<uint8_t>& converted) {
    if (source.layout == GetLayout(surface.Info))
        return Copy(source, surface.Data);
    switch (surface.Info.FourCC) {
    case MFX_FOURCC_NV12:
        return ToNV12(source, surface, converted);
    case MFX_FOURCC_P010:
        return ToP010(source, surface.Data, converted);
    default:
        // Load has refused everything but NV12, P010 and RGB4, so this is RGB4. The surface is the
        // target itself and no buffer is needed.
        return Convert(source, 0, source.height, kPixelFormat_bgrx, surface.Data.B,
                       int32_t(GetPitch(surface.Data)));
    }
}

} // namespace

bool CanLoadByGPU(const mfxFrameInfo& surface, KPixHand frame) {
    const std::optional<Source> source = FindSource(frame, surface);
    return source && source->HasTwoPlanes() && source->layout == GetLayout(surface);
}

mfxStatus LoadFrameByGPU(const mfxFrameInfo& surface, const cl_mem_NV12& images, KPixHand frame,
                         IVFA& copier) {
    WENDRIX_TRACE(7, "IntelEncoder", "CEncodingPipeline::LoadNextFrameUsingIntelGPU");
    // Checked here too, so that a caller who hasn't asked gets a code instead of a wrong copy.
    if (!CanLoadByGPU(surface, frame))
        return MFX_ERR_UNSUPPORTED;
    const bool isCopied = copier.CopyBiPlanar(
        images, reinterpret_cast<const uint8_t*>(kpixGetPixels(frame)), kpixGetRowbytes(frame),
        surface.CropW, surface.CropH, surface.FourCC == MFX_FOURCC_P010);
    return isCopied ? MFX_ERR_NONE : MFX_ERR_UNKNOWN;
}

mfxStatus FrameLoader::Load(mfxFrameSurface1* surface, KPixHand frame) {
    TracePipelineEncode("LoadNextFrame(): Start");
    const auto start = std::chrono::steady_clock::now();
    // Has to come first, as the layout is read through the surface and FindSource throws for a
    // handle without a frame.
    if (!surface || !frame)
        return MFX_ERR_NULL_PTR;
    const SampleLayout layout = GetLayout(surface->Info);
    const std::optional<Source> source = FindSource(frame, surface->Info);
    if (layout == SampleLayout::Unknown || !source)
        return MFX_ERR_UNSUPPORTED;
    // Planar frames can be converted to RGB but not to another planar layout: NV12 into a P010
    // surface ends here.
    if (source->format.IsPlanar() && layout != SampleLayout::BGRA8 && layout != source->layout)
        return ReturnOnError(MFX_ERR_UNKNOWN);
    if (!Fill(*source, *surface, mConverted))
        return MFX_ERR_UNSUPPORTED;
    // Only frames that succeed are counted. The sum is shared by all encodes, hence the atomic
    // addition.
    g_TotalConvertTime.fetch_add(
        std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    TracePipelineEncode("LoadNextFrame(): End");
    return MFX_ERR_NONE;
}

} // namespace Wendrix::IntelVPL
