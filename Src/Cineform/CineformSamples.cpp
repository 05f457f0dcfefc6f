/*
 * Registers three kinds of Cineform stream, coded as 4:2:2, RGB and RGBA, each with the pixel
 * format it is to be decoded to.
 */
#include <Samples/Kind.h>

namespace {

using namespace Samples;
using quonmediatypes::PixelFormat;

// Frames have whole groups of 16 columns.
Kind CineformKind(const char* name, const char* pixelFormat, const PixelFormat& format) {
    // Takes the size from the first picture, so the film must not be empty.
    const auto make = [pixelFormat](const std::vector<Picture>& film) {
        return Stream{film.front().Width(), film.front().Height(),
                      EncodeFilm(film, "cfhd", pixelFormat)};
    };
    // The least width of 48 is three groups of columns.
    return {.name = name,
            .type = Wendrix::CodecType::Cineform,
            .make = make,
            .reader = {.codec = "cfhd"},
            .format = format,
            .leastWidth = 48,
            .leastHeight = 32};
}

const KindRegistrar gKinds{
    CineformKind("Cineform", "yuv422p10le", quonmediatypes::kPixelFormat_v211),
    CineformKind("Cineform RGB", "gbrp12le", quonmediatypes::kPixelFormat_bgra),
    CineformKind("Cineform RGBA", "gbrap12le", quonmediatypes::kPixelFormat_Argb),
};

} // namespace
