/*
 * Checks the content of finished streams. Each entry of kStreams says the same thing twice, once
 * as settings for the tested encoder and once as settings for FFmpegBridge's encoder. The film is
 * encoded both ways and the bytes have to be equal; ffprobe then confirms what the headers say.
 * Further tests measure what such a comparison doesn't cover: the tier, the rate that is really
 * reached, the default rate and pictures handed over as RGB.
 */
#include "EncoderVplTest.h"
#include "IntelVPL/Encoder/EncodeDefaults.h"
#include "Wendrix/HwAccEncVideoCodecHelper.h"

#include <FFmpegBridge/VideoEncoder.h>
#include <quoncore/debug.h>
#include <Samples/MovingPicture.h>

#include <functional>

using namespace Wendrix;
using namespace EncodeTools;
using FFmpegBridge::EncoderSpeed;
using FFmpegBridge::VideoProfile;
using FFmpegBridge::VideoSettings;

namespace {

constexpr auto kH264 = HwAccCodecType::H264, kHEVC = HwAccCodecType::HEVC;

// "change" and "expect" belong together: a setting altered in one needs its counterpart in the
// other, or the streams differ.
struct StreamCase {
    const char* name;
    HwAccCodecType codec;
    std::function<void(EncodeSettings&)> change;
    // What libavcodec is to be told beside size, rates and key distance, which all cases share.
    std::function<void(VideoSettings&)> expect;
    std::map<std::string, std::string> fields; // as ffprobe reads them
};

const StreamCase kStreams[] = {
    {"H.264",
     kH264,
     [](EncodeSettings& settings) {
         // 826:567, which has to be reduced to 118:81 before it is written.
         settings.mPixelAspectRatio = {118 * 7, 81 * 7};
         settings.mFrameRate = quonmediatypes::FrameRate(10594584000);
     },
     [](VideoSettings& settings) {
         settings.pixelAspect = {118, 81};
         settings.frameRate = {24000, 1001};
     },
     {{"profile", "High"},
      {"level", "41"},
      {"sample_aspect_ratio", "118:81"},
      {"r_frame_rate", "24000/1001"},
      {"field_order", "progressive"}}},
    {"Baseline",
     kH264,
     [](EncodeSettings& settings) {
         // Profile 0 is Baseline, which has no B pictures, so the two that H.264 gets otherwise
         // must be switched off below.
         settings.mProfile = 0;
         settings.mLevel = 32;
     },
     [](VideoSettings& settings) {
         settings.profile = VideoProfile::Baseline;
         settings.level = 32;
         settings.bPictures = 0;
     },
     {{"profile", "Constrained Baseline"}, {"level", "32"}}},
    {"upper field first",
     kH264,
     [](EncodeSettings& settings) {
         // Type 1 has the upper field first, which ffprobe shows as "tt"; type 2 in the next case
         // is shown as "bb".
         settings.mFieldType = 1;
         settings.mProfile = 1;
     },
     [](VideoSettings& settings) {
         settings.fieldOrder = FFmpegBridge::FieldOrder::TopFirst;
         settings.profile = VideoProfile::Main;
     },
     {{"profile", "Main"}, {"field_order", "tt"}}},
    {"lower field first, constant rate",
     kH264,
     [](EncodeSettings& settings) {
         settings.mFieldType = 2;
         settings.mBitrateMode = 0;
     },
     [](VideoSettings& settings) {
         // Mode 0 is the constant rate. It has no maximum of its own, and the buffer comes to 187
         // * 8000 = 1,496,000 bits.
         settings.fieldOrder = FFmpegBridge::FieldOrder::BottomFirst;
         settings.rateControl = FFmpegBridge::RateControl::ConstantRate;
         settings.maximumRate = 0;
         settings.bufferSize = 187 * 8000; // whole kilobytes
     },
     {{"field_order", "bb"}}},
    {"HEVC",
     kHEVC,
     [](EncodeSettings& settings) {
         // HEVC streams state thirty times the level, so 4.1 appears as 123 and the 5.1 of the
         // next case as 153.
         settings.mPixelAspectRatio = {16, 11};
     },
     [](VideoSettings& settings) {
         settings.pixelAspect = {16, 11};
     },
     {{"profile", "Main"},
      {"level", "123"},
      {"pix_fmt", "yuv420p"},
      {"sample_aspect_ratio", "16:11"},
      {"color_primaries", "bt709"},
      {"color_transfer", "bt709"},
      {"color_space", "bt709"}}},
    {"Main 10, PQ, as fast as it gets",
     kHEVC,
     [](EncodeSettings& settings) {
         // Profile 1 means Main for H.264 but Main 10 for HEVC, and with it pictures of 10 bits.
         settings.mProfile = 1;
         settings.mLevel = 51;
         HEVC(settings).mQuality = 1;
         // The first three codes are primaries, transfer and matrix; they replace the BT.709 that
         // HEVC gets otherwise.
         HEVC(settings).mSEIColorCodes = {9, 16, 9, 10, 0, 0, 0};
     },
     [](VideoSettings& settings) {
         settings.bits = 10;
         settings.profile = VideoProfile::Main10;
         settings.level = 51;
         settings.speed = EncoderSpeed::Ultrafast;
         settings.colors = {9, 16, 9};
     },
     {{"profile", "Main 10"},
      {"level", "153"},
      {"pix_fmt", "yuv420p10le"},
      {"color_primaries", "bt2020"},
      {"color_transfer", "smpte2084"},
      {"color_space", "bt2020nc"}}},
};

// 1 and 2 Mbit/s.
std::shared_ptr<EncodeSettings> MakeExport(const StreamCase& test, const std::string& path) {
    // The 1024 and 2048 have to reach the encoder as the 1000 * 1000 and 2000 * 1000 that
    // EncodeAlone states. The change of the case comes last, so it can override the common values.
    const auto settings = MakeSettings(test.codec, path);
    settings->mAvgBitrate = 1024;
    settings->mMaxBitrate = 2048;
    test.change(*settings);
    return settings;
}

// The same film, by the encoder that everybody knows.
Bytes EncodeAlone(const StreamCase& test, const EncodeSettings& film, int pictures) {
    // These values are written out and not taken from the film's settings, so a mistake in
    // translating those settings can't hide. "film" just says how to draw the pictures. One thread
    // matches the fixture; with more, the streams might differ.
    VideoSettings settings{.codec = test.codec == kH264 ? FFmpegBridge::VideoCodec::H264
                                                        : FFmpegBridge::VideoCodec::HEVC,
                           .width = kWidth,
                           .height = kHeight,
                           .profile = test.codec == kH264 ? VideoProfile::High : VideoProfile::Main,
                           .level = 41,
                           .speed = EncoderSpeed::Faster,
                           .threads = 1,
                           .lookAhead = 0,
                           .rateControl = FFmpegBridge::RateControl::VariableRate,
                           .bitRate = 1000 * 1000,
                           .maximumRate = 2000 * 1000,
                           .bufferSize = 2000 * 1000,
                           .keyDistance = 12,
                           .bPictures = test.codec == kH264 ? 2 : 0};
    // HEVC says BT.709 in its headers unless the case says otherwise, so this must come before
    // "expect".
    if (test.codec == kHEVC)
        settings.colors = {1, 1, 1};
    test.expect(settings);

    Bytes stream;
    // Used for both Encode and Finish, as pictures that were held back come out at the end.
    const auto append = [&](const FFmpegBridge::EncodedPicture& picture) {
        stream.insert(stream.end(), picture.data.begin(), picture.data.end());
    };
    std::string reason;
    const auto encoder = FFmpegBridge::VideoEncoder::Open(settings, reason);
    // ASSERT can't be used in a function that returns a value, so the lines below check the
    // encoder again themselves.
    EXPECT_TRUE(encoder) << reason;
    for (int i = 0; encoder && i < pictures; ++i)
        EXPECT_TRUE(encoder->Encode(DrawPicture(film, i).view, append));
    EXPECT_TRUE(encoder && encoder->Finish(append));
    return stream;
}

} // namespace

