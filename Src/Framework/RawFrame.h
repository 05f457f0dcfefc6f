// Frames that are stored as they lie in memory.
#pragma once

#include "Wendrix/CompressorBase.h"

#include <KrSDK/KrSDK.h>

namespace Wendrix {

// Hands the frame's rows on, padding included. Nothing is copied when the source is shorter than
// that.
class RawCompressor : public CompressorBase {
public:
    explicit RawCompressor(const quonmediatypes::PixelFormat& format) : mFormat(format) {}

    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    CodecErrorType BeginCompression(int width, int height, bool flag, int quality,
                                    quonmediatypes::PixelFormat format,
                                    const CodecParameters& parameters) override;
    CodecErrorType CompressPixels(const void* pixels, size_t pixelBytes, int rowBytes,
                                  std::shared_ptr<quoncore::allocator::RecycledMemory>& output,
                                  size_t& outputSize) override;

private:
    const quonmediatypes::PixelFormat mFormat;
    int mHeight = 0;
};

// Copies such a frame into a pixel buffer of the same layout. Nothing is copied when it doesn't
// fit.
CodecErrorType RestoreRawFrame(const void* data, size_t size, KPixHand output);

} // namespace Wendrix
