// The first three bytes are the size of the picture and the stream's kind, the others an Animation
// frame.
#include "Wendrix/CodecFactory.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <cstdlib>

using namespace Wendrix;
using quonmediatypes::kPixelFormat_argb;
using Samples::Picture;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    if (size < 3 || data[0] == 0 || data[1] == 0)
        return 0;
    const int width = data[0], height = data[1];
    const bool isStill = (data[2] & 2) == 0;
    quoncore::proplist::PropList parameters;
    parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(data[2] & 1 ? 32 : 24));
    parameters.SetValue("DecoderParameter_HasDeltaFrames", !isStill);
    static std::shared_ptr<DecompressorBase> decompressor;
    if (!decompressor)
        CodecFactory::MakeDecompressor(CodecType::Animation, decompressor, CodecVendor::Software);
    if (decompressor->BeginDecompression(width, height, kPixelFormat_argb, {}, parameters) !=
        CodecErrorType::None)
        std::abort();

    // What a frame mentions comes from the frame alone; what it doesn't stays.
    const Picture first(kPixelFormat_argb, width, height, 0);
    const Picture second(kPixelFormat_argb, width, height, 0);
    const auto decode = [&](const Picture& picture) {
        KPixHand output = picture.Handle();
        return decompressor->DecompressPixels(data + 3, size - 3, width, height, kPixelFormat_argb,
                                              output, {});
    };
    const CodecErrorType answer = decode(first);
    if (isStill && (decode(second) != answer || first.Contents() != second.Contents()))
        std::abort();
    return 0;
}
