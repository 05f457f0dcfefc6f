#include "CameraWitness.h"
#include "FailureTraces.h"
#include "Recording.h"

#include <Calls/Calls.h>
#include <Pelmora/Pelmora.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace CanonRawSettings;
using quoncore::utility::Guid;

namespace {

constexpr Guid kRenderers[] = {Guid(), kRenderer_CUDA, kRenderer_OpenCL};

// R, G, B from 0 to 1.
std::array<double, 3> ColorOf(const Picture& picture, int x, int y) {
    const uint8_t* const row = picture.Row(y);
    const auto read = [&]<typename Sample>(Sample, std::array<int, 3> places, double white) {
        std::array<double, 3> rgb;
        for (int i = 0; i < 3; ++i) {
            Sample sample;
            std::memcpy(&sample, row + (4 * x + places[i]) * sizeof(sample), sizeof(sample));
            rgb[i] = double(sample) / white;
        }
        return rgb;
    };
    if (picture.Format() == kPixelFormat_Xrgb)
        return read(uint16_t(), {1, 2, 3}, 32768);
    if (picture.Format() == kPixelFormat_BGrx)
        return read(float(), {2, 1, 0}, 1);
    return read(uint8_t(), {2, 1, 0}, 255);
}

using Expectation = std::array<float, 3> (*)(double x, double y);

std::array<float, 3> Rec709At(double x, double y) {
    auto rgb = LightAt(x, y);
    std::ranges::transform(rgb, rgb.begin(), CameraWitness::EncodeRec709);
    return rgb;
}

// Two pixels inside the edge.
double LargestError(const Picture& picture, const Recording& recording, int scale,
                    const auto& expected) {
    double largest = 0;
    for (int y = 2; y < picture.Height() - 2; ++y)
        for (int x = 2; x < picture.Width() - 2; ++x) {
            const auto rgb = ColorOf(picture, x, y);
            const auto right =
                expected((x + 0.5) * scale / recording.width, (y + 0.5) * scale / recording.height);
            for (int i = 0; i < 3; ++i)
                largest = std::max(largest, std::abs(rgb[i] - right[i]));
        }
    return largest;
}

bool IsUnwritten(const Picture& picture) {
    return std::ranges::all_of(picture.Contents(),
                               [](uint8_t byte) { return byte == Picture::kUnwritten; });
}

using CanonRawCodec = CanonRawTest;

} // namespace

TEST_F(CanonRawCodec, PicturesOfEverySizeFormatAndDevice) {
    for (const auto& renderer : kRenderers) {
        const Card card(renderer, 16);
        ASSERT_EQ(Begin(renderer), CodecErrorType::None);
        for (const auto& [width, height] : {std::pair{200, 136}, {203, 139}, {206, 142}}) {
            const Recording recording(width, height);
            for (const int scale : {1, 2, 4})
                for (const auto& format :
                     {kPixelFormat_Xrgb, kPixelFormat_bgrx, kPixelFormat_BGrx}) {
                    const Picture picture(format, width / scale, height / scale);
                    ASSERT_EQ(Decode(recording, picture), CodecErrorType::None);
                    const double limit = format == kPixelFormat_bgrx ? 1 / 255. : 6 / 4095.;
                    EXPECT_LE(LargestError(picture, recording, scale, Rec709At), limit)
                        << format << " " << picture.Width() << " x " << picture.Height();
                }
        }
        const bool isGPU = renderer != Guid();
        EXPECT_EQ(mRuntime->State().mode != CRM_DEVICE_CPU, isGPU);
        if (isGPU) {
            EXPECT_EQ(card.Device()->GetAllocatedMemory(), 0u);
        }
        End();
    }
}

TEST_F(CanonRawCodec, ColorsAsTheSettingsSay) {
    ASSERT_EQ(Begin(), CodecErrorType::None);
    Recording recording(160, 120);
    const Picture words(kPixelFormat_Xrgb, 160, 120), floats(kPixelFormat_BGrx, 160, 120);
    for (const Picture& picture : {words, floats}) {
        recording.settings.colorSpace = ColorSpace::CinemaGamut;
        recording.settings.gamma = Gamma::CanonLog2;
        ASSERT_EQ(Decode(recording, picture), CodecErrorType::None);
        EXPECT_LE(LargestError(picture, recording, 1, CodesAt), 2 / 4095.);
    }
    // Without settings, or those of another version, frames come in Canon Log 2 and Rec. 709.
    recording.settings.colorSpace = ColorSpace::Rec709;
    ASSERT_EQ(Decode(recording, words), CodecErrorType::None);
    const Bytes expected = words.Contents();
    recording.settings.gamma = Gamma::ST2084;
    recording.settings.version = 1;
    for (const PerFrameSettings& settings :
         {recording.FrameSettings(), PerFrameSettings{.metadata = &recording.frameMetadata}}) {
        const Picture picture(kPixelFormat_Xrgb, 160, 120);
        ASSERT_EQ(Decode(recording, picture, settings), CodecErrorType::None);
        EXPECT_EQ(picture.Contents(), expected);
    }
}

