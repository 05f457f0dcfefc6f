/*
 * Decodes a PNG image with Tarvel and copies the picture into the caller's pixel buffer. The copy
 * takes one of two roads: 16-bit pictures for 16-bit buffers go row by row through Plexar, and all
 * else goes through kpixCopy, which also converts. The buffer is written only after the decoding
 * has succeeded. A static object at the end registers compressor and decompressor with the
 * factory.
 */
#include "PNG/PNGCodec.h"

#include "Framework/BuiltInCodec.h"
#include "Framework/Failure.h"
#include "Framework/PixelRows.h"

#include <Plexar/Copy.h>
#include <Tarvel/KPix.h>
#include <Tarvel/Png.h>

#include <algorithm>
#include <cstring>

namespace Wendrix {

using Framework::Fail;
using quonmediatypes::kPixelFormat_BgrA;
using quonmediatypes::PixelFormat;

namespace {

constexpr char kTraceCategory[] = "PNGCodec";

// Both 'BgrA'.
CodecErrorType CopyDeepImage(KPixHand image, KPixHand output, int width, int height) {
    Rect imageBounds, outputBounds;
    kpixGetBounds(image, &imageBounds);
    kpixGetBounds(output, &outputBounds);
    const auto findRows = [](KPixHand buffer, const Rect& bounds) {
        return Framework::FindPixelRows(buffer, kPixelFormat_BgrA, bounds.Width(), bounds.Height())
            .value_or(Framework::PixelRows{}); // without memory, which the copy refuses
    };
    const Framework::PixelRows from = findRows(image, imageBounds);
    const Framework::PixelRows to = findRows(output, outputBounds);

    // The smallest of request, image and buffer wins, so neither side is overrun. An image of 35 x
    // 21 asked for at 40 x 24 gives 35 columns and 21 rows, and the rest of the buffer keeps its
    // contents.
    const int columns = std::min({width, imageBounds.Width(), outputBounds.Width()});
    const int rows = std::min({height, imageBounds.Height(), outputBounds.Height()});
    // The steps of the two buffers may differ, so only the bytes of the pixels are copied: 35
    // columns of 8 bytes make 280 a row.
    const int32_t result = Plexar_CopyPlane(
        from.top, int32_t(from.step), to.top, int32_t(to.step),
        quonmediatypes::UncompressedPixelFormatRowBytes(kPixelFormat_BgrA, columns), rows);
    if (result != 0)
        return Fail(kTraceCategory, CodecErrorType::Failed,
                    "Plexar_CopyPlane failed for 16-bit PNG: ", result);
    return CodecErrorType::None;
}

} // namespace

PNGCompressor::PNGCompressor() : RawCompressor(quonmediatypes::kPixelFormat_bgra, kTraceCategory) {}

CodecErrorType PNGDecompressor::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                                   const quoncore::proplist::PropList&) {
    return CodecErrorType::None; // every image carries its own size
}

CodecErrorType PNGDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(quonmediatypes::kPixelFormat_bgra);
    formats.push_back(kPixelFormat_BgrA);
    return CodecErrorType::None;
}

// The format parameter is ignored. What the buffer itself holds decides on the conversion.
CodecErrorType PNGDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                 int height, PixelFormat, KPixHand& output,
                                                 PerFrameSettings) {
    if (!data || !output || width <= 0 || height <= 0)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, data ? "" : "no image, ",
                    output ? "" : "no pixel buffer, ", width, " x ", height);

    // The decoder takes its input as a RecycledMemory, so the caller's bytes are copied into one
    // first.
    const auto image = quoncore::allocator::RecycledMemory::Create(size);
    if (!image->Data())
        return Fail(kTraceCategory, CodecErrorType::Failed, "no memory for ", size, " bytes");
    std::memcpy(image->Data(), data, size);

    // Damaged data ends here with no frame, before the output has been touched.
    const Tarvel::VideoFrameRef frame = Tarvel::DecompressPNG(image);
    if (!frame)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no picture in ", size, " bytes");

    // The owner releases the pixel buffer on each way out below.
    const Tarvel::KPixOwner pixels(Tarvel::NewKPixFromVideoFrame(frame));
    const PixelFormat from = frame->GetPixelFormat();
    const PixelFormat to = Tarvel::GetUnderlyingVideoFramePixelFormat(output);
    // With the same deep format on both sides nothing has to be converted, and the samples keep
    // their 16 bits.
    if (from == kPixelFormat_BgrA && to == from)
        return CopyDeepImage(pixels.get(), output, width, height);
    // One rectangle serves as source and destination, so the picture is not scaled or moved.
    const Rect area{0, 0, width, height};
    if (kpixCopy(pixels.get(), output, &area, &area, 0) < 0)
        return Fail(kTraceCategory, CodecErrorType::Failed, "no copy from ", from, " to ", to);
    return CodecErrorType::None;
}

namespace {

using quoncore::allocator::MakeShared;

// Runs during static initialisation. The factory gets functions, so a codec is made only when one
// is asked for.
const CodecFactory::BuiltInCodec gBuiltIn(
    CodecType::PNG, [] { return MakeShared<PNGCompressor>(); },
    [] { return MakeShared<PNGDecompressor>(); });

} // namespace

} // namespace Wendrix
