#pragma once

#include "Wendrix/DecompressorBase.h"

namespace Wendrix {

// One class for the six types; a frame tells its own.
class ProResDirectDecompressor : public DecompressorBase {
public:
    // The property "kDecoderParameter_RotateFrame180Degrees" turns the order of the rows round.
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;
    // At the size of BeginDecompression, a half, a quarter or an eighth of it.
    CodecErrorType DecompressPixels(const void* data, size_t size, int width, int height,
                                    quonmediatypes::PixelFormat format, KPixHand& output,
                                    PerFrameSettings settings) override;

private:
    int mWidth = 0;
    int mHeight = 0;
    bool mIsRotated = false;
};

} // namespace Wendrix
