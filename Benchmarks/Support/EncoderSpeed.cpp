/*
 * Encodes the same nv12 pictures with a vendor's hardware encoder and with libx264 or libx265
 * alone, and prints how their speeds compare. The pictures are drawn once, before the comparison,
 * and both sides only read them. LevelOf, RateOf and kKeyDistance feed the settings of both sides,
 * so a change there keeps the two comparable. Both write to one temporary file, which each emptied
 * before its own run and which is removed at the end.
 */
#include "EncoderSpeed.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/VideoEncoder.h>
#include <quoncore/config.h>
#include <quoncore/filesupport.h>
#include <Samples/Picture.h>
#include <SpeedRatio.h>
#include <TestFilms/MovingPicture.h>
#include <Wendrix/EncoderManager.h>
#include <Wendrix/EncodeSettings.h>
#include <Wendrix/HwAccEncVideoCodecHelper.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace FFmpegBridge;
using namespace TestFilms;
using Wendrix::HwAccCodecType;

namespace {

constexpr int kKeyDistance = 12;

int LevelOf(const EncoderFilm& film) {
    return film.height > 1088 ? 51 : 41;
}

// In units of 1024 bit/s.
int32_t RateOf(const EncoderFilm& film) {
    // The division drops the fraction: 1920 x 1080 gives 2073600 / 250 = 8294, which PeerSettings
    // turns into 8294 * 1024 = 8493056 bit/s.
    return film.width * film.height / 250;
}

// The host's frames of 'nv12' have rows without padding at these sizes.
using Frames = std::vector<Samples::Picture>;

// The view borrows the frame's memory, so the frame has to outlive it. No row step is passed on,
// which is why DrawFrames refuses frames whose rows are padded.
PictureTarget ViewOf(const Samples::Picture& frame) {
    return LayOutPicture(kNV12, frame.Width(), frame.Height(), frame.Row(0));
}

Frames DrawFrames(const EncoderFilm& film) {
    Frames frames;
    for (int i = 0; i < film.pictures; ++i) {
        frames.emplace_back(quonmediatypes::kPixelFormat_nv12, film.width, film.height);
        const Picture drawn =
            DrawMovingPicture({.format = kNV12, .width = film.width, .height = film.height}, i);
        // A row of nv12 has one byte per pixel, so 1920 pixels must step by 1920 bytes. With
        // padding, the view would place every row after the first wrongly.
        if (frames.back().RowStep() != film.width || !CopyPlanes(drawn.view, ViewOf(frames.back())))
            throw std::runtime_error("the film can't be drawn");
    }
    return frames;
}

void Check(bool works) {
    if (!works)
        throw std::runtime_error("an encoder fails");
}

std::shared_ptr<Wendrix::EncodeSettings> MakeSettings(HwAccCodecType codec, const EncoderFilm& film,
                                                      const std::filesystem::path& path) {
    std::shared_ptr<Wendrix::EncodeSettings> settings;
    if (codec == HwAccCodecType::H264) {
        settings = std::make_shared<Wendrix::H264EncodeSettings>();
        settings->mProfile = 3;
    } else {
        // The quality is set while the pointer still has the derived type; after that only the
        // base class is used.
        const auto hevc = std::make_shared<Wendrix::HEVCEncodeSettings>();
        hevc->mQuality = 15;
        settings = hevc;
    }
    settings->mOutputFilePath = path.u16string();
    settings->mWidth = film.width;
    settings->mHeight = film.height;
    // The rate is given as the length of a frame in ticks, here a 25th of a second.
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25);
    // The average is also the ceiling, as it is for the peer.
    settings->mAvgBitrate = settings->mMaxBitrate = RateOf(film);
    settings->mUseKeyFrameDistance = true;
    settings->mKeyFrameDistance = kKeyDistance;
    settings->mLevel = LevelOf(film);
    settings->mBitrateMode = 2;
    return settings;
}

