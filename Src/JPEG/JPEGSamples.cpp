#include <Samples/Kind.h>

namespace {

using namespace Samples;

// The library's compressor hands on raw rows, which the host's own writers make into a file.
Stream Make(const std::vector<Picture>& film) {
    return {film.front().Width(), film.front().Height(),
            EncodeFilm(film, "mjpeg", "yuvj444p",
                       {{"flags", "+qscale"}, {"global_quality", "236"}})}; // twice 118
}

const KindRegistrar gKinds{
    {"JPEG", Wendrix::CodecType::JPEG, Make, {.codec = "mjpeg"}, quonmediatypes::kPixelFormat_bgrx},
    {"JPEG to Y'CbCr",
     Wendrix::CodecType::JPEG,
     Make,
     {.codec = "mjpeg"},
     quonmediatypes::kPixelFormat_vuyx},
};

} // namespace