class EncoderVplStreams : public EncoderVplTest {};

TEST_F(EncoderVplStreams, TheSettingsStandInThem) {
    // One more than the key distance of 12, so a second key picture is in the stream.
    constexpr int kPictures = 13;
    for (const StreamCase& test : kStreams) {
        SCOPED_TRACE(test.name);
        const auto settings = MakeExport(test, path);
        ASSERT_EQ(Encode(settings, kPictures), 0);
        // Compared within EXPECT_TRUE, so a difference doesn't print both streams.
        EXPECT_TRUE(ReadStream() == EncodeAlone(test, *settings, kPictures));
        // A copy, because the cases are shared and constant; the size is the same for all of them.
        auto fields = test.fields;
        fields["width"] = std::to_string(kWidth);
        fields["height"] = std::to_string(kHeight);
        ExpectStream(path, fields, kPictures, settings->mKeyFrameDistance);
    }
}

// Up to twelve are on their way at once, and H.264 holds two back.
TEST_F(EncoderVplStreams, HaveAllPicturesHoweverManyThereAre) {
    // Picked by position: progressive H.264, upper field first, and HEVC. A new entry belongs
    // behind these, or the numbers must change too.
    for (const StreamCase& test : {kStreams[0], kStreams[2], kStreams[4]})
        for (const int pictures : {0, 1, 2, 3, 12, 60}) {
            SCOPED_TRACE(testing::Message() << test.name << ", " << pictures);
            const auto settings = MakeExport(test, path);
            ASSERT_EQ(Encode(settings, pictures), 0);
            EXPECT_TRUE(ReadStream() == EncodeAlone(test, *settings, pictures));
        }
}

