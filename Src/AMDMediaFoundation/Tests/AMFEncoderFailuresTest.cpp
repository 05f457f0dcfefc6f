#include "AMDMediaFoundation/EncoderAMFImplH264.h"
#include "AMDMediaFoundation/EncoderAMFImplHEVC.h"
#include "EncoderTest.h"

#include <functional>

using namespace Wendrix;
using namespace EncodeTools;
using namespace std::chrono_literals;

namespace {

constexpr auto kH264 = HwAccCodecType::H264, kHEVC = HwAccCodecType::HEVC;

} // namespace

// --- Without a session --------------------------------------------------------------------------

TEST(AMFEncoder, NeedsTheRuntimeAndADevice) {
    struct {
        const char* name;
        const char* library;
        std::vector<const char*> failing;
        int32_t expected;
        const char* report;
    } const cases[] = {
        {"no runtime", nullptr, {}, kAMFNotAvailable, "AMF runtime failed to initialize\r\n"},
        {"first name", "amfrt64.dll", {}, 0, ""},
        {"second name", "amfrtlt64.dll", {}, 0, ""},
        {"no context",
         "amfrt64.dll",
         {"Factory.CreateContext"},
         kAMFNotAvailable,
         "AMF runtime failed to create Context, AMFError: 7\r\n"},
        {"DirectX 9 only", "amfrt64.dll", {"Context.InitDX11"}, 0, ""},
        {"no DirectX",
         "amfrt64.dll",
         {"Context.InitDX11", "Context.InitDX9"},
         kAMFNotAvailable,
         "AMF runtime failed to Initialize DX11, AMFError: 6\r\n"},
        {"no component",
         "amfrt64.dll",
         {"Factory.CreateComponent"},
         kAMFRefused,
         "Failed to create H264 encoder component, AMFError: 7\r\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Calls::Reset();
        Reports reports;
        std::optional<AMFRuntime::Installation> runtime;
        if (c.library)
            runtime.emplace(c.library);
        for (const char* const call : c.failing)
            Calls::Fail(call);
        {
            EncoderAMFH264 encoder;
            EXPECT_EQ(encoder.Initialize(), c.expected);
            EXPECT_EQ(encoder.StartEncode(), kAMFNotReady);
            EXPECT_EQ(encoder.FinishEncode(), c.expected ? kAMFNotReady : 0);
            if (c.expected == 0) {
                EXPECT_EQ(encoder.Initialize(), 0);
                EXPECT_EQ(Calls::CallCount("Factory.CreateContext"), 1u);
                EXPECT_EQ(encoder.Terminate(), 0);
                EXPECT_EQ(encoder.Initialize(), 0);
            }
            EXPECT_THAT(reports.Take(), testing::StartsWith(c.report));
        }
        EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
        if (c.library) {
            EXPECT_EQ(quoncore::utility::ModuleLoadCount(c.library), 0u);
        }
    }
    Calls::Reset();
}

// --- Settings -----------------------------------------------------------------------------------

class AMFEncoderFailures : public EncoderTest {
protected:
    // A failure leaves the encoder free and sound.
    void ExpectSound(HwAccCodecType codec) {
        std::filesystem::resize_file(path, 0);
        const auto encoder = GetEncoder(codec);
        ASSERT_TRUE(encoder);
        EXPECT_EQ(Encode(*encoder, MakeSettings(codec, path), 3), 0);
        EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], "3");
    }
};

