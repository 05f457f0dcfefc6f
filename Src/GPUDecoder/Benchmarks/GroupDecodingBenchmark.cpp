// A group of pictures that are all asked for at once, until the last one is there, beside
// libavcodec alone. Both have one thread for decoding: the stream has one slice a picture.
#include <FFmpegBridge/Decoder.h>
#include <NvidiaVideoSDK/Machine.h>
#include <Samples/GroupDecoding.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <TestFilms/VideoSamples.h>

#include <stdexcept>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kPictures = 48;

VideoSamples MakeFilm() {
    constexpr int kNoise = 4;
    VideoSamples film = MakeVideoSamples({.width = kWidth,
                                          .height = kHeight,
                                          .speed = EncoderSpeed::Veryfast,
                                          .rateControl = RateControl::ConstantRate,
                                          .bitRate = 15'000'000,
                                          .slices = 1},
                                         kPictures, {}, kNoise);
    if (!film.fault.empty())
        throw std::runtime_error(film.fault);
    return film;
}

void DecodeGroup(Wendrix::Decoder& decoder, const std::vector<uint8_t>& stream) {
    const auto group = Samples::MakeGroup(stream, kWidth, kHeight,
                                          {.source = quoncore::utility::Guid::CreateUnique()});
    std::vector<Tarvel::VideoFrameRef> frames;
    for (int i = 0; i < kPictures; ++i)
        frames.push_back(Samples::AskForPicture(decoder, group, i));
    for (const auto& frame : frames)
        Samples::WaitForPicture(frame);
}

void DecodeAlone(Decoder& decoder, const VideoSamples& film) {
    int pictures = 0;
    const auto receive = [&] {
        for (; const auto picture = decoder.Receive(); ++pictures)
            KeepMemory(picture->view.planes[0]);
    };
    for (const VideoSample& sample : film.samples) {
        decoder.Send(sample.data);
        receive();
    }
    decoder.Drain();
    receive();
    if (pictures != kPictures)
        throw std::runtime_error("a picture is missing");
}

} // namespace

int main() {
    const NvidiaVideoSDK::Machine machine;
    const Session::HostSession session;
    const VideoSamples film = MakeFilm();
    std::vector<uint8_t> stream;
    for (const VideoSample& sample : film.samples)
        stream.insert(stream.end(), sample.data.begin(), sample.data.end());
    const auto decoder = Wendrix::Decoder::GetOrCreateDeviceDecoder(
        Dravik::Detail::GetPrimaryDevice(Dravik::DeviceFramework::CUDA));
    const auto alone = Decoder::Open({.codec = "h264", .threads = 1});

    PrintSpeedHeader("ours", "libavcodec");
    PrintSpeedRatio(
        "48 pictures of 1080p", [&] { DecodeGroup(*decoder, stream); },
        [&] { DecodeAlone(*alone, film); });
}
