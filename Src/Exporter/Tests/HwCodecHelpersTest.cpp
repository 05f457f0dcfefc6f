#include "HardwareExport.h"

#include <PushPicture.h>
#include <Tarvel/KPix.h>
#include <TestFilms/MovingPicture.h>
#include <ToolOutput.h>

#include <fstream>

using namespace exporter;
using namespace quonmediatypes;
using Wendrix::CodecVendor;
using Wendrix::HwAccCodecType;

namespace {

std::string NameOf(IHwAccEncVideoCodecHelper& helper) {
    const std::u16string name = helper.GetName();
    return {name.begin(), name.end()};
}

bool Push(IHwAccEncVideoCodecHelper& helper, const Export& film, int number) {
    const auto picture = TestFilms::DrawMovingPicture(
        {.format = FFmpegBridge::kNV12, .width = film.width, .height = film.height}, number);
    return PushPicture(helper, picture.view) == 0;
}

} // namespace

TEST_F(HardwareExport, EveryHelperWritesAWholeStream) {
    constexpr int kFrames = 5;
    const Export film{};
    for (const auto& helper : MakeAll()) {
        SCOPED_TRACE(NameOf(*helper));
        const auto output = NewOutput();
        const std::filesystem::path path = output->GetTempFile().FullPath();
        std::ofstream(path) << "what an encoder left that failed to start";
        EXPECT_FALSE(helper->SetOutputFile(false, output));
        EXPECT_FALSE(helper->SetOutputFile(true, nullptr)); // keeps the file it has

        ASSERT_TRUE(film.Begin(*helper));
        EXPECT_FALSE(helper->IsAvailable());
        for (int i = 0; i < kFrames; ++i)
            ASSERT_TRUE(Push(*helper, film, i));
        EXPECT_TRUE(helper->EndEncode());
        EXPECT_TRUE(helper->IsAvailable());
        EXPECT_FALSE(helper->EndEncode()) << "nothing is open any more";
        EXPECT_FALSE(Push(*helper, film, kFrames));

        const auto probed = ReadToolOutput(
            "ffprobe -v error -count_frames -show_entries stream=codec_name,nb_read_frames "
            "-of csv=p=0 " +
            path.string());
        EXPECT_EQ(std::string(probed.begin(), probed.end()),
                  helper->GetCodecType() == HwAccCodecType::H264 ? "h264,5\n" : "hevc,5\n");
    }
}

TEST_F(HardwareExport, EncodersGetOneRecordWhateverTheVendor) {
    Export film{.profile = 2,
                .tier = 1,
                .avgBitrate = 0.9,
                .maxBitrate = 1.9,
                .keyFrameDistance = 45,
                .colorCodes = {9, 16, 9, 10, 1, 2, 3}};
    for (const auto& helper : MakeAll()) {
        SCOPED_TRACE(NameOf(*helper));
        film.useKeyFrameDistance = true;
        film.frameRate = FrameRate(kTicksPerSecond / 25);
        ASSERT_TRUE(film.Begin(*helper));
        const Wendrix::EncodeSettings& settings = *EncoderOf(*helper).Settings();
        EXPECT_EQ(settings.mAvgBitrate, 921);
        EXPECT_EQ(settings.mMaxBitrate, 1945);
        EXPECT_EQ(settings.mKeyFrameDistance, 30);
        EXPECT_EQ(settings.mLevel, 41);
        if (helper->GetCodecType() == HwAccCodecType::HEVC) {
            const auto& hevc = dynamic_cast<const Wendrix::HEVCEncodeSettings&>(settings);
            EXPECT_EQ(hevc.mProfile, 1);
            EXPECT_EQ(hevc.mTier, 1);
            EXPECT_EQ(hevc.mQuality, 7);
            EXPECT_EQ(hevc.mSEIColorCodes, film.colorCodes);
        } else {
            EXPECT_EQ(settings.mProfile, 2);
        }

        // Encoders that read the distance without its flag get a key frame each second.
        film.useKeyFrameDistance = false;
        constexpr std::pair<int64_t, int32_t> kDistances[] = {
            {10594584000, 23}, {kTicksPerSecond / 60, 30}, {kTicksPerSecond * 2, 1}};
        for (const auto& [frameDuration, distance] : kDistances) {
            film.frameRate = FrameRate(frameDuration);
            ASSERT_TRUE(film.Begin(*helper)); // ends the encode before
            EXPECT_EQ(EncoderOf(*helper).Settings()->mKeyFrameDistance, distance);
        }
        helper->EndEncode();
    }
}

