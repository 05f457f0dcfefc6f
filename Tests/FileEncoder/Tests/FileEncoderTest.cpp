/*
 * Drives a FileEncoder with drawn pictures of 320 by 180 and checks both its stream and its
 * failures. MakeSettings prepares the output file and settings that StartEncode accepts, Push
 * hands over one picture, and the fixture removes the file at the end. The stream is judged by
 * ffprobe, which must be installed.
 */
#include "FileEncoder.h"

#include <quoncore/filesupport.h>
#include <TestFilms/MovingPicture.h>
#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <filesystem>

using namespace Wendrix;

namespace {

constexpr int kWidth = 320, kHeight = 180, kFrames = 10;

template<typename Settings>
std::shared_ptr<Settings> MakeSettings(const std::filesystem::path& path) {
    // Creates the file, without which StartEncode fails, or empties it, so that the stream of an
    // earlier case doesn't stand before the new one.
    std::ofstream{path};
    auto settings = std::make_shared<Settings>();
    settings->mOutputFilePath = path.u16string();
    settings->mWidth = kWidth;
    settings->mHeight = kHeight;
    // The length of one frame in ticks, here a 25th of a second.
    settings->mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25);
    settings->mAvgBitrate = 2000;
    settings->mMaxBitrate = 4000;
    // A variable rate in one pass: StartEncode refuses modes 1 and 3.
    settings->mBitrateMode = 2;
    return settings;
}

int32_t Push(FileEncoder& encoder, int number, bool is10Bit) {
    const auto picture =
        TestFilms::DrawMovingPicture({.format = is10Bit ? FFmpegBridge::kP010 : FFmpegBridge::kNV12,
                                      .width = kWidth,
                                      .height = kHeight},
                                     number);
    // The first plane is enough: the encoder looks for the second right behind its rows.
    return encoder.PushSingleFrame(picture.view.planes[0], int32_t(picture.view.rowSteps[0]),
                                   kWidth, kHeight);
}

struct FileEncoderTest : testing::Test {
    ~FileEncoderTest() override { std::filesystem::remove(path); }
    const std::filesystem::path path = quoncore::utility::FileUtils::UniqueFileName(
        std::filesystem::temp_directory_path() / "wendrix-file-encoder-test", true);
};

} // namespace

TEST_F(FileEncoderTest, WritesAStreamThatOtherProgramsRead) {
    struct {
        HwAccCodecType codec;
        int32_t profile;
        const char* expected;
    } const cases[] = {{HwAccCodecType::H264, 3, "h264,320,180,yuv420p,10"},
                       {HwAccCodecType::H264, 4, "h264,320,180,yuv420p10le,10"},
                       {HwAccCodecType::HEVC, 0, "hevc,320,180,yuv420p,10"},
                       {HwAccCodecType::HEVC, 1, "hevc,320,180,yuv420p10le,10"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.expected);
        FileEncoder encoder(CodecVendor::AMD, c.codec);
        std::shared_ptr<EncodeSettings> settings;
        if (c.codec == HwAccCodecType::H264)
            settings = MakeSettings<H264EncodeSettings>(path);
        else
            settings = MakeSettings<HEVCEncodeSettings>(path);
        settings->mProfile = c.profile;
        // The expected pixel format decides the depth of the drawn pictures, which has to agree
        // with the profile.
        const bool is10Bit = std::string_view(c.expected).find("10le") != std::string_view::npos;
        ASSERT_EQ(encoder.PutSettings(settings), 0);
        ASSERT_EQ(encoder.StartEncode(), 0);
        EXPECT_FALSE(encoder.IsAvailable());
        for (int i = 0; i < kFrames; ++i) {
            ASSERT_EQ(Push(encoder, i, is10Bit), 0);
        }
        EXPECT_EQ(encoder.FinishEncode(), 0);
        EXPECT_TRUE(encoder.IsAvailable());
        // With -count_frames ffprobe decodes the stream, so the last number says how many of the
        // 10 pictures can really be read.
        const auto probed =
            ReadToolOutput("ffprobe -v error -count_frames -select_streams v -show_entries "
                           "stream=codec_name,width,height,pix_fmt,nb_read_frames -of csv=p=0 " +
                           path.string());
        EXPECT_EQ(std::string(probed.begin(), probed.end()), std::string(c.expected) + "\n");
    }
}

TEST_F(FileEncoderTest, FailsWhereItIsTold) {
    FileEncoder encoder(CodecVendor::NVIDIA, HwAccCodecType::H264);
    const auto settings = MakeSettings<H264EncodeSettings>(path);
    EXPECT_EQ(encoder.PutSettings(MakeSettings<HEVCEncodeSettings>(path)), int32_t(0x80000000));
    // The refused settings weren't kept, so there is nothing to start with.
    EXPECT_LT(encoder.StartEncode(), 0);
    ASSERT_EQ(encoder.PutSettings(settings), 0);

    encoder.faults.failsStart = true;
    EXPECT_LT(encoder.StartEncode(), 0);
    // The failed start left no encode open, so finishing has nothing to do and succeeds.
    EXPECT_EQ(encoder.FinishEncode(), 0);
    EXPECT_TRUE(encoder.IsAvailable());
    encoder.faults.failsStart = false;
    encoder.faults.failsPush = 2;
    encoder.faults.failsFinish = true;
    ASSERT_EQ(encoder.StartEncode(), 0);
    EXPECT_EQ(Push(encoder, 0, false), 0);
    EXPECT_LT(Push(encoder, 1, false), 0);
    // The encode outlived the failed push, so failsFinish shows here; the encoder is free again
    // all the same.
    EXPECT_LT(encoder.FinishEncode(), 0);
    EXPECT_TRUE(encoder.IsAvailable());
    encoder.faults.isBusy = true;
    EXPECT_FALSE(encoder.IsAvailable());
}
