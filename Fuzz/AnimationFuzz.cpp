// The first three bytes are the size of the picture and the stream's kind, the others an Animation
// frame.
#include "FuzzedCodec.h"

#include <cstdlib>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_argb;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto decompressor = MakeDecompressor(CodecType::Animation);
    if (size < 3 || data[0] == 0 || data[1] == 0)
        return 0;
    const int width = data[0], height = data[1];
    quoncore::proplist::PropList parameters;
    parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(data[2] & 1 ? 32 : 24));
    parameters.SetValue("DecoderParameter_HasDeltaFrames", (data[2] & 2) != 0);
    if (decompressor->BeginDecompression(width, height, kPixelFormat_argb, {}, parameters) !=
        CodecErrorType::None)
        std::abort();

    // What a frame mentions comes from the frame alone; what it doesn't stays.
    const Pixels pixels = NewPixels(kPixelFormat_argb, width, height, 0);
    const Pixels again = NewPixels(kPixelFormat_argb, width, height, 0);
    KPixHand first = pixels.get(), second = again.get();
    const auto decode = [&](KPixHand& output) {
        return decompressor->DecompressPixels(data + 3, size - 3, width, height, kPixelFormat_argb,
                                              output, {});
    };
    const CodecErrorType answer = decode(first);
    const bool isStill = (data[2] & 2) == 0;
    if (isStill &&
        (decode(second) != answer || std::memcmp(kpixGetPixels(first), kpixGetPixels(second),
                                                 size_t(4) * size_t(width) * size_t(height)) != 0))
        std::abort();
    return 0;
}
