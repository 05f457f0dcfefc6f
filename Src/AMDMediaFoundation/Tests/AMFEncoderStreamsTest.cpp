#include "EncoderTest.h"

#include <functional>

#include <sched.h>

using namespace Wendrix;
using namespace EncodeTools;
using testing::Each;

namespace {

constexpr auto kH264 = HwAccCodecType::H264, kHEVC = HwAccCodecType::HEVC;
constexpr int kPictures = 50;

struct StreamCase {
    const char* name;
    HwAccCodecType codec;
    std::function<void(EncodeSettings&)> change;
    std::map<std::string, std::string> expected;
};

const StreamCase kStreams[] = {
    {"variable rate",
     kH264,
     [](EncodeSettings& settings) {
         settings.mPixelAspectRatio = {118, 81};
         settings.mFrameRate = quonmediatypes::FrameRate(10594584000);
     },
     {{"profile", "High"},
      {"level", "41"},
      {"sample_aspect_ratio", "118:81"},
      {"r_frame_rate", "24000/1001"},
      {"field_order", "progressive"}}},
    {"Baseline",
     kH264,
     [](EncodeSettings& settings) {
         settings.mProfile = 0;
         settings.mLevel = 32;
     },
     {{"profile", "Constrained Baseline"}, {"level", "32"}}},
    {"upper field first",
     kH264,
     [](EncodeSettings& settings) {
         settings.mFieldType = 1;
         settings.mProfile = 1;
         settings.mLevel = 52;
     },
     {{"profile", "Main"}, {"level", "52"}, {"field_order", "tt"}}},
    {"lower field first",
     kH264,
     [](EncodeSettings& settings) {
         settings.mFieldType = 2;
         settings.mBitrateMode = 0;
     },
     {{"field_order", "bb"}}},
    {"constant rate", kH264, [](EncodeSettings& settings) { settings.mBitrateMode = 0; }, {}},
    {"HEVC, variable rate",
     kHEVC,
     [](EncodeSettings& settings) {
         settings.mPixelAspectRatio = {16, 11};
     },
     {{"profile", "Main"},
      {"level", "123"},
      {"pix_fmt", "yuv420p"},
      {"sample_aspect_ratio", "16:11"},
      {"color_primaries", "bt709"},
      {"color_transfer", "bt709"},
      {"color_space", "bt709"}}},
    {"HEVC, constant rate, no level of that name",
     kHEVC,
     [](EncodeSettings& settings) {
         settings.mBitrateMode = 0;
         settings.mLevel = 32;
         HEVC(settings).mTier = 5;
         HEVC(settings).mSEIColorCodes = {4, 13, 5, 8, 0, 0, 0}; // two that the encoder hasn't
     },
     {{"level", "93"},
      {"color_primaries", "unknown"},
      {"color_transfer", "unknown"},
      {"color_space", "smpte170m"}}},
    {"Main 10, PQ",
     kHEVC,
     [](EncodeSettings& settings) {
         settings.mProfile = 1;
         settings.mLevel = 51;
         HEVC(settings).mSEIColorCodes = {9, 16, 9, 10, 0, 0, 0};
     },
     {{"profile", "Main 10"},
      {"level", "153"},
      {"pix_fmt", "yuv420p10le"},
      {"color_primaries", "bt2020"},
      {"color_transfer", "smpte2084"},
      {"color_space", "bt2020nc"}}},
};

// The rates as FFmpeg's own program takes them.
std::string RateOptions(const EncodeSettings& settings) {
    const int average = settings.mAvgBitrate * 1024;
    const int highest = settings.mBitrateMode == 0 ? average : settings.mMaxBitrate * 1024;
    return " -b:v " + std::to_string(average) + " -maxrate " + std::to_string(highest) +
           " -bufsize " + std::to_string(highest) + " -g " +
           std::to_string(settings.mKeyFrameDistance);
}

Bytes EncodeWithFFmpeg(const EncodeSettings& settings, const Bytes& film) {
    const bool isHEVC = dynamic_cast<const HEVCEncodeSettings*>(&settings),
               is10Bit = Is10Bit(settings);
    const TemporaryFile source(".yuv", film);
    const TemporaryFile coded(isHEVC ? ".hevc" : ".h264", {});
    const char* const fields = settings.mFieldType == 0   ? ""
                               : settings.mFieldType == 1 ? " -flags +ildct -top 1"
                                                          : " -flags +ildct -top 0";
    RunTool("ffmpeg -nostdin -v error -y -f rawvideo -r 25 -s " + std::to_string(settings.mWidth) +
            "x" + std::to_string(settings.mHeight) + " -pix_fmt " + (is10Bit ? "p010le" : "nv12") +
            " -i " + source.Path() + " -c:v " +
            (isHEVC ? "libx265 -x265-params log-level=none" : "libx264") +
            " -preset veryfast -tune zerolatency" + fields + RateOptions(settings) +
            (is10Bit ? " -pix_fmt yuv420p10le " : " -pix_fmt yuv420p ") + coded.Path() +
            " && echo done");
    return Decode(coded.Path(), is10Bit);
}

// Encoders share a picture among threads, and the rate then follows who is first.
class OneProcessor {
public:
    OneProcessor() {
        sched_getaffinity(0, sizeof(mBefore), &mBefore);
        cpu_set_t one;
        CPU_ZERO(&one);
        for (int i = 0; i < CPU_SETSIZE && CPU_COUNT(&one) == 0; ++i)
            if (CPU_ISSET(i, &mBefore))
                CPU_SET(i, &one);
        sched_setaffinity(0, sizeof(one), &one);
    }
    ~OneProcessor() { sched_setaffinity(0, sizeof(mBefore), &mBefore); }

private:
    cpu_set_t mBefore;
};

} // namespace

