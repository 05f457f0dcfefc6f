#include "Wendrix/MainConcept.h"

#include <Samples/Kind.h>
#include <Samples/VideoStream.h>

namespace {

using namespace Samples;
using FFmpegBridge::ChromaSampling;
using FFmpegBridge::VideoCodec;
using FFmpegBridge::VideoSettings;
using Wendrix::CodecType;
using Wendrix::CodecVendor;

// Pictures come back in the order in which they are shown.
Stream Encode(const std::vector<Picture>& film, const VideoSettings& settings) {
    Stream stream = EncodeVideo(film, settings);
    stream.displayNumbers.clear();
    stream.parameters = Wendrix::MakeMainConceptIntraCodecParams(0);
    return stream;
}

Kind RunKind(const char* name, CodecType type, const VideoSettings& settings) {
    return {.name = name,
            .type = type,
            .make = [settings](const auto& film) { return Encode(film, settings); },
            .reader = {.codec = CodecName(settings.codec)},
            .format = quonmediatypes::kPixelFormat_uyv7,
            .vendor = CodecVendor::MainConcept,
            .road = Road::RunsOfSamples};
}

Kind IntraKind(const char* name, CodecType type, VideoCodec codec) {
    const VideoSettings settings{
        .codec = codec, .chroma = ChromaSampling::Half422, .bits = 10, .keyDistance = 1};
    return {.name = name,
            .type = type,
            .make = [settings](const auto& film) { return Encode(film, settings); },
            .reader = {.codec = CodecName(codec)},
            .format = quonmediatypes::kPixelFormat_uyv7,
            .vendor = CodecVendor::MainConcept};
}

Stream EncodeMPEG2(const std::vector<Picture>& film) {
    Stream stream{
        film.front().Width(), film.front().Height(),
        EncodeFilm(film, "mpeg2video", "yuv422p",
                   {{"g", "0"}, {"flags", "+low_delay+qscale"}, {"global_quality", "236"}})};
    stream.parameters = Wendrix::MakeMainConceptIntraCodecParams(0);
    return stream;
}

const KindRegistrar gKinds{
    RunKind("H.264", CodecType::H264, {.codec = VideoCodec::H264}),
    RunKind("HEVC", CodecType::HEVC, {.codec = VideoCodec::HEVC}),
    IntraKind("AVC-Intra", CodecType::AVCIntra, VideoCodec::H264),
    IntraKind("HEVC intra", CodecType::HEVCIntra, VideoCodec::HEVC),
    {.name = "MPEG-2 intra",
     .type = CodecType::MPEG2Intra,
     .make = EncodeMPEG2,
     .reader = {.codec = "mpeg2video"},
     .format = quonmediatypes::kPixelFormat_uyv7},
};

} // namespace
