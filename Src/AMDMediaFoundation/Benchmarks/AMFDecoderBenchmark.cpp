// HD films of 15 Mbit/s, twelve samples a request, beside libavcodec alone with the same threads,
// which keeps its pictures where they are.
#include <FFmpegBridge/VideoSamples.h>
#include <Samples/Coding.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>

#include <stdexcept>

using namespace FFmpegBridge;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
constexpr size_t kRequest = 12, kRequests = 2;

VideoSettings Film(VideoCodec codec, int bits) {
    VideoSettings settings{.codec = codec, .width = kWidth, .height = kHeight, .bits = bits};
    settings.speed = EncoderSpeed::Veryfast;
    settings.rateControl = RateControl::ConstantRate;
    settings.bitRate = 15'000'000;
    settings.slices = 4;
    return settings;
}

Samples::Stream MakeStream(const VideoSettings& settings) {
    constexpr int kNoise = 4;
    VideoSamples film = MakeVideoSamples(settings, kRequest * kRequests, {}, kNoise);
    if (!film.fault.empty())
        throw std::runtime_error(film.fault);
    Samples::Stream stream{kWidth, kHeight};
    stream.parameters.assign(film.parameterSets.begin(), film.parameterSets.end());
    for (VideoSample& sample : film.samples)
        stream.frames.push_back(std::move(sample.data));
    return stream;
}

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a picture is missing");
}

BenchmarkWork OurDecoder(const Samples::Kind& kind, const Samples::Stream& stream) {
    const auto decompressor = std::make_shared<Samples::BegunDecompressor>(kind, stream);
    std::vector<Samples::Picture> pictures;
    for (size_t i = 0; i < kRequest; ++i)
        pictures.emplace_back(decompressor->Format(), kWidth, kHeight);
    return [=, &stream] {
        for (size_t request = 0; request < kRequests; ++request)
            Check(
                decompressor->Decode(std::span(stream.frames).subspan(request * kRequest, kRequest),
                                     pictures, kWidth, kHeight) == Wendrix::CodecErrorType::None);
    };
}

BenchmarkWork FFmpegAlone(const Samples::Stream& stream, VideoCodec codec) {
    const std::shared_ptr decoder = Decoder::Open({.codec = CodecName(codec)});
    return [=, &stream] {
        for (const Samples::Frame& frame : stream.frames) {
            Check(decoder->Send(frame));
            while (const auto picture = decoder->Receive())
                KeepMemory(picture->view.planes[0]);
        }
        decoder->Drain();
        while (const auto picture = decoder->Receive())
            KeepMemory(picture->view.planes[0]);
    };
}

void Measure(const char* name, VideoCodec codec, int bits) {
    const Samples::Kind kind{
        .name = name,
        .type = codec == VideoCodec::H264 ? Wendrix::CodecType::H264 : Wendrix::CodecType::HEVC,
        .format = bits > 8 ? quonmediatypes::kPixelFormat_p010 : quonmediatypes::kPixelFormat_nv12,
        .vendor = Wendrix::CodecVendor::AMD,
        .road = Samples::Road::RunsOfSamples};
    const Samples::Stream stream = MakeStream(Film(codec, bits));
    PrintSpeedRatio(name, OurDecoder(kind, stream), FFmpegAlone(stream, codec));
}

} // namespace

int main() {
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session;
    PrintSpeedHeader("ours", "libavcodec");
    Measure("H.264", VideoCodec::H264, 8);
    Measure("HEVC Main 10", VideoCodec::HEVC, 10);
}
