#include <Samples/Kind.h>

namespace {

using namespace Samples;

Kind HapKind(const char* name, uint32_t tag, const FFmpegOptions& options) {
    const auto make = [options](const std::vector<Picture>& film) {
        return Stream{film.front().Width(), film.front().Height(),
                      EncodeFilm(film, "hap", AV_PIX_FMT_RGBA, options)};
    };
    return {name, Wendrix::CodecType::Hap, make, {"hap", tag}};
}

const KindRegistrar gKinds{
    HapKind("Hap", MKTAG('H', 'a', 'p', '1'), {{"format", "hap"}}),
    HapKind("Hap Alpha", MKTAG('H', 'a', 'p', '5'), {{"format", "hap_alpha"}}),
    HapKind("Hap Q", MKTAG('H', 'a', 'p', 'Y'), {{"format", "hap_q"}}),
    HapKind("Hap Q in chunks", MKTAG('H', 'a', 'p', 'Y'), {{"format", "hap_q"}, {"chunks", "4"}}),
};

} // namespace
