/*
 * Decodes recorded frames through the host's codec interface and compares the floats that come out
 * with the expected colors, or checks that a refused frame leaves the picture untouched. The
 * fixture holds one decompressor that has already begun. A test passes it a recording's bytes with
 * the address of its description, which carries metadata and settings, and reads the answer from a
 * Picture. Calls counts what is asked of the SDKs and can make a call fail; its state is shared,
 * so it is reset before a test relies on it. The last two tests decode nothing and check the
 * helpers for platforms and aspect ratios.
 */
#include "ArriRaw/ArriRawUtils.h"
#include "CodecTest.h"
#include "Recording.h"
#include "Wendrix/GPURenderers.h"

#include <Calls/Calls.h>

#include <cmath>
#include <limits>

using namespace Wendrix;
using namespace quonmediatypes;
using ArriImageSdk::CameraSettings;

namespace {

// One step of a 12-bit code on a scale from 0 to 1, as 4095 is 2^12 - 1. The limit of 6 steps used
// below is about 0.0015, that of 2 steps about 0.0005.
constexpr double kStep = 1. / 4095;

class ArriRawCodec : public CodecTest {
protected:
    ArriRawCodec() {
        // Must come before Make, so that the counts a test reads start with its own decompressor.
        Calls::Reset();
        mDecompressor = Make();
    }

    // BeginDecompression has to precede the first frame: without it DecompressPixels answers
    // InvalidArgument, as the end of RefusesWhatDoesNotFit shows. Where this call may itself fail,
    // a test uses MakeDecompressor directly.
    std::shared_ptr<DecompressorBase> Make() {
        const auto decompressor = MakeDecompressor(CodecType::ArriRaw);
        EXPECT_EQ(decompressor->BeginDecompression(0, 0, {}, {}, {}), CodecErrorType::None);
        return decompressor;
    }

    // Hands back the codec's answer unjudged, for tests that expect a refusal; the overload below
    // insists on success. The description travels as a bare pointer with its size, so the
    // recording must live until the call returns.
    CodecErrorType Decode(const Recording& recording, const Picture& picture,
                          const PixelFormat& format = kPixelFormat_BGrx) {
        KPixHand handle = picture.Handle();
        return mDecompressor->DecompressPixels(
            recording.bytes.data(), recording.bytes.size(), picture.Width(), picture.Height(),
            format, handle,
            {.data = &recording.description, .size = sizeof(recording.description)});
    }
    // The size is that of the wanted picture, not of the recording, so a smaller one makes the
    // codec scale.
    Picture Decode(const Recording& recording, int width = kWidth, int height = kHeight) {
        const Picture picture(kPixelFormat_BGrx, width, height);
        EXPECT_EQ(Decode(recording, picture), CodecErrorType::None);
        return picture;
    }

    std::shared_ptr<DecompressorBase> mDecompressor;
};

// Counts x in pixels of four floats, which lie in the order B, G, R and a fourth, so red is at
// [2].
const float* PixelAt(const Picture& picture, int x, int y) {
    return reinterpret_cast<const float*>(picture.Row(y)) + 4 * x;
}

// Compares the whole buffer with its fill value, so a single changed byte is enough to make this
// false.
bool IsUnwritten(const Picture& picture) {
    return picture.Contents() == std::vector<uint8_t>(picture.Size(), Picture::kUnwritten);
}

// The largest error two pixels inside the edge.
template<typename Expected>
double LargestError(const Picture& picture, const Expected& expected) {
    double largest = 0;
    for (int y = 2; y < picture.Height() - 2; ++y)
        for (int x = 2; x < picture.Width() - 2; ++x) {
            // Positions are fractions of the size, taken at pixel centers, so one function of
            // expected colors serves pictures of any size: x = 2 in a width of 45 gives 2.5 / 45,
            // about 0.056.
            const auto rgb = expected((x + 0.5) / picture.Width(), (y + 0.5) / picture.Height());
            for (size_t i = 0; i < 3; ++i)
                largest =
                    std::max<double>(largest, std::abs(PixelAt(picture, x, y)[2 - i] - rgb[i]));
        }
    return largest;
}

} // namespace

