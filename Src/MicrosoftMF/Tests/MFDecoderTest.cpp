// ProRes RAW frames on their roads to the host.
#include "Machine.h"
#include "MicrosoftMF/MediaFoundationUse.h"
#include "MicrosoftMF/MFCPUDebayer.h"

#include <Dravik/SoftwareDevice.h>
#include <MediaFoundation/Camera.h>
#include <MediaFoundation/LockedBuffer.h>
#include <MediaFoundation/ProResRaw.h>
#include <Pelmora/Pelmora.h>
#include <Tarvel/CustomMemoryFrame.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <bit>
#include <climits>
#include <cmath>
#include <cstring>

using namespace quonmediatypes;
using namespace Wendrix;
using testing::HasSubstr;
using enum CodecErrorType;

namespace {

constexpr quonmediatypes::PixelFormat kBayered{FourCharacterCode("@PRB"), kUndescribedProperties};
constexpr int kWidth = 128, kHeight = 96;
constexpr MediaFoundation::CameraSettings kPlain{
    .gains = {1, 1, 1}, .black = 0, .hasWideGamut = false};

// Linear light; each colour rises in a direction of its own. Of a smaller picture, each pixel
// covers `step` of the whole one's.
float RampAt(int x, int y, int color, int step = 1) {
    const float right = (float(x) + 0.5f) * float(step) / kWidth;
    const float down = (float(y) + 0.5f) * float(step) / kHeight;
    return 0.1f + 0.8f * (color == 0   ? right
                          : color == 1 ? down
                                       : 0.3f * right + 0.7f * (1 - down));
}

Bytes RecordRamps(const MediaFoundation::CameraSettings& settings = {}) {
    std::vector<float> rgb;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x)
            for (int color = 0; color < 3; ++color)
                rgb.push_back(RampAt(x, y, color));
    return MediaFoundation::RecordProResRawFrame(rgb.data(), kWidth, kHeight, settings);
}

// From the top; color 0 is red.
float SampleAt(const Picture& picture, int x, int y, int color) {
    return reinterpret_cast<const float*>(picture.Row(y))[4 * x + 2 - color];
}

float EncodeRec709(float light) {
    return light < 0.018f ? 4.5f * light : 1.099f * std::pow(light, 0.45f) - 0.099f;
}

std::vector<uint8_t> MakeSettings(uint32_t version, float exposure, uint32_t colors) {
    const std::array<uint32_t, 3> data{version, std::bit_cast<uint32_t>(exposure), colors};
    const auto* const bytes = reinterpret_cast<const uint8_t*>(data.data());
    return {bytes, bytes + 12};
}

class MFDecoder : TransformMachine, public CodecTest {
protected:
    MFDecoder() {
        quoncore::debug::SetTraceLevel("ProResRaw", 10);
        quoncore::debug::SetTraceSink([this](int level, std::string_view, std::string_view text) {
            mTraces += text;
            mFailures += level <= 5;
        });
    }
    ~MFDecoder() override { // transforms, samples and starts are balanced
        mDecoder.reset();
        Pelmora::ForceGPUAcceleration({});
        quoncore::debug::SetTraceSink({});
        quoncore::debug::SetTraceLevel("ProResRaw", 0);
        EXPECT_EQ(Calls::AliveCounts(), (std::map<std::string, int64_t>()));
    }

    CodecErrorType Begin(const quonmediatypes::PixelFormat& format, int width = kWidth,
                         int height = kHeight) {
        if (!mDecoder)
            mDecoder = MakeDecompressor(CodecType::ProResRAW);
        return ExpectReason(mDecoder->BeginDecompression(width, height, format, {}, {}));
    }
    CodecErrorType Decode(const Bytes& frame, int width, int height,
                          const quonmediatypes::PixelFormat& format, KPixHand& output,
                          const std::vector<uint8_t>& settings = {}) {
        return ExpectReason(mDecoder->DecompressPixels(
            frame.data(), frame.size(), width, height, format, output,
            {.data = settings.data(), .size = uint32_t(settings.size())}));
    }
    CodecErrorType Decode(const Bytes& frame, const Picture& picture,
                          const std::vector<uint8_t>& settings = {}) {
        KPixHand output = picture.Handle();
        return Decode(frame, picture.Width(), picture.Height(), picture.Format(), output, settings);
    }

