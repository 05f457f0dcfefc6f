// A flash and a click at the same moment stay together.
#include "ExportTest.h"

#include <Selkor/Selkor.h>

#include <algorithm>
#include <cmath>

using namespace Wendrix;

namespace {

struct Case {
    const char* name;
    Codec codec;
    uint32_t audioCodec;
    bool isMuxedMeanwhile = false;
    BurnType burnType = BurnType::None;
    int soundStart = 0; // frames
};

class SyncTest : public ExportTest, public testing::WithParamInterface<Case> {
protected:
    ~SyncTest() override { Selkor::SetApplicationType(0); }
};

constexpr int kRate = 25, kFlash = kRate; // at 1 s

Samples::Picture DarkOrFlash(int frame) {
    return {quonmediatypes::kPixelFormat_bgra, 160, 96, uint8_t(frame == kFlash ? 0xFF : 0x00)};
}

// In seconds after the beginning of the file, which may be that of the pictures or of the sound.
double FindFlash(const std::filesystem::path& file) {
    const Bytes output = RunTool("ffprobe -v error -f lavfi -i movie=" + file.string() +
                                 ",signalstats -show_entries frame=pts_time:frame_tags=lavfi."
                                 "signalstats.YAVG -of csv=p=0");
    std::istringstream lines(std::string(output.begin(), output.end()));
    const double start = std::min(std::stod(Probe(file, "v:0")["start_time"]),
                                  std::stod(Probe(file, "a:0")["start_time"]));
    for (std::string line; std::getline(lines, line);) {
        double time = 0, luma = 0;
        if (std::sscanf(line.c_str(), "%lf,%lf", &time, &luma) != 2)
            continue;
        if (luma > 100)
            return time - start;
    }
    return -1;
}

double FindClick(const std::filesystem::path& file) {
    const Samples::Sound sound = DecodeSound(file);
    const auto click = std::ranges::max_element(sound, {}, [](float x) { return std::abs(x); });
    return double(click - sound.begin()) / 48000;
}

} // namespace

TEST_P(SyncTest, FlashAndClickStayTogether) {
    const Case& wanted = GetParam();
    Selkor::SetApplicationType(wanted.isMuxedMeanwhile ? 0 : 16);
    H26xSettings settings = Settings(wanted.codec);
    settings.mHeight = 96;
    settings.mBurnType = wanted.burnType;
    settings.mMPEG2MuxValue = 8000;
    AddSound(settings, wanted.audioCodec);
    settings.mAudioStartFrames = wanted.soundStart;
    settings.mTimelineFrameRate = settings.mFrameRate;
    Samples::Sound sound(size_t(kSampleRate) * 2 * 2);
    const size_t click = size_t(kFlash - wanted.soundStart) * kSampleRate / kRate * 2;
    sound[click] = sound[click + 1] = 0.9f;
    ASSERT_EQ(
        Samples::Export(*MakeSession(wanted.codec), settings, {2 * kRate, DarkOrFlash}, sound), 0);
    const double flash = FindFlash(File("film.mp4"));
    EXPECT_NEAR(flash, 1, 0.03); // a frame of sound may come first
    EXPECT_NEAR(FindClick(File("film.mp4")), flash, 0.002);
}

using enum Codec;
INSTANTIATE_TEST_SUITE_P(
    All, SyncTest,
    testing::Values(Case{"Meanwhile", H264, kAudioCodec_AAC, true},
                    Case{"Meanwhile_Layer2", H264, kAudioCodec_MPEG, true},
                    Case{"Finished", H264, kAudioCodec_AAC},
                    Case{"HEVC_Layer2", HEVC, kAudioCodec_MPEG},
                    Case{"BluRay", H264, kAudioCodec_AAC, false, BurnType::BluRay},
                    Case{"Meanwhile_Later", H264, kAudioCodec_AAC, true, BurnType::None, 10},
                    Case{"Finished_Later", H264, kAudioCodec_AAC, false, BurnType::None, 10}),
    [](const auto& test) { return test.param.name; });