TEST_F(AMFEncoderFailures, RefusedSettingsLeaveTheEncoderFree) {
    struct {
        const char* name;
        HwAccCodecType codec;
        std::function<void(EncodeSettings&)> change;
        int32_t expected;
        const char* report;
    } const cases[] = {
        {"two passes", kH264, [](auto& s) { s.mBitrateMode = 3; }, kAMFWrongSettings,
         "Bitrate mode is not supported: 3\r\n"},
        {"two passes", kHEVC, [](auto& s) { s.mBitrateMode = 1; }, kAMFWrongSettings,
         "Bitrate mode is not supported: 1\r\n"},
        {"Extended", kH264, [](auto& s) { s.mProfile = 2; }, kAMFUnknownProfile,
         "Profile is not supported, Expression: false\r\n"},
        {"Still Picture", kHEVC, [](auto& s) { s.mProfile = 2; }, kAMFUnknownProfile,
         "Profile is not supported, Expression: false\r\n"},
        {"Main 10", kHEVC, [](auto& s) { s.mProfile = 1; }, kAMFWrongSettings,
         "The driver is too old for 10 bits\r\n"},
        {"low level", kH264, [](auto& s) { s.mLevel = 31; }, kAMFRefused,
         "Video Level Not Supported, AMFError: 10\r\n"},
        {"high level", kH264, [](auto& s) { s.mLevel = 60; }, kAMFRefused,
         "Video Level Not Supported, AMFError: 10\r\n"},
        {"too wide", kH264, [](auto& s) { s.mWidth = 4098; }, kAMFRefused,
         "Resolution Not Supported, AMFError: 10\r\n"},
        {"too high", kHEVC, [](auto& s) { s.mHeight = 8194; }, kAMFRefused,
         "Resolution Not Supported, AMFError: 10\r\n"},
        {"odd", kH264, [](auto& s) { s.mWidth = 321; }, kAMFRefused,
         "Encoder Init() failed, AMFError: 10\r\n"},
        {"odd", kHEVC, [](auto& s) { s.mHeight = 181; }, kAMFRefused,
         "Encoder Init() failed, AMFError: 10\r\n"},
        {"no rate", kH264, [](auto& s) { s.mFrameRate = {}; }, kAMFRefused,
         "Frame Rate Not Supported, AMFError: 13\r\n"},
        {"no rate", kHEVC, [](auto& s) { s.mFrameRate = {}; }, 0, ""},
        {"no folder", kH264, [](auto& s) { s.mOutputFilePath = u"/nowhere/film"; },
         kAMFOutputNotOpened, "Output file not opened: No such file or directory\r\n"},
        {"no path", kHEVC, [](auto& s) { s.mOutputFilePath.clear(); }, kAMFOutputNotOpened,
         "No output file\r\n"},
    };
    Reports reports;
    const InstalledDriver tooOld(13024);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto encoder = GetEncoder(c.codec);
        ASSERT_TRUE(encoder);
        const auto settings = MakeSettings(c.codec, path);
        c.change(*settings);
        ASSERT_EQ(encoder->PutSettings(settings), 0);
        EXPECT_EQ(encoder->StartEncode(), c.expected);
        EXPECT_EQ(reports.Take(), c.report);
        EXPECT_EQ(encoder->IsAvailable(), c.expected != 0);
        EXPECT_EQ(encoder->FinishEncode(), 0);
        EXPECT_TRUE(encoder->IsAvailable());
        EXPECT_EQ(Calls::AliveCount("AMF encode session"), 0);
    }
    for (const HwAccCodecType codec : kEveryCodec)
        ExpectSound(codec);
}

TEST_F(AMFEncoderFailures, EachCodecTakesItsOwnRecordOnly) {
    Reports reports;
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto encoder = GetEncoder(codec);
        EXPECT_EQ(encoder->PutSettings(MakeSettings(codec, path)), 0);
        EXPECT_EQ(encoder->PutSettings(MakeSettings(codec == kH264 ? kHEVC : kH264, path)),
                  kAMFWrongSettings);
        EXPECT_EQ(reports.Take(), "Settings of another codec, or none\r\n");
        EXPECT_EQ(encoder->StartEncode(), kAMFNotReady); // nothing of the first record
        EXPECT_EQ(encoder->PutSettings(nullptr), kAMFWrongSettings);
        reports.Take();
    }
}

