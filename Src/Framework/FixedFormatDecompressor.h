#pragma once

#include "Wendrix/DecompressorBase.h"

namespace Wendrix::Framework {

// The queries of a decompressor that delivers one pixel format, at the size it was begun with.
class FixedFormatDecompressor : public DecompressorBase {
public:
    CodecErrorType
    BeginDecompression(int width, int height, quonmediatypes::PixelFormat format,
                       const CodecParameters& parameters,
                       const quoncore::proplist::PropList& decoderParameters) override;
    CodecErrorType GetSupportedOutputs(DecompressorOutputs& outputs) override;
    CodecErrorType GetSupportedPixelFormats(PixelFormats& formats) override;

protected:
    explicit FixedFormatDecompressor(const quonmediatypes::PixelFormat& format) : mFormat(format) {}

    int Width() const { return mWidth; }
    int Height() const { return mHeight; }

private:
    const quonmediatypes::PixelFormat mFormat;
    int mWidth = 0;
    int mHeight = 0;
};

} // namespace Wendrix::Framework
