// The first byte chooses format and size, the others are a frame of 64 x 48 pixels.
#include "Wendrix/CodecFactory.h"

#include <Samples/Picture.h>
#include <Session/HostSession.h>

#include <cstdlib>
#include <iterator>

using namespace Wendrix;
using namespace quonmediatypes;
using Samples::Picture;

// The remainder by eight picks the format and the quotient the reduction. A first byte of 21 gives
// 21 % 8 = 5, which is UYv7, and 21 / 8 = 2, which is 16 x 12 pixels.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr int kWidth = 64, kHeight = 48;
    constexpr PixelFormat kFormats[] = {kPixelFormat_argb, kPixelFormat_Argb, kPixelFormat_uyvy,
                                        kPixelFormat_VUYA, kPixelFormat_v210, kPixelFormat_UYv7,
                                        kPixelFormat_vUYa, kPixelFormat_x416};
    // Session and decompressor are made once and serve all inputs. The session comes first, so it
    // is also destroyed last.
    static const Session::HostSession session;
    static const auto decompressor = [] {
        std::shared_ptr<DecompressorBase> made;
        CodecFactory::MakeDecompressor(CodecType::ProRes422, made, CodecVendor::Software);
        made->BeginDecompression(kWidth, kHeight, kPixelFormat_v210, {}, {});
        return made;
    }();
    if (size == 0)
        return 0;
    const PixelFormat& format = kFormats[data[0] % std::size(kFormats)];
    const int factor = data[0] / int(std::size(kFormats)) % 4;
    const int width = kWidth >> factor, height = kHeight >> factor;
    // The second picture is never handed out, so it shows what the first one held before the call.
    const Picture picture(format, width, height), untouched(format, width, height);
    KPixHand pixels = picture.Handle();
    // Errors are expected for most inputs; what counts is that an error comes with unchanged
    // pixels.
    if (decompressor->DecompressPixels(data + 1, size - 1, width, height, format, pixels, {}) !=
            CodecErrorType::None &&
        picture.Contents() != untouched.Contents())
        std::abort(); // a failure leaves no trace
    return 0;
}
