#include "SonyRAW/SonyRAWDecoder.h"

#include "CodecTest.h"
#include "Recording.h"
#include "Wendrix/GPURenderers.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>
#include <OpenCLSharing/Driver.h>
#include <quoncore/debug.h>
#include <quoncore/modules.h>

#include <algorithm>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;
using enum CodecErrorType;

namespace {

constexpr int kSmallWidth = kHDWidth / 16, kSmallHeight = kHDHeight / 16;

class SonyRAWDecoderTest : public CodecTest {
protected:
    SonyRAWDecoderTest() {
        Calls::Reset();
        quoncore::debug::SetAssertSink(
            [this](const char*, int, const char* function, const char*, std::string_view message) {
                mReports.push_back(std::string(function) + ": " + std::string(message));
            });
    }
    ~SonyRAWDecoderTest() override {
        mDecoder.reset();
        quoncore::debug::SetAssertSink({});
        EXPECT_EQ(Calls::AliveCount("Sony RAW decoder"), 0);
    }

    void Begin(uint32_t camera, int width, int height) {
        if (!mDecoder)
            mDecoder = MakeDecompressor(CodecType::SonyRaw);
        quoncore::proplist::PropList properties;
        properties.SetValue("SonyRawCameraType", camera);
        properties.SetValue("ImageWidth", uint32_t(width));
        properties.SetValue("ImageHeight", uint32_t(height));
        ASSERT_EQ(mDecoder->BeginDecompression(0, 0, {}, {}, properties), None);
    }

    CodecErrorType Decode(const Bytes& frame, const Picture& picture, int width, int height,
                          uint32_t decodeMode = 0) {
        const SonyRawFrameSettings settings{.decodeMode = decodeMode};
        KPixHand pixels = picture.Handle();
        return mDecoder->DecompressPixels(frame.data(), frame.size(), width, height,
                                          picture.Format(), pixels,
                                          {.data = &settings, .size = sizeof(settings)});
    }
    CodecErrorType Decode(const Bytes& frame, const Picture& picture, uint32_t decodeMode = 0) {
        return Decode(frame, picture, picture.Width(), picture.Height(), decodeMode);
    }

    std::shared_ptr<DecompressorBase> mDecoder;
    std::vector<std::string> mReports;
};

bool IsUnwritten(const Picture& picture) {
    return std::ranges::all_of(picture.Contents(),
                               [](uint8_t byte) { return byte == Picture::kUnwritten; });
}

} // namespace

TEST_F(SonyRAWDecoderTest, PicturesOfEveryScale) {
    constexpr double kStepOf12Bits = 1. / 4095;
    Begin(8, kHDWidth, kHDHeight);
    for (const int part : {1, 2, 4, 8, 16}) {
        const Picture picture(kPixelFormat_Bgrx, kHDWidth / part, kHDHeight / part);
        ASSERT_EQ(Decode(Record(kHDType), picture), None) << "1/" << part;
        EXPECT_LE(LargestError(picture, part), 6 * kStepOf12Bits) << "1/" << part;
    }
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::SonyRAWCodec"), 4u);
}

TEST_F(SonyRAWDecoderTest, BuffersWithLongerRows) {
    Begin(8, kHDWidth, kHDHeight);
    const Picture tight(kPixelFormat_Bgrx, kSmallWidth, kSmallHeight);
    const Picture large(kPixelFormat_Bgrx, kSmallWidth + 3, kSmallHeight + 2);
    ASSERT_EQ(Decode(Record(kHDType), tight), None);
    ASSERT_EQ(Decode(Record(kHDType), large, kSmallWidth, kSmallHeight), None);
    const size_t rowBytes = kSmallWidth * 8;
    for (int y = 0; y < large.Height(); ++y) { // the picture stands at the foot
        const uint8_t* const row = large.Row(y);
        if (y >= 2) {
            ASSERT_TRUE(std::equal(row, row + rowBytes, tight.Row(y - 2))) << y;
        }
        ASSERT_TRUE(std::all_of(row + (y < 2 ? 0 : rowBytes), row + rowBytes + 24,
                                [](uint8_t byte) { return byte == Picture::kUnwritten; }))
            << y;
    }
}

