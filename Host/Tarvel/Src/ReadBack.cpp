/*
 * Copies a picture, or a part of one, from a GPU frame to a host frame and converts its pixel
 * format on the way. Both public functions end in ReadBack, which waits for the device, checks the
 * part against the source and picks a path by the source's format. Half floats are widened in
 * bands, NV12 is first moved into the host's plane layout, and other formats go to Plexar as they
 * lie. Each path finishes in Convert, which writes to the target.
 */
#include "Dravik/Event.h"
#include "Dravik/HalfFloat.h"
#include "Dravik/PictureLayout.h"
#include "Plexar/Convert.h"
#include "Plexar/Copy.h"
#include "Tarvel/GPUFrames.h"

#include <algorithm>
#include <vector>

namespace Tarvel::GPUFrameManipulators {

using namespace quonmediatypes;
using quoncore::classref::Query;

namespace {

// A frame's memory as it lies there, once the device is done with it.
struct GPUPicture {
    // Belongs to the frame, which has to be held as long as this is used.
    std::byte* pixels;
    PixelFormat format;
    int32_t width, height;
    Dravik::PictureLayout layout;
};

// A part of the source, given from the top left, and where it goes.
struct Part {
    Rect from;
    Point to;

    // Cuts a band out of the part. The top counts from the part's own top, and source and target
    // move by the same amount. Rows(32, 17) of a part from row 11 to row 60 covers rows 43 to 60
    // and lands 32 rows further down.
    Part Rows(int32_t top, int32_t height) const {
        return {{from.left, from.top + top, from.right, from.top + top + height},
                {to.x, to.y + top}};
    }
};

int32_t Convert(const Plexar_Picture& from, const Plexar_Picture& to, const Part& part) {
    const int32_t result = Plexar_ConvertPart(from, part.from.left, part.from.top, to, part.to.x,
                                              part.to.y, part.from.Width(), part.from.Height());
    return result == kPlexar_Success ? kResult_Success : kResult_Failed;
}

Plexar_PixelFormat GetCode(const PixelFormat& format) {
    return Plexar_QUONPixelFormatToPlexarPixelFormat(format);
}

// The format is passed apart from the picture, because GPU32f has to be presented to Plexar under
// the name of the host format BGra.
int32_t ConvertPacked(const GPUPicture& from, const PixelFormat& format, const Plexar_Picture& to,
                      const Part& part) {
    return Convert({from.pixels, from.layout.rowBytes, GetCode(format), from.width, from.height},
                   to, part);
}

// The renderer knows no half floats, so some rows at a time become floats.
int32_t ConvertHalves(const GPUPicture& from, const Plexar_Picture& to, const Part& part) {
    constexpr int32_t kRows = 32; // whole rows of chroma, for interlaced pictures too
    const size_t samplesPerRow = size_t(from.width) * 4;
    // Sized for the largest band and used again for each one. Bands span the full width of the
    // source even when the part is narrower.
    std::vector<float> floats(samplesPerRow * size_t(std::min(kRows, part.from.Height())));
    for (int32_t top = 0; top < part.from.Height(); top += kRows) {
        const int32_t rows = std::min(kRows, part.from.Height() - top);
        Part band = part.Rows(top, rows);
        // Rows lie bottom up, so the last row of a band comes first in memory. In a picture of 71
        // rows, the band from 11 to 43 starts at memory row 71 - 43 = 28.
        const std::byte* bottomRow =
            from.pixels + size_t(from.height - band.from.bottom) * size_t(from.layout.rowBytes);
        // One call covers all rows of the band, which relies on half float rows having no padding
        // between them.
        Dravik::ConvertHalfToFloat(reinterpret_cast<const uint16_t*>(bottomRow), floats.data(),
                                   samplesPerRow * size_t(rows));
        // The buffer holds nothing but this band, so its rows count from 0 there. The columns and
        // the place in the target stay as they were.
        band.from.top = 0;
        band.from.bottom = rows;
        const int32_t result = Convert({floats.data(), int32_t(samplesPerRow * sizeof(float)),
                                        GetCode(kPixelFormat_BGra), from.width, rows},
                                       to, band);
        if (result < 0)
            return result;
    }
    return kResult_Success;
}

// The host's planes lie elsewhere.
int32_t ConvertNV12(const GPUPicture& from, const Plexar_Picture& to, const Part& part) {
    // A host frame of the same format and size takes the planes, so that Plexar finds them where
    // it expects them.
    VideoFrameRef copy;
    const int32_t result =
        CreateVideoFrame(copy, from.format, from.width, from.height, {}, {}, false, false);
    if (result < 0)
        return result;
    void* const pixels = Query<IVideoFrameMemoryAccess>(copy)->GetAddress();
    uint8_t* planes[2];
    int32_t rowBytes[2];
    Plexar_GetBiPlanarBuffers(pixels, GetCode(from.format), from.width, from.height, planes,
                              rowBytes);
    const int32_t gpuRowBytes = from.layout.rowBytes;
    // The chroma follows all luma rows the layout reserves, which can be more than the picture's
    // height: 8 for a height of 7.
    const std::byte* const chroma =
        from.pixels + size_t(from.layout.lumaRows) * size_t(gpuRowBytes);
    Plexar_CopyPlane(from.pixels, gpuRowBytes, planes[0], rowBytes[0], from.width, from.height);
    // Each pair of columns shares two chroma bytes and each pair of rows shares one chroma row,
    // rounded up. A picture of 45 by 7 has 46 bytes in each of 4 rows.
    Plexar_CopyPlane(chroma, gpuRowBytes, planes[1], rowBytes[1], (from.width + 1) / 2 * 2,
                     (from.height + 1) / 2);
    return Convert({pixels, rowBytes[0], GetCode(from.format), from.width, from.height}, to, part);
}

// The part is checked against the source alone. Callers must see to it that it fits the target:
// ReadBackFrame creates the target in the part's size, and ReadBackInto insists on equal bounds.
int32_t ReadBack(const VideoFrameRef& frame, const VideoFrameRef& target, const Part& part) {
    const auto gpuMemory = Query<IGPUVideoFrameMemoryAccess>(frame);
    const auto hostMemory = Query<IVideoFrameMemoryAccess>(target);
    const auto hostRows = Query<IVideoFrame2DPixelMemoryAccess>(target);
    // Also turns away a target that lies on the device, as it offers no host memory.
    if (!gpuMemory || !hostMemory || !hostRows)
        return kResult_Failed;
    // The device may still be writing the picture, so the wait has to come before the first read.
    // A frame without an event is read at once.
    if (const auto completion = Query<ICompletionEventVideoFrame>(frame))
        if (const std::shared_ptr<Dravik::Event> event = completion->GetEvent())
            event->Wait();

    const Rect bounds = frame->GetBounds();
    if (part.from.left < 0 || part.from.top < 0 || part.from.right > bounds.right ||
        part.from.bottom > bounds.bottom)
        return kResult_Failed;
    const Rect targetBounds = target->GetBounds();
    const PixelFormat format = frame->GetPixelFormat();
    const GPUPicture from{static_cast<std::byte*>(gpuMemory->GetDeviceAddress()), format,
                          bounds.right, bounds.bottom,
                          Dravik::GetPictureLayout(format, bounds.right, bounds.bottom)};
    const Plexar_Picture to{hostMemory->GetAddress(), hostRows->GetRowBytes(),
                            GetCode(target->GetPixelFormat()), targetBounds.right,
                            targetBounds.bottom};
    if (format == kPixelFormat_GPU16f)
        return ConvertHalves(from, to, part);
    if (format == kPixelFormat_GPU32f)
        return ConvertPacked(from, kPixelFormat_BGra, to, part);
    if (GetSampleLayout(format) == SampleLayout::NV12)
        return ConvertNV12(from, to, part);
    return ConvertPacked(from, format, to, part);
}

} // namespace

// Returns an empty reference when the target cannot be created or the copy fails. The unnamed
// parameters have no influence on the result.
VideoFrameRef ReadBackFrame(const VideoFrameRef& frame, const PixelFormat& format,
                            const Rect& bounds, const PixelAspectRatio& ratio, FieldType fieldType,
                            RenderQuality, bool, const PixelFormat&,
                            const color::ColorSpace& colorSpace, const ColorManagementSettings&) {
    VideoFrameRef target;
    if (CreateVideoFrame(target, format, bounds.Width(), bounds.Height(), ratio, colorSpace, false,
                         false) < 0)
        return {};
    target->SetFieldType(fieldType);
    // The empty point puts the part's top left corner at the top left of the target.
    return ReadBack(frame, target, {bounds, {}}) < 0 ? VideoFrameRef() : target;
}

// Copies the whole picture. Missing frames and unequal bounds are refused before the target is
// touched.
int32_t ReadBackInto(const VideoFrameRef& frame, const VideoFrameRef& target) {
    if (!frame || !target || frame->GetBounds() != target->GetBounds())
        return kResult_Failed;
    return ReadBack(frame, target, {frame->GetBounds(), {}});
}

} // namespace Tarvel::GPUFrameManipulators