// A tier isn't in what ffprobe shows.
TEST_F(EncoderVplStreams, TheHighTierIsForRatesThatNeedIt) {
    // Encodes one picture and lets ffmpeg print its headers. The last two characters of the line
    // found are the flag and the line break, hence "1\n".
    const auto readTier = [this](int tier) {
        const auto settings = MakeSettings(kHEVC, path);
        HEVC(*settings).mTier = tier;
        settings->mAvgBitrate = settings->mMaxBitrate = 25 * 1024; // level 4.1 has 20 without
        EXPECT_EQ(Encode(settings, 1), 0);
        const Bytes report = RunTool("ffmpeg -v trace -nostdin -f hevc -i " + path +
                                     " -c copy -bsf:v trace_headers -f null - 2>&1"
                                     " | grep -m1 general_tier_flag | tail -c 2");
        return std::string(report.begin(), report.end());
    };
    EXPECT_EQ(readTier(1), "1\n");
}

// Rates are stated in steps of 1024 bit/s and coded in steps of 1000.
TEST_F(EncoderVplStreams, TheRateIsKept) {
    // Ten seconds are 250 pictures, but just 25 are drawn and then repeated. The noise makes them
    // hard to compress, so the rate is really used up.
    constexpr int kSeconds = 10, kFramesPerSecond = 25, kNoise = 60;
    const struct {
        double megabits;
        int width, height; // what the rate can't hold without loss
    } films[] = {{0.9, 160, 96}, {1.9, 160, 96}, {10.5, kWidth, kHeight}};
    for (const auto& film : films) {
        const auto settings = MakeSettings(kH264, path);
        settings->mWidth = film.width;
        settings->mHeight = film.height;
        // For 0.9 Mbit/s this gives 921, and 1382 for the maximum.
        settings->mAvgBitrate = int32_t(film.megabits * 1024);
        settings->mMaxBitrate = int32_t(film.megabits * 1.5 * 1024);
        std::vector<FFmpegBridge::Picture> second;
        for (int i = 0; i < kFramesPerSecond; ++i)
            second.push_back(DrawPicture(*settings, i, kNoise));

        for (const int32_t mode : {0, 2}) {
            SCOPED_TRACE(testing::Message() << film.megabits << ", " << mode);
            // The size of the file is the measure, so nothing of the mode before may remain.
            std::filesystem::resize_file(path, 0);
            settings->mBitrateMode = mode;
            const auto encoder = GetEncoder(kH264);
            ASSERT_EQ(encoder->PutSettings(settings), 0);
            ASSERT_EQ(encoder->StartEncode(), 0);
            for (int i = 0; i < kSeconds * kFramesPerSecond; ++i)
                ASSERT_EQ(Push(*encoder, second[size_t(i % kFramesPerSecond)]), 0);
            ASSERT_EQ(encoder->FinishEncode(), 0);
            // Bytes to bits per second: 0.9 Mbit/s over ten seconds should give about 1,125,000
            // bytes, and a tenth more or less is allowed.
            const double rate = double(std::filesystem::file_size(path)) * 8 / kSeconds;
            EXPECT_NEAR(rate / (film.megabits * 1e6), 1, 0.1);
        }
    }
}