    std::shared_ptr<DecompressorBase> mDecoder;
    std::string mTraces;

private:
    // One line for each failure.
    CodecErrorType ExpectReason(CodecErrorType answer) {
        EXPECT_EQ(std::exchange(mFailures, 0), answer != None);
        return answer;
    }

    int mFailures = 0;
};

} // namespace

TEST_F(MFDecoder, IsRegisteredForItsCodecs) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::MFDecoder"), 4u);
    for (const CodecType type : {CodecType::ProResRAWHQ, CodecType::ProResRAW}) {
        mDecoder = MakeDecompressor(type);
        ASSERT_TRUE(mDecoder);
        EXPECT_EQ(mDecoder->GetCodecVendor(), CodecVendor::Software);
        PixelFormats formats;
        EXPECT_EQ(mDecoder->GetSupportedPixelFormats(formats), None);
        EXPECT_TRUE(formats.empty());
        ASSERT_EQ(Begin(kPixelFormat_BGxL), None);
        const Picture picture(kPixelFormat_BGxL, kWidth, kHeight);
        EXPECT_EQ(Decode(RecordRamps(), picture), None);
    }
}

// Of one session; a size that sensors haven't got must not spoil the next one.
TEST_F(MFDecoder, EverySizeInBothFormats) {
    const Bytes frame = RecordRamps();
    for (const auto& format : {kPixelFormat_BGxL, kPixelFormat_BGrx}) {
        ASSERT_EQ(Begin(format), None);
        for (const int step : {1, 2, 4, 2, 0, 2, 8, 1, 0, 1}) {
            SCOPED_TRACE(step);
            if (step == 0) {
                const Picture picture(format, 100, 75);
                EXPECT_EQ(Decode(frame, picture), BackEndFailed);
                continue;
            }
            const int width = kWidth / step, height = kHeight / step;
            const Picture picture(format, width, height);
            ASSERT_EQ(Decode(frame, picture), None);
            float worst = 0;
            for (int y = 2; y < height - 2; ++y)
                for (int x = 2; x < width - 2; ++x)
                    for (int color = 0; color < 3; ++color) {
                        const float light = RampAt(x, y, color, step);
                        const float expected =
                            format == kPixelFormat_BGrx ? EncodeRec709(light) : light;
                        worst =
                            std::max(worst, std::abs(SampleAt(picture, x, y, color) - expected));
                    }
            EXPECT_LT(worst, 0.005f);
        }
    }
}

TEST_F(MFDecoder, ColorSpacesAndExposure) {
    const std::vector<float> grey(3 * kWidth * kHeight, 0.18f);
    const Bytes frame = MediaFoundation::RecordProResRawFrame(grey.data(), kWidth, kHeight);
    const auto card =
        Dravik::SoftwareDevice::Register({.framework = Dravik::DeviceFramework::OpenCL});
    const float curved = EncodeRec709(0.18f);
    struct Case {
        std::vector<uint8_t> settings;
        float linear, encoded;
    };
    const Case kCases[] = {
        {{}, 0.18f, curved},
        {MakeSettings(1, 0, 1), 0.18f, curved},
        {MakeSettings(1, 0, 2), 0.378f, 0.378f},
        {MakeSettings(1, 0, 3), 0.398f, 0.398f},
        {MakeSettings(1, 0, 4), 0.399f, 0.399f},
        {MakeSettings(1, 0, 5), 0.364f, 0.364f},
        {MakeSettings(1, 0, 6), 0.423f, 0.423f},
        {MakeSettings(1, 0, 7), 0.411f, 0.411f},
        {MakeSettings(1, 0, 8), 0.411f, 0.411f},
        {MakeSettings(1, 1, 1), 0.36f, EncodeRec709(0.36f)},
        {MakeSettings(1, -1, 1), 0.09f, EncodeRec709(0.09f)},
        {MakeSettings(2, 1, 5), 0.18f, curved}, // of a later version
        {Bytes(11, 1), 0.18f, curved},
    };
    for (const auto& format : {kPixelFormat_BGxL, kPixelFormat_BGrx}) {
        ASSERT_EQ(Begin(format), None);
        const Picture picture(format, kWidth, kHeight);
        for (const Case& one : kCases) {
            ASSERT_EQ(Decode(frame, picture, one.settings), None);
            const float expected = format == kPixelFormat_BGxL ? one.linear : one.encoded;
            for (int color = 0; color < 3; ++color)
                EXPECT_NEAR(SampleAt(picture, 50, 40, color), expected, 1.5e-3)
                    << (&one - kCases) << ' ' << format;
        }
    }
    card->Unregister();
    // Nobody else knows how to change the light.
    const Picture picture(kPixelFormat_BGrx, kWidth, kHeight);
    ASSERT_EQ(Decode(frame, picture, MakeSettings(1, 1, 1)), None);
    EXPECT_NEAR(SampleAt(picture, 50, 40, 0), curved, 1.5e-3);
}

