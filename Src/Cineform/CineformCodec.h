#pragma once

#include "Framework/RawFrame.h"
#include "Wendrix/DecompressorBase.h"

#include <CFHDDecoder/CFHDDecoder.h>

#include <memory>

namespace Wendrix {

// Doesn't encode: hands on raw pixels.
class CineformCompressor : public Framework::RawCompressor {
public:
    CineformCompressor();
};

// Decodes every sample on its own.
class CineformDecompressor : public DecompressorBase {
public:
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // At the size of BeginDecompression, a half or a quarter of it. After a failure the pixels are
    // as they were.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;
    void EndDecompression() override;

private:
    struct CloseDecoder {
        void operator()(CFHD_DecoderRef decoder) const { CFHD_CloseDecoder(decoder); }
    };

    std::unique_ptr<CFHD_Decoder, CloseDecoder> mDecoder;
    int mWidth = 0;
    int mHeight = 0;
};

} // namespace Wendrix
