/*
 * Encodes pictures, given or drawn, into samples for tests. Both forms of MakeVideoSamples hand a
 * source of pictures to Make, which runs one encoder over them and lets Rewrite put the units of
 * each coded picture into the form asked for. Samples are kept in the order the encoder gives them
 * out, with their display numbers beside them. On a failure only the reason comes back.
 */
#include "TestFilms/VideoSamples.h"

#include <FFmpegBridge/StreamUnits.h>
#include <FFmpegBridge/VideoEncoder.h>

#include <functional>

namespace TestFilms {

using namespace FFmpegBridge;

namespace {

std::vector<uint8_t> Rewrite(VideoCodec codec, std::span<const uint8_t> data, UnitForm form) {
    constexpr size_t kStartCodeBytes = 3;
    std::vector<uint8_t> sample;
    sample.reserve(data.size() + 16);
    StreamUnits units(codec, data);
    while (const std::optional<StreamUnit> next = units.Next()) {
        std::span<const uint8_t> unit = next->bytes.subspan(kStartCodeBytes);
        while (!unit.empty() && unit.back() == 0) // they belong to the next start code
            unit = unit.first(unit.size() - 1);
        // Either prefix takes 4 bytes, so a unit has the same size in both forms: 00 00 00 01 as a
        // start code, 00 00 01 2C as the length of 300 bytes.
        const uint32_t prefix = form == UnitForm::StartCodes ? 1 : uint32_t(unit.size());
        for (const int shift : {24, 16, 8, 0})
            sample.push_back(uint8_t(prefix >> shift));
        sample.insert(sample.end(), unit.begin(), unit.end());
    }
    return sample;
}

using PictureSource = std::function<Picture(int number)>;

VideoSamples Make(VideoSettings settings, int pictures, const SampleForm& form,
                  const PictureSource& source) {
    VideoSamples result;
    settings.repeatHeaders = form.setsInKeySamples;
    const auto encoder = VideoEncoder::Open(settings, result.fault);
    if (!encoder)
        return result;
    const auto collect = [&](const EncodedPicture& picture) {
        result.samples.push_back({Rewrite(settings.codec, picture.data, form.units),
                                  picture.displayNumber, picture.decodingNumber,
                                  picture.isKeyFrame});
    };
    bool isGood = true;
    // An encoder may hold pictures back, so a call of Encode needn't bring a sample; Finish brings
    // those still missing.
    for (int number = 0; isGood && number < pictures; ++number)
        isGood = encoder->Encode(source(number).view, collect);
    if (!isGood || !encoder->Finish(collect))
        return {.fault = encoder->FailureReason()};
    result.parameterSets.assign(encoder->ParameterSets().begin(), encoder->ParameterSets().end());
    return result;
}

} // namespace

VideoSamples MakeVideoSamples(const VideoSettings& settings, std::span<const PictureView> pictures,
                              const SampleForm& form) {
    return Make(settings, int(pictures.size()), form, [pictures](int number) {
        // Only the view is set: the memory stays the caller's and has to last until Make returns.
        Picture picture;
        picture.view = pictures[size_t(number)];
        return picture;
    });
}

VideoSamples MakeVideoSamples(const VideoSettings& settings, int pictures, const SampleForm& form,
                              int noise) {
    const FilmSettings film{PlanarYCbCr(settings.chroma, settings.bits), settings.width,
                            settings.height, settings.fieldOrder, noise};
    return Make(settings, pictures, form,
                [&film](int number) { return DrawMovingPicture(film, number); });
}

} // namespace TestFilms