// Sensor data for the host's GPU outlive the decoder, and develop into the same picture. libswscale
// develops them, too.
TEST_F(MFDecoder, SensorDataOutliveTheDecoder) {
    const auto card =
        Dravik::SoftwareDevice::Register({.framework = Dravik::DeviceFramework::OpenCL});
    const Bytes frame = RecordRamps(kPlain);
    const Picture picture(kPixelFormat_BGxL, kWidth, kHeight);
    ASSERT_EQ(Begin(kPixelFormat_BGxL), None);
    ASSERT_EQ(Decode(frame, picture), None);
    constexpr quonmediatypes::PixelFormat kAsked{FourCharacterCode("_PRB"), kUndescribedProperties};
    ASSERT_EQ(Begin(kAsked), None);
    KPixHand output = nullptr;
    ASSERT_EQ(Decode(frame, kWidth, kHeight, kAsked, output, MakeSettings(1, 0.5f, 3)), None);
    Tarvel::KPixOwner owner(output);
    mDecoder.reset();

    const auto held = quoncore::classref::Query<Tarvel::ICustomMemoryVideoFrame>(
        Tarvel::GetVideoFrameFromKPix(output));
    ASSERT_TRUE(held);
    const auto& header =
        *std::static_pointer_cast<const Dravik::ProResRawBayeredHeader>(held->GetObject());
    EXPECT_EQ(Tarvel::GetUnderlyingVideoFramePixelFormat(output), kBayered);
    EXPECT_EQ(header.pixelFormat, kAsked);
    EXPECT_EQ(header.width, uint32_t(kWidth));
    EXPECT_EQ(header.height, uint32_t(kHeight));
    EXPECT_EQ(header.byteCount, 2u * kWidth * kHeight);
    EXPECT_FALSE(header.isReducedSize);
    EXPECT_EQ(header.settings.exposure, 0.5f);
    EXPECT_EQ(header.settings.colorPrimaries, 3u);
    EXPECT_EQ(kpixGetPixels(output), nullptr);
    EXPECT_EQ(held->GetSize(), header.byteCount);

    Bytes sensorData;
    {
        COM::Ref<IMFMediaBuffer> buffer;
        ASSERT_EQ(header.sample->ConvertToContiguousBuffer(buffer.Receive()), S_OK);
        const MediaFoundation::LockedBuffer locked(buffer);
        sensorData.assign(locked.Content().begin(), locked.Content().end());
    }
    const TemporaryFile file(".raw", sensorData);
    const Bytes rgb = RunTool(
        "ffmpeg -v error -filter_threads 1 -f rawvideo -pix_fmt bayer_rggb16le -s 128x96 -i " +
        file.Path() + " -sws_flags accurate_rnd -f rawvideo -pix_fmt rgb48le -");
    ASSERT_EQ(rgb.size(), 6u * kWidth * kHeight);
    const MFT::MediaFoundationUse use;
    MFCPUDebayer debayer;
    COM::Ref<IMFSample> developed;
    ASSERT_TRUE(debayer.Init(kWidth, kHeight));
    ASSERT_TRUE(debayer.Debayer(*header.sample, MediaFoundation::ProResRaw::kBp16, kWidth, kHeight,
                                developed, {}));
    COM::Ref<IMFMediaBuffer> buffer;
    ASSERT_EQ(developed->ConvertToContiguousBuffer(buffer.Receive()), S_OK);
    const MediaFoundation::LockedBuffer locked(buffer);
    const auto* const pixels = reinterpret_cast<const float*>(locked.Content().data());
    for (int y = 2; y < kHeight - 2; ++y)
        for (int x = 2; x < kWidth - 2; ++x)
            for (int color = 0; color < 3; ++color) {
                const float sample = SampleAt(picture, x, y, color);
                ASSERT_EQ(pixels[4 * (y * kWidth + x) + 2 - color], sample);
                uint16_t expected;
                std::memcpy(&expected, &rgb[size_t(6 * (y * kWidth + x) + 2 * color)], 2);
                ASSERT_NEAR(sample * 65520, expected, 1.01) << x << ", " << y;
            }
    card->Unregister();
}