// One decompressor takes the 18 combinations in turn and then a recording with odd sides, so it
// must change coding and size between frames without traces of the frame before.
TEST_F(ArriRawCodec, EveryCodingAndSize) {
    PixelFormats formats;
    EXPECT_EQ(mDecompressor->GetSupportedPixelFormats(formats), CodecErrorType::None);
    EXPECT_EQ(formats, PixelFormats{kPixelFormat_BGrx});
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::ArriRawCodec"), 10u);
    // kUncompressed12 stands first and last, so that the way back from a compressed coding is
    // tried too.
    for (const auto* camera :
         {&kUncompressed12, &kHde12, &kUncompressed13, &kHde12Reverse, &kHde13, &kUncompressed12})
        for (const auto& [width, height] :
             {std::pair{kWidth, kHeight}, {kWidth / 2, kHeight / 2}, {45, 23}}) {
            const Picture picture = Decode(Record(*camera), width, height);
            EXPECT_LT(LargestError(picture, ColorAt), 6 * kStep)
                << camera->coding << ", " << width << " x " << height;
            EXPECT_EQ(PixelAt(picture, 3, 3)[3], 0);
        }
    EXPECT_LT(LargestError(Decode(Record(kHde13, 161, 91), 161, 91), ColorAt), 6 * kStep);
}

// Decodes one recording again and again with a single setting changed. With the decoder's color
// space kept there is no conversion to Rec. 709, so the pictures are held against CodesAt.
TEST_F(ArriRawCodec, SettingsReachTheSDK) {
    Recording recording = Record({.exposureIndex = 400, .colorTemperature = 4000, .tint = 8});
    recording.description.settings.keepDecoderColorSpace = 1;
    const Picture recorded = Decode(recording);
    EXPECT_LT(LargestError(recorded, CodesAt), 2 * kStep);

    // Gives one sign each for red, green and blue, in that order, since i counts down through B,
    // G, R. "+=-" means more red, equal green and less blue than recorded. Differences below
    // 0.001, about 4 code steps, count as equal.
    const auto brighterChannels = [&](auto&& change) {
        Recording changed = recording;
        change(changed.description.settings);
        const Picture picture = Decode(changed);
        std::string channels;
        for (int i = 2; i >= 0; --i) {
            const float difference = PixelAt(picture, 50, 50)[i] - PixelAt(recorded, 50, 50)[i];
            channels += std::abs(difference) < 1e-3 ? '=' : difference > 0 ? '+' : '-';
        }
        return channels;
    };
    EXPECT_EQ(brighterChannels([](auto& settings) { settings.exposureIndex = 800; }), "+++");
    EXPECT_EQ(brighterChannels([](auto& settings) { settings.colorTemperature = 5000.9; }), "+=-");
    EXPECT_EQ(brighterChannels([](auto& settings) { settings.tint = 0; }), "=-=");
    // The control: without a change the signs must vanish, so those above come from the settings
    // alone.
    EXPECT_EQ(brighterChannels([](auto&) {}), "===");

    Recording mirrored = Record({.flip = ArriImageSdk::Metadata::FlipFlopMode::mustBeMirrored()});
    mirrored.description.settings.keepDecoderColorSpace = 1;
    // Mirroring turns the picture upside down: the row at y shows what belongs at 1 - y, while x
    // stays.
    EXPECT_LT(LargestError(Decode(mirrored), [](double x, double y) { return CodesAt(x, 1 - y); }),
              2 * kStep);
}

TEST_F(ArriRawCodec, AnyNumberInTheSettings) {
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    Recording recording = Record(kUncompressed12);
    for (const double number : {0., -1., 1e300, -1e300, kInfinity, -kInfinity, std::nan("")}) {
        recording.description.settings.tint = number;
        recording.description.settings.colorTemperature = number;
        // NaN > 0 is false, so NaN goes with zero and the negative numbers and gets 0; 1e300 and
        // infinity get UINT32_MAX.
        recording.description.settings.exposureIndex = number > 0 ? UINT32_MAX : 0;
        const Picture picture = Decode(recording);
        EXPECT_TRUE(std::isfinite(PixelAt(picture, 50, 50)[1])) << number;
    }
}