TEST_F(AMFEncoderFailures, WithoutADriverNothingStarts) {
    Reports reports;
    device->SetUsable(false);
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto encoder = GetEncoder(codec);
        ASSERT_EQ(encoder->PutSettings(MakeSettings(codec, path)), 0);
        EXPECT_EQ(encoder->StartEncode(), codec == kH264 ? kAMFNoDriver : kAMFWrongSettings);
        EXPECT_EQ(reports.Take(), "Unsupported Driver or Codec\r\n");
        EXPECT_TRUE(encoder->IsAvailable());
    }
}

// --- Sessions -----------------------------------------------------------------------------------

TEST_F(AMFEncoderFailures, ASecondSessionIsRefusedAndTheFirstGoesOn) {
    const auto encoder = GetEncoder(kH264);
    const auto settings = MakeSettings(kH264, path);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    EXPECT_FALSE(GetEncoder(kH264));
    Reports reports;
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(encoder->PutSettings(MakeSettings(kH264, "/nowhere/film")), kAMFWrongSettings);
        EXPECT_EQ(encoder->StartEncode(), kAMFWrongSettings);
        EXPECT_EQ(reports.Take(), "The encoder is in use\r\nThe encoder is in use\r\n");
        ASSERT_EQ(Push(*encoder, DrawPicture(*settings, i)), 0);
    }
    EXPECT_EQ(encoder->FinishEncode(), 0);
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], "20");
}

TEST_F(AMFEncoderFailures, AFullDiskIsReported) {
    Reports reports;
    for (const HwAccCodecType codec : kEveryCodec)
        for (const int pictures : {1, 200}) { // the first one stays in the file's buffer
            const auto settings = MakeSettings(codec, "/dev/full");
            const auto encoder = GetEncoder(codec);
            EXPECT_EQ(Encode(*encoder, settings, pictures), kAMFOutputNotWritten);
            EXPECT_EQ(reports.Take(), "Output file not written: No space left on device\r\n");
            EXPECT_TRUE(encoder->IsAvailable());
        }
    ExpectSound(kH264);
}

// Longer than any fixed number of rounds that doesn't follow the output.
TEST_F(AMFEncoderFailures, ASlowEncoderLosesNothing) {
    constexpr int kPictures = 15;
    Calls::Delay("Encoder.QueryOutput", {.count = Calls::kEvery}, 100ms);
    EXPECT_EQ(Encode(*GetEncoder(kH264), MakeSettings(kH264, path), kPictures), 0);
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], std::to_string(kPictures));
}

TEST_F(AMFEncoderFailures, ADeadEncoderIsGivenUp) {
    Reports reports;
    const auto settings = MakeSettings(kH264, path);
    const auto encoder = GetEncoder(kH264);
    Calls::Fail("Encoder.QueryOutput", {.count = Calls::kEvery});
    EXPECT_EQ(Encode(*encoder, settings, 3), kAMFNotCoded);
    EXPECT_EQ(reports.Take(), "The encoder has delivered 0 of 3 pictures\r\n");
    EXPECT_TRUE(encoder->IsAvailable());

    Calls::Reset();
    ASSERT_EQ(encoder->StartEncode(), 0);
    Calls::Fail("Encoder.SubmitInput", {.count = Calls::kEvery}, amf::AMF_INPUT_FULL);
    EXPECT_EQ(Push(*encoder, DrawPicture(*settings, 0)), kAMFNotCoded);
    EXPECT_EQ(reports.Take(), "Frame was not submitted, AMFError: 25\r\n");
    EXPECT_EQ(encoder->FinishEncode(), 0);
    Calls::Reset();
    ExpectSound(kH264);
}

