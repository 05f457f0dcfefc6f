// What exporters rely on, with the encoder that each vendor's codec registers.
#include "HardwareEncoders.h"
#include "EncodeTools.h"
#include "PushPicture.h"
#include "Wendrix/H264Codec.h"
#include "Wendrix/HEVCCodec.h"
#include "Wendrix/HwAccEncCodecManager.h"

#include <Pelmora/Pelmora.h>
#include <quoncore/filesupport.h>
#include <Samples/Exporting.h>

using namespace Wendrix;
using exporter::IHwAccEncVideoCodecHelper;
using quoncore::filesupport::Dir;
using quoncore::filesupport::SafeSave;

namespace {

struct Export {
    int32_t bitrateMode = 2;
    krSEIColorCodesRec colorCodes{};
    quonmediatypes::FrameRate frameRate{quonmediatypes::kTicksPerSecond / 25};

    bool Begin(IHwAccEncVideoCodecHelper& helper) const {
        return helper.BeginEncode(frameRate, EncodeTools::kWidth, EncodeTools::kHeight, {}, 0, 0,
                                  ProfileFor(helper), 41, 0, bitrateMode, 2, 3, true, 10, 0,
                                  &colorCodes, 15, true);
    }
    bool IsSupported(IHwAccEncVideoCodecHelper& helper) const {
        return helper.IsEncodeSettingsSupported(nullptr, frameRate, EncodeTools::kWidth,
                                                EncodeTools::kHeight, {}, 0, 0, ProfileFor(helper),
                                                41, 0, bitrateMode, 2, 3, true, 10, 0, &colorCodes);
    }

private:
    static int32_t ProfileFor(IHwAccEncVideoCodecHelper& helper) { // High, or Main
        return helper.GetCodecType() == HwAccCodecType::H264 ? 3 : 1;
    }
};

} // namespace

TEST_F(HardwareEncoders, KeepTheirContract) {
    constexpr int kFrames = 12;
    constexpr double kAlike = 30; // decibels
    const auto record = EncodeTools::MakeSettings(HwAccCodecType::H264, {});
    const Bytes film = EncodeTools::DrawFilm(*record, kFrames);

    for (const HwAccCodecType codec : kCodecs) {
        exporter::HwCodecHelperList helpers;
        exporter::HwAccEncCodecManager().GetAvailableEncoders(codec, helpers);
        ASSERT_EQ(helpers.size(), std::size(kVendors));
        for (const auto& helper : helpers) {
            const std::u16string name = helper->GetName();
            SCOPED_TRACE(std::string(name.begin(), name.end()));
            const Export onePass, twoPasses{.bitrateMode = 3};
            EXPECT_TRUE(onePass.IsSupported(*helper));
            EXPECT_FALSE(twoPasses.IsSupported(*helper));

            const auto output = std::make_shared<SafeSave>(Dir::TempDir().FullPath() / "film.m4v");
            helper->SetOutputFile(false, output);
            EXPECT_FALSE(twoPasses.Begin(*helper));
            EXPECT_TRUE(helper->IsAvailable()) << "after a start that failed";

            ASSERT_TRUE(onePass.Begin(*helper));
            EXPECT_FALSE(helper->IsAvailable());
            for (int i = 0; i < kFrames; ++i)
                ASSERT_EQ(PushPicture(*helper, EncodeTools::DrawPicture(*record, i).view), 0);
            EXPECT_TRUE(helper->EndEncode());
            EXPECT_TRUE(helper->IsAvailable());

            const Bytes decoded =
                EncodeTools::Decode(output->GetTempFile().FullPath().string(), false);
            ASSERT_EQ(decoded.size(), film.size());
            EXPECT_GT(EncodeTools::Likeness(decoded, film, false), kAlike);
        }
    }
}

