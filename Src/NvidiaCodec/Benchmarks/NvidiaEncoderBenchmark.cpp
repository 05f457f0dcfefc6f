// Encoding 1920 x 1080 through the encoder manager, beside libx264 and libx265 alone with the same
// settings. Both read pictures in memory, code them in a thread that begins with the film, and
// write a file.
#include <FFmpegBridge/MovingPicture.h>
#include <FFmpegBridge/VideoEncoder.h>
#include <Samples/Machine.h>
#include <Session/HostSession.h>
#include <SpeedRatio.h>
#include <Wendrix/EncoderManager.h>
#include <Wendrix/EncodeSettings.h>
#include <Wendrix/Wendrix.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

using namespace FFmpegBridge;
using Wendrix::HwAccCodecType;

namespace {

// With the key distance as long as the film, picture 0 begins the one group, and a second would
// begin at picture 12, which doesn't exist.
constexpr int kWidth = 1920, kHeight = 1080, kPictures = 12, kKeyDistance = 12;
constexpr int32_t kRate = 10'000; // units of 1024 bit/s

void Check(bool works) {
    if (!works)
        throw std::runtime_error("an encoder fails");
}

template<typename Settings>
std::shared_ptr<Settings> MakeSettings(const std::filesystem::path& path) {
    auto settings = std::make_shared<Settings>();
    settings->mOutputFilePath = path.u16string();
    settings->mWidth = kWidth;
    settings->mHeight = kHeight;
    // Ticks that one picture lasts, here a twenty-fifth of a second.
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25);
    settings->mAvgBitrate = settings->mMaxBitrate = kRate;
    settings->mKeyFrameDistance = kKeyDistance;
    settings->mLevel = 51;
    settings->mBitrateMode = 2;
    return settings;
}

// The encoder is fetched once, outside the returned work, which keeps copies of the pointers to it
// and to the settings. The film is held by reference and must outlive the work.
BenchmarkWork OurEncoder(const std::vector<Picture>& film,
                         const std::shared_ptr<Wendrix::EncodeSettings>& settings,
                         HwAccCodecType codec) {
    const auto encoder = Wendrix::EncoderManager::GetEncoder(Wendrix::CodecVendor::NVIDIA, codec);
    Check(encoder != nullptr);
    return [=, &film] {
        // resize_file needs an existing file, which is why main creates one beforehand.
        std::filesystem::resize_file(settings->mOutputFilePath, 0);
        Check(encoder->PutSettings(settings) == 0 && encoder->StartEncode() == 0);
        for (const Picture& picture : film)
            Check(encoder->PushSingleFrame(picture.view.planes[0],
                                           int32_t(picture.view.rowSteps[0]), kWidth,
                                           kHeight) == 0);
        Check(encoder->FinishEncode() == 0);
    };
}

BenchmarkWork Alone(const std::vector<Picture>& film, const std::filesystem::path& path,
                    VideoCodec codec) {
    // The rates are in bit/s here: 10'000 * 1024 = 10'240'000, the same number that
    // ToBitsPerSecond gives our encoder.
    const VideoSettings settings{
        .codec = codec,
        .width = kWidth,
        .height = kHeight,
        .profile = codec == VideoCodec::H264 ? VideoProfile::High : VideoProfile::Main,
        .level = 51,
        // What the card's library has for these presets.
        .speed = codec == VideoCodec::H264 ? EncoderSpeed::Veryfast : EncoderSpeed::Fast,
        .lookAhead = 0,
        .rateControl = RateControl::VariableRate,
        .bitRate = kRate * 1024,
        .maximumRate = kRate * 1024,
        .keyDistance = kKeyDistance,
        .bPictures = 0,
        .delimiters = true,
    };
    const auto encode = [=, &film] {
        // Opening truncates, so each run starts with an empty file.
        std::ofstream file(path, std::ios::binary);
        const auto write = [&](const EncodedPicture& picture) {
            file.write(reinterpret_cast<const char*>(picture.data.data()),
                       std::streamsize(picture.data.size()));
        };
        std::string reason;
        const auto encoder = VideoEncoder::Open(settings, reason);
        Check(encoder != nullptr);
        for (const Picture& picture : film)
            Check(encoder->Encode(picture.view, write));
        // Finish may still hand pictures to write. A stream keeps its error state, so testing it
        // after the flush also finds an earlier write that failed.
        Check(encoder->Finish(write) && file.flush());
    };
    // Joining makes the work last until the thread has written the whole film.
    return [=] { std::jthread(encode).join(); };
}

} // namespace

int main() {
    const auto hardware = Samples::InstallHardware();
    const Session::HostSession session({.terminateLibrary = Wendrix::Terminate});
    const auto path = std::filesystem::temp_directory_path() / "wendrix-encoder-benchmark.bin";
    std::ofstream{path};
    std::vector<Picture> film;
    for (int i = 0; i < kPictures; ++i)
        film.push_back(DrawMovingPicture({.format = kNV12, .width = kWidth, .height = kHeight}, i));

    const auto h264 = MakeSettings<Wendrix::H264EncodeSettings>(path);
    // 3 is High in kProfiles, the profile that Alone gives libx264.
    h264->mProfile = 3;
    PrintSpeedHeader("ours", "libx264");
    PrintSpeedRatio("H.264, 12 pictures", OurEncoder(film, h264, HwAccCodecType::H264),
                    Alone(film, path, VideoCodec::H264));
    const auto hevc = MakeSettings<Wendrix::HEVCEncodeSettings>(path);
    // 15 has no case in ChoosePreset and so leads to preset 5.
    hevc->mQuality = 15;
    PrintSpeedHeader("ours", "libx265");
    PrintSpeedRatio("HEVC, 12 pictures", OurEncoder(film, hevc, HwAccCodecType::HEVC),
                    Alone(film, path, VideoCodec::HEVC));
    std::filesystem::remove(path);
}
