#include <Samples/Kind.h>

namespace {

using namespace Samples;

// The library's compressor hands on raw rows, which the host's own writers make into a file.
Kind PNGKind(const char* name, AVPixelFormat format, const quonmediatypes::PixelFormat& decoded) {
    const auto make = [format](const std::vector<Picture>& film) {
        return Stream{film.front().Width(), film.front().Height(), EncodeFilm(film, "png", format)};
    };
    return {name, Wendrix::CodecType::PNG, make, {"png"}, decoded};
}

const KindRegistrar gKinds{
    PNGKind("PNG", AV_PIX_FMT_RGBA, quonmediatypes::kPixelFormat_bgra),
    PNGKind("PNG of 16 bits", AV_PIX_FMT_RGB48BE, quonmediatypes::kPixelFormat_BgrA),
};

} // namespace
