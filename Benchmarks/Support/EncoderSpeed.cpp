#include "EncoderSpeed.h"

#include <FFmpegBridge/MovingPicture.h>
#include <FFmpegBridge/VideoEncoder.h>
#include <quoncore/config.h>
#include <SpeedRatio.h>
#include <Wendrix/EncoderManager.h>
#include <Wendrix/EncodeSettings.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>

using namespace FFmpegBridge;
using Wendrix::HwAccCodecType;

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kPictures = 12, kKeyDistance = 12, kLevel = 41;
constexpr int32_t kRate = 10'000; // units of 1024 bit/s

void Check(bool works) {
    if (!works)
        throw std::runtime_error("an encoder fails");
}

std::shared_ptr<Wendrix::EncodeSettings> MakeSettings(HwAccCodecType codec,
                                                      const std::filesystem::path& path) {
    std::shared_ptr<Wendrix::EncodeSettings> settings;
    if (codec == HwAccCodecType::H264) {
        settings = std::make_shared<Wendrix::H264EncodeSettings>();
        settings->mProfile = 3;
    } else {
        const auto hevc = std::make_shared<Wendrix::HEVCEncodeSettings>();
        hevc->mQuality = 15;
        settings = hevc;
    }
    settings->mOutputFilePath = path.u16string();
    settings->mWidth = kWidth;
    settings->mHeight = kHeight;
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25);
    settings->mAvgBitrate = settings->mMaxBitrate = kRate;
    settings->mUseKeyFrameDistance = true;
    settings->mKeyFrameDistance = kKeyDistance;
    settings->mLevel = kLevel;
    settings->mBitrateMode = 2;
    return settings;
}

VideoSettings PeerSettings(HwAccCodecType codec, EncoderSpeed speed) {
    const bool isH264 = codec == HwAccCodecType::H264;
    return {.codec = isH264 ? VideoCodec::H264 : VideoCodec::HEVC,
            .width = kWidth,
            .height = kHeight,
            .profile = isH264 ? VideoProfile::High : VideoProfile::Main,
            .level = kLevel,
            .speed = speed,
            .lookAhead = 0,
            .rateControl = RateControl::VariableRate,
            .bitRate = kRate * 1024,
            .maximumRate = kRate * 1024,
            .keyDistance = kKeyDistance,
            .bPictures = 0,
            .delimiters = true};
}

void EncodeOurs(Wendrix::Encoder& encoder, const std::vector<Picture>& film,
                const std::shared_ptr<Wendrix::EncodeSettings>& settings) {
    std::filesystem::resize_file(settings->mOutputFilePath, 0);
    Check(encoder.PutSettings(settings) == 0 && encoder.StartEncode() == 0);
    for (const Picture& picture : film)
        Check(encoder.PushSingleFrame(picture.view.planes[0], int32_t(picture.view.rowSteps[0]),
                                      kWidth, kHeight) == 0);
    Check(encoder.FinishEncode() == 0);
}

void EncodeAlone(const std::vector<Picture>& film, const VideoSettings& settings,
                 const std::filesystem::path& path) {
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
    Check(encoder->Finish(write) && file.flush());
}

} // namespace

void CompareEncoder(Wendrix::CodecVendor vendor, HwAccCodecType codec, EncoderSpeed speed) {
    quoncore::config::WaitForHeavyInitTasks(); // some encoders are made there
    const auto encoder = Wendrix::EncoderManager::GetEncoder(vendor, codec);
    Check(encoder != nullptr);
    const auto path = std::filesystem::temp_directory_path() / "wendrix-encoder-benchmark.bin";
    std::ofstream{path};
    std::vector<Picture> film;
    for (int i = 0; i < kPictures; ++i)
        film.push_back(DrawMovingPicture({.format = kNV12, .width = kWidth, .height = kHeight}, i));

    const bool isH264 = codec == HwAccCodecType::H264;
    const auto settings = MakeSettings(codec, path);
    const VideoSettings peer = PeerSettings(codec, speed);
    PrintSpeedHeader("ours", isH264 ? "libx264" : "libx265");
    PrintSpeedRatio(
        isH264 ? "H.264, 12 pictures" : "HEVC, 12 pictures",
        [&] { EncodeOurs(*encoder, film, settings); },
        [&] { std::jthread([&] { EncodeAlone(film, peer, path); }).join(); });
    std::filesystem::remove(path);
}