TEST_F(MFDecoder, WhatCantWorkIsRefusedBeforehand) {
    const Bytes frame = RecordRamps();
    struct Case {
        const char* name;
        quonmediatypes::PixelFormat begun, format;
        int width, height;
        std::optional<Picture> output;
        CodecErrorType answer;
        bool hasGPU = true;
    };
    constexpr auto kLinear = kPixelFormat_BGxL;
    const Case kCases[] = {
        {"sensor data without a GPU",
         kBayered,
         kBayered,
         kWidth,
         kHeight,
         {},
         InvalidArgument,
         false},
        {"sensor data into a frame", kBayered, kBayered, kWidth, kHeight,
         Picture(kLinear, kWidth, kHeight), InvalidArgument},
        {"no frame", kLinear, kLinear, kWidth, kHeight, {}, InvalidArgument},
        {"8 bits", kLinear, kLinear, kWidth, kHeight, Picture(kPixelFormat_bgra, kWidth, kHeight),
         InvalidArgument},
        {"a smaller frame", kLinear, kLinear, kWidth, kHeight,
         Picture(kLinear, kWidth, kHeight - 1), InvalidArgument},
        {"another format", kPixelFormat_bgra, kPixelFormat_bgra, kWidth, kHeight,
         Picture(kPixelFormat_bgra, kWidth, kHeight), InvalidArgument},
        {"begun for sensor data", kBayered, kLinear, kWidth, kHeight,
         Picture(kLinear, kWidth, kHeight), BackEndFailed},
        {"no width", kLinear, kLinear, 0, kHeight, Picture(kLinear, kWidth, kHeight),
         InvalidArgument},
        {"negative height", kLinear, kLinear, kWidth, INT_MIN, Picture(kLinear, kWidth, kHeight),
         InvalidArgument},
    };
    quoncore::debug::SetAssertSink(
        [](const char*, int, const char*, const char*, std::string_view) {});
    for (const Case& one : kCases) {
        SCOPED_TRACE(one.name);
        Pelmora::ForceGPUAcceleration(one.hasGPU);
        ASSERT_EQ(Begin(one.begun), None);
        Calls::Reset();
        KPixHand output = one.output ? one.output->Handle() : nullptr;
        const KPixHand given = output;
        EXPECT_EQ(Decode(frame, one.width, one.height, one.format, output), one.answer);
        EXPECT_EQ(output, given);
        EXPECT_EQ(Calls::CallCount("RawDecoder.ProcessInput"), 0u);
        if (one.output) {
            EXPECT_TRUE(std::ranges::all_of(
                one.output->Contents(), [](uint8_t byte) { return byte == Picture::kUnwritten; }));
        }
    }
    quoncore::debug::SetAssertSink({});
    for (const auto& [width, height] : {std::pair{0, 96}, {3840, 0}, {-128, 96}, {128, INT_MIN}})
        EXPECT_EQ(Begin(kLinear, width, height), InvalidArgument);
    EXPECT_THAT(mTraces, HasSubstr("Error: BeginDecompression mWidth: 3840 mHeight: 0"));
    const Picture picture(kLinear, kWidth, kHeight);
    EXPECT_EQ(Decode(frame, picture), BackEndFailed); // a failed begin keeps no session
    EXPECT_EQ(Decode({}, picture), Failed);
}

