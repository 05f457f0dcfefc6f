// What exporters rely on, with the encoder that each vendor's codec registers. FileEncoder stands
// in where there is none.
#include "EncodeTools.h"
#include "FileEncoder.h"
#include "PushPicture.h"
#include "Wendrix/EncoderManager.h"
#include "Wendrix/HwAccEncCodecManager.h"
#include "Wendrix/Wendrix.h"

#include <Pelmora/Pelmora.h>
#include <quoncore/filesupport.h>
#include <Samples/Machine.h>

using namespace Wendrix;
using exporter::IHwAccEncVideoCodecHelper;
using quoncore::filesupport::Dir;
using quoncore::filesupport::SafeSave;

namespace {

constexpr CodecVendor kVendors[] = {CodecVendor::NVIDIA, CodecVendor::AMD, CodecVendor::Intel};
constexpr HwAccCodecType kCodecs[] = {HwAccCodecType::H264, HwAccCodecType::HEVC};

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

class HardwareEncoders : public testing::Test {
protected:
    void SetUp() override {
        quoncore::config::WaitForHeavyInitTasks(); // some encoders are made there
        Pelmora::ForceGPUAcceleration(true);
        for (const CodecVendor vendor : kVendors)
            for (const HwAccCodecType codec : kCodecs)
                if (!EncoderManager::GetEncoder(vendor, codec))
                    EncoderManager::RegisterEncoder(std::make_shared<FileEncoder>(vendor, codec));
    }
    void TearDown() override { Pelmora::ForceGPUAcceleration({}); }

private:
    const std::vector<Samples::InstalledHardware> mHardware = Samples::InstallHardware();
    const Session::HostSession mSession{{.terminateLibrary = Wendrix::Terminate}};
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
