#include "CodecTest.h"
#include "FailureTraces.h"

#include <quoncore/modules.h>
#include <Samples/FFmpegCodec.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <random>

using namespace Samples;
using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 301, kHeight = 9;

// Runs and literals of every length, some pixels that differ in alpha alone.
Picture DrawRuns(uint32_t seed) {
    Picture pixels(kPixelFormat_argb, kWidth, kHeight);
    std::mt19937 random(seed);
    for (int y = 0; y < kHeight; ++y) {
        uint32_t color = random();
        for (int x = 0, left = 0; x < kWidth; ++x, --left) {
            if (left <= 0) {
                left = y == 0 ? kWidth : random() % 4 ? 1 : int(random() % 200);
                color = random() % 5 ? random() : color ^ 0x80; // the lowest byte is alpha
            }
            std::memcpy(pixels.Row(y) + 4 * x, &color, 4);
        }
    }
    return pixels;
}

// A picture's pixels as FFmpeg has them, from some row on.
Bytes TopDown(const Picture& pixels, int depth, int firstRow = 0) {
    Bytes rows;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const uint8_t* pixel = pixels.Row(firstRow + y) + 4 * x;
            rows.insert(rows.end(), pixel + (depth == 24), pixel + 4);
        }
    return rows;
}

// FFmpeg's coder and decoder, on unpadded rows of 'argb' or of red, green and blue.
FFmpegBridge::PictureView ViewRows(const Bytes& rows, int depth) {
    using namespace FFmpegBridge;
    constexpr PictureFormat kRGB{SampleOrder::RGB, FFmpegBridge::ChromaSampling::Full444, 8, true};
    return LayOutPicture(depth == 32 ? kARGB : kRGB, kWidth, kHeight,
                         const_cast<uint8_t*>(rows.data()));
}

class FFmpegCoder {
public:
    FFmpegCoder(int depth, int keyFrameInterval) : mDepth(depth) {
        std::string reason;
        mEncoder = FFmpegBridge::PictureEncoder::Open(
            {.codec = "qtrle",
             .pixelFormat = depth == 32 ? "argb" : "rgb24",
             .width = kWidth,
             .height = kHeight,
             .options = {{"g", std::to_string(keyFrameInterval)}}},
            reason);
        EXPECT_TRUE(mEncoder) << reason;
    }
    Bytes Encode(const Bytes& rows) { return mEncoder->Encode(ViewRows(rows, mDepth)); }

private:
    int mDepth;
    std::unique_ptr<FFmpegBridge::PictureEncoder> mEncoder;
};

Bytes DecodeByFFmpeg(const Bytes& frame, int depth) {
    const auto decoded =
        FFmpegDecoder(
            {.codec = "qtrle", .width = kWidth, .height = kHeight, .bitsPerSample = depth})
            .Decode(frame);
    Bytes rows(size_t(kWidth) * kHeight * size_t(depth / 8));
    const FFmpegBridge::PictureView target = ViewRows(rows, depth);
    EXPECT_EQ(decoded.view.format, target.format);
    for (int y = 0; y < kHeight; ++y)
        std::memcpy(rows.data() + target.rowSteps[0] * y,
                    decoded.view.planes[0] + decoded.view.rowSteps[0] * y,
                    size_t(target.rowSteps[0]));
    return rows;
}

class AnimationCodec : public CodecTest {
protected:
    // Answers the decompressor's result; the picture is 'argb', as the host stores it.
    CodecErrorType Begin(int depth, bool hasDeltaFrames) {
        mDecompressor = MakeDecompressor(CodecType::Animation);
        quoncore::proplist::PropList parameters;
        parameters.SetValue("kDecoderParameter_VideoBitDepth", uint16_t(depth));
        parameters.SetValue("DecoderParameter_HasDeltaFrames", hasDeltaFrames);
        return mDecompressor->BeginDecompression(kWidth, kHeight, kPixelFormat_argb, {},
                                                 parameters);
    }
    CodecErrorType Decode(const Bytes& frame, const Picture& pixels) {
        return Decompress(*mDecompressor, frame, kWidth, kHeight, kPixelFormat_argb, pixels);
    }

    std::shared_ptr<DecompressorBase> mDecompressor;
};

} // namespace

TEST_F(AnimationCodec, RegistersItself) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::AnimationCodec"), 4u);
}