class AMFEncoderStreams : public EncoderTest {};

TEST_F(AMFEncoderStreams, TheSettingsStandInThem) {
    const InstalledDriver driver;
    for (const StreamCase& test : kStreams) {
        SCOPED_TRACE(test.name);
        std::filesystem::resize_file(path, 0);
        const auto settings = MakeSettings(test.codec, path);
        test.change(*settings);
        const auto encoder = GetEncoder(test.codec);
        ASSERT_TRUE(encoder);
        ASSERT_EQ(Encode(*encoder, settings, kPictures), 0);
        EXPECT_TRUE(encoder->IsAvailable());
        ExpectStream(path, test.expected, kPictures, settings->mKeyFrameDistance);
    }
}

// Also of a film that needs far less.
TEST_F(AMFEncoderStreams, AConstantRateIsKept) {
    constexpr int kSeconds = 12; // the decoder's buffer may start nearly full
    for (const HwAccCodecType codec : kEveryCodec) {
        SCOPED_TRACE(int(codec));
        std::filesystem::resize_file(path, 0);
        const auto settings = MakeSettings(codec, path);
        settings->mBitrateMode = 0;
        const auto encoder = GetEncoder(codec);
        ASSERT_EQ(encoder->PutSettings(settings), 0);
        ASSERT_EQ(encoder->StartEncode(), 0);
        const auto picture = DrawPicture(*settings, 0);
        for (int i = 0; i < 25 * kSeconds; ++i)
            ASSERT_EQ(Push(*encoder, picture), 0);
        ASSERT_EQ(encoder->FinishEncode(), 0);
        const double rate = double(std::filesystem::file_size(path)) * 8 / kSeconds;
        EXPECT_NEAR(rate / (settings->mAvgBitrate * 1024), 1, 0.05);
    }
}

TEST_F(AMFEncoderStreams, ThePicturesAreAsGoodAsFFmpegs) {
    constexpr int kFew = 12;
    const InstalledDriver driver;
    for (const StreamCase& test : kStreams) {
        SCOPED_TRACE(test.name);
        std::filesystem::resize_file(path, 0);
        const auto settings = MakeSettings(test.codec, path);
        test.change(*settings);
        ASSERT_EQ(Encode(*GetEncoder(test.codec), settings, kFew, 8), 0);
        const bool is10Bit = Is10Bit(*settings);
        const Bytes film = DrawFilm(*settings, kFew, 8);
        EXPECT_GE(Likeness(film, Decode(path, is10Bit), is10Bit),
                  Likeness(film, EncodeWithFFmpeg(*settings, film), is10Bit) - 0.5);
    }
}

TEST_F(AMFEncoderStreams, NothingStaysOfTheSessionBefore) {
    const OneProcessor one;
    const InstalledDriver driver;
    for (const HwAccCodecType codec : kEveryCodec) {
        SCOPED_TRACE(int(codec));
        std::filesystem::resize_file(path, 0);
        const TemporaryFile another(".bin", {});
        const auto settings = MakeSettings(codec, path);
        settings->mUseKeyFrameDistance = false;
        const auto encoder = GetEncoder(codec);
        ASSERT_EQ(Encode(*encoder, settings, kPictures), 0);

        // Everything that only some sessions set.
        const auto other = MakeSettings(codec, another.Path());
        other->mBitrateMode = 0;
        other->mKeyFrameDistance = 5;
        if (codec == kH264)
            other->mFieldType = 2;
        else
            other->mProfile = 1;
        ASSERT_EQ(Encode(*encoder, other, 3), 0);

        std::filesystem::resize_file(another.Path(), 0);
        settings->mOutputFilePath = other->mOutputFilePath;
        ASSERT_EQ(Encode(*encoder, settings, kPictures), 0);
        const auto read = [](const std::string& name) { return RunTool("cat " + name); };
        EXPECT_TRUE(read(path) == read(another.Path()));
    }
}

// The caller writes the next picture into the same memory.
TEST_F(AMFEncoderStreams, APushedFrameBelongsToItsCallerAgain) {
    const auto settings = MakeSettings(kH264, path);
    settings->mAvgBitrate = settings->mMaxBitrate = 20000;
    const auto encoder = GetEncoder(kH264);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    // Longer rows than the picture's.
    constexpr int kRowBytes = kWidth + 96;
    Bytes frame(size_t(kRowBytes * kHeight * 3 / 2));
    for (int i = 0; i < kPictures; ++i) {
        const auto picture = DrawPicture(*settings, i);
        for (int row = 0; row < kHeight * 3 / 2; ++row)
            std::copy_n(picture.view.planes[0] + row * kWidth, kWidth,
                        &frame[size_t(row * kRowBytes)]);
        ASSERT_EQ(encoder->PushSingleFrame(frame.data(), kRowBytes, kWidth, kHeight), 0);
        std::ranges::fill(frame, 0);
    }
    ASSERT_EQ(encoder->FinishEncode(), 0);
    EXPECT_GE(Likeness(DrawFilm(*settings, kPictures), Decode(path, false), false), 45);
}
