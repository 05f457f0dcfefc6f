// What every decompressor owes its host when a frame is damaged: no memory but the picture's is
// written, none but the frame's is read, and a success means a picture.
#include "CodecTest.h"

extern "C" {
#include <libavutil/log.h>
}

#include <climits>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 36, kHeight = 20, kGuard = 5; // columns to the right of the picture

struct Kind {
    const char* name;
    CodecType type;
    PixelFormat format;
    const char* encoder;
    int depth = 0;
    bool hasDeltaFrames = false;
};

const Kind kKinds[] = {
    {"Hap", CodecType::Hap, kPixelFormat_bgra, "-c:v hap -format hap_q -chunks 2"},
    {"Animation24", CodecType::Animation, kPixelFormat_argb, "-pix_fmt rgb24 -c:v qtrle", 24},
    {"Animation32", CodecType::Animation, kPixelFormat_argb, "-pix_fmt argb -c:v qtrle", 32},
    {"AnimationDelta", CodecType::Animation, kPixelFormat_argb, "-pix_fmt rgb24 -c:v qtrle", 24,
     true},
    {"JPEG", CodecType::JPEG, kPixelFormat_bgrx, "-pix_fmt yuvj420p -c:v mjpeg -q:v 2"},
    {"JPEGVideoRange", CodecType::JPEG, kPixelFormat_vuyx, "-pix_fmt yuvj444p -c:v mjpeg -q:v 2"},
    {"PNG", CodecType::PNG, kPixelFormat_bgra, "-pix_fmt rgba -c:v png"},
    {"PNGDeep", CodecType::PNG, kPixelFormat_BgrA, "-pix_fmt rgb48be -flags +ildct -c:v png"},
};

class DamagedFrames : public CodecTest, public testing::WithParamInterface<Kind> {
protected:
    void SetUp() override {
        av_log_set_level(AV_LOG_QUIET); // it finds more damage than a log can hold
        const Kind& kind = GetParam();
        mFrame = RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=36x20,format=rgba -frames:v 1 " +
                         std::string(kind.encoder) + " -f rawvideo -");
        mDecompressor = MakeDecompressor(kind.type);
        quoncore::proplist::PropList parameters;
        parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(kind.depth));
        parameters.SetValue("DecoderParameter_HasDeltaFrames", kind.hasDeltaFrames);
        ASSERT_EQ(mDecompressor->BeginDecompression(kWidth, kHeight, kind.format, {}, parameters),
                  CodecErrorType::None);
        ASSERT_TRUE(Decodes(mFrame));
    }

    bool Decodes(const Bytes& frame, int width = kWidth, int height = kHeight) {
        const PixelFormat& format = GetParam().format;
        const HostPixels pixels(format, kWidth + kGuard, kHeight);
        const Bytes exact = frame; // so that a sanitizer sees what is read behind it
        KPixHand handle = pixels.Handle();
        const bool succeeds =
            mDecompressor->DecompressPixelsWithSettings(exact.data(), exact.size(), width, height,
                                                        format, handle, {}) == CodecErrorType::None;

        const size_t pixelBytes = GetBytesPerPixel(format);
        const Bytes untouched(pixelBytes * (kWidth + kGuard), 0xCD);
        bool isChanged = false;
        for (int y = 0; y < kHeight; ++y) {
            const uint8_t* const guard = pixels.Row(y) + pixelBytes * kWidth;
            EXPECT_EQ(std::memcmp(guard, untouched.data(), pixelBytes * kGuard), 0) << y;
            isChanged |= std::memcmp(pixels.Row(y), untouched.data(), pixelBytes * kWidth) != 0;
        }
        EXPECT_TRUE(isChanged || !succeeds) << "a success without a picture";
        return succeeds;
    }

    Bytes mFrame;
    std::shared_ptr<DecompressorBase> mDecompressor;
};

} // namespace

TEST_P(DamagedFrames, CutAnywhere) {
    for (size_t size = 0; size < mFrame.size(); size += size < 200 ? 1 : 37) {
        Decodes({mFrame.begin(), mFrame.begin() + long(size)});
        ASSERT_FALSE(HasFailure()) << "cut to " << size;
    }
}

TEST_P(DamagedFrames, EveryFieldOfTheHeaders) {
    const size_t headers = std::min<size_t>(mFrame.size() - 4, 200);
    for (size_t position = 0; position < headers; ++position)
        for (const size_t bytes : {1, 2, 4}) {
            const auto expectSound = [&](const char* value, const Bytes& damaged) {
                Decodes(damaged);
                ASSERT_FALSE(HasFailure()) << bytes << " bytes at " << position << ": " << value;
            };
            Bytes damaged = mFrame;
            const auto field = damaged.begin() + long(position), end = field + long(bytes);
            std::fill(field, end, 0);
            expectSound("0", damaged);
            end[-1] = 1;
            expectSound("1", damaged);
            std::fill(field, end, 0xFF);
            expectSound("all ones", damaged);
            damaged = mFrame;
            ++damaged[position + bytes - 1];
            expectSound("larger by one", damaged);
        }
}

TEST_P(DamagedFrames, AnyBytes) {
    std::mt19937 random(7);
    for (int round = 0; round < 3000; ++round) {
        Bytes damaged = mFrame;
        for (int changes = 1 + int(random() % 4); changes > 0; --changes)
            damaged[random() % damaged.size()] = uint8_t(random());
        Decodes(damaged);
        ASSERT_FALSE(HasFailure()) << "round " << round;
    }
}

TEST_P(DamagedFrames, PicturesOfNoOrAnySize) {
    for (const auto& [width, height] : {std::pair{0, kHeight},
                                        {kWidth, 0},
                                        {-kWidth, kHeight},
                                        {kWidth, -kHeight},
                                        {INT_MIN, INT_MIN},
                                        {1, 1},
                                        {kWidth, INT_MAX}})
        Decodes(mFrame, width, height);
}

INSTANTIATE_TEST_SUITE_P(Codecs, DamagedFrames, testing::ValuesIn(kKinds),
                         [](const auto& test) { return std::string(test.param.name); });

using DemoCodec = CodecTest;

TEST_F(DemoCodec, TakesOnlyFramesThatFit) {
    const auto decompressor = MakeDecompressor(CodecType::Demo);
    const HostPixels pixels(kPixelFormat_bgra, 8, 4);
    const Bytes before = pixels.Contents();
    for (const size_t size : {size_t(0), pixels.Size() + 1})
        EXPECT_EQ(Decompress(*decompressor, Bytes(size), 8, 4, kPixelFormat_bgra, pixels),
                  CodecErrorType::InvalidArgument);
    EXPECT_EQ(pixels.Contents(), before);
    EXPECT_EQ(Decompress(*decompressor, Bytes(pixels.Size()), 8, 4, kPixelFormat_bgra, pixels),
              CodecErrorType::None);
    EXPECT_EQ(pixels.Contents(), Bytes(pixels.Size()));
}
