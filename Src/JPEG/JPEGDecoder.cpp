#include "Framework/ParallelFor.h"
#include "JPEG/VideoRange.h"
#include "Wendrix/CodecFactory.h"

#include <JexJPEG/Classes.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/config.h>
#include <Tarvel/KPix.h>

#include <algorithm>
#include <cstdlib>
#include <memory>

namespace Wendrix {

using quonmediatypes::kPixelFormat_bgrx;
using quonmediatypes::kPixelFormat_vuyx;
using quonmediatypes::PixelFormat;

namespace {

struct DisposePixels {
    void operator()(KPixHand pixels) const { Tarvel::DisposeKPixFromVideoFrame(pixels); }
};
using OwnedPixels = std::unique_ptr<KPix*, DisposePixels>;

constexpr JexJPEGAllocatorHooks kHooks{
    nullptr, [](void*, uint64_t size, uint32_t) { return std::malloc(size); },
    [](void*, void* block, uint32_t) { std::free(block); }};

// Where the decoder's samples go in a 4-byte pixel: Y, Cb, Cr, fourth to 'vuyx'; filler, red,
// green, blue to 'bgrx'. Both formats store the bottom row first.
JexJPEGPlaneLayout LayoutFor(const PixelFormat& format, KPixHand pixels, int height) {
    constexpr int kVUYX[4] = {2, 1, 0, 3}, kBGRX[4] = {3, 2, 1, 0};
    const int* positions = format == kPixelFormat_vuyx ? kVUYX : kBGRX;
    const int64_t rowBytes = kpixGetRowbytes(pixels);
    auto* const topRow =
        reinterpret_cast<uint8_t*>(kpixGetPixels(pixels)) + rowBytes * (height - 1);
    JexJPEGPlaneLayout layout{{}, 4, -rowBytes, 4};
    for (int i = 0; i < 4; ++i)
        layout.planes[i] = topRow + positions[i];
    return layout;
}

// Every block of 64 pixels takes a bit at least. No memory is made for what a damaged header
// claims.
bool CanHoldImage(size_t streamBytes, const JexJPEGImageInfo& image) {
    return uint64_t(image.outputWidth) * image.outputHeight / 64 <= uint64_t(streamBytes) * 8;
}

// Decodes one image; lives for one frame.
class JPEGDecompressor : public DecompressorBase {
public:
    CodecErrorType BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                      const quoncore::proplist::PropList&) override {
        JexJPEGInitialize(&kHooks);
        return CodecErrorType::None;
    }

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override {
        formats.insert(formats.end(), {kPixelFormat_vuyx, kPixelFormat_bgrx});
        return CodecErrorType::None;
    }

    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    PixelFormat format, KPixHand& output,
                                    PerFrameSettings) override;

    void EndDecompression() override { JexJPEGTerminate(); }
};

