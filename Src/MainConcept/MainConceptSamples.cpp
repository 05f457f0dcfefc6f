#include "Wendrix/MainConcept.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/VideoSamples.h>
#include <Samples/Kind.h>

#include <stdexcept>

namespace {

using namespace Samples;
using namespace FFmpegBridge;
using Wendrix::CodecType;
using Wendrix::CodecVendor;

constexpr YCbCrCoding kBT709{ColorMatrix::BT709, false};

// The film in the encoder's own layout. The memory is one block for each picture.
std::vector<std::vector<uint8_t>> ToPlanes(const std::vector<Samples::Picture>& film,
                                           const PictureFormat& format,
                                           std::vector<PictureView>& views) {
    std::vector<std::vector<uint8_t>> memory;
    for (const Samples::Picture& picture : film) {
        PictureView source;
        source.format = kBGRA;
        source.width = picture.Width();
        source.height = picture.Height();
        source.planes[0] = picture.Row(0);
        source.rowSteps[0] = picture.RowStep();
        memory.emplace_back(PictureBytes(format, source.width, source.height));
        const PictureTarget target =
            LayOutPicture(format, source.width, source.height, memory.back().data());
        if (!ConvertPlanes(source, {}, target, kBT709))
            throw std::runtime_error("no conversion to Y'CbCr");
        views.push_back(target);
    }
    return memory;
}

Stream Encode(const std::vector<Samples::Picture>& film, VideoSettings settings) {
    settings.width = film.front().Width();
    settings.height = film.front().Height();
    settings.colors = {1, 1, 1, false};
    settings.quality = 16;
    std::vector<PictureView> views;
    const auto memory = ToPlanes(film, PlanarYCbCr(settings.chroma, settings.bits), views);
    VideoSamples samples = MakeVideoSamples(settings, views);
    if (!samples.fault.empty())
        throw std::runtime_error(samples.fault);
    Stream stream{settings.width, settings.height};
    for (VideoSample& sample : samples.samples)
        stream.frames.push_back(std::move(sample.data));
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

Stream EncodeMPEG2(const std::vector<Samples::Picture>& film) {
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
