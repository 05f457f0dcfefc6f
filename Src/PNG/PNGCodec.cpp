#include "PNG/PNGCodec.h"

#include <Tarvel/KPix.h>
#include <Tarvel/Png.h>

#include <cstring>

namespace Wendrix {

using quonmediatypes::PixelFormat;

CodecErrorType PNGDecompressor::BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                                   const quoncore::proplist::PropList&) {
    return CodecErrorType::None; // every image carries its own size
}

CodecErrorType PNGDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(quonmediatypes::kPixelFormat_bgra);
    formats.push_back(quonmediatypes::kPixelFormat_BgrA);
    return CodecErrorType::None;
}

CodecErrorType PNGDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                 int height, PixelFormat, KPixHand& output,
                                                 PerFrameSettings) {
    if (!data || !output || width <= 0 || height <= 0)
        return CodecErrorType::InvalidArgument;

    const auto image = quoncore::allocator::RecycledMemory::Create(size);
    if (!image || !image->Data())
        return CodecErrorType::Failed;
    std::memcpy(image->Data(), data, size);

    const Tarvel::VideoFrameRef frame = Tarvel::DecompressPNG(image);
    if (!frame)
        return CodecErrorType::Failed;

    // Clips to both pictures and converts where the buffer has another format than the image.
    const std::unique_ptr<KPix*, decltype(&Tarvel::DisposeKPixFromVideoFrame)> pixels(
        Tarvel::NewKPixFromVideoFrame(frame), Tarvel::DisposeKPixFromVideoFrame);
    const Rect area{0, 0, width, height};
    return kpixCopy(pixels.get(), output, &area, &area, 0) < 0 ? CodecErrorType::Failed
                                                               : CodecErrorType::None;
}

} // namespace Wendrix
