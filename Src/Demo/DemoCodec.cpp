#include "Demo/DemoCodec.h"

namespace Wendrix {

CodecErrorType DemoDecompressor::DecompressPixels(const void* data, size_t size, int, int,
                                                  quonmediatypes::PixelFormat, KPixHand& output,
                                                  PerFrameSettings) {
    return RestoreRawFrame(data, size, output);
}

} // namespace Wendrix