TEST_F(HardwareExport, WhatFailsToStartStaysFree) {
    const Export film{};
    for (const auto& helper : MakeAll()) {
        SCOPED_TRACE(NameOf(*helper));
        FileEncoder& encoder = EncoderOf(*helper);
        for (std::atomic<bool>* const fault :
             {&encoder.faults.refusesSettings, &encoder.faults.failsStart,
              &encoder.faults.isBusy}) {
            *fault = true;
            EXPECT_FALSE(film.Begin(*helper));
            *fault = false;
            EXPECT_TRUE(helper->IsAvailable());
            EXPECT_FALSE(helper->EndEncode());
        }
        helper->SetOutputFile(false, std::make_shared<quoncore::filesupport::SafeSave>(
                                         mFolder / "missing" / "film.m4v"));
        EXPECT_FALSE(film.Begin(*helper)) << "no folder";
        helper->SetOutputFile(false, nullptr);
        EXPECT_FALSE(film.Begin(*helper)) << "no file: the stream would be lost";
        EXPECT_EQ(encoder.EncodesStarted(), 0);

        helper->SetOutputFile(false, NewOutput());
        ASSERT_TRUE(film.Begin(*helper));
        encoder.faults.failsFinish = true;
        EXPECT_FALSE(helper->EndEncode()) << "bytes are missing";
        EXPECT_TRUE(helper->IsAvailable());
    }
}

TEST_F(HardwareExport, AHelperEndsOnlyWhatItStarted) {
    const Export film{};
    const auto first = Make<AMFHEVCHwCodecHelper>();
    auto second = Make<AMFHEVCHwCodecHelper>(); // both found the encoder free
    ASSERT_TRUE(film.Begin(*first));
    EXPECT_FALSE(film.Begin(*second));
    EXPECT_FALSE(second->EndEncode());
    second.reset();
    EXPECT_TRUE(Push(*first, film, 0));
    EXPECT_TRUE(first->EndEncode());

    auto forgotten = Make<AMFHEVCHwCodecHelper>();
    ASSERT_TRUE(film.Begin(*forgotten));
    forgotten.reset();
    EXPECT_TRUE(first->IsAvailable());
}

TEST_F(HardwareExport, FramesOfAnotherShapeDontReachTheEncoder) {
    const Export film{};
    const std::vector<uint8_t> pixels(size_t(film.width) * film.height * 4);
    const auto helper = Make<nVidiaHEVCHwCodecHelper>();
    ASSERT_TRUE(film.Begin(*helper));
    struct {
        const uint8_t* pixels;
        int32_t rowBytes, width, height;
    } const cases[] = {{nullptr, film.width, film.width, film.height},
                       {pixels.data(), film.width - 1, film.width, film.height},
                       {pixels.data(), -film.width, film.width, film.height},
                       {pixels.data(), film.width, film.width - 2, film.height},
                       {pixels.data(), film.width, film.width, film.height + 2}};
    for (const auto& c : cases)
        EXPECT_FALSE(helper->EncodeFrameBuffer(c.pixels, c.rowBytes, c.width, c.height));
    EXPECT_EQ(EncoderOf(*helper).FramesPushed(), 0);
    EXPECT_EQ(helper->EncodeFrame(nullptr, 1), -100);

    const Export tenBits{.profile = 2};
    ASSERT_TRUE(tenBits.Begin(*helper));
    EXPECT_FALSE(helper->EncodeFrameBuffer(pixels.data(), film.width, film.width, film.height));
    EXPECT_TRUE(helper->EncodeFrameBuffer(pixels.data(), 2 * film.width, film.width, film.height));

    const auto intel = Make<VplH264HwCodecHelper>();
    ASSERT_TRUE(film.Begin(*intel));
    EXPECT_EQ(intel->EncodeFrame(nullptr, 1), 3);
    EXPECT_EQ(intel->EncodeFrame(Tarvel::CreateKPix(kPixelFormat_nv12, 64, 64).get(), 1), 3);
    EXPECT_FALSE(intel->EncodeFrameBuffer(pixels.data(), film.width, film.width, film.height));
    EXPECT_EQ(EncoderOf(*intel).FramesPushed(), 0);
}

TEST_F(HardwareExport, RepeatedFramesArePushedUntilOneFails) {
    const Export film{};
    const Tarvel::KPixOwner frame = Tarvel::CreateKPix(kPixelFormat_nv12, film.width, film.height);
    const auto hevc = Make<VplHEVCHwCodecHelper>();
    ASSERT_TRUE(film.Begin(*hevc));
    EXPECT_EQ(hevc->EncodeFrame(frame.get(), 0), 0);
    EXPECT_EQ(hevc->EncodeFrame(frame.get(), 3), 0);
    EXPECT_EQ(EncoderOf(*hevc).FramesPushed(), 3);
    EncoderOf(*hevc).faults.failsPush = 5;
    EXPECT_EQ(hevc->EncodeFrame(frame.get(), 3), 3);
    EXPECT_EQ(EncoderOf(*hevc).FramesPushed(), 5);

    const auto h264 = Make<VplH264HwCodecHelper>();
    ASSERT_TRUE(film.Begin(*h264));
    EXPECT_EQ(h264->EncodeFrame(frame.get(), 3), 0);
    EXPECT_EQ(EncoderOf(*h264).FramesPushed(), 1);
}