// The last export finds all of them busy.
TEST_F(HardwareEncoders, ServeOneExportEachInTheirOrder) {
    constexpr int kFrames = 15;
    const std::filesystem::path folder = Dir::TempDir().FullPath();
    const auto begin = [&](const char* name) {
        const auto session = std::make_shared<H264Codec>();
        EXPECT_TRUE(session->Init(
            {.mFrameRate = quonmediatypes::FrameRate(quonmediatypes::kTicksPerSecond / 25),
             .mWidth = EncodeTools::kWidth,
             .mHeight = EncodeTools::kHeight,
             .mProfile = 3,
             .mLevel = 41,
             .mBitrateMode = 2,
             .mAvgBitrate = 2,
             .mOutputPath = (folder / name).u16string()}));
        EXPECT_EQ(session->StartVideoPass(0), 0);
        return session;
    };
    const char* const names[] = {"NVIDIA.mp4", "AMD.mp4", "Intel.mp4", "Software.mp4"};
    std::vector<std::shared_ptr<H264Codec>> sessions;
    for (const char* const name : names) {
        for (size_t i = 0; i < std::size(kVendors); ++i)
            EXPECT_EQ(!EncoderManager::GetEncoder(kVendors[i], HwAccCodecType::H264),
                      i < sessions.size());
        sessions.push_back(begin(name));
    }
    const auto record = EncodeTools::MakeSettings(HwAccCodecType::H264, {});
    for (int i = 0; i < kFrames; ++i) {
        const auto frame = EncodeTools::ToFrame(EncodeTools::DrawPicture(*record, i).view);
        for (const auto& session : sessions) {
            const auto format = Pelmora::SDKToMorlundPixelFormat(session->FinalPixelFormat());
            EXPECT_EQ(Samples::PushFrame(*session, frame.ConvertedTo(format)), 0);
        }
    }
    for (size_t i = 0; i < sessions.size(); ++i) {
        SCOPED_TRACE(names[i]);
        EXPECT_EQ(sessions[i]->Finish(0), 0);
        EXPECT_EQ(
            EncodeTools::Probe((folder / names[i]).string(), "nb_read_frames")["nb_read_frames"],
            std::to_string(kFrames));
    }
}

// White is 100 cd/m² in PQ. Intel's encoders get frames as the session has converted them, in a
// layout that only they take.
TEST_F(HardwareEncoders, OfIntelWriteRec2020) {
    AllowExportsBy(CodecVendor::Intel);
    const std::filesystem::path file = Dir::TempDir().FullPath() / "white.mp4";
    const Samples::FilmSource film{
        2, [](int) { return Picture(quonmediatypes::kPixelFormat_bgra, 160, 592, 0xFF); }};
    for (const auto& [profile, isHDR, luma] :
         {std::tuple{1, false, 940}, {1, true, 509}, {2, false, 940}}) {
        SCOPED_TRACE(testing::Message() << profile << ", " << isHDR);
        const auto session = std::make_shared<HEVCCodec>();
        ASSERT_EQ(Samples::Export(*session,
                                  {.mFrameRate = quonmediatypes::FrameRate(
                                       quonmediatypes::kTicksPerSecond / 25),
                                   .mWidth = 160,
                                   .mHeight = 592,
                                   .mProfile = profile,
                                   .mLevel = 41,
                                   .mBitrateMode = 2,
                                   .mAvgBitrate = 2,
                                   .mOutputPath = file.u16string(),
                                   .mSoftwareEncodeAllowed = false,
                                   .mRec2020 = true,
                                   .mHDR = isHDR,
                                   .mPixCreatorSuite = &Tarvel::GetKPixCreatorSuite()},
                                  film),
                  0);
        const Bytes planes = EncodeTools::Decode(file.string(), true);
        ASSERT_EQ(planes.size(), size_t(2 * 160 * 592 * 3));
        EXPECT_NEAR((planes[0] | planes[1] << 8) >> 6, luma, 8);
        EXPECT_EQ(EncodeTools::Probe(file.string(), "color_space")["color_space"], "bt2020nc");
    }
}