TEST_F(CanonRawCodec, FloatsKeepTheLightAboveWhite) {
    ASSERT_EQ(Begin(), CodecErrorType::None);
    Recording recording(160, 120);
    recording.settings.adjustment2 = 4;
    const Picture floats(kPixelFormat_BGrx, 160, 120), words(kPixelFormat_Xrgb, 160, 120);
    ASSERT_EQ(Decode(recording, floats), CodecErrorType::None);
    ASSERT_EQ(Decode(recording, words), CodecErrorType::None);
    EXPECT_EQ(ColorOf(words, 150, 110)[0], 1);
    EXPECT_GT(ColorOf(floats, 150, 110)[0], 1.2);
    const auto expected = [](double x, double y) {
        auto rgb = LightAt(x, y, 4);
        std::ranges::transform(rgb, rgb.begin(), CameraWitness::EncodeRec709);
        return rgb;
    };
    EXPECT_LE(LargestError(floats, recording, 1, expected), 0.01);
}

TEST_F(CanonRawCodec, OnOpenCLOnlyWhereTheHostWantsIt) {
    const Card card(kRenderer_OpenCL);
    quonappsupport::feature::SetFeatureEnabled(kOpenCLFeature, false);
    ASSERT_EQ(Begin(kRenderer_OpenCL), CodecErrorType::None);
    EXPECT_EQ(mRuntime->State().mode, CRM_DEVICE_CPU);
    quonappsupport::feature::SetFeatureEnabled(kOpenCLFeature, true);
    EXPECT_EQ(BeginAgain(kRenderer_OpenCL), CodecErrorType::None);
    EXPECT_EQ(mRuntime->State().mode, CRM_DEVICE_CPU) << "the first renderer decides";
}

TEST_F(CanonRawCodec, WithoutACardOrItsMemoryInSoftware) {
    const Recording recording(160, 120);
    const auto decode = [&] {
        const Picture picture(kPixelFormat_Xrgb, 160, 120);
        EXPECT_EQ(Decode(recording, picture), CodecErrorType::None);
        return picture.Contents();
    };
    ASSERT_EQ(Begin(kRenderer_CUDA), CodecErrorType::None) << "no card";
    const Bytes expected = decode();
    const Card card(kRenderer_CUDA);
    ASSERT_EQ(Begin(kRenderer_CUDA), CodecErrorType::None);
    for (const int calls : {0, 1}) {
        card.Device()->Fail(Dravik::DeviceCall::Allocate, calls);
        EXPECT_EQ(decode(), expected);
    }
    Pelmora::ForceGPUAcceleration(false); // the user switched it off meanwhile
    EXPECT_EQ(decode(), expected);
    Pelmora::ForceGPUAcceleration({});
    const auto other = Dravik::SoftwareDevice::Register({.index = 1});
    card.Device()->SetUsable(false);
    EXPECT_EQ(mRuntime->FindDebayerDevice(), nullptr) << "the SDK runs on the first card";
    EXPECT_EQ(decode(), expected);
    other->Unregister();
    const Card returned(kRenderer_CUDA);
    EXPECT_EQ(mRuntime->FindDebayerDevice(), returned.Device());
    EXPECT_EQ(decode(), expected);
    End();
}

