// The first two bytes are the size of the picture, the others a Hap frame.
#include "FuzzedCodec.h"

#include <cstdlib>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const auto decompressor = MakeDecompressor(CodecType::Hap);
    if (size < 2 || data[0] == 0 || data[1] == 0)
        return 0;
    const int width = data[0], height = data[1];
    const auto decode = [&](const Pixels& pixels) {
        KPixHand handle = pixels.get();
        return decompressor->DecompressPixels(data + 2, size - 2, width, height, kPixelFormat_bgra,
                                              handle, {});
    };

    // A picture comes from the frame alone, and a failure leaves no trace.
    const Pixels dark = NewPixels(kPixelFormat_bgra, width, height, 0);
    const Pixels bright = NewPixels(kPixelFormat_bgra, width, height, 255);
    const CodecErrorType answer = decode(dark);
    const Pixels untouched = NewPixels(kPixelFormat_bgra, width, height, 0);
    const KPixHand other = answer == CodecErrorType::None ? bright.get() : untouched.get();
    if (decode(bright) != answer || std::memcmp(kpixGetPixels(dark.get()), kpixGetPixels(other),
                                                size_t(4) * size_t(width) * size_t(height)) != 0)
        std::abort();
    return 0;
}
