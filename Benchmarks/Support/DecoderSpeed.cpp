/*
 * Makes one synthetic H.264 or HEVC stream and compares two ways of decoding it, a hardware
 * decompressor that is handed runs of samples and libavcodec by itself. Each way becomes a closure
 * that decodes the whole stream once per call, so both sides do the same number of pictures. The
 * decoders are opened when the closures are built, not when they are called. The closures refer to
 * the stream without owning it, so it has to live until the ratio is printed.
 */
#include "DecoderSpeed.h"

#include <FFmpegBridge/Decoder.h>
#include <Samples/Coding.h>
#include <SpeedRatio.h>
#include <TestFilms/VideoSamples.h>

#include <stdexcept>
#include <string>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
// Two runs of twelve make a film of 24 samples. HardwareDecoder cuts the stream by these numbers,
// so the film has to be exactly their product long.
constexpr size_t kRun = 12, kRuns = 2;

// A camera's stream, in slices that decode side by side.
Samples::Stream MakeStream(VideoCodec codec, int bits) {
    constexpr int kNoise = 4;
    VideoSamples film = MakeVideoSamples({.codec = codec,
                                          .width = kWidth,
                                          .height = kHeight,
                                          .bits = bits,
                                          .speed = EncoderSpeed::Veryfast,
                                          .rateControl = RateControl::ConstantRate,
                                          .bitRate = 15'000'000,
                                          .slices = 4},
                                         kRun * kRuns, {}, kNoise);
    if (!film.fault.empty())
        throw std::runtime_error(film.fault);
    Samples::Stream stream{kWidth, kHeight};
    stream.parameters.assign(film.parameterSets.begin(), film.parameterSets.end());
    stream.properties.SetValue("DecodeWidth", int32_t(kWidth));
    stream.properties.SetValue("DecodeHeight", int32_t(kHeight));
    // The samples' bytes are moved, not copied, so the film is of no use after this loop.
    for (VideoSample& sample : film.samples)
        stream.frames.push_back(std::move(sample.data));
    return stream;
}

void Check(bool works) {
    if (!works)
        throw std::runtime_error("a picture is missing");
}

BenchmarkWork HardwareDecoder(const Samples::Kind& kind, const Samples::Stream& stream) {
    const auto decompressor = std::make_shared<Samples::BegunDecompressor>(kind, stream);
    // The same twelve pictures take every run: samples 0 to 11 first, then 12 to 23 over them.
    std::vector<Samples::Picture> pictures;
    for (size_t i = 0; i < kRun; ++i)
        pictures.emplace_back(decompressor->Format(), kWidth, kHeight);
    return [=, &stream] {
        for (size_t run = 0; run < kRuns; ++run)
            Check(decompressor->Decode(std::span(stream.frames).subspan(run * kRun, kRun), pictures,
                                       kWidth, kHeight) == Wendrix::CodecErrorType::None);
    };
}

BenchmarkWork FFmpegAlone(VideoCodec codec, const Samples::Stream& stream) {
    const std::shared_ptr decoder = Decoder::Open({.codec = CodecName(codec)});
    return [=, &stream] {
        size_t pictures = 0;
        // One sample may yield no picture or several, because a decoder can hold pictures back for
        // reordering or threading. So this takes whatever is ready, and the count is compared only
        // after the drain.
        const auto receive = [&] {
            for (; const auto picture = decoder->Receive(); ++pictures)
                KeepMemory(picture->view.planes[0]);
        };
        for (const Samples::Frame& frame : stream.frames) {
            Check(decoder->Send(frame));
            receive();
        }
        decoder->Drain();
        receive();
        Check(pictures == stream.frames.size());
    };
}

} // namespace

void CompareDecoder(Wendrix::CodecVendor vendor, VideoCodec codec, int bits) {
    // Whatever isn't H.264 is treated as HEVC here and in the name below.
    const Samples::Kind kind{
        .type = codec == VideoCodec::H264 ? Wendrix::CodecType::H264 : Wendrix::CodecType::HEVC,
        .format = bits > 8 ? quonmediatypes::kPixelFormat_p010 : quonmediatypes::kPixelFormat_nv12,
        .vendor = vendor,
        .road = Samples::Road::RunsOfSamples};
    const Samples::Stream stream = MakeStream(codec, bits);
    const std::string name =
        std::string(codec == VideoCodec::H264 ? "H.264" : "HEVC") + (bits > 8 ? ", 10 bits" : "");
    PrintSpeedRatio(name.c_str(), HardwareDecoder(kind, stream), FFmpegAlone(codec, stream));
}
