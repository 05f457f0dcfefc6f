// The encoders at 1920 x 1080, from the host's frames to the file, beside libavcodec with the same
// settings, whose stream goes nowhere.
#include <FFmpegBridge/MovingPicture.h>
#include <FFmpegBridge/VideoEncoder.h>
#include <quoncore/config.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/EncoderManager.h>
#include <Wendrix/EncodeSettings.h>
#include <Wendrix/Wendrix.h>

#include <stdexcept>
#include <thread>
#include <vector>

using namespace FFmpegBridge;
using Wendrix::HwAccCodecType;

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kPictures = 12;
constexpr int kUnits = 12000, kBitsPerUnit = 1024;

void Check(bool works, const char* step) {
    if (!works)
        throw std::runtime_error(step);
}

template<typename Settings>
std::shared_ptr<Settings> MakeSettings() {
    auto settings = std::make_shared<Settings>();
    settings->mOutputFilePath = u"/dev/null";
    settings->mWidth = kWidth;
    settings->mHeight = kHeight;
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25);
    settings->mAvgBitrate = settings->mMaxBitrate = kUnits;
    settings->mBitrateMode = 2;
    settings->mLevel = 41;
    return settings;
}

BenchmarkWork OurEncoder(const std::vector<Picture>& film,
                         const std::shared_ptr<Wendrix::EncodeSettings>& settings,
                         HwAccCodecType codec) {
    const auto encoder = Wendrix::EncoderManager::GetEncoder(Wendrix::CodecVendor::AMD, codec);
    Check(encoder != nullptr, "no encoder");
    return [=, &film] {
        Check(encoder->PutSettings(settings) == 0 && encoder->StartEncode() == 0, "start");
        for (const Picture& picture : film)
            Check(encoder->PushSingleFrame(picture.view.planes[0],
                                           int32_t(picture.view.rowSteps[0]), kWidth, kHeight) == 0,
                  "push");
        Check(encoder->FinishEncode() == 0, "finish");
    };
}

void EncodeFilm(const std::vector<Picture>& film, const VideoSettings& settings) {
    std::string reason;
    const auto encoder = VideoEncoder::Open(settings, reason);
    Check(encoder != nullptr, reason.c_str());
    const auto drop = [](const EncodedPicture&) {};
    for (const Picture& picture : film)
        Check(encoder->Encode(picture.view, drop), "encode");
    Check(encoder->Finish(drop), "finish");
}

// On a new thread each time, as ours: the main one would find its memory still mapped.
BenchmarkWork PeerEncoder(const std::vector<Picture>& film, const VideoSettings& settings) {
    return [=, &film] { std::thread([&] { EncodeFilm(film, settings); }).join(); };
}

std::vector<Picture> DrawFilm(const PictureFormat& format) {
    std::vector<Picture> film;
    for (int i = 0; i < kPictures; ++i)
        film.push_back(DrawMovingPicture(
            {.format = format, .width = kWidth, .height = kHeight, .noise = 4}, i));
    return film;
}

} // namespace

int main() {
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    quoncore::config::WaitForHeavyInitTasks();

    VideoSettings peer{.width = kWidth,
                       .height = kHeight,
                       .speed = EncoderSpeed::Veryfast,
                       .lookAhead = 0,
                       .rateControl = RateControl::VariableRate,
                       .bitRate = kUnits * kBitsPerUnit,
                       .maximumRate = kUnits * kBitsPerUnit,
                       .keyDistance = 30};
    peer.level = 41;
    const auto film = DrawFilm(kNV12), planarFilm = DrawFilm(kI420);

    PrintSpeedHeader("ours", "libavcodec");
    const auto h264 = MakeSettings<Wendrix::H264EncodeSettings>();
    h264->mProfile = 3;
    peer.profile = VideoProfile::High;
    PrintSpeedRatio("AMD H.264 encoder, 12 pictures", OurEncoder(film, h264, HwAccCodecType::H264),
                    PeerEncoder(film, peer));
    peer.codec = VideoCodec::HEVC;
    peer.profile = VideoProfile::Main;
    PrintSpeedRatio(
        "AMD HEVC encoder, 12 pictures",
        OurEncoder(film, MakeSettings<Wendrix::HEVCEncodeSettings>(), HwAccCodecType::HEVC),
        PeerEncoder(planarFilm, peer));
}
