// Frames that are stored as they lie in memory.
#pragma once

#include "Wendrix/CompressorBase.h"

namespace Wendrix::Framework {

// Hands the frame's rows on, padding included. Nothing is copied when the source is shorter than
// that.
class RawCompressor : public CompressorBase {
public:
    RawCompressor(const quonmediatypes::PixelFormat& format, const char* traceCategory)
        : mFormat(format), mTraceCategory(traceCategory) {}

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    CodecErrorType BeginCompression(int width, int height, bool flag, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;

private:
    const quonmediatypes::PixelFormat mFormat;
    const char* const mTraceCategory;
    int mHeight = 0;
};

} // namespace Wendrix::Framework
