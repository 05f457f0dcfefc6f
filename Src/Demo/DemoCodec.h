// Stores and restores the raw pixels of a frame: what a codec has to do, and nothing more.
#pragma once

#include "Framework/FixedFormatDecompressor.h"
#include "Framework/RawFrame.h"

namespace Wendrix {

class DemoCompressor : public RawCompressor {
public:
    DemoCompressor() : RawCompressor(quonmediatypes::kPixelFormat_bgra) {}
};

class DemoDecompressor : public FixedFormatDecompressor {
public:
    DemoDecompressor() : FixedFormatDecompressor(quonmediatypes::kPixelFormat_bgra) {}

    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
};

} // namespace Wendrix