// Its component keeps the session then.
TEST_F(AMFEncoderFailures, AnEncoderThatDidNotEndBeginsAnew) {
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto encoder = GetEncoder(codec);
        Calls::Fail("Encoder.Terminate", {.count = Calls::kEvery});
        EXPECT_EQ(Encode(*encoder, MakeSettings(codec, path), 3), 0);
        EXPECT_EQ(encoder->FinishEncode(), 0);
        EXPECT_EQ(Encode(*encoder, MakeSettings(codec, path), 3), 0);
        Calls::Reset();
        ExpectSound(codec);
    }
}

TEST_F(AMFEncoderFailures, ACardThatWasAwayEncodesAgain) {
    Reports reports;
    for (const HwAccCodecType codec : kEveryCodec) {
        const auto encoder = GetEncoder(codec);
        ASSERT_EQ(encoder->PutSettings(MakeSettings(codec, path)), 0);
        {
            const AMFRuntime::DeviceRemoval removal;
            EXPECT_EQ(encoder->StartEncode(), kAMFNotAvailable);
            EXPECT_EQ(reports.Take(), "AMF runtime failed to Initialize DX11, AMFError: 6\r\n");
            EXPECT_TRUE(encoder->IsAvailable());
        }
        ExpectSound(codec);
        { const AMFRuntime::DeviceRemoval unnoticed; }
        ExpectSound(codec);
        EXPECT_EQ(reports.Take(), "");
    }
}

TEST_F(AMFEncoderFailures, FramesAreRefusedOneByOne) {
    const auto settings = MakeSettings(kH264, path);
    const auto picture = DrawPicture(*settings, 0);
    const auto* const pixels = picture.view.planes[0];
    const auto encoder = GetEncoder(kH264);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    Reports reports;
    EXPECT_EQ(encoder->PushSingleFrame(nullptr, kWidth, kWidth, kHeight), kAMFNoSurface);
    EXPECT_EQ(encoder->PushSingleFrame(pixels, kWidth - 1, kWidth, kHeight), kAMFNoSurface);
    EXPECT_EQ(encoder->PushSingleFrame(pixels, INT32_MIN, kWidth, 1), kAMFNoSurface);
    EXPECT_THAT(reports.Take(),
                testing::StartsWith("CreateSurfaceFromHostNative() failed, AMFError: 2\r\n"));
    EXPECT_EQ(encoder->PushSingleFrame(pixels, kWidth, kWidth, kHeight / 2), kAMFNotCoded);
    EXPECT_EQ(reports.Take(), "SubitInput() failed, AMFError: 2\r\n");

    // Busy for a while.
    Calls::Fail("Encoder.SubmitInput", {.count = 999}, amf::AMF_INPUT_FULL);
    EXPECT_EQ(Push(*encoder, picture), 0);
    EXPECT_EQ(encoder->FinishEncode(), 0);
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], "1");
}

TEST_F(AMFEncoderFailures, TheEndOfTheLibraryEndsTheSession) {
    const auto settings = MakeSettings(kHEVC, path);
    const auto encoder = GetEncoder(kHEVC);
    ASSERT_EQ(encoder->PutSettings(settings), 0);
    ASSERT_EQ(encoder->StartEncode(), 0);
    for (int i = 0; i < 5; ++i)
        ASSERT_EQ(Push(*encoder, DrawPicture(*settings, i)), 0);
    EncoderManager::Terminate();
    EXPECT_TRUE(encoder->IsAvailable());
    EXPECT_EQ(Probe(path, "nb_read_frames")["nb_read_frames"], "5");
    EXPECT_EQ(Push(*encoder, DrawPicture(*settings, 5)), kAMFNotReady);
    EXPECT_EQ(encoder->FinishEncode(), kAMFNotReady);
}

TEST_F(AMFEncoderFailures, AnIdleEncoderHoldsNothing) {
    EXPECT_EQ(Calls::AliveCount("AMF encoder"), 2);
    EXPECT_EQ(Calls::AliveCount("AMF encode session"), 0);
    EXPECT_EQ(Calls::AliveCount("AMF surface"), 0);
}
