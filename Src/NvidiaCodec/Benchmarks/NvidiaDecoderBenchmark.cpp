// HD films through the factory, twelve samples a run, beside libavcodec alone with the same
// threads, which stops at the planes of its format.
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/VideoSamples.h>
#include <Samples/Coding.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/Wendrix.h>

#include <stdexcept>

#include <sched.h>

using namespace FFmpegBridge;
using namespace quonmediatypes;
using Wendrix::CodecType;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
constexpr size_t kRun = 12, kPictures = 24;

// A camera's stream, in slices that decode side by side.
Samples::Stream MakeStream(VideoCodec codec, int bits) {
    constexpr int kNoise = 4;
    const VideoSamples film = MakeVideoSamples({.codec = codec,
                                                .width = kWidth,
                                                .height = kHeight,
                                                .bits = bits,
                                                .speed = EncoderSpeed::Veryfast,
                                                .rateControl = RateControl::ConstantRate,
                                                .bitRate = 15'000'000,
                                                .slices = 4},
                                               kPictures, {}, kNoise);
    if (!film.fault.empty())
        throw std::runtime_error(film.fault);
    Samples::Stream stream{kWidth, kHeight};
    for (const VideoSample& sample : film.samples)
        stream.frames.push_back(sample.data);
    return stream;
}

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a picture is missing");
}

BenchmarkWork OurDecoder(CodecType type, const PixelFormat& format, const Samples::Stream& stream) {
    const Samples::Kind kind{.type = type,
                             .format = format,
                             .vendor = Wendrix::CodecVendor::NVIDIA,
                             .road = Samples::Road::RunsOfSamples};
    const auto decompressor = std::make_shared<Samples::BegunDecompressor>(kind, stream);
    std::vector<Samples::Picture> pictures;
    for (size_t i = 0; i < kRun; ++i)
        pictures.emplace_back(format, kWidth, kHeight);
    return [=, &stream] {
        for (size_t first = 0; first < kPictures; first += kRun)
            Check(decompressor->Decode(std::span(stream.frames).subspan(first, kRun), pictures,
                                       kWidth, kHeight) == Wendrix::CodecErrorType::None);
    };
}

BenchmarkWork FFmpegAlone(VideoCodec codec, const Samples::Stream& stream) {
    const std::shared_ptr decoder = Decoder::Open({.codec = CodecName(codec)});
    return [=, &stream] {
        size_t pictures = 0;
        for (const Samples::Frame& frame : stream.frames) {
            Check(decoder->Send(frame));
            while (decoder->Receive())
                ++pictures;
        }
        decoder->Drain();
        while (decoder->Receive())
            ++pictures;
        Check(pictures == kPictures);
    };
}

void StayOnThisProcessor() {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    CPU_SET(size_t(sched_getcpu()), &processors);
    sched_setaffinity(0, sizeof(processors), &processors);
}

} // namespace

int main() {
    StayOnThisProcessor();
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    PrintSpeedHeader("ours", "libavcodec");
    const struct {
        const char* name;
        VideoCodec codec;
        CodecType type;
        int bits;
        PixelFormat format;
    } films[] = {{"H.264", VideoCodec::H264, CodecType::H264, 8, kPixelFormat_nv12},
                 {"H.264 High 10", VideoCodec::H264, CodecType::H264, 10, kPixelFormat_p010},
                 {"HEVC", VideoCodec::HEVC, CodecType::HEVC, 8, kPixelFormat_nv12},
                 {"HEVC Main 10", VideoCodec::HEVC, CodecType::HEVC, 10, kPixelFormat_p010}};
    for (const auto& [name, codec, type, bits, format] : films) {
        const Samples::Stream stream = MakeStream(codec, bits);
        PrintSpeedRatio(name, OurDecoder(type, format, stream), FFmpegAlone(codec, stream));
    }
}
