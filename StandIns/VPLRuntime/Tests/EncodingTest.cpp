#include "EncodingClient.h"
#include "VPLRuntime/IntelMachine.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/StreamHeader.h>
#include <FFmpegBridge/VideoDescription.h>
#include <FFmpegBridge/VideoEncoder.h>
#include <TestFilms/MovingPicture.h>

#include <gtest/gtest.h>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace VPLRuntime;

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int kWidth = 322, kHeight = 184;

struct Case {
    const char* name;
    mfxVideoParam parameters;
    VideoSettings settings; // the same in the terms of libavcodec
};

std::vector<Case> MakeCases() {
    const VideoSettings common{.width = kWidth,
                               .height = kHeight,
                               .speed = EncoderSpeed::Ultrafast,
                               .threads = 1,
                               .lookAhead = 0,
                               .rateControl = RateControl::VariableRate,
                               .bitRate = 1'000'000,
                               .maximumRate = 2'000'000,
                               .bufferSize = 2'000'000,
                               .keyDistance = 10,
                               .bPictures = 2};
    const mfxVideoParam h264 = EncodingClient::Parameters(MFX_CODEC_AVC, kWidth, kHeight);
    std::vector<Case> cases{{"H.264", h264, common}};

    Case& fields = cases.emplace_back(Case{"H.264, fields", h264, common});
    fields.parameters.mfx.FrameInfo.PicStruct = MFX_PICSTRUCT_FIELD_TFF;
    fields.settings.fieldOrder = FieldOrder::TopFirst;

    Case& baseline = cases.emplace_back(Case{"H.264, Baseline at a constant rate", h264, common});
    baseline.parameters.mfx.CodecProfile = MFX_PROFILE_AVC_BASELINE;
    baseline.parameters.mfx.RateControlMethod = MFX_RATECONTROL_CBR;
    baseline.parameters.mfx.BRCParamMultiplier = 4;
    baseline.parameters.mfx.TargetKbps = 250;
    baseline.parameters.mfx.BufferSizeInKB = 25;
    baseline.settings.profile = VideoProfile::Baseline;
    baseline.settings.rateControl = RateControl::ConstantRate;
    baseline.settings.maximumRate = 0;
    baseline.settings.bufferSize = 800'000;
    baseline.settings.bPictures = 0;

    Case& hevc = cases.emplace_back(Case{"HEVC, 10 bits", h264, common});
    hevc.parameters.mfx.CodecId = MFX_CODEC_HEVC;
    hevc.parameters.mfx.CodecProfile = MFX_PROFILE_HEVC_MAIN10;
    hevc.parameters.mfx.FrameInfo.FourCC = MFX_FOURCC_P010;
    hevc.settings.codec = VideoCodec::HEVC;
    hevc.settings.profile = VideoProfile::Main10;
    hevc.settings.bits = 10;
    hevc.settings.bPictures = 0;
    return cases;
}

void DrawInto(const PictureTarget& target, int number) {
    const FieldOrder order = target.isInterlaced ? FieldOrder::TopFirst : FieldOrder::Progressive;
    const Picture picture = DrawMovingPicture({.format = target.format,
                                               .width = target.width,
                                               .height = target.height,
                                               .fieldOrder = order},
                                              number);
    ASSERT_TRUE(CopyPlanes(picture.view, target));
}

std::vector<Bytes> EncodeAlone(const VideoSettings& settings, int pictures) {
    std::vector<Bytes> coded;
    const auto collect = [&](const EncodedPicture& picture) {
        coded.emplace_back(picture.data.begin(), picture.data.end());
    };
    std::string reason;
    const auto encoder = VideoEncoder::Open(settings, reason);
    EXPECT_EQ(reason, "");
    for (int number = 0; number < pictures; ++number)
        encoder->Encode(DrawMovingPicture({.format = settings.bits > 8 ? kP010 : kNV12,
                                           .width = settings.width,
                                           .height = settings.height,
                                           .fieldOrder = settings.fieldOrder},
                                          number)
                            .view,
                        collect);
    encoder->Finish(collect);
    return coded;
}

class EncodingTest : public testing::Test {
protected:
    void TearDown() override {
        Calls::Reset();
        for (const char* kind : {"VPL session", "VPL encoder", "VPL video processing"})
            EXPECT_EQ(Calls::AliveCount(kind), 0) << kind;
    }

    const IntelMachine mMachine{{.mostThreads = 1}};
    const COM::Ref<ID3D11Device> mDevice = Direct3D::CreateDevice();
};

