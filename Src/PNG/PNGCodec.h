// Decodes PNG images through the host. The compressor hands on raw pixels.
#pragma once

#include "Framework/RawFrame.h"
#include "Wendrix/DecompressorBase.h"

namespace Wendrix {

class PNGCompressor : public Framework::RawCompressor {
public:
    PNGCompressor();
};

class PNGDecompressor : public DecompressorBase {
public:
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // Clips to image and pixel buffer, top left on top left, and converts into the buffer's format.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
};

} // namespace Wendrix