TEST_F(SonyRAWDecoderTest, RefusesOtherFormatsAndSizes) {
    Begin(8, kHDWidth, kHDHeight);
    const Picture other(kPixelFormat_Bgra, kSmallWidth, kSmallHeight);
    EXPECT_EQ(Decode(Record(kHDType), other), InvalidArgument);
    const Picture picture(kPixelFormat_Bgrx, kSmallWidth, kSmallHeight);
    EXPECT_EQ(Decode(Record(kHDType), picture, kSmallWidth + 1, kSmallHeight), InvalidArgument);
    EXPECT_EQ(Calls::CallCount("RawDev.getGeometry"), 0u);

    // The scale of the frame before must not serve for them.
    ASSERT_EQ(Decode(Record(kHDType), picture), None);
    for (const auto& [width, height] :
         {std::pair{kSmallWidth - 1, kSmallHeight}, {kSmallWidth, kSmallHeight - 1}, {1, 1}}) {
        const Picture unfit(kPixelFormat_Bgrx, width, height);
        EXPECT_EQ(Decode(Record(kHDType), unfit), InvalidArgument) << width << " x " << height;
        EXPECT_TRUE(IsUnwritten(unfit));
    }
}

TEST_F(SonyRAWDecoderTest, StartsTheSDKOnlyForChanges) {
    const auto expectStarts = [&](uint64_t count, const char* why) {
        EXPECT_EQ(Calls::CallCount("RawDev.init"), count) << why;
    };
    Begin(1, 0, 0);
    const Picture half(kPixelFormat_Bgrx, 1024, 540), quarter(kPixelFormat_Bgrx, 512, 270);
    EXPECT_EQ(Decode(Record(k2KType), half), None);
    EXPECT_EQ(Decode(Record(k2KType), half, 1), None);
    expectStarts(1, "equal frames");
    EXPECT_EQ(Decode(Record(k2KType), quarter), None);
    expectStarts(2, "another size");
    EXPECT_EQ(Decode(Record(k2KType), quarter, 2), None);
    expectStarts(3, "another mode");
    EXPECT_EQ(SonyRawSDK::LastControl().decodeMode, 1u);
    EXPECT_EQ(Decode(Record(k2KType), quarter, 3), None);
    expectStarts(3, "the same mode by another name");
    EXPECT_EQ(Decode(Record(k2KType), quarter, 0), None);
    expectStarts(4, "back to the first mode");
    EXPECT_EQ(SonyRawSDK::LastControl().decodeMode, 0u);

    Begin(8, kHDWidth, kHDHeight);
    const Picture small(kPixelFormat_Bgrx, kSmallWidth, kSmallHeight);
    EXPECT_EQ(Decode(Record(kHDType), small), None);
    expectStarts(5, "another type");
    const auto control = SonyRawSDK::LastControl();
    EXPECT_EQ(control.bitStreamType, kHDType);
    EXPECT_EQ(control.decodeMode, 1u) << "by the camera";
    EXPECT_EQ(control.scale, sony_raw_dev::DecodeScale::Sixteenth);
    EXPECT_EQ(control.isFullWidth, 0u);
    EXPECT_EQ(control.decoderThreads, 4);
    EXPECT_EQ(control.usesOpenCL, 0u);

    Begin(1, 0, 0);
    const Bytes frame = Record(k2KType);
    KPixHand pixels = half.Handle();
    EXPECT_EQ(mDecoder->DecompressPixels(frame.data(), frame.size(), half.Width(), half.Height(),
                                         half.Format(), pixels, {}),
              None);
    EXPECT_EQ(SonyRawSDK::LastControl().decodeMode, 0u) << "another clip, without settings";
}

TEST_F(SonyRAWDecoderTest, ReportsSizesAndTypesThatNobodyKnows) {
    const Picture picture(kPixelFormat_Bgrx, kSmallWidth, kSmallHeight);
    Begin(7, 6000, 4000);
    EXPECT_EQ(Decode(Record(kHDType), picture), InvalidArgument);
    EXPECT_EQ(mReports, std::vector<std::string>{"Wendrix::SonyRAWDecoder::GetBitStreamType: The "
                                                 "resolution is not supported"});
    mReports.clear();
    Begin(8, 6000, 4000);
    EXPECT_EQ(Decode(Record(kHDType), picture), InvalidArgument);
    EXPECT_TRUE(mReports.empty());
    Begin(1, 0, 0);
    EXPECT_EQ(Decode(Record(kHDType), picture), InvalidArgument);
    EXPECT_EQ(mReports, std::vector<std::string>{"Wendrix::SonyRAWDecoder::GetNativeWidth: "
                                                 "Unsupported Sony RAW bitstream type?"});
    EXPECT_TRUE(IsUnwritten(picture));
}

