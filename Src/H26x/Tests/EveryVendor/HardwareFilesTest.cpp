// What players read from exported files, whoever has encoded them.
#include "EncodeTools.h"
#include "FailureTraces.h"
#include "HardwareEncoders.h"
#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"

#include <Hessar/AudioEncoder.h>
#include <MainConceptSDK/HEVCEncoder.h>
#include <quoncore/filesupport.h>
#include <Samples/Exporting.h>
#include <Samples/MovingPicture.h>

#include <optional>

using namespace Wendrix;

namespace {

struct Maker {
    const char* name;
    std::optional<CodecVendor> vendor; // none: software
};
constexpr Maker kMakers[] = {{"Software", {}},
                             {"NVIDIA", CodecVendor::NVIDIA},
                             {"AMD", CodecVendor::AMD},
                             {"Intel", CodecVendor::Intel}};

struct Container {
    const char* name;
    MuxType muxType;
    MuxSubType subType = MuxSubType::Standard;
    BurnType burnType = BurnType::None;
    const char* file = "film.mp4";
};
constexpr Container kMP4{"MP4", MuxType::MP4};
constexpr Container kTransportStream{"transport stream", MuxType::Transport, MuxSubType::Standard,
                                     BurnType::BluRay};
constexpr Container kBareStream{"bare stream", MuxType::None, MuxSubType::Standard, BurnType::None,
                                "film.m4v"};

constexpr int kWidth = 320, kFrames = 3;

class HardwareFiles : public HardwareEncoders {
protected:
    static H26xSettings Settings(int height) {
        return {.mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25),
                .mWidth = kWidth,
                .mHeight = height,
                .mLevel = 41,
                .mBitrateMode = 2,
                .mAvgBitrate = 8,
                .mMaxBitrate = 12,
                .mMPEG2MuxValue = 20000,
                .mPixCreatorSuite = &Tarvel::GetKPixCreatorSuite()};
    }

    // Nobody else may encode it. Answers the file with the pictures.
    std::filesystem::path Export(HwAccCodecType codec, const Maker& maker,
                                 const Container& container, H26xSettings settings) {
        AllowExportsBy(maker.vendor);
        settings.mHWEncodeWanted = maker.vendor.has_value();
        settings.mSoftwareEncodeAllowed = !settings.mHWEncodeWanted;
        settings.mMuxType = container.muxType;
        settings.mMuxSubType = container.subType;
        settings.mBurnType = container.burnType;
        settings.mOutputPath = (mFolder / "film.mp4").u16string();
        Samples::Sound sound;
        if (container.burnType != BurnType::None) { // else it stays a bare stream
            settings.mEncodeAudio = true;
            settings.mAudioEncoder = Hessar::CreateAudioEncoder({});
            settings.mAudioSamplesPerBuffer = 1920;
            sound = Samples::MakeTone(double(kFrames) / 25, 48000, 2);
        }
        std::shared_ptr<H26xCodec> session = std::make_shared<HEVCCodec>();
        if (codec == HwAccCodecType::H264)
            session = std::make_shared<H264Codec>();
        const int height = settings.mHeight;
        const auto draw = [=](int frame) { return Samples::DrawFrame(frame, kWidth, height); };
        EXPECT_EQ(Samples::Export(*session, settings, {kFrames, draw}, sound), 0);
        return mFolder / container.file;
    }

    const std::filesystem::path mFolder = quoncore::filesupport::Dir::TempDir().FullPath();
};

} // namespace

// The stream alone, as some containers have no other place for it.
TEST_F(HardwareFiles, OfH264NameTheColorsInTheStream) {
    for (const Maker& maker : kMakers)
        for (const Container& container :
             {kMP4, Container{"iPod", MuxType::MP4, MuxSubType::IPOD},
              Container{"PSP", MuxType::MP4, MuxSubType::PSP}, Container{"3GPP", MuxType::ThreeGPP},
              kTransportStream, kBareStream})
            for (const int height : {576, 720}) {
                SCOPED_TRACE(testing::Message()
                             << maker.name << ", " << container.name << ", " << height);
                H26xSettings settings = Settings(height);
                settings.mProfile = 3; // High
                const std::string stream = mFolder / "stream.h264";
                const auto file = Export(HwAccCodecType::H264, maker, container, settings);
                ReadToolOutput("ffmpeg -v error -y -i " + file.string() + " -map 0:v -c copy " +
                               stream);
                auto colors =
                    EncodeTools::Probe(stream, "color_space,color_primaries,color_transfer");
                for (const char* const name : {"color_space", "color_primaries", "color_transfer"})
                    EXPECT_EQ(colors[name], height == 576 ? "bt470bg" : "bt709") << name;
            }
}

TEST_F(HardwareFiles, CarryTheirHDRMetadata) {
    MainConceptSDK::InstallHEVCModule();
    H26xSettings settings = Settings(720);
    settings.mProfile = 2; // Main 10
    settings.mRec2020 = settings.mHDR = settings.mWriteHDRMetadata = true;
    settings.mColorimetry.hasMasteringDisplay = true;
    settings.mColorimetry.masteringDisplay = {.green = {13250, 34500},
                                              .blue = {7500, 3000},
                                              .red = {34000, 16000},
                                              .white = {15635, 16450},
                                              .maxLuminance = 10000000,
                                              .minLuminance = 50,
                                              .maxContentLight = 900,
                                              .maxFrameAverageLight = 400};
    for (const Maker& maker : kMakers)
        for (const Container& container : {kMP4, kTransportStream, kBareStream}) {
            SCOPED_TRACE(testing::Message() << maker.name << ", " << container.name);
            const auto file = Export(HwAccCodecType::HEVC, maker, container, settings);
            const Bytes output = RunTool("mediainfo '--Inform=Video;%MasteringDisplay_"
                                         "ColorPrimaries%, %MasteringDisplay_Luminance%, "
                                         "%MaxCLL%, %MaxFALL%' " +
                                         file.string());
            const std::string found(output.begin(), output.end());
            EXPECT_EQ(found.substr(0, found.find('\n')),
                      "Display P3, min: 0.0050 cd/m2, max: 1000 cd/m2, 900 cd/m2, 400 cd/m2");
            if (container.muxType == MuxType::MP4) { // whose own headers FFmpeg shows
                auto sideData =
                    EncodeTools::Probe(file, "index:stream_side_data=max_luminance,max_content");
                EXPECT_EQ(sideData["max_luminance"], "10000000/10000");
                EXPECT_EQ(sideData["max_content"], "900");
            }
        }
}

TEST_F(HardwareFiles, TellWhenTheirFolderIsMissing) {
    for (const Maker& maker : kMakers) {
        if (!maker.vendor)
            continue;
        SCOPED_TRACE(maker.name);
        AllowExportsBy(maker.vendor);
        H26xSettings settings = Settings(720);
        settings.mProfile = 3; // High
        settings.mSoftwareEncodeAllowed = false;
        settings.mOutputPath = (mFolder / "missing/film.mp4").u16string();
        FailureTraces traces;
        EXPECT_FALSE(std::make_shared<H264Codec>()->Init(settings));
        const std::vector<std::string> lines = traces.Take();
        ASSERT_EQ(lines.size(), 1u);
        EXPECT_NE(lines[0].find("missing/film"), std::string::npos) << lines[0];
    }
}
