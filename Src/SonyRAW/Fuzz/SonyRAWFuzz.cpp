// The first byte chooses the camera, the others are a frame. Pictures are as small as they get.
#include "SonyRAW/SonyRAWDecoder.h"

#include <quoncore/debug.h>
#include <Require.h>
#include <Samples/Picture.h>
#include <Session/HostSession.h>

using namespace Wendrix;
using Samples::Picture;

namespace {

struct Camera {
    uint32_t type;
    int width; // of its pictures
};
constexpr Camera kCameras[] = {{8, 1920 / 16}, {1, 2048 / 16}};
constexpr int kHeight = 1080 / 16;

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Session::HostSession session;
    quoncore::debug::SetAssertSink([](auto&&...) {}); // every unknown type is reported
    if (size == 0)
        return 0;
    const Camera& camera = kCameras[data[0] % 2];
    SonyRAWDecoder decoder;
    quoncore::proplist::PropList properties;
    properties.SetValue("SonyRawCameraType", camera.type);
    properties.SetValue("ImageWidth", 1920);
    properties.SetValue("ImageHeight", 1080);
    decoder.BeginDecompression(0, 0, {}, {}, properties);

    const auto format = quonmediatypes::kPixelFormat_Bgrx;
    const Picture picture(format, camera.width, kHeight);
    const std::vector<uint8_t> before = picture.Contents();
    KPixHand pixels = picture.Handle();
    const CodecErrorType answer =
        decoder.DecompressPixels(data + 1, size - 1, camera.width, kHeight, format, pixels, {});
    Require((answer == CodecErrorType::None) == (picture.Contents() != before),
            "a success without a picture, or a failure that left a trace");
    return 0;
}