TEST_F(EncodingTest, EveryPictureComesAsTheEncoderWroteIt) {
    for (const Case& one : MakeCases())
        for (const int pictures : {0, 1, 2, 3, 12, 13, 27}) {
            SCOPED_TRACE(std::string(one.name) + ", " + std::to_string(pictures));
            EncodingClient client(mDevice.Get(), one.parameters);
            ASSERT_EQ(client.status, MFX_ERR_NONE);
            for (int number = 0; number < pictures; ++number)
                ASSERT_EQ(client.Push([&](const auto& surface) { DrawInto(surface, number); }),
                          MFX_ERR_NONE);
            ASSERT_EQ(client.Finish(), MFX_ERR_NONE);
            EXPECT_TRUE(client.pictures == EncodeAlone(one.settings, pictures));
        }
}

TEST_F(EncodingTest, PicturesOfAnotherSizeAreScaledFirst) {
    for (const mfxU32 fourCC : {MFX_FOURCC_NV12, MFX_FOURCC_RGB4}) {
        mfxVideoParam parameters = EncodingClient::Parameters(MFX_CODEC_AVC, kWidth, kHeight);
        parameters.mfx.FrameInfo.FourCC = fourCC;
        mfxFrameInfo input =
            EncodingClient::Parameters(MFX_CODEC_AVC, 2 * kWidth, 2 * kHeight).mfx.FrameInfo;
        input.FourCC = fourCC;
        EncodingClient client(mDevice.Get(), parameters, input);
        ASSERT_EQ(client.status, MFX_ERR_NONE);
        constexpr int kPictures = 14;
        for (int number = 0; number < kPictures; ++number)
            ASSERT_EQ(client.Push([&](const PictureTarget& target) {
                if (!target.format.isRGB)
                    return DrawInto(target, number);
                const Picture picture = DrawMovingPicture(
                    {.format = kNV12, .width = target.width, .height = target.height}, number);
                ASSERT_TRUE(ConvertPlanes(picture.view, {ColorMatrix::BT601}, target, {}));
            }),
                      MFX_ERR_NONE);
        ASSERT_EQ(client.Finish(), MFX_ERR_NONE);

        const auto decoder = Decoder::Open({.codec = "h264"});
        for (const Bytes& picture : client.pictures)
            EXPECT_TRUE(decoder->Send(picture));
        decoder->Drain();
        int count = 0;
        for (; const auto picture = decoder->Receive(); ++count) {
            EXPECT_EQ(picture->view.width, kWidth);
            EXPECT_EQ(ReadPictureNumber(picture->view), count);
        }
        EXPECT_EQ(count, kPictures);
    }
}

TEST_F(EncodingTest, StreamsSayWhatWasAsked) {
    mfxExtVideoSignalInfo signal{};
    signal.Header = {MFX_EXTBUFF_VIDEO_SIGNAL_INFO, sizeof(signal)};
    signal.ColourDescriptionPresent = 1;
    signal.ColourPrimaries = signal.MatrixCoefficients = 9;
    signal.TransferCharacteristics = 16;
    mfxExtBuffer* extension = &signal.Header;
    mfxVideoParam parameters = EncodingClient::Parameters(MFX_CODEC_HEVC, kWidth, kHeight);
    parameters.ExtParam = &extension;
    parameters.NumExtParam = 1;
    parameters.mfx.CodecLevel = MFX_LEVEL_HEVC_21;
    parameters.mfx.FrameInfo.AspectRatioW = 4;
    parameters.mfx.FrameInfo.AspectRatioH = 3;
    parameters.mfx.BufferSizeInKB = 500; // level 2.1 holds 3000 kbit
    EncodingClient client(mDevice.Get(), parameters);
    ASSERT_EQ(client.status, MFX_ERR_NONE);
    EXPECT_EQ(client.LargestPicture(), 375u);
    ASSERT_EQ(client.Push([](const auto& surface) { DrawInto(surface, 0); }), MFX_ERR_NONE);
    ASSERT_EQ(client.Finish(), MFX_ERR_NONE);

    const auto description = DescribeVideo(VideoCodec::HEVC, client.pictures.at(0));
    ASSERT_TRUE(description);
    EXPECT_TRUE((description->pixelAspect == Ratio{4, 3}));
    EXPECT_EQ(description->colors.primaries, 9);
    EXPECT_EQ(description->colors.transfer, 16);
    EXPECT_EQ(description->colors.matrix, 9);
    const auto header = StreamHeader::Open("hevc");
    header->Read(client.pictures[0]);
    EXPECT_EQ(header->Format()->level, 63); // thirty times the level
}