// A frame larger than the picture has it in its first rows in memory, which are the lowest.
TEST_F(MFDecoder, NothingIsWrittenBesideThePicture) {
    ASSERT_EQ(Begin(kPixelFormat_BGxL), None);
    const Picture frame(kPixelFormat_BGxL, kWidth + 3, kHeight + 2);
    KPixHand output = frame.Handle();
    ASSERT_EQ(Decode(RecordRamps(), kWidth, kHeight, kPixelFormat_BGxL, output), None);
    EXPECT_NEAR(SampleAt(frame, 10, 2 + 20, 1), RampAt(10, 20, 1), 0.005f);
    for (int y = 0; y < frame.Height(); ++y) {
        const uint8_t* const row = frame.Row(y);
        EXPECT_TRUE(std::all_of(row + (y < 2 ? 0 : 16 * kWidth), row + 16 * frame.Width(),
                                [](uint8_t byte) { return byte == Picture::kUnwritten; }))
            << y;
    }
}

TEST_F(MFDecoder, FramesOfAnotherKindOrSizeAreRefused) {
    ASSERT_EQ(Begin(kPixelFormat_BGxL, kWidth, kHeight - 2), None);
    const Picture smaller(kPixelFormat_BGxL, kWidth, kHeight - 2);
    EXPECT_EQ(Decode(RecordRamps(), smaller), BackEndFailed);
    Bytes foreign(5000, 'x'); // nothing of ours
    EXPECT_EQ(Decode(foreign, smaller), BackEndFailed);
    EXPECT_THAT(mTraces, HasSubstr("ProcessOutput on Decoder failed "));
    EXPECT_THAT(mTraces, HasSubstr("comes from a camera that the system's decoder doesn't know"));
}

// Whichever call of the platform fails: a success means a picture, the next frame is right again,
// and nothing is left.
TEST_F(MFDecoder, EveryCallMayFail) {
    const Bytes frame = RecordRamps();
    const auto run = [&](const char* entry, uint64_t call) {
        Calls::Reset();
        if (entry)
            Calls::Fail(entry, {.call = call});
        const CodecErrorType begun = Begin(kPixelFormat_BGxL);
        int pictures = 0;
        for (const int step : {2, 1, 1}) {
            const Picture picture(kPixelFormat_BGxL, kWidth / step, kHeight / step);
            if (Decode(frame, picture) != None)
                continue;
            ++pictures;
            EXPECT_NEAR(SampleAt(picture, 10, 20, 0), RampAt(10, 20, 0, step), 0.005f);
        }
        mDecoder->EndDecompression();
        return std::pair(begun, pictures);
    };
    ASSERT_EQ(run(nullptr, 0), std::pair(None, 3));
    const std::map<std::string, uint64_t> calls = Calls::CallCounts();
    EXPECT_GT(calls.size(), 20u);
    for (const auto& [entry, count] : calls)
        for (uint64_t call = 1; call <= count; ++call) {
            SCOPED_TRACE(entry + " " + std::to_string(call));
            const auto [begun, pictures] = run(entry.c_str(), call);
            EXPECT_EQ(pictures >= 2, begun == None);
            // The start that a failed shutdown leaves is the platform's own.
            if (entry != "MFShutdown") {
                EXPECT_EQ(Calls::AliveCounts(), (std::map<std::string, int64_t>()));
            } else {
                EXPECT_EQ(MFShutdown(), S_OK);
            }
            ASSERT_FALSE(HasFailure());
        }
}

TEST_F(MFDecoder, EachSessionHasItsOwnStart) {
    const auto starts = [] { return Calls::AliveCount("Media Foundation start"); };
    auto other = MakeDecompressor(CodecType::ProResRAWHQ);
    ASSERT_EQ(other->BeginDecompression(kWidth, kHeight, kPixelFormat_BGrx, {}, {}), None);
    ASSERT_EQ(Begin(kPixelFormat_BGrx), None);
    ASSERT_EQ(Begin(kPixelFormat_BGrx), None);
    EXPECT_EQ(starts(), 2);
    mDecoder->EndDecompression();
    mDecoder->EndDecompression();
    EXPECT_EQ(starts(), 1);
    const Picture picture(kPixelFormat_BGrx, kWidth, kHeight);
    mDecoder = other;
    EXPECT_EQ(Decode(RecordRamps(), picture), None);
    mDecoder.reset();
    other.reset(); // without an end
    EXPECT_EQ(starts(), 0);
}