TEST_F(AnimationCodec, OtherProgramsReadItsFrames) {
    for (const int depth : {24, 32}) {
        SCOPED_TRACE(depth);
        const auto compressor = MakeCompressor(CodecType::Animation);
        compressor->BeginCompression(kWidth, kHeight, depth == 32, 0, kPixelFormat_argb, {});
        for (uint32_t seed = 0; seed < 20; ++seed) {
            const Picture pixels = DrawRuns(seed);
            const Bytes frame = Compress(*compressor, pixels);
            EXPECT_EQ(DecodeByFFmpeg(frame, depth), TopDown(pixels, depth));

            ASSERT_EQ(Begin(depth, false), CodecErrorType::None);
            const Picture back(kPixelFormat_argb, kWidth, kHeight);
            EXPECT_EQ(Decode(frame, back), CodecErrorType::None);
            EXPECT_EQ(TopDown(back, depth), TopDown(pixels, depth));
            EXPECT_EQ(back.Row(0)[0], depth == 32 ? pixels.Row(0)[0] : 255);
        }
    }
}

TEST_F(AnimationCodec, CodesRunsAndLiteralsAsShortAsTheyAre) {
    constexpr int kRow = 300;
    const Picture pixels(kPixelFormat_argb, kRow, 1, 7);
    const auto compressor = MakeCompressor(CodecType::Animation);
    compressor->BeginCompression(kRow, 1, false, 0, kPixelFormat_argb, {});
    EXPECT_THAT(Compress(*compressor, pixels),
                testing::ElementsAre(0x40, 0, 0, 21, 0, 0, 1, 0x80, 7, 7, 7, 0x80, 7, 7, 7, 0xD4, 7,
                                     7, 7, 0xFF, 0));
}

TEST_F(AnimationCodec, CodesNoOtherFormatAsIfItWereARGB) {
    const auto compressor = MakeCompressor(CodecType::Animation);
    const Picture pixels(kPixelFormat_bgra, kWidth, kHeight);
    compressor->BeginCompression(kWidth, kHeight, true, 0, kPixelFormat_bgra, {});
    EXPECT_EQ(Compress(*compressor, pixels), Bytes());
    compressor->BeginCompression(kWidth, kHeight, true, 0, {}, {});
    EXPECT_NE(Compress(*compressor, pixels), Bytes());
}

TEST_F(AnimationCodec, ReadsStreamsOfOtherProgramsWithAndWithoutDeltaFrames) {
    struct {
        int depth;
        int keyFrameInterval;
    } const cases[] = {{24, 1}, {32, 1}, {24, 12}, {32, 12}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.depth << ", key frame every " << c.keyFrameInterval);
        FFmpegCoder encoder(c.depth, c.keyFrameInterval);
        ASSERT_EQ(Begin(c.depth, c.keyFrameInterval > 1), CodecErrorType::None);
        for (int i = 0; i < 15; ++i) {
            // Moving and still: a still picture makes an almost empty delta frame.
            const Picture source = DrawRuns(uint32_t(i / 3));
            const Bytes expected = TopDown(source, c.depth);
            const Bytes frame = encoder.Encode(expected);
            const Picture pixels(kPixelFormat_argb, kWidth, kHeight);
            ASSERT_EQ(Decode(frame, pixels), CodecErrorType::None) << i;
            EXPECT_EQ(TopDown(pixels, c.depth), expected) << i;
        }
    }
}

TEST_F(AnimationCodec, HonoursLineRangesAndSkips) {
    ASSERT_EQ(Begin(24, false), CodecErrorType::None);
    const Picture pixels(kPixelFormat_argb, kWidth, kHeight, 0x11);
    const Bytes before = pixels.Contents();
    // Lines 2 and 3. The first: two pixels stay, one is new, two more stay, two are new.
    const Bytes frame = {0, 0, 0, 34, 0,    8, 0, 2, 0,    0, 0, 2, 0, 0, 3,    1, 9,
                         8, 7, 0, 3,  0xFE, 6, 5, 4, 0xFF, 1, 1, 3, 2, 1, 0xFF, 0, 0};
    EXPECT_EQ(Decode(frame, pixels), CodecErrorType::None);
    EXPECT_THAT(std::vector<int>(pixels.Row(2) + 8, pixels.Row(2) + 28),
                testing::ElementsAre(255, 9, 8, 7, 17, 17, 17, 17, 17, 17, 17, 17, 255, 6, 5, 4,
                                     255, 6, 5, 4));
    EXPECT_EQ(pixels.Row(3)[1], 3);
    std::fill_n(pixels.Row(2), 4 * kWidth, 0x11);
    std::fill_n(pixels.Row(3), 4 * kWidth, 0x11);
    EXPECT_EQ(pixels.Contents(), before);
}

