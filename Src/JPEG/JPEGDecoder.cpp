/*
 * Decodes JPEG images into the host's 'bgrx' or 'vuyx' pixel buffers. The registered decompressor
 * keeps the session's parameters; for a frame it makes an inner one, which starts the library,
 * decodes and ends the library again. The inner one reads the header, cuts the wanted size down to
 * the image's, and decodes straight into the buffer or, where the image is larger, through a
 * cropping writer. Refusals are traced and returned as error codes, and the outer decompressor
 * turns exceptions into one too.
 */
#include "Framework/Failure.h"
#include "Framework/ParallelFor.h"
#include "JPEG/CroppingWriter.h"
#include "JPEG/VideoRange.h"
#include "Wendrix/CodecFactory.h"

#include <JexJPEG/Classes.h>
#include <quoncore/config.h>

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <memory>

namespace Wendrix {

using Framework::Fail;
using quonmediatypes::kPixelFormat_bgrx;
using quonmediatypes::kPixelFormat_vuyx;
using quonmediatypes::PixelFormat;

namespace {

constexpr char kTraceCategory[] = "JPEGCodec";

constexpr JexJPEGAllocatorHooks kHooks{
    nullptr, [](void*, uint64_t size, uint32_t) { return std::malloc(size); },
    [](void*, void* block, uint32_t) { std::free(block); }};

// The positions follow the order in which the library delivers its planes: for 'vuyx', Y goes to
// byte 2, Cb to byte 1 and Cr to byte 0; for 'bgrx', alpha comes first and goes to byte 3.
constexpr JPEG::PixelOrder kPixelOrders[] = {
    {kPixelFormat_vuyx, eJexJPEGColorYCbCr, {2, 1, 0, 3}}, // the last plane isn't delivered
    {kPixelFormat_bgrx, eJexJPEGColorARGB, {3, 2, 1, 0}},
};

// Works in place, in pieces that share no rows, so the threads need no lock. The count of pieces
// is rounded up: 50 rows make two, rows 0 to 31 and 32 to 49.
void ScaleToVideoRange(const Framework::PixelRows& picture, int width, int height) {
    constexpr int kRows = 32; // worth another thread's start
    Framework::ParallelFor(size_t((height + kRows - 1) / kRows), [&](size_t piece) {
        const int first = int(piece) * kRows;
        for (int y = first; y < std::min(first + kRows, height); ++y)
            JPEG::ScaleToVideoRange(picture.Row(y), size_t(width));
    });
}

// Decodes one image; lives for one frame.
class JPEGDecompressor : public DecompressorBase {
public:
    // Has to be paired with EndDecompression, which ends what is started here. The size, format
    // and parameters play no part, as DecompressPixels gets its own.
    CodecErrorType BeginDecompression(int, int, PixelFormat, const CodecParameters&,
                                      const quoncore::proplist::PropList&) override {
        JexJPEGInitialize(&kHooks);
        return CodecErrorType::None;
    }

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override {
        for (const JPEG::PixelOrder& order : kPixelOrders)
            formats.push_back(order.format);
        return CodecErrorType::None;
    }

    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    PixelFormat format, KPixHand& output,
                                    PerFrameSettings) override;

    void EndDecompression() override { JexJPEGTerminate(); }
};

// What the JPEG library refuses, it throws.
CodecErrorType JPEGDecompressor::DecompressPixels(const void* data, size_t size, int width,
                                                  int height, PixelFormat format, KPixHand& output,
                                                  PerFrameSettings) {
    const auto order = std::ranges::find(kPixelOrders, format, &JPEG::PixelOrder::format);
    if (order == std::end(kPixelOrders))
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument, "unsupported pixel format ",
                    format);
    // The library takes the size in 32 bits, so a larger one would be cut by the cast below.
    if (!data || size > UINT32_MAX)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no frame, or too many bytes: ", size);

    JexJPEGDecoderOptions creation;
    JexJPEGDecoderOptionsInit(&creation);
    JexJPEG::Decoder decoder(JexJPEGMemorySource{data, uint32_t(size)}, creation);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder.Get(), &options);
    JexJPEG::MakeTaskScheduler(&options.taskScheduler, 0); // the library's worker pool
    options.shortStripes = 1;
    JexJPEGDecoderSetOptions(decoder.Get(), &options);
    JexJPEGImageInfo image;
    decoder.ReadHeader(image);

    // An image of 83 x 50 asked for at 30 x 54 gives 30 x 50. From here on the size is what will
    // be written, and room in the buffer is needed for that much alone.
    width = std::min<int>(width, image.outputWidth);
    height = std::min<int>(height, image.outputHeight);
    const auto picture = Framework::FindPixelRows(output, format, width, height);
    if (!picture)
        return Fail(kTraceCategory, CodecErrorType::InvalidArgument,
                    "no room in the pixel buffer for ", width, " x ", height, " pixels of ",
                    format);

    // Decoding straight into the buffer writes the whole image, so it is allowed only when the cut
    // above took nothing away.
    if (width == image.outputWidth && height == image.outputHeight) {
        decoder.Decode(order->colorType, order->LayOut(*picture));
    } else {
        const JPEG::CroppingWriter writer(*order, *picture, width, height);
        decoder.DecodeToWriter(order->colorType, writer);
    }
    if (format.IsVideoRange())
        ScaleToVideoRange(*picture, width, height);
    return CodecErrorType::None;
}

// The registered decompressor: every frame gets an inner one, and the library's set-up around it.
class JPEGDecoder : public DecompressorBase {
public:
    // Just keeps the arguments. DecompressPixels hands them to the inner decompressor of each
    // frame.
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
        return Fail(kTraceCategory, CodecErrorType::Failed,
                    "no decompressor is registered any more");

    // The inner decompressor ignores the format at its beginning; the one that counts comes with
    // the frame.
    constexpr PixelFormat kAnyFormat{0, quonmediatypes::kUndescribedProperties};
    const auto inner = quoncore::allocator::MakeShared<JPEGDecompressor>();
    inner->BeginDecompression(mWidth, mHeight, kAnyFormat, mParameters, mDecoderParameters);
    // Ends the library on return and on an exception alike. The deleter frees nothing, as the
    // shared pointer above owns the object; being declared after it, this one goes first, while
    // the object still exists.
    const std::unique_ptr<JPEGDecompressor,
                          decltype([](JPEGDecompressor* begun) { begun->EndDecompression(); })>
        end(inner.get());
    try {
        const CodecErrorType result =
            inner->DecompressPixels(data, size, width, height, format, output, settings);
        // Callers don't learn the inner reason: an unsupported format is InvalidArgument inside
        // but Failed here. The trace keeps the details.
        return result == CodecErrorType::None ? CodecErrorType::None : CodecErrorType::Failed;
    } catch (const std::exception& exception) { // the JPEG library's tell the name of their code
        return Fail(kTraceCategory, CodecErrorType::Exception, exception.what());
    }
}

// The library's worker threads outlast the single frames, so the registrar also gets the function
// that destroys their pool.
const quoncore::config::InitializerRegistrar gRegistrar(
    "Wendrix::JPEGDecode", 4,
    [] {
        CodecFactory::RegisterDecompressor(
            CodecType::JPEG, [] { return quoncore::allocator::MakeShared<JPEGDecoder>(); },
            CodecVendor::Software);
    },
    JexThreading::DestroyThreadPool);

} // namespace

} // namespace Wendrix