// Says the same as MakeSettings in the other encoder's terms, with rates in bit/s. MakeSettings
// sets no number of B pictures, so the film has to name what the hardware makes, and only this
// side is told.
VideoSettings PeerSettings(HwAccCodecType codec, EncoderSpeed speed, const EncoderFilm& film) {
    const bool isH264 = codec == HwAccCodecType::H264;
    return {.codec = isH264 ? VideoCodec::H264 : VideoCodec::HEVC,
            .width = film.width,
            .height = film.height,
            .profile = isH264 ? VideoProfile::High : VideoProfile::Main,
            .level = LevelOf(film),
            .speed = speed,
            .lookAhead = 0,
            .rateControl = RateControl::VariableRate,
            .bitRate = RateOf(film) * 1024,
            .maximumRate = RateOf(film) * 1024,
            .keyDistance = kKeyDistance,
            .bPictures = film.bPictures,
            .delimiters = true};
}

// Intel's encoder is given the address of a small structure with the frame's handle, the others
// the address of the first row. That structure lives on the stack and is gone when the call
// returns.
int32_t Push(Wendrix::Encoder& encoder, const Samples::Picture& frame) {
    const EncodeFrameRef reference{frame.Handle()};
    const void* const pixels = encoder.GetVendor() == Wendrix::CodecVendor::Intel
                                   ? static_cast<const void*>(&reference)
                                   : frame.Row(0);
    return encoder.PushSingleFrame(pixels, frame.RowStep(), frame.Width(), frame.Height());
}

void EncodeOurs(Wendrix::Encoder& encoder, const Frames& frames,
                const std::shared_ptr<Wendrix::EncodeSettings>& settings) {
    // Drops what an earlier run wrote. The file must exist already, since resizing doesn't create
    // one. The encoder object is used again for every run, so settings, start, frames and finish
    // have to follow in this order each time.
    std::filesystem::resize_file(settings->mOutputFilePath, 0);
    Check(encoder.PutSettings(settings) == 0 && encoder.StartEncode() == 0);
    for (const Samples::Picture& frame : frames)
        Check(Push(encoder, frame) == 0);
    Check(encoder.FinishEncode() == 0);
}

void EncodeAlone(const Frames& frames, const VideoSettings& settings,
                 const std::filesystem::path& path) {
    // Opening for output empties the file, which matches the resize in EncodeOurs.
    std::ofstream file(path, std::ios::binary);
    // Called from Encode and again from Finish, since an encoder may give out a picture later than
    // the frame it was made from.
    const auto write = [&](const EncodedPicture& picture) {
        file.write(reinterpret_cast<const char*>(picture.data.data()),
                   std::streamsize(picture.data.size()));
    };
    std::string reason;
    const auto encoder = VideoEncoder::Open(settings, reason);
    Check(encoder != nullptr);
    for (const Samples::Picture& frame : frames)
        Check(encoder->Encode(ViewOf(frame), write));
    // Finish has to come first, as it writes the pictures still held back. A failed write leaves
    // its mark on the stream, so testing it once after the flush also catches the earlier ones.
    Check(encoder->Finish(write) && file.flush());
}

} // namespace

void CompareEncoder(Wendrix::CodecVendor vendor, HwAccCodecType codec, EncoderSpeed speed,
                    const EncoderFilm& film) {
    quoncore::config::WaitForHeavyInitTasks(); // some encoders are made there
    const auto encoder = Wendrix::EncoderManager::GetEncoder(vendor, codec);
    Check(encoder != nullptr);
    const std::filesystem::path path = quoncore::utility::FileUtils::UniqueFileName(
        std::filesystem::temp_directory_path() / "wendrix-encoder-benchmark", true);
    const Frames frames = DrawFrames(film);

    const bool isH264 = codec == HwAccCodecType::H264;
    const auto settings = MakeSettings(codec, film, path);
    const VideoSettings peer = PeerSettings(codec, speed, film);
    const std::string name = std::string(isH264 ? "H.264, " : "HEVC, ") +
                             std::to_string(film.pictures) + " pictures, " +
                             std::to_string(film.width) + " x " + std::to_string(film.height);
    PrintSpeedHeader("ours", isH264 ? "libx264" : "libx265");
    // The peer gets a new thread for each call and is joined before the closure returns, so a call
    // covers the whole encoding down to the flushed file.
    PrintSpeedRatio(
        name.c_str(), [&] { EncodeOurs(*encoder, frames, settings); },
        [&] { std::jthread([&] { EncodeAlone(frames, peer, path); }).join(); });
    std::filesystem::remove(path);
}