TEST_F(AnimationCodec, DamagedFramesAreFailuresAndStayInTheirRows) {
    struct {
        const char* name;
        Bytes frame;
    } const cases[] = {
        {"size below 8", {0x40, 0, 0, 7, 0, 0, 0, 0}},
        {"cut before the lines", {0, 0, 0, 8, 0, 0}},
        {"range without lines", {0, 0, 0, 15, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {"end before the first line", {0, 0, 0, 8, 0, 0, 0, 0}},
        {"range below the picture",
         {0, 0, 0, 27, 0, 8, 0, 8, 0, 0, 0, 2, 0, 0, 1, 1, 5, 5, 5, 0xFF, 1, 1, 5, 5, 5, 0xFF, 0}},
        {"negative skip", {0, 0, 0, 8, 0, 0, 0x80, 0xFF}},
        {"cut literal", {0, 0, 0, 12, 0, 0, 1, 2, 9, 9, 9, 9, 9}},
        {"run past the row",
         {0, 0, 0, 20, 0, 0, 1, 0x80, 1, 1, 1, 0x80, 1, 1, 1, 0x80, 1, 1, 1, 0xFF}},
        {"skip past the row",
         {0, 0, 0, 20, 0, 0, 127, 0, 127, 0, 127, 1, 1, 1, 1, 0xFF, 1, 0xFF, 1, 0xFF}},
    };
    FailureTraces traces;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ASSERT_EQ(Begin(24, false), CodecErrorType::None);
        const Picture pixels(kPixelFormat_argb, kWidth, kHeight, 0x11);
        EXPECT_EQ(Decode(c.frame, pixels), CodecErrorType::Failed);
        EXPECT_EQ(pixels.Row(1)[0], 0x11);
        EXPECT_THAT(traces.Take(), testing::SizeIs(1));
    }
    const Picture small(kPixelFormat_argb, kWidth, kHeight - 1);
    EXPECT_EQ(Decode(cases[6].frame, small), CodecErrorType::InvalidArgument);
    EXPECT_EQ(Decode({}, small), CodecErrorType::InvalidArgument);
    EXPECT_EQ(Begin(16, false), CodecErrorType::None);
    EXPECT_EQ(Decode(cases[6].frame, Picture(kPixelFormat_argb, kWidth, kHeight)),
              CodecErrorType::InvalidArgument);
}

TEST_F(AnimationCodec, CutFramesOfDeltaStreamsChangeNothing) {
    FFmpegCoder encoder(24, 12);
    ASSERT_EQ(Begin(24, true), CodecErrorType::None);
    const Picture pixels(kPixelFormat_argb, kWidth, kHeight);
    for (const uint32_t seed : {1, 2, 2 /* nothing new: the frame has no lines */}) {
        const Bytes expected = TopDown(DrawRuns(seed), 24);
        const Bytes frame = encoder.Encode(expected);
        const Bytes before = pixels.Contents();
        for (size_t size = 0; size < frame.size(); ++size)
            ASSERT_NE(Decode({frame.begin(), frame.begin() + long(size)}, pixels),
                      CodecErrorType::None)
                << "cut to " << size;
        EXPECT_EQ(pixels.Contents(), before);
        EXPECT_EQ(Decode(frame, pixels), CodecErrorType::None);
        EXPECT_EQ(TopDown(pixels, 24), expected);
    }
}

TEST_F(AnimationCodec, DamagedFramesOfDeltaStreamsChangeNothing) {
    for (const int depth : {24, 32}) {
        SCOPED_TRACE(depth);
        FFmpegCoder encoder(depth, 12);
        ASSERT_EQ(Begin(depth, true), CodecErrorType::None);
        const Picture pixels(kPixelFormat_argb, kWidth, kHeight);
        Bytes expected = TopDown(DrawRuns(1), depth);
        ASSERT_EQ(Decode(encoder.Encode(expected), pixels), CodecErrorType::None);
        const Bytes before = pixels.Contents();

        // Pixel 290 of a row is new: the frame skips 254 pixels, then 36, and has a literal.
        expected[size_t(4 * kWidth + 290) * size_t(depth / 8)] ^= 1;
        const Bytes frame = encoder.Encode(expected);
        const struct {
            const char* name;
            size_t position;
            uint8_t value;
        } cases[] = {
            {"skip past the row", 16, 60},
            {"literal past the row", 17, 12},
            {"run past the row", 17, 0x80},
        };
        for (const auto& [name, position, value] : cases) {
            Bytes damaged = frame;
            damaged[position] = value;
            EXPECT_EQ(Decode(damaged, pixels), CodecErrorType::Failed) << name;
        }
        EXPECT_EQ(pixels.Contents(), before);
        EXPECT_EQ(Decode(frame, pixels), CodecErrorType::None);
        EXPECT_EQ(TopDown(pixels, depth), expected);
    }
}

TEST_F(AnimationCodec, DecodesIntoTheFirstRowsOfARGBAlone) {
    const Picture source = DrawRuns(3);
    const auto compressor = MakeCompressor(CodecType::Animation);
    compressor->BeginCompression(kWidth, kHeight, true, 0, kPixelFormat_argb, {});
    const Bytes frame = Compress(*compressor, source);
    for (const bool hasDeltaFrames : {false, true}) {
        SCOPED_TRACE(hasDeltaFrames);
        ASSERT_EQ(Begin(32, hasDeltaFrames), CodecErrorType::None);
        for (const PixelFormat& format :
             {kPixelFormat_bgra, kPixelFormat_uyvy, kPixelFormat_BGra}) {
            const Picture other(format, kWidth + 1, kHeight);
            const Bytes before = other.Contents();
            EXPECT_EQ(Decompress(*mDecompressor, frame, kWidth, kHeight, format, other),
                      CodecErrorType::InvalidArgument)
                << format;
            EXPECT_EQ(other.Contents(), before) << format;
        }

        // The bottom row comes first: what stays free is above the picture.
        constexpr int kAbove = 2;
        const Picture taller(kPixelFormat_argb, kWidth, kHeight + kAbove);
        EXPECT_EQ(Decode(frame, taller), CodecErrorType::None);
        EXPECT_EQ(TopDown(taller, 32, kAbove), TopDown(source, 32));
        EXPECT_EQ(taller.Row(kAbove - 1)[0], Picture::kUnwritten);
    }
}

TEST_F(AnimationCodec, EverySampleOfARunIsReportedUpToTheFirstFailure) {
    const auto compressor = MakeCompressor(CodecType::Animation);
    compressor->BeginCompression(kWidth, kHeight, false, 0, kPixelFormat_argb, {});
    const Bytes good = Compress(*compressor, DrawRuns(1));
    CompressedSamples samples;
    std::vector<Picture> buffers;
    std::vector<KPixHand> outputs;
    for (const bool works : {true, false, true}) {
        samples.push_back(quoncore::allocator::RecycledMemory::Create(good.size()));
        std::memcpy(samples.back()->Data(), good.data(), works ? good.size() : 0);
        if (!works)
            std::memset(samples.back()->Data(), 0, good.size());
        outputs.push_back(buffers.emplace_back(kPixelFormat_argb, kWidth, kHeight).Handle());
    }
    std::vector<CodecErrorType> heard;
    ASSERT_EQ(Begin(24, false), CodecErrorType::None);
    const auto decode = [&] {
        return mDecompressor->DecompressPixelsMultipleSamplesAsync(
            [&](CodecErrorType result, KPixHand) { heard.push_back(result); }, samples, kWidth,
            kHeight, kPixelFormat_argb, outputs, {});
    };
    EXPECT_EQ(decode(), CodecErrorType::Failed);
    EXPECT_THAT(heard, testing::ElementsAre(CodecErrorType::None, CodecErrorType::Failed));
    EXPECT_EQ(buffers[2].Row(0)[0], 0xCD);
    outputs.pop_back();
    EXPECT_EQ(decode(), CodecErrorType::InvalidArgument);
}

TEST_F(AnimationCodec, NeedsAllOfFFmpegEvenForKeyFrames) {
    quoncore::utility::HideModule("libavformat.dll");
    EXPECT_EQ(Begin(24, false), CodecErrorType::Failed);
    quoncore::utility::RestoreModule("libavformat.dll");
    EXPECT_EQ(Begin(24, false), CodecErrorType::None);
    mDecompressor.reset();
    EXPECT_EQ(quoncore::utility::ModuleLoadCount("libavcodec.dll"), 0u);
}