CodecErrorType JPEGDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                  int height, PixelFormat format, KPixHand& output,
                                                  PerFrameSettings) {
    if (!data || size > UINT32_MAX || !kpixGetPixels(output) || width <= 0 || height <= 0 ||
        (format != kPixelFormat_vuyx && format != kPixelFormat_bgrx))
        return CodecErrorType::InvalidArgument;

    JexJPEGDecoderOptions creation;
    JexJPEGDecoderOptionsInit(&creation);
    JexJPEG::Decoder decoder(JexJPEGMemorySource{data, uint32_t(size)}, creation);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder.Get(), &options);
    JexJPEG::MakeTaskScheduler(&options.taskScheduler, 0); // the library's worker pool
    JexJPEGDecoderSetOptions(decoder.Get(), &options);
    JexJPEGImageInfo image;
    decoder.ReadHeader(image);
    if (!CanHoldImage(size, image))
        return CodecErrorType::BackEndFailed;

    // An image that is larger than the request is decoded beside the destination and cut.
    Rect room;
    kpixGetBounds(output, &room);
    room.right = std::min(room.right, width);
    room.bottom = std::min(room.bottom, height);
    OwnedPixels larger;
    if (image.outputWidth > room.right || image.outputHeight > room.bottom) {
        Tarvel::VideoFrameRef frame;
        if (Tarvel::CreateVideoFrame(frame, format, image.outputWidth, image.outputHeight,
                                     Tarvel::GetUnderlyingVideoFrameAspectRatio(output),
                                     Pelmora::ColorSpaces::OR709, false, false) < 0)
            return CodecErrorType::FrameTooShort;
        larger.reset(Tarvel::NewKPixFromVideoFrame(frame));
    }
    const KPixHand target = larger ? larger.get() : output;

    const JexJPEGPlaneLayout layout = LayoutFor(format, target, image.outputHeight);
    const bool isYCbCr = format == kPixelFormat_vuyx;
    decoder.Decode(isYCbCr ? eJexJPEGColorNative : eJexJPEGColorARGB, layout);
    if (isYCbCr) {
        uint8_t* const topRow = layout.planes[2]; // Cr comes first in a pixel
        constexpr size_t kRows = 32;              // worth another thread's start
        ParallelFor((image.outputHeight + kRows - 1) / kRows, [&](size_t piece) {
            const size_t end = std::min<size_t>((piece + 1) * kRows, image.outputHeight);
            for (size_t y = piece * kRows; y < end; ++y)
                ScaleToVideoRange(topRow + layout.rowStep * int64_t(y), image.outputWidth,
                                  image.colorType == eJexJPEGColorGrey);
        });
    }

    if (larger) {
        const Rect area{0, 0, width, height};
        if (kpixCopy(target, output, &area, &area, 0) < 0)
            return CodecErrorType::BackEndFailed;
    }
    return CodecErrorType::None;
}

// The registered decompressor: every frame gets an inner one, and the library's set-up around it.
class JPEGDecoder : public DecompressorBase {
public:
    CodecErrorType
    BeginDecompression(int width, int height, PixelFormat, const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override {
        mWidth = width;
        mHeight = height;
        mParameters = parameters;
        mDecoderParameters = decoderParameters;
        return CodecErrorType::None;
    }

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override {
        formats.push_back(kPixelFormat_bgrx);
        return CodecErrorType::None;
    }

    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

private:
    int mWidth = 0;
    int mHeight = 0;
    CodecParameters mParameters;
    quoncore::proplist::PropList mDecoderParameters;
};

CodecErrorType JPEGDecoder::DecompressPixels(const void* data, size_t size, int width, int height,
                                             PixelFormat format, KPixHand& output,
                                             PerFrameSettings settings) {
    if (!CodecFactory::IsDecompressorAvailable(CodecType::JPEG, CodecVendor::Software))
        return CodecErrorType::Failed;

    const auto inner = quoncore::allocator::MakeShared<JPEGDecompressor>();
    PixelFormats formats;
    inner->GetSupportedPixelFormats(formats);
    if (std::ranges::find(formats, format) == formats.end())
        return CodecErrorType::Failed;

    constexpr PixelFormat kAnyFormat{0, quonmediatypes::kUndescribedProperties};
    if (inner->BeginDecompression(mWidth, mHeight, kAnyFormat, mParameters, mDecoderParameters) !=
        CodecErrorType::None)
        return CodecErrorType::Failed;
    // Also when the JPEG library throws: its exception is the caller's.
    const std::unique_ptr<JPEGDecompressor,
                          decltype([](JPEGDecompressor* begun) { begun->EndDecompression(); })>
        end(inner.get());
    const CodecErrorType result =
        inner->DecompressPixels(data, size, width, height, format, output, settings);
    return result == CodecErrorType::None ? CodecErrorType::None : CodecErrorType::Failed;
}

const quoncore::config::InitializerRegistrar gRegistrar("Wendrix::JPEGDecode", 4, [] {
    CodecFactory::RegisterDecompressor(
        CodecType::JPEG, [] { return quoncore::allocator::MakeShared<JPEGDecoder>(); },
        CodecVendor::Software);
});

} // namespace

} // namespace Wendrix