TEST_F(EncodingTest, RefusesWhatTheHardwareCannotDo) {
    using Change = void (*)(mfxVideoParam&);
    const std::pair<const char*, Change> changes[] = {
        {"odd width", [](mfxVideoParam& p) { p.mfx.FrameInfo.CropW = 321; }},
        {"486 rows in fields",
         [](mfxVideoParam& p) {
             p.mfx.FrameInfo.Height = 512;
             p.mfx.FrameInfo.CropH = 486;
             p.mfx.FrameInfo.PicStruct = MFX_PICSTRUCT_FIELD_BFF;
         }},
        {"H.264 Extended", [](mfxVideoParam& p) { p.mfx.CodecProfile = MFX_PROFILE_AVC_EXTENDED; }},
        {"views", [](mfxVideoParam& p) { p.mfx.CodecProfile = MFX_PROFILE_AVC_MULTIVIEW_HIGH; }},
        {"Main Still Picture",
         [](mfxVideoParam& p) {
             p.mfx.CodecId = MFX_CODEC_HEVC;
             p.mfx.CodecProfile = MFX_PROFILE_HEVC_MAINSP;
         }},
        {"H.264 with 10 bits", [](mfxVideoParam& p) { p.mfx.FrameInfo.FourCC = MFX_FOURCC_P010; }},
        {"MPEG-2", [](mfxVideoParam& p) { p.mfx.CodecId = MFX_CODEC_MPEG2; }},
        {"look-ahead", [](mfxVideoParam& p) { p.mfx.RateControlMethod = MFX_RATECONTROL_LA; }},
        {"no rate", [](mfxVideoParam& p) { p.mfx.TargetKbps = 0; }},
        {"no frame rate", [](mfxVideoParam& p) { p.mfx.FrameInfo.FrameRateExtD = 0; }},
        {"a picture beyond its surface", [](mfxVideoParam& p) { p.mfx.FrameInfo.CropX = 16; }},
    };
    for (const auto& [name, change] : changes) {
        mfxVideoParam parameters = EncodingClient::Parameters(MFX_CODEC_AVC, 320, kHeight);
        change(parameters);
        EXPECT_EQ(EncodingClient(mDevice.Get(), parameters).status, MFX_ERR_INVALID_VIDEO_PARAM)
            << name;
    }
}

TEST_F(EncodingTest, SaysWhenItIsBusyAndHowMuchRoomItNeeds) {
    EncodingClient client(mDevice.Get(),
                          EncodingClient::Parameters(MFX_CODEC_HEVC, kWidth, kHeight));
    ASSERT_EQ(client.status, MFX_ERR_NONE);
    EXPECT_EQ(client.LargestPicture(), 250u); // of 1000 bytes: a second at the highest rate
    Calls::Delay(kEncodePicture, {}, std::chrono::milliseconds(200));
    Bytes memory(2 * 250'000);
    mfxBitstream output{};
    output.Data = memory.data();
    output.MaxLength = 250'000 - 1;
    mfxSyncPoint point = nullptr;
    EXPECT_EQ(client.Encode(client.FindFreeSurface(), output, point), MFX_ERR_NOT_ENOUGH_BUFFER);
    output.MaxLength = mfxU32(memory.size());
    ASSERT_EQ(client.Encode(client.FindFreeSurface(), output, point), MFX_ERR_NONE);
    const mfxSyncPoint first = point;
    EXPECT_EQ(client.Wait(first, 0), MFX_WRN_IN_EXECUTION);
    mfxStatus status = MFX_ERR_NONE;
    int taken = 0;
    for (; (status = client.Encode(client.FindFreeSurface(), output, point)) == MFX_ERR_NONE;)
        ++taken;
    EXPECT_EQ(status, MFX_WRN_DEVICE_BUSY);
    EXPECT_TRUE(taken == 3 || taken == 4) << taken; // the first one may be in hand
    EXPECT_EQ(client.Wait(first), MFX_ERR_NONE);
    client.Close(); // with pictures still inside
}

TEST_F(EncodingTest, AFailureEndsTheStreamAndNotTheNext) {
    const mfxVideoParam parameters = EncodingClient::Parameters(MFX_CODEC_AVC, kWidth, kHeight);
    {
        EncodingClient client(mDevice.Get(), parameters);
        Calls::Fail(kEncodePicture, {.call = 5});
        mfxStatus status = MFX_ERR_NONE;
        for (int number = 0; number < 20 && status == MFX_ERR_NONE; ++number)
            status = client.Push([&](const auto& surface) { DrawInto(surface, number); });
        EXPECT_TRUE(status == MFX_ERR_ABORTED || status == MFX_ERR_DEVICE_FAILED) << status;
    }
    EncodingClient client(mDevice.Get(), parameters);
    EXPECT_EQ(client.Push([&](const auto& surface) { DrawInto(surface, 0); }), MFX_ERR_NONE);
    EXPECT_EQ(client.Finish(), MFX_ERR_NONE);
    EXPECT_EQ(client.pictures.size(), 1u);
}

} // namespace
