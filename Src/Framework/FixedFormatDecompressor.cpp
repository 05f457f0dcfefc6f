#include "Framework/FixedFormatDecompressor.h"

namespace Wendrix::Framework {

CodecErrorType FixedFormatDecompressor::BeginDecompression(int width, int height,
                                                           quonmediatypes::PixelFormat,
                                                           const CodecParameters&,
                                                           const quoncore::proplist::PropList&) {
    mWidth = width;
    mHeight = height;
    return CodecErrorType::None;
}

CodecErrorType FixedFormatDecompressor::GetSupportedOutputs(DecompressorOutputs& outputs) {
    outputs.push_back({mWidth, mHeight, mFormat});
    return CodecErrorType::None;
}

CodecErrorType FixedFormatDecompressor::GetSupportedPixelFormats(PixelFormats& formats) {
    formats.push_back(mFormat);
    return CodecErrorType::None;
}

} // namespace Wendrix::Framework