// The encoder reads what it is given as what the stream says: SD is BT.601.
TEST_F(HardwareExport, PixelFormatsFollowSizeProfileAndColors) {
    constexpr krSEIColorCodesRec kHD{1, 1, 1, 8}, kPAL{5, 6, 5, 8}, kNTSC{6, 6, 6, 8};
    struct {
        CodecVendor vendor;
        HwAccCodecType codec;
        int32_t height, profile;
        krSEIColorCodesRec colorCodes;
        PixelFormat before, expected;
    } const cases[] = {
        {CodecVendor::AMD, HwAccCodecType::H264, 576, 3, kPAL, {}, kPixelFormat_nv13},
        {CodecVendor::AMD, HwAccCodecType::H264, 718, 3, kHD, {}, kPixelFormat_nv13},
        {CodecVendor::AMD, HwAccCodecType::H264, 720, 3, kHD, {}, kPixelFormat_nv12},
        {CodecVendor::AMD, HwAccCodecType::HEVC, 576, 1, kPAL, {}, kPixelFormat_nv13},
        {CodecVendor::AMD, HwAccCodecType::HEVC, 576, 1, kHD, {}, kPixelFormat_nv12},
        {CodecVendor::NVIDIA, HwAccCodecType::HEVC, 480, 1, kNTSC, {}, kPixelFormat_nv13},
        {CodecVendor::NVIDIA, HwAccCodecType::H264, 576, 3, kHD, {}, kPixelFormat_nv13},
        {CodecVendor::NVIDIA, HwAccCodecType::H264, 578, 3, kHD, {}, kPixelFormat_nv12},
        {CodecVendor::NVIDIA, HwAccCodecType::H264, 480, 4, kHD, {}, kPixelFormat_p010},
        {CodecVendor::Intel, HwAccCodecType::H264, 720, 3, kHD, kPixelFormat_vux7,
         kPixelFormat_nv12},
        {CodecVendor::Intel, HwAccCodecType::H264, 480, 3, kHD, kPixelFormat_vuyx,
         kPixelFormat_nv13},
        {CodecVendor::Intel, HwAccCodecType::HEVC, 720, 1, kHD, kPixelFormat_vup7,
         kPixelFormat_nv12},
        {CodecVendor::Intel, HwAccCodecType::HEVC, 720, 1, kNTSC, kPixelFormat_vup7,
         kPixelFormat_nv13},
        {CodecVendor::Intel, HwAccCodecType::HEVC, 480, 1, kPAL, kPixelFormat_vuyp,
         kPixelFormat_nv13},
        {CodecVendor::Intel, HwAccCodecType::HEVC, 480, 2, kPAL, kPixelFormat_v210,
         kPixelFormat_v210},
    };
    for (const auto& c : cases)
        for (const auto& helper : MakeAll())
            if (helper->GetVendor() == c.vendor && helper->GetCodecType() == c.codec) {
                const Export film{
                    .height = c.height, .profile = c.profile, .colorCodes = c.colorCodes};
                ASSERT_TRUE(film.Begin(*helper));
                KrPixelFormat format = c.before.code;
                EXPECT_TRUE(helper->GetDefaultPixelFormat(&format));
                EXPECT_EQ(format, c.expected.code) << NameOf(*helper) << ", " << c.height;
                helper->EndEncode();
            }
}

TEST_F(HardwareExport, HEVCHasFormatsFor10BitsAndWideColors) {
    struct {
        bool is10Bit, isRec2020, isPQ, hasHostColorCodes;
        PixelFormat expected;
    } const cases[] = {
        {true, true, true, false, kPixelFormat_PO10},
        {true, true, false, false, kPixelFormat_P010},
        {true, true, true, true, kPixelFormat_p010},
        {true, false, false, false, kPixelFormat_p010},
        {false, true, true, false, kPixelFormat_nv12},
    };
    for (const auto& helper : MakeAll())
        for (const auto& c : cases) {
            KrPixelFormat format = kPixelFormat_vup7.code;
            const bool isHEVC = helper->GetCodecType() == HwAccCodecType::HEVC;
            EXPECT_EQ(helper->GetPixelFormatFor(&format, c.is10Bit, c.isRec2020, c.isPQ,
                                                c.hasHostColorCodes),
                      isHEVC);
            EXPECT_EQ(format, isHEVC ? c.expected.code : kPixelFormat_vup7.code);
        }
}

TEST_F(HardwareExport, NvidiaH264DeclinesInterlacedFilms) {
    for (const auto& helper : MakeAll())
        for (const int32_t fieldType : {1, 2}) {
            const Export film{.fieldType = fieldType};
            const bool declines = helper->GetVendor() == CodecVendor::NVIDIA &&
                                  helper->GetCodecType() == HwAccCodecType::H264;
            if (declines || helper->GetCodecType() == HwAccCodecType::H264) {
                EXPECT_EQ(film.IsSupported(*helper), !declines) << NameOf(*helper);
                EXPECT_EQ(film.Begin(*helper), !declines) << NameOf(*helper);
            }
        }
}