TEST_F(CanonRawCodec, RefusesWhatItCantServe) {
    const Recording recording(160, 120);
    const Picture right(kPixelFormat_Xrgb, 160, 120);
    mRuntime.emplace();
    mDecompressor = std::make_shared<CanonRawDecompressor>(*mRuntime);
    EXPECT_EQ(Decode(recording, right), CodecErrorType::Failed) << "before the beginning";
    ASSERT_EQ(Begin(), CodecErrorType::None);

    const auto expectRefusal = [&](const Recording& damaged, const Picture& picture,
                                   const char* what) {
        EXPECT_EQ(Decode(damaged, picture), CodecErrorType::InvalidArgument) << what;
        EXPECT_TRUE(IsUnwritten(picture)) << what;
    };
    expectRefusal(recording, {kPixelFormat_xrgb, 160, 120}, "format");
    expectRefusal(recording, {kPixelFormat_Xrgb, 160, 60}, "half the height alone");
    expectRefusal(recording, {kPixelFormat_Xrgb, 159, 120}, "width");
    expectRefusal(recording, {kPixelFormat_Xrgb, 20, 15}, "an eighth");

    FailureTraces traces;
    for (Memory Recording::*part :
         {&Recording::clip1, &Recording::clip2, &Recording::frameMetadata})
        for (const Memory& metadata : {Memory(), ToMemory({}), ToMemory(Bytes(200))}) {
            Recording damaged = recording;
            damaged.*part = metadata;
            expectRefusal(damaged, right, "metadata");
            EXPECT_THAT(traces.Take(),
                        testing::ElementsAre("Cannot decode: invalid CanonRaw metadata\r\n"));
        }

    EXPECT_EQ(Decode(recording, right), CodecErrorType::None);
    KPixHand pixels = right.Handle(), none = nullptr;
    const auto decompress = [&](const void* data, int width, int height, KPixHand& target) {
        return mDecompressor->DecompressPixels(data, recording.frame.size(), width, height,
                                               kPixelFormat_Xrgb, target,
                                               recording.FrameSettings());
    };
    EXPECT_EQ(decompress(nullptr, 160, 120, pixels), CodecErrorType::InvalidArgument);
    EXPECT_EQ(decompress(recording.frame.data(), 160, 120, none), CodecErrorType::InvalidArgument);
    EXPECT_EQ(decompress(recording.frame.data(), INT_MIN, -120, pixels),
              CodecErrorType::InvalidArgument);
}

TEST_F(CanonRawCodec, SharedContextsOfOthers) {
    const Recording recording(160, 120);
    ASSERT_EQ(Begin(), CodecErrorType::None);
    EXPECT_TRUE(mDecompressor->SupportsSharedContext());
    EXPECT_EQ(mDecompressor->SetSharedContext(recording.SharedContext()), CodecErrorType::None);
    for (const Memory& context : {Memory(), ToMemory({}), ToMemory(Bytes(16)), ToMemory(Bytes(17))})
        EXPECT_EQ(mDecompressor->SetSharedContext(context), CodecErrorType::Failed);
    EXPECT_EQ(mDecompressor->SetSharedContext(std::make_shared<CanonRawDecompressor>(*mRuntime)),
              CodecErrorType::Failed);
    const Picture picture(kPixelFormat_Xrgb, 160, 120);
    KPixHand pixels = picture.Handle();
    EXPECT_EQ(mDecompressor->DecompressPixels(recording.frame.data(), recording.frame.size(), 160,
                                              120, kPixelFormat_Xrgb, pixels,
                                              recording.FrameSettings()),
              CodecErrorType::None)
        << "what was there stays";
}

// Whatever fails, the host gets the right picture or none.
TEST_F(CanonRawCodec, EveryCallFailsOnce) {
    const Recording recording(160, 120);
    for (const auto& renderer : kRenderers) {
        const Card card(renderer);
        Calls::Reset();
        ASSERT_EQ(Begin(renderer), CodecErrorType::None);
        const Picture right(kPixelFormat_BGrx, 160, 120);
        ASSERT_EQ(Decode(recording, right), CodecErrorType::None);
        const auto calls = Calls::CallCounts();
        End();
        for (const auto& [entry, count] : calls)
            for (uint64_t call = 1; call <= count; ++call) {
                Calls::Reset();
                Calls::Fail(entry, {.call = call});
                const CodecErrorType begun = Begin(renderer);
                EXPECT_EQ(BeginAgain(renderer), begun) << entry;
                const Picture picture(kPixelFormat_BGrx, 160, 120);
                const CodecErrorType answer = Decode(recording, picture);
                if (answer == CodecErrorType::None) {
                    EXPECT_EQ(picture.Contents(), right.Contents()) << entry << " " << call;
                } else {
                    EXPECT_TRUE(IsUnwritten(picture)) << entry << " " << call;
                }
                if (begun != CodecErrorType::None) {
                    EXPECT_EQ(answer, CodecErrorType::Failed) << entry << " " << call;
                }
                End();
            }
        if (card.Device()) {
            ASSERT_EQ(Begin(renderer), CodecErrorType::None);
            card.Device()->Fail(Dravik::DeviceCall::Map);
            const Picture picture(kPixelFormat_BGrx, 160, 120);
            EXPECT_EQ(Decode(recording, picture), CodecErrorType::Failed);
            EXPECT_TRUE(IsUnwritten(picture));
            End();
        }
    }
}

TEST_F(CanonRawCodec, ComesFromTheFactory) {
    const auto decompressor = MakeDecompressor(CodecType::CanonRaw);
    ASSERT_TRUE(decompressor);
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::CanonRawCodec"), 10u);
    PixelFormats formats;
    EXPECT_EQ(decompressor->GetSupportedPixelFormats(formats), CodecErrorType::None);
    EXPECT_EQ(formats, PixelFormats{kPixelFormat_Xrgb});
}
