#include <Samples/Coding.h>

namespace {

using namespace Samples;

constexpr auto kType = Wendrix::CodecType::Animation;

// What the importer reads in the file's sample description.
Stream Describe(Stream stream, int depth, bool hasDeltaFrames) {
    stream.properties.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(depth));
    stream.properties.SetValue("DecoderParameter_HasDeltaFrames", hasDeltaFrames);
    return stream;
}

Kind KeyFrames(const char* name, int depth) {
    const auto make = [depth](const std::vector<Picture>& film) {
        return Describe(Compress(kType, film, {.flag = depth == 32}), depth, false);
    };
    return {name, kType, make, {.codec = "qtrle", .bitsPerSample = depth}};
}

Kind DeltaFrames(const char* name) {
    const auto make = [](const std::vector<Picture>& film) {
        return Describe({film.front().Width(), film.front().Height(),
                         EncodeFilm(film, "qtrle", "rgb24", {{"g", "12"}})},
                        24, true);
    };
    return {name, kType, make, {.codec = "qtrle", .bitsPerSample = 24}};
}

const KindRegistrar gKinds{
    KeyFrames("Animation", 24),
    KeyFrames("Animation with alpha", 32),
    DeltaFrames("Animation with delta frames"),
};

} // namespace