TEST_F(SonyRAWDecoderTest, EveryCallOfTheSDKMayFail) {
    for (const auto& [call, answer] : {std::pair{"RawDev.init", InvalidArgument},
                                       {"RawDev.getGeometry", InvalidArgument},
                                       {"RawDev.decode", Failed}}) {
        mDecoder.reset();
        Begin(8, kHDWidth, kHDHeight);
        const Picture picture(kPixelFormat_Bgrx, kSmallWidth, kSmallHeight);
        Calls::Fail(call);
        EXPECT_EQ(Decode(Record(kHDType), picture), answer) << call;
        EXPECT_TRUE(IsUnwritten(picture)) << call;
        EXPECT_EQ(Decode(Record(kHDType), picture), None) << "after " << call;
    }
    Calls::Fail("createSonyRawDev");
    EXPECT_EQ(MakeDecompressor(CodecType::SonyRaw)->BeginDecompression(0, 0, {}, {}, {}), Failed);
}

// Nothing outside the frame is read, and a failure leaves no trace in the picture.
TEST_F(SonyRAWDecoderTest, DamagedFrames) {
    std::mt19937 random(3);
    for (const auto& [camera, type] : {std::pair{8u, kHDType}, {1u, k2KType}}) {
        Begin(camera, kHDWidth, kHDHeight);
        const Picture whole(kPixelFormat_Bgrx, SonyRawSDK::SizeOfType(type).width / 16,
                            kSmallHeight);
        const Bytes& frame = Record(type);
        ASSERT_EQ(Decode(frame, whole), None);
        const auto expectSound = [&](const Bytes& damaged, size_t what) {
            const Picture picture(kPixelFormat_Bgrx, whole.Width(), whole.Height());
            const bool succeeds = Decode(damaged, picture) == None;
            ASSERT_NE(succeeds, IsUnwritten(picture)) << what;
        };
        for (size_t size = 0; size < frame.size(); size += size < 100 ? 7 : 90001)
            expectSound({frame.begin(), frame.begin() + ptrdiff_t(size)}, size);
        for (int round = 0; round < 60; ++round) {
            Bytes damaged = frame;
            damaged[random() % (round % 2 ? 80 : damaged.size())] = uint8_t(random());
            expectSound(damaged, size_t(round));
        }
    }
}

TEST_F(SonyRAWDecoderTest, FindsAGPUForRenderers) {
    using quoncore::utility::Guid;
    const auto supports = [](const Guid& renderer) {
        return SonyRAWDecoder().QueryGPUDecodeSupport(renderer);
    };
    quoncore::utility::HideModule("OpenCL.dll");
    EXPECT_FALSE(supports(kRenderer_CUDA));
    quoncore::utility::RestoreModule("OpenCL.dll");

    quoncore::utility::InstallModule("OpenCL.dll", OpenCLSharing::Entries());
    for (const auto& [renderer, expected] : {std::pair{kRenderer_CUDA, true},
                                             {kRenderer_Metal, true},
                                             {kRenderer_OpenCL, false},
                                             {kRenderer_Fourth, false},
                                             {kRenderer_Software, false},
                                             {Guid(), false}})
        EXPECT_EQ(supports(renderer), expected);
    auto& settings = quoncore::debug::DebugDatabase::Instance();
    settings.SetEntry("Wendrix.SonyRaw.EnableOpenCLMode", "true");
    EXPECT_TRUE(supports(kRenderer_OpenCL));
    settings.ClearEntry("Wendrix.SonyRaw.EnableOpenCLMode");

    // A card of another kind gets a context of the decoder's own.
    const auto device = Dravik::SoftwareDevice::Register({});
    Calls::Reset();
    {
        const SonyRAWDecoder decoder(device);
        EXPECT_EQ(Calls::CallCount("clCreateContext"), 1u);
        EXPECT_EQ(Calls::CallCount("clReleaseContext"), 0u);
    }
    EXPECT_EQ(Calls::CallCount("clReleaseContext"), 1u);
    device->Unregister();
    quoncore::utility::RestoreModule("OpenCL.dll");
}
