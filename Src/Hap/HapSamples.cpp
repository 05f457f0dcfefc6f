/*
 * Registers four kinds of Hap sample streams that share one maker and differ in name, container
 * tag and encoder options.
 */
#include <Samples/Kind.h>

#include <map>
#include <string>

namespace {

using namespace Samples;

Kind HapKind(const char* name, uint32_t tag, const std::map<std::string, std::string>& options) {
    // Copies the options, since the maker is handed out and outlives the reference. The film needs
    // at least one picture.
    const auto make = [options](const std::vector<Picture>& film) {
        return Stream{film.front().Width(), film.front().Height(),
                      EncodeFilm(film, "hap", "rgba", options)};
    };
    return {name, Wendrix::CodecType::Hap, make, {.codec = "hap", .codecTag = tag}};
}

const KindRegistrar gKinds{
    HapKind("Hap", ContainerTag("Hap1"), {{"format", "hap"}}),
    HapKind("Hap Alpha", ContainerTag("Hap5"), {{"format", "hap_alpha"}}),
    HapKind("Hap Q", ContainerTag("HapY"), {{"format", "hap_q"}}),
    HapKind("Hap Q in chunks", ContainerTag("HapY"), {{"format", "hap_q"}, {"chunks", "4"}}),
};

} // namespace
