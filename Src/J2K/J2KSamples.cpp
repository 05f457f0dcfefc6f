/*
 * Registers three kinds of JPEG 2000 sample films: bgra at quality 50, lossless bgra, and 4:2:2 at
 * quality 50.
 */
#include <Samples/Coding.h>

namespace {

using namespace Samples;
using quonmediatypes::PixelFormat;

// FFmpeg's reader looks for the codestream behind our header.
Kind J2KKind(const char* name, int quality, const PixelFormat& format) {
    // Copies quality and format, because it runs after this function has returned.
    const auto make = [=](const std::vector<Picture>& film) {
        return Compress(Wendrix::CodecType::JPEG2000, film, {.quality = quality, .format = format});
    };
    return {name, Wendrix::CodecType::JPEG2000, make, {.codec = "jpeg2000"}, format};
}

const KindRegistrar gKinds{
    J2KKind("JPEG 2000", 50, quonmediatypes::kPixelFormat_bgra),
    J2KKind("JPEG 2000 lossless", 100, quonmediatypes::kPixelFormat_bgra),
    J2KKind("JPEG 2000 4:2:2", 50, quonmediatypes::kPixelFormat_v211),
};

} // namespace
