// The first two bytes are the size of the picture, the others a Hap frame.
#include "Wendrix/CodecFactory.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <cstdlib>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_bgra;
using Samples::Picture;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    static const auto decompressor = [] {
        std::shared_ptr<DecompressorBase> made;
        CodecFactory::MakeDecompressor(CodecType::Hap, made, CodecVendor::Software);
        return made;
    }();
    if (size < 2 || data[0] == 0 || data[1] == 0)
        return 0;
    const int width = data[0], height = data[1];
    const auto decode = [&](const Picture& picture) {
        KPixHand handle = picture.Handle();
        return decompressor->DecompressPixels(data + 2, size - 2, width, height, kPixelFormat_bgra,
                                              handle, {});
    };

    // A picture comes from the frame alone, and a failure leaves no trace.
    const Picture dark(kPixelFormat_bgra, width, height, 0);
    const Picture bright(kPixelFormat_bgra, width, height, 255);
    const CodecErrorType answer = decode(dark);
    const Picture untouched(kPixelFormat_bgra, width, height, 0);
    const Picture& other = answer == CodecErrorType::None ? bright : untouched;
    if (decode(bright) != answer || dark.Contents() != other.Contents())
        std::abort();
    return 0;
}
