#pragma once

#include "Framework/FixedFormatDecompressor.h"
#include "Hap/HapFrame.h"

namespace Wendrix {

// Decodes every frame on its own, into 'bgra'.
class HapDecompressor : public Framework::FixedFormatDecompressor {
public:
    HapDecompressor() : FixedFormatDecompressor(quonmediatypes::kPixelFormat_bgra) {}

    // After a failure the pixels are as they were.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

    static void DecodeChunksCallback(const std::function<void(size_t)>& decodeChunk, size_t count);
};

} // namespace Wendrix