TEST_F(EncoderVplStreams, WithoutARateTheDefaultCounts) {
    const uint32_t rate =
        CalculateDefaultBitrate(MFX_CODEC_AVC, MFX_TARGETUSAGE_BALANCED, kWidth, kHeight, 25);
    // Encodes the same noisy film each time, so two sizes differ just by mode and rate.
    const auto size = [this](int32_t mode, int32_t average) {
        const auto settings = MakeSettings(kH264, path);
        settings->mBitrateMode = mode;
        settings->mAvgBitrate = average;
        settings->mMaxBitrate = 0;
        EXPECT_EQ(Encode(settings, 50, 60), 0);
        return double(std::filesystem::file_size(path));
    };
    // An average of 0 must give about the same size as the default stated openly. That default is
    // in steps of 1000 bit/s and is turned into steps of 1024 for the settings.
    for (const int32_t mode : {0, 2})
        EXPECT_NEAR(size(mode, 0) / size(mode, int32_t(rate * 1000 / 1024)), 1, 0.05) << mode;
}

TEST_F(EncoderVplStreams, TheGPUCanConvertRGB) {
    constexpr char kSwitch[] = "EncoderVPL.SendRGBToEncoder";
    constexpr double kAlike = 35; // decibels
    constexpr int kPictures = 5;
    const auto settings = MakeSettings(kH264, path);
    settings->mWidth = 160;
    settings->mHeight = 592; // stays in BT.709
    settings->mAvgBitrate = settings->mMaxBitrate = 20000;
    // The switch is needed just until the encode has started; it is cleared right after, so other
    // encodes don't see it.
    quoncore::debug::DebugDatabase::Instance().SetEntry(kSwitch, "true");
    const auto encoder = GetEncoder(kH264);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    quoncore::debug::DebugDatabase::Instance().ClearEntry(kSwitch);
    Bytes film;
    for (int i = 0; i < kPictures; ++i) {
        const Picture frame = Samples::DrawFrame(i, settings->mWidth, settings->mHeight);
        const Picture planes = frame.ConvertedTo(quonmediatypes::kPixelFormat_nv12);
        // NV12 has the brightness in 592 rows and the colours in another 296, so 888 rows are
        // copied. Taking 160 bytes of each leaves out any padding at the end of the rows.
        for (int y = 0; y < settings->mHeight * 3 / 2; ++y)
            film.insert(film.end(), planes.Row(y), planes.Row(y) + settings->mWidth);
        // The encoder gets the frame as it was drawn; the converted planes are just for the
        // comparison.
        const EncodeFrameRef reference{frame.Handle()};
        ASSERT_EQ(encoder->PushSingleFrame(&reference, frame.RowStep(), 160, 592), 0);
    }
    ASSERT_EQ(encoder->FinishEncode(), 0);
    // The coding is lossy and the conversion may round differently, so the pictures have to be
    // alike and not equal.
    EXPECT_GT(Likeness(film, Decode(path, false), false), kAlike);
}
