#include "H26x/H264Settings.h"
#include "H26x/HEVCSettings.h"
#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"

#include <MainConceptSDK/HEVCEncoder.h>
#include <quoncore/debug.h>
#include <Selkor/Selkor.h>

#include <gtest/gtest.h>

using namespace Wendrix;
using namespace Wendrix::H26x;
using quonmediatypes::FrameRate;

namespace {

constexpr quonmediatypes::PixelFormat kFrames = quonmediatypes::kPixelFormat_vux7;

H26xSettings FullHD() {
    return {.mFrameRate = FrameRate(quonmediatypes::kTicksPerSecond / 25),
            .mWidth = 1920,
            .mHeight = 1080,
            .mProfile = 3,
            .mLevel = 41,
            .mAvgBitrate = 20,
            .mMaxBitrate = 40};
}

} // namespace

TEST(H264SettingsTest, DiscsAndHighLevelsLimitTheBuffer) {
    struct {
        BurnType burnType;
        int32_t application, level, profile, bitrateMode;
        double maximum;
        int64_t bufferSize;
    } const cases[] = {
        {BurnType::None, 0, 41, 3, 0, 40, 3750000}, // constant: one and a half times the rate
        {BurnType::None, 0, 41, 3, 2, 40, 5000000}, // the maximum
        {BurnType::None, 0, 41, 3, 2, 10, 1875000}, // which the rate never exceeds
        {BurnType::BluRay, 0, 41, 3, 2, 40, 3750000}, {BurnType::BluRay, 4, 41, 3, 2, 40, 2625000},
        {BurnType::AVCHD, 0, 41, 3, 2, 40, 1750000},  {BurnType::None, 0, 52, 3, 2, 800, 45000000},
        {BurnType::None, 0, 52, 1, 2, 800, 36000000},
    };
    for (const auto& test : cases) {
        Selkor::SetApplicationType(test.application);
        H26xSettings settings = FullHD();
        settings.mBurnType = test.burnType;
        settings.mLevel = test.level;
        settings.mProfile = test.profile;
        settings.mBitrateMode = test.bitrateMode;
        settings.mMaxBitrate = test.maximum;
        EXPECT_EQ(int64_t(MakeH264Settings(settings, kFrames).bufferSize), test.bufferSize)
            << int(test.burnType) << " " << test.level << " " << test.maximum;
    }
    Selkor::SetApplicationType(0);
}

TEST(H264SettingsTest, FilmHasNoFields) {
    H26xSettings settings = FullHD();
    settings.mFieldType = 2;
    EXPECT_TRUE(MakeH264Settings(settings, kFrames).interlaced);
    EXPECT_TRUE(MakeH264Settings(settings, kFrames).bottomFieldFirst);
    for (const int64_t duration :
         {quonmediatypes::kTicksPerSecond / 24, quonmediatypes::kTicksPerSecond * 1001 / 24000}) {
        settings.mFrameRate = FrameRate(duration);
        EXPECT_FALSE(MakeH264Settings(settings, kFrames).interlaced);
    }
}

TEST(H264SettingsTest, HostsLearnWhatALevelWouldChange) {
    H26xSettings settings = FullHD();
    EXPECT_FALSE(H264Codec::TestVideoSettingsChange(settings));
    settings.mWidth = 1919; // loses a column, which doesn't count
    EXPECT_FALSE(H264Codec::TestVideoSettingsChange(settings));
    settings.mLevel = 30; // 720 × 576
    EXPECT_TRUE(H264Codec::TestVideoSettingsChange(settings));
    settings.mLevel = 100;
    EXPECT_FALSE(H264Codec::TestVideoSettingsChange(settings));
    settings = FullHD();
    settings.mFrameRate = FrameRate(quonmediatypes::kTicksPerSecond / 60);
    EXPECT_TRUE(H264Codec::TestVideoSettingsChange(settings)); // 30 at level 4.1
    settings.mPixelAspectRatio = {1, 0};
    EXPECT_TRUE(H264Codec::TestVideoSettingsChange(settings));
}

TEST(HEVCSettingsTest, BuffersFollowTierAndLevel) {
    EXPECT_EQ(HEVCBufferSize(51, 0), 40000000);
    EXPECT_EQ(HEVCBufferSize(51, 1), 160000000);
    EXPECT_EQ(HEVCBufferSize(30, 1), 0); // has no high tier
    EXPECT_EQ(HEVCBufferSize(0, 0), 0);
}

TEST(HEVCSettingsTest, PicturesBeyond4KAreEncodedInParallel) {
    MainConceptSDK::InstallHEVCModule();
    const Fennick::HEVCModuleLoader module;
    auto& debug = quoncore::debug::DebugDatabase::Instance();
    struct {
        int32_t height;
        const char* wanted;
        int32_t parallelism;
    } const cases[] = {{2160, "0", 0}, {2161, "0", 1}, {2161, "3", 3}};
    for (const auto& test : cases) {
        H26xSettings settings = FullHD();
        settings.mWidth = 4096;
        settings.mHeight = test.height;
        settings.mProfile = 1;
        debug.SetEntry("HEVC.Parallelism", test.wanted);
        EXPECT_EQ(MakeHEVCSettings(module, settings, kFrames)->parallelism, test.parallelism);
    }
    debug.ClearEntry("HEVC.Parallelism");
}

// An export at level 3 of pictures that only level 4 holds, and of a size that H.264 doesn't store.
TEST(H264SettingsTest, ExportsKeepTheirFrames) {
    struct {
        int32_t width, height, level, fieldType;
    } const cases[] = {{1920, 1080, 30, 0}, {641, 361, 41, 0}, {720, 486, 30, 2}};
    for (const auto& test : cases) {
        H26xSettings settings = FullHD();
        settings.mWidth = test.width;
        settings.mHeight = test.height;
        settings.mLevel = test.level;
        settings.mFieldType = test.fieldType;
        settings.mOutputPath = (std::filesystem::temp_directory_path() / "kept.mp4").u16string();
        const auto session = std::make_shared<H264Codec>();
        ASSERT_TRUE(session->Init(settings)) << test.width;
        ASSERT_EQ(session->StartVideoPass(0), 0);
        const std::vector<char> frame(size_t(test.width) * test.height * 4);
        EXPECT_EQ(session->PushVideoFrame(frame.data(), test.width * 4, test.width, test.height),
                  0);
        session->Finish(1);
    }
}
