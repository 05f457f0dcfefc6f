#include <Samples/Kind.h>

namespace {

using namespace Samples;

// The library's compressor hands on raw rows, which the host's own writers make into a file.
Kind PNGKind(const char* name, const char* format, const quonmediatypes::PixelFormat& decoded) {
    const auto make = [format](const std::vector<Picture>& film) {
        return Stream{film.front().Width(), film.front().Height(), EncodeFilm(film, "png", format)};
    };
    return {name, Wendrix::CodecType::PNG, make, {.codec = "png"}, decoded};
}

const KindRegistrar gKinds{
    PNGKind("PNG", "rgba", quonmediatypes::kPixelFormat_bgra),
    PNGKind("PNG of 16 bits", "rgb48be", quonmediatypes::kPixelFormat_BgrA),
};

} // namespace
