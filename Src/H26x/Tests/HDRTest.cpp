// What streams in Rec. 2020 say, and that their white is where a display expects it.
#include "ExportTest.h"

#include "Wendrix/EncoderManager.h"

#include <FileEncoder.h>
#include <Pelmora/Pelmora.h>

using namespace Wendrix;

namespace {

// The display of a well-known studio: DCI-P3 with 1000 cd/m².
colorimetry_t StudioDisplay() {
    colorimetry_t colorimetry;
    colorimetry.hasMasteringDisplay = true;
    colorimetry.masteringDisplay = {.green = {13250, 34500},
                                    .blue = {7500, 3000},
                                    .red = {34000, 16000},
                                    .white = {15635, 16450},
                                    .maxLuminance = 10000000,
                                    .minLuminance = 50,
                                    .maxContentLight = 900,
                                    .maxFrameAverageLight = 400};
    return colorimetry;
}

// Each half in one colour: red and white.
Samples::Picture RedAndWhite(int) {
    Samples::Picture picture(quonmediatypes::kPixelFormat_bgra, 160, 96, 0xFF);
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width() / 2; ++x)
            picture.Row(y)[4 * x] = picture.Row(y)[4 * x + 1] = 0;
    return picture;
}

// In the middle row, of 1023.
int LumaAt(const Bytes& planes, int x) {
    const size_t place = size_t(48 * 160 + x) * 2;
    return planes.at(place) | planes.at(place + 1) << 8;
}

struct Case {
    Codec codec;
    bool isHDR;
    int whiteLuma; // of 1023
    int redLuma;
    const char* transfer;
};

class HDRTest : public ExportTest, public testing::WithParamInterface<Case> {};

} // namespace

TEST_P(HDRTest, WhiteAndCodesAreRight) {
    const Case& wanted = GetParam();
    H26xSettings settings = Settings(wanted.codec);
    settings.mHeight = 96;
    settings.mProfile = wanted.codec == Codec::H264 ? 4 : 2;
    settings.mRec2020 = true;
    settings.mHDR = settings.mWriteHDRMetadata = wanted.isHDR;
    settings.mColorimetry = StudioDisplay();
    ASSERT_EQ(Export(wanted.codec, settings, {3, RedAndWhite}), 0);

    auto video = Probe(File("film.mp4"), "v:0");
    EXPECT_EQ(video["color_primaries"], "bt2020");
    EXPECT_EQ(video["color_transfer"], wanted.transfer);
    EXPECT_EQ(video["color_space"], "bt2020nc");
    const Bytes planes = DecodePictures(File("film.mp4"), "yuv420p10le");
    EXPECT_NEAR(LumaAt(planes, 120), wanted.whiteLuma, 2);
    EXPECT_NEAR(LumaAt(planes, 40), wanted.redLuma, 3);

    // As the streams carry them: ffprobe shows no display of H.264's.
    const Bytes trace = RunTool("ffmpeg -v verbose -i " + File("film.mp4").string() +
                                " -c copy -bsf:v trace_headers -f null - 2>&1");
    const std::string text(trace.begin(), trace.end());
    EXPECT_EQ(text.find("Mastering Display") != std::string::npos, wanted.isHDR);
    for (const char* value : {"max_display_mastering_luminance", "= 10000000", "= 13250", "= 900"})
        EXPECT_EQ(text.find(value) != std::string::npos, wanted.isHDR) << value;
}

// Red has 0.6274 of its light in Rec. 2020's red, 0.0691 in green and 0.0164 in blue.
INSTANTIATE_TEST_SUITE_P(All, HDRTest,
                         testing::Values(Case{Codec::H264, true, 509, 341, "smpte2084"},
                                         Case{Codec::HEVC, true, 509, 341, "smpte2084"},
                                         Case{Codec::H264, false, 940, 387, "bt709"},
                                         Case{Codec::HEVC, false, 940, 387, "bt709"}));

// Hardware with 10 bits has formats for these colours. The host may convert into them, or leave it
// to the session.
TEST_F(ExportTest, FramesForDeepHardwareAreInTheStreamsColors) {
    struct Case {
        bool isHDR, hostConverts;
        int whiteLuma, redLuma;
    };
    Pelmora::ForceGPUAcceleration(true);
    const auto encoder = std::make_shared<FileEncoder>(CodecVendor::Intel, HwAccCodecType::HEVC);
    EncoderManager::RegisterEncoder(encoder);
    for (const Case& wanted :
         {Case{true, true, 509, 341}, {true, false, 509, 341}, {false, false, 940, 387}}) {
        H26xSettings settings = Settings(Codec::HEVC);
        settings.mHeight = 96;
        settings.mProfile = 2;
        settings.mRec2020 = true;
        settings.mHDR = wanted.isHDR;
        settings.mPixCreatorSuite = &Tarvel::GetKPixCreatorSuite();
        const auto session = MakeSession(Codec::HEVC);
        ASSERT_TRUE(session->Init(settings));
        const auto format = Pelmora::SDKToMorlundPixelFormat(session->FinalPixelFormat());
        Samples::Picture picture = RedAndWhite(0);
        if (wanted.hostConverts)
            picture = picture.ConvertedTo(format);
        ASSERT_EQ(session->StartVideoPass(0), 0);
        ASSERT_EQ(session->PushVideoFrameKPixWithRepeatCount(picture.Handle(), 3), 0);
        ASSERT_EQ(session->Finish(0), 0);
        EXPECT_EQ(encoder->FramesPushed(), 3);
        const Bytes planes = DecodePictures(File("film.mp4"), "yuv420p10le");
        EXPECT_NEAR(LumaAt(planes, 120), wanted.whiteLuma, 2);
        EXPECT_NEAR(LumaAt(planes, 40), wanted.redLuma, 3);
    }
    EncoderManager::Terminate();
    Pelmora::ForceGPUAcceleration(std::nullopt);
}

// Hardware with 8 bits takes no frames in Rec. 2020: the session converts them back into its
// format, pixel buffers as well (Intel).
TEST_F(ExportTest, FramesForHardwareAreConvertedToo) {
    Pelmora::ForceGPUAcceleration(true);
    for (const CodecVendor vendor : {CodecVendor::AMD, CodecVendor::Intel}) {
        const auto encoder = std::make_shared<FileEncoder>(vendor, HwAccCodecType::HEVC);
        EncoderManager::RegisterEncoder(encoder);
        H26xSettings settings = Settings(Codec::HEVC);
        settings.mHeight = 592; // in BT.709
        settings.mRec2020 = settings.mHDR = true;
        settings.mPixCreatorSuite = &Tarvel::GetKPixCreatorSuite();
        const auto film = [](int) {
            return Samples::Picture(quonmediatypes::kPixelFormat_bgra, 160, 592, 0xFF);
        };
        ASSERT_EQ(Export(Codec::HEVC, settings, {3, film}), 0);
        EXPECT_EQ(encoder->FramesPushed(), 3);
        EXPECT_NEAR(DecodePictures(File("film.mp4"), "yuv420p").at(0), 127, 2); // of 255
        auto video = Probe(File("film.mp4"), "v:0");
        EXPECT_EQ(video["color_transfer"] + " " + video["color_space"], "smpte2084 bt2020nc");
        EncoderManager::Terminate();
    }
    Pelmora::ForceGPUAcceleration(std::nullopt);
}
