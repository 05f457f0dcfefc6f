// Stores and restores the raw pixels of a frame: what a codec has to do, and nothing more.
#pragma once

#include "Framework/FixedFormatDecompressor.h"
#include "Framework/RawFrame.h"

namespace Wendrix {

class DemoCompressor : public Framework::RawCompressor {
public:
    DemoCompressor();
};

class DemoDecompressor : public Framework::FixedFormatDecompressor {
public:
    DemoDecompressor() : FixedFormatDecompressor(quonmediatypes::kPixelFormat_bgra) {}

    // Nothing is copied when the frame doesn't fit into the pixel buffer.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
};

} // namespace Wendrix