TEST_F(ArriRawCodec, CamerasWithoutFilterAreGrey) {
    const Picture picture = Decode(Record({.filter = RawCamera::ColorFilter::None}));
    const float* const pixel = PixelAt(picture, 20, 30);
    // Keeps a black picture from passing, as its channels would be equal too.
    EXPECT_GT(pixel[0], 0.1f);
    EXPECT_EQ(pixel[0], pixel[1]);
    EXPECT_EQ(pixel[0], pixel[2]);
    EXPECT_EQ(pixel[3], 0);
}

// Only the last chain is kept. Two equal frames, though recorded separately, need one. Half the
// size makes it 2, and the full size with another tint 3. The compressed frame makes 4, and the
// return to the first coding 5, since its chain is gone by then.
TEST_F(ArriRawCodec, KeepsTheChainOfEqualFrames) {
    const auto countChains = [] { return Calls::CallCount("ArriRawDecoder::makeFactory"); };
    Recording recording = Record(kUncompressed12);
    Decode(recording);
    Decode(Record(kUncompressed12));
    EXPECT_EQ(countChains(), 1u);
    Decode(recording, kWidth / 2, kHeight / 2);
    recording.description.settings.tint = 1;
    Decode(recording);
    EXPECT_EQ(countChains(), 3u);
    Decode(Record(kHde12));
    Decode(Record(kUncompressed12));
    EXPECT_EQ(countChains(), 5u);
}

TEST_F(ArriRawCodec, RefusesWhatDoesNotFit) {
    const Recording recording = Record(kHde12);
    const Picture picture(kPixelFormat_BGrx, kWidth, kHeight);
    // The cases share one picture, so it must still be unwritten after the last of them.
    const auto expectRefusal = [&](const Recording& frame, const PixelFormat& format) {
        EXPECT_EQ(Decode(frame, picture, format), CodecErrorType::InvalidArgument);
        EXPECT_TRUE(IsUnwritten(picture));
    };
    expectRefusal(recording, kPixelFormat_Bgrx);
    Recording changed = recording;
    changed.description.isValid = 0;
    expectRefusal(changed, kPixelFormat_BGrx);
    changed = recording;
    changed.description.metadata = nullptr;
    expectRefusal(changed, kPixelFormat_BGrx);
    changed = recording;
    changed.bytes.resize(changed.bytes.size() / 2);
    expectRefusal(changed, kPixelFormat_BGrx);
    changed = Record({.filter = RawCamera::ColorFilter::None});
    changed.description.isSingleChannel = 0; // there is only one
    expectRefusal(changed, kPixelFormat_BGrx);
    changed = recording;
    changed.description.isSingleChannel = 1; // there are three
    expectRefusal(changed, kPixelFormat_BGrx);
    // The bytes are those of the full picture here, so it is the metadata that disagree with them
    // and with the picture.
    for (const CameraSettings* camera : {&kUncompressed12, &kHde12}) {
        changed = Record(*camera); // metadata of a smaller picture
        changed.description.metadata =
            ArriImageSdk::DescribeFrame(kWidth / 2, kHeight / 2, *camera);
        expectRefusal(changed, kPixelFormat_BGrx);
    }
    changed = Record(kUncompressed12);
    changed.bytes.pop_back();
    expectRefusal(changed, kPixelFormat_BGrx);

    KPixHand handle = picture.Handle();
    EXPECT_EQ(mDecompressor->DecompressPixels(recording.bytes.data(), recording.bytes.size(),
                                              kWidth, kHeight, kPixelFormat_BGrx, handle, {}),
              CodecErrorType::InvalidArgument);
    // The same arguments succeed elsewhere; what is missing here is BeginDecompression.
    EXPECT_EQ(MakeDecompressor(CodecType::ArriRaw)
                  ->DecompressPixels(
                      recording.bytes.data(), recording.bytes.size(), kWidth, kHeight,
                      kPixelFormat_BGrx, handle,
                      {.data = &recording.description, .size = sizeof(recording.description)}),
              CodecErrorType::InvalidArgument);
}

