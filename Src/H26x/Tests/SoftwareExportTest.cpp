#include "ExportTest.h"

using namespace Wendrix;

namespace {

constexpr const char* kScans[] = {"Progressive ", "MBAFF TFF", "MBAFF BFF"};

struct Case {
    Codec codec;
    int numerator;
    int denominator;
    int bitrateMode; // 2 one pass, 3 two
    int fieldType = 0;
};

} // namespace

class SoftwareExportTest : public ExportTest, public testing::WithParamInterface<Case> {};

// ffprobe, and mediainfo as a witness that shares no code with what wrote the file.
TEST_P(SoftwareExportTest, GivesTheFilmThatWasAskedFor) {
    const Case& wanted = GetParam();
    const bool hasTwoPasses = wanted.bitrateMode == 3;
    H26xSettings settings = Settings(wanted.codec);
    settings.mWidth = 320;
    settings.mHeight = 192; // fields have whole macroblocks
    settings.mFrameRate = FramesPerSecond(wanted.numerator, wanted.denominator);
    settings.mBitrateMode = wanted.bitrateMode;
    settings.mFieldType = wanted.fieldType;
    settings.mAvgBitrate = 1;
    // Long enough for rate control, which spends its bits differently each time.
    const int frames = hasTwoPasses ? 10 * wanted.numerator / wanted.denominator : 50;
    ASSERT_EQ(Export(wanted.codec, settings, NoisyFilm(frames, 320, 192)), 0);

    const std::string rate =
        std::to_string(wanted.numerator) + "/" + std::to_string(wanted.denominator);
    auto video = Probe(File("film.mp4"), "v:0");
    EXPECT_EQ(video["codec_name"], wanted.codec == Codec::H264 ? "h264" : "hevc");
    EXPECT_EQ(video["nb_read_packets"], std::to_string(frames));
    EXPECT_EQ(video["avg_frame_rate"], rate);
    EXPECT_EQ(video["r_frame_rate"], rate);
    EXPECT_EQ(std::stod(video["start_time"]), 0);
    EXPECT_EQ(video["width"] + "x" + video["height"], "320x192");
    EXPECT_EQ(video["level"], wanted.codec == Codec::H264 ? "41" : "123");
    EXPECT_EQ(video["color_primaries"] + video["color_transfer"] + video["color_space"],
              "smpte170msmpte170msmpte170m");
    if (hasTwoPasses) {
        EXPECT_NEAR(std::stod(video["bit_rate"]), 1e6, 1e6 * 0.03);
    }
    EXPECT_EQ(MediaInfo(File("film.mp4"), "Video;%FrameCount% %FrameRate_Num%/%FrameRate_Den%"),
              std::to_string(frames) + " " + rate);
    EXPECT_EQ(MediaInfo(File("film.mp4"), "Video;%ScanType% %ScanOrder%"),
              kScans[wanted.fieldType]);
    EXPECT_EQ(FilesLeft(), std::vector<std::string>{"film.mp4"});
}

// Encoders have their weak spots there.
TEST_F(ExportTest, SmallPicturesAreWholeFilms) {
    for (const Codec codec : {Codec::H264, Codec::HEVC})
        for (const auto& [width, height] : {std::pair{16, 16}, {34, 18}, {48, 90}}) {
            H26xSettings settings = Settings(codec);
            settings.mWidth = width;
            settings.mHeight = height;
            settings.mQuality = 15;
            ASSERT_EQ(Export(codec, settings, NoisyFilm(60, width, height)), 0);
            EXPECT_EQ(Probe(File("film.mp4"), "v:0")["nb_read_packets"], "60");
        }
}

// What the last attempt of each pass got is the film.
TEST_F(ExportTest, PassesMayStartAgain) {
    struct Pass {
        int32_t number;
        int frames;
    };
    constexpr int kFrames = 12;
    const std::vector<Pass> onePass{{0, 0}, {0, 30}, {0, kFrames}};
    const std::vector<Pass> twoPasses{{0, 0},  {0, 30}, {0, 14},      {1, 0},
                                      {1, 13}, {0, 5},  {0, kFrames}, {1, kFrames}};
    const std::vector<char> pixels(160 * 4 * 90);
    for (const Codec codec : {Codec::H264, Codec::HEVC})
        for (const auto& passes : {onePass, twoPasses}) {
            H26xSettings settings = Settings(codec);
            settings.mBitrateMode = passes.back().number == 1 ? 3 : 2;
            const auto session = MakeSession(codec);
            ASSERT_TRUE(session->Init(settings));
            for (const auto& [number, frames] : passes) {
                ASSERT_EQ(session->StartVideoPass(number), 0);
                for (int frame = 0; frame < frames; ++frame)
                    ASSERT_EQ(session->PushVideoFrame(pixels.data(), 160 * 4, 160, 90), 0);
            }
            EXPECT_EQ(session->Finish(0), 0);
            EXPECT_EQ(Probe(File("film.mp4"), "v:0")["nb_read_packets"], std::to_string(kFrames));
            EXPECT_EQ(FilesLeft(), std::vector<std::string>{"film.mp4"});
        }
}

INSTANTIATE_TEST_SUITE_P(
    All, SoftwareExportTest,
    testing::Values(Case{Codec::H264, 24000, 1001, 2}, Case{Codec::H264, 25, 1, 2},
                    Case{Codec::H264, 60000, 1001, 2}, Case{Codec::H264, 24000, 1001, 3},
                    Case{Codec::H264, 25, 1, 3}, Case{Codec::H264, 60000, 1001, 3},
                    Case{Codec::H264, 25, 1, 2, 1}, Case{Codec::H264, 25, 1, 2, 2},
                    Case{Codec::HEVC, 24000, 1001, 2}, Case{Codec::HEVC, 25, 1, 2},
                    Case{Codec::HEVC, 60000, 1001, 2}, Case{Codec::HEVC, 24000, 1001, 3},
                    Case{Codec::HEVC, 25, 1, 3}, Case{Codec::HEVC, 60000, 1001, 3}),
    [](const auto& test) {
        const Case& wanted = test.param;
        return std::string(wanted.codec == Codec::H264 ? "H264" : "HEVC") + "_" +
               std::to_string(wanted.numerator) + (wanted.bitrateMode == 3 ? "_TwoPasses" : "") +
               (wanted.fieldType ? "_Fields" + std::to_string(wanted.fieldType) : "");
    });