// Each call of the SDKs fails once.
TEST_F(ArriRawCodec, EveryFailureIsReportedAndLeavesNothing) {
    const Recording recording = Record(kHde12);
    // The recording holds metadata of its own, so the rounds below compare with this count and not
    // with 0.
    const int64_t before = Calls::AliveCount("ARRI metadata");
    // The old decompressor goes before the reset, so that the counts cover one whole course:
    // making, beginning and a first frame.
    mDecompressor = nullptr;
    Calls::Reset();
    mDecompressor = Make();
    Decode(recording);
    const auto calls = Calls::CallCounts();
    // Guards against a loop that passes because it has nothing to do.
    EXPECT_GT(calls.size(), 10u);
    for (const auto& [entry, count] : calls)
        for (uint64_t call = 1; call <= std::min<uint64_t>(count, 3); ++call) {
            Calls::Reset();
            Calls::Fail(entry, {.call = call});
            mDecompressor = MakeDecompressor(CodecType::ArriRaw);
            const Picture picture(kPixelFormat_BGrx, kWidth, kHeight);
            if (mDecompressor->BeginDecompression(0, 0, {}, {}, {}) == CodecErrorType::None) {
                // Stays so if Decode throws a Result, which then counts as a failure and must
                // leave the picture unwritten as well.
                CodecErrorType answer = CodecErrorType::Exception;
                try {
                    answer = Decode(recording, picture);
                } catch (const ArriImageSdk::Result&) {
                }
                if (answer != CodecErrorType::None) {
                    EXPECT_TRUE(IsUnwritten(picture)) << entry;
                }
                // With the fault lifted, the same decompressor must decode the frame: a failure
                // may not leave it in a broken state.
                Calls::Reset();
                EXPECT_EQ(Decode(recording, picture), CodecErrorType::None) << entry << call;
            }
            // Has to go before the counts are read, since it keeps its chain between frames.
            mDecompressor = nullptr;
            EXPECT_EQ(Calls::AliveCount("ARRI memory block"), 0) << entry;
            EXPECT_EQ(Calls::AliveCount("HDE context"), 0) << entry;
            EXPECT_EQ(Calls::AliveCount("ARRI metadata"), before) << entry;
        }
}

TEST(ArriRawUtils, RenderersHavePlatforms) {
    using namespace ArriImageSdk::Platform;
    using ArriRawUtils::PlatformIdFromGpuGuid;
    EXPECT_EQ(PlatformIdFromGpuGuid(kRenderer_Metal), Metal::platformId());
    EXPECT_EQ(PlatformIdFromGpuGuid(kRenderer_CUDA), Cuda::platformId());
    EXPECT_EQ(PlatformIdFromGpuGuid(kRenderer_OpenCL), OpenCl::platformId());
    // Renderers without a platform of their own, a default Guid among them, fall back to the CPU.
    for (const auto& renderer : {kRenderer_Fourth, kRenderer_Software, quoncore::utility::Guid()})
        EXPECT_EQ(PlatformIdFromGpuGuid(renderer), Cpu::platformId());
}

// A display size given by the caller decides the shape, and 0 x 0 falls back to the recorded
// picture: 2880 x 2160 is 4:3. A recorded aspect of 8:3 on it means pixels twice as wide as high,
// so 1920 x 1080 becomes 16/9 * 2 = 32/9.
TEST(ArriRawUtils, AspectFollowsThePicture) {
    using ArriImageSdk::Types::Rational;
    const auto picture = ArriImageSdk::DescribeFrame(2880, 2160)->clone();
    EXPECT_EQ(ArriRawUtils::ReadDisplayAspect(*picture, 1920, 1080), Rational(16, 9));
    EXPECT_EQ(ArriRawUtils::ReadDisplayAspect(*picture, 0, 0), Rational(4, 3));
    picture->setProperty("aspectRatio", ArriImageSdk::Metadata::makePropertyValue(Rational(8, 3)));
    EXPECT_EQ(ArriRawUtils::ReadDisplayAspect(*picture, 0, 0), Rational(8, 3)); // pixels 2:1
    EXPECT_EQ(ArriRawUtils::ReadDisplayAspect(*picture, 1920, 1080), Rational(32, 9));
    for (const int64_t damaged : {INT64_MIN, INT64_MAX}) {
        picture->setProperty("aspectRatio",
                             ArriImageSdk::Metadata::makePropertyValue(Rational(damaged, 1)));
        // A denominator of 0 is the mark of an aspect that can't be worked out; callers have to
        // look for it before they divide.
        EXPECT_EQ(ArriRawUtils::ReadDisplayAspect(*picture, 1920, 1080).denominator(), 0);
    }
}
