/*
 * Tests the JPEG 2000 codec from both ends: the exact header bytes, what FFmpeg reads behind them,
 * loss and its absence, interlaced and YCbCr pictures, and how damaged frames are refused. The
 * fixture makes one compressor and one decompressor for each test. As a decompressor keeps the
 * header of its first good frame, the order of the Decode calls matters, and tests that go on to
 * another stream replace the decompressor.
 */
#include "J2K/J2KCodec.h"

#include "CodecTest.h"
#include "FailureTraces.h"

#include <Calls/Calls.h>
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>
#include <Tarvel/KPix.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <random>

using namespace Wendrix;
using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;
using Samples::DrawFrame;
using Samples::PSNR;
using enum CodecErrorType;

namespace {

constexpr int kWidth = 60, kHeight = 42, kLossless = 100;

class J2KCodec : public CodecTest {
protected:
    Bytes Encode(const Picture& picture, int quality = kLossless,
                 const CodecParameters& parameters = {}) {
        // Begins anew for each picture, so one compressor can serve several sizes, formats and
        // qualities in a test.
        EXPECT_EQ(mCompressor->BeginCompression(picture.Width(), picture.Height(), false, quality,
                                                picture.Format(), parameters),
                  None);
        return Compress(*mCompressor, picture);
    }

    // Goes through the fixture's decompressor, so the first frame that succeeds settles the stream
    // for the calls after it.
    CodecErrorType Decode(const Bytes& frame, const Picture& picture) {
        return Decompress(*mDecompressor, frame, picture.Width(), picture.Height(),
                          picture.Format(), picture);
    }

    // Into a frame that the codec asks the host for.
    Tarvel::VideoFrameRef DecodeToFrame(const Bytes& frame) {
        // A new decompressor each time, so the frame is always the first of its stream and its own
        // header counts.
        return MakeDecompressor(CodecType::JPEG2000)
            ->DecompressToVideoFrame(&Tarvel::GetKPixCreatorSuite(), frame.data(), frame.size(),
                                     {});
    }

    std::shared_ptr<CompressorBase> mCompressor = MakeCompressor(CodecType::JPEG2000);
    std::shared_ptr<DecompressorBase> mDecompressor = MakeDecompressor(CodecType::JPEG2000);
};

J2KFrameHeader HeaderOf(const Bytes& frame) {
    J2KFrameHeader header;
    std::memcpy(&header, frame.data(), sizeof(header));
    return header;
}

// Works on a copy, so one good frame can be damaged in many ways.
Bytes WithHeader(Bytes frame, const std::function<void(J2KFrameHeader&)>& change) {
    J2KFrameHeader header = HeaderOf(frame);
    change(header);
    std::memcpy(frame.data(), &header, sizeof(header));
    return frame;
}

} // namespace

TEST_F(J2KCodec, FramesBeginWithTheirHeader) {
    // Lower field first, pixels of 8/9.
    const CodecParameters parameters{2, 0, 0, 0, 8, 0, 0, 0, 9, 0, 0, 0};
    const Bytes frame = Encode(DrawFrame(0, kWidth, kHeight), kLossless, parameters);
    // Two bytes of the size are enough to compare below: the raw picture has 60 * 42 * 4 = 10080
    // bytes, far from 65536.
    const auto size = uint32_t(frame.size() - 40);
    const Bytes expected{'J',
                         '2',
                         'K',
                         'k',
                         0,
                         0,
                         1,
                         0,
                         uint8_t(size),
                         uint8_t(size >> 8),
                         0,
                         0,
                         0,
                         0,
                         0,
                         0,
                         kWidth,
                         0,
                         0,
                         0,
                         kHeight,
                         0,
                         0,
                         0,
                         kLossless,
                         2,
                         0,
                         0,
                         4,
                         0,
                         0,
                         0,
                         8,
                         0,
                         0,
                         0,
                         9,
                         0,
                         0,
                         0};
    EXPECT_EQ(Bytes(frame.begin(), frame.begin() + 40), expected);

    // Four bytes of parameters hold just the field type, so the pixel aspect stays at 1.
    const J2KFrameHeader plain = HeaderOf(Encode(DrawFrame(0, kWidth, kHeight), 99, {1, 0, 0, 0}));
    EXPECT_EQ(plain.fieldType, 1);
    EXPECT_EQ(plain.pixelAspectNumerator, 1);
    EXPECT_EQ(HeaderOf(Encode(DrawFrame(0, kWidth, kHeight))).fieldType, 0);
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::J2KCodec"), 4u);
}

TEST_F(J2KCodec, OthersReadWhatFollowsTheHeader) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    const Bytes frame = Encode(film);
    for (const long skipped : {0, 40}) // FFmpeg also looks for the codestream itself
        EXPECT_EQ(Samples::FromFFmpeg(Samples::FFmpegDecoder({.codec = "jpeg2000"})
                                          .Decode({frame.begin() + skipped, frame.end()}))
                      .Contents(),
                  film.Contents());
}

TEST_F(J2KCodec, OnlyQuality100IsLossless) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    const Picture result(kPixelFormat_bgra, kWidth, kHeight);
    EXPECT_EQ(Decode(Encode(film), result), None);
    EXPECT_EQ(result.Contents(), film.Contents());
    const Bytes good = Encode(film, 99);
    // Compared from byte 40 on, since the headers differ in the quality they name, 99 and 101.
    EXPECT_TRUE(std::equal(good.begin() + 40, good.end(), Encode(film, 101).begin() + 40));
    EXPECT_EQ(Decode(good, result), None);
    EXPECT_NE(result.Contents(), film.Contents());
    EXPECT_GT(PSNR(result, film), 45);
}

TEST_F(J2KCodec, InterlacedFramesComeBack) {
    for (const uint8_t fieldType : {1, 2}) {
        // 43 rows, an odd number, so that one field has 22 and the other 21.
        const Picture film = DrawFrame(3, kWidth, kHeight + 1);
        const Bytes frame = Encode(film, kLossless, {fieldType, 0, 0, 0});
        const Picture result(kPixelFormat_bgra, kWidth, kHeight + 1);
        // The old one would go on with the field type of the stream before.
        mDecompressor = MakeDecompressor(CodecType::JPEG2000);
        EXPECT_EQ(Decode(frame, result), None);
        EXPECT_EQ(result.Contents(), film.Contents());
        const auto picture = DecodeToFrame(frame);
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->GetFieldType(), FieldType(fieldType));
    }
}

// Once the first frame has told the stream's size.
TEST_F(J2KCodec, LaterFramesMayBeSmaller) {
    const Picture film = DrawFrame(3, 320, 180);
    const Bytes frame = Encode(film);
    const Picture whole(kPixelFormat_bgra, 320, 180), half(kPixelFormat_bgra, 160, 90);
    // Refused, as the header says 320 x 180 and no stream has begun. The failure leaves nothing
    // behind, so the whole picture can begin the stream next; after that the same call passes.
    EXPECT_EQ(Decode(frame, half), Failed);
    EXPECT_EQ(Decode(frame, whole), None);
    EXPECT_EQ(Decode(frame, half), None);
    // The green of pixel 50, 40 in the half against that of 100, 80 in the whole. Scaling mixes
    // neighbours, so they are only close.
    EXPECT_NEAR(half.Row(40)[4 * 50 + 1], film.Row(80)[4 * 100 + 1], 8);
}

TEST_F(J2KCodec, SDKErrorsBecomeAnswers) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    for (const char* entry : {"kdu_codestream::create", "kdu_stripe_compressor::finish"}) {
        Calls::Fail(entry);
        const CodecErrorType begun =
            mCompressor->BeginCompression(kWidth, kHeight, false, kLossless, kPixelFormat_bgra, {});
        std::shared_ptr<RecycledMemory> output;
        size_t size = 0;
        const CodecErrorType compressed =
            mCompressor->CompressPixels(film.Row(0), film.Size(), film.RowStep(), output, size);
        // Either call may be the one that meets the failing entry, so it is enough that one of
        // them answers Exception.
        EXPECT_TRUE(begun == Exception || compressed == Exception) << entry;
        // CompressPixels assigns its output only when the frame is complete.
        EXPECT_EQ(output, nullptr);
    }
}

TEST_F(J2KCodec, NoiseHasRoom) {
    std::mt19937 random(1);
    for (const PixelFormat& format : {kPixelFormat_bgra, kPixelFormat_RGB1, kPixelFormat_uyv7}) {
        const Picture noise(format, 320, 200);
        // Each row is filled to its full step, Size() / 200 bytes.
        for (int y = 0; y < 200; ++y)
            std::generate_n(noise.Row(y), noise.Size() / 200, std::ref(random));
        const Bytes frame = Encode(noise);
        // Larger than the raw picture, so a buffer of just that size wouldn't do. For 256000 bytes
        // of bgra CompressPixels leaves room for 256000 + 64000 + 4096 = 324096.
        EXPECT_GT(frame.size(), noise.Size()) << format;
    }
}

TEST_F(J2KCodec, YCbCrFramesBecomeRGB) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    for (const PixelFormat& format : {kPixelFormat_uyv7, kPixelFormat_v211, kPixelFormat_UYv7}) {
        const Bytes frame = Encode(film.ConvertedTo(format));
        // Needed for each format: the stream's stored format is settled by its first frame.
        mDecompressor = MakeDecompressor(CodecType::JPEG2000);
        const Picture result(kPixelFormat_bgra, kWidth, kHeight);
        EXPECT_EQ(Decode(frame, result), None);
        // The codestream is lossless, but the way to YCbCr and back isn't, hence a limit instead
        // of equal contents.
        EXPECT_GT(PSNR(result, film), 28) << format;
        const auto picture = DecodeToFrame(frame);
        ASSERT_TRUE(picture) << format;
        // The host's frame has the stored format; only Decode, which asks for bgra, converts.
        EXPECT_EQ(picture->GetPixelFormat(), format);
    }
}

TEST_F(J2KCodec, OnlySoundFramesPass) {
    const Picture film = DrawFrame(3, kWidth, kHeight);
    const Bytes frame = Encode(film);
    // The order counts. The first six are refused before a stream begins, so each is checked as a
    // first frame. The last, with half its codestream, does begin one, and a damaged header after
    // it would no longer be noticed.
    const struct {
        const char* trace;
        Bytes frame;
    } cases[] = {
        {"Invalid bit stream size, size: 39\r\n", {frame.begin(), frame.begin() + 39}},
        {"Invalid Marker, marker: 1261122122\r\n",
         WithHeader(frame, [](auto& header) { header.marker = 0x4B2B324A; })},
        {"Unsupported version, version: 65537\r\n",
         WithHeader(frame, [](auto& header) { ++header.version; })},
        {"Inconsistent image dimensions, inWidth: 60, inHeight: 42, headerWidth: 61, "
         "headerHeight: 42\r\n",
         WithHeader(frame, [](auto& header) { ++header.width; })},
        {"", WithHeader(frame, [](auto& header) { ++header.codestreamSize; })},
        {"", WithHeader(frame, [](auto& header) { header.codestreamSize = ~uint64_t(0); })},
        {"", WithHeader(frame, [](auto& header) { header.codestreamSize /= 2; })},
    };
    FailureTraces traces;
    const Picture untouched(kPixelFormat_bgra, kWidth, kHeight);
    for (const auto& [trace, damaged] : cases) {
        EXPECT_EQ(Decode(damaged, untouched), Failed);
        // Exactly one report for each frame: none may go unreported, and none may be reported by
        // two functions in turn.
        EXPECT_THAT(traces.Take(), testing::ElementsAre(testing::StartsWith(trace)));
    }
    // A wrong marker, a codestream one byte too long for its frame, a height of 60000 over a
    // codestream of 42 rows, and another pixel format. DecodeToFrame starts afresh, so one can't
    // hide the next.
    for (const Bytes& damaged : {cases[1].frame, cases[4].frame,
                                 WithHeader(frame, [](auto& header) { header.height = 60000; }),
                                 WithHeader(frame, [](auto& header) { header.pixelFormat = 0; })}) {
        EXPECT_FALSE(DecodeToFrame(damaged));
        EXPECT_THAT(traces.Take(), testing::SizeIs(1));
    }

    // Later frames are looked at, too.
    const Picture result(kPixelFormat_bgra, kWidth, kHeight);
    EXPECT_EQ(Decode(frame, result), None);
    // Nothing, half a header, a header with no codestream, and a codestream that lacks its last
    // byte. The stream has begun, so it is FindCodestream that refuses them.
    for (size_t size : {size_t(0), size_t(20), size_t(40), frame.size() - 1})
        EXPECT_EQ(Decode({frame.begin(), frame.begin() + long(size)}, untouched), Failed) << size;
    // No refused frame may have written into the caller's pixels, not even the one with half a
    // codestream.
    EXPECT_EQ(untouched.Contents(), Picture(kPixelFormat_bgra, kWidth, kHeight).Contents());

    const auto picture = DecodeToFrame(frame);
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->GetBounds(), (Rect{0, 0, kWidth, kHeight}));
}

TEST_F(J2KCodec, WindowsKeepTheirBuffer) {
    auto buffer = RecycledMemory::Create(100);
    std::byte* const data = buffer->Data();
    const std::weak_ptr<RecycledMemory> watched = buffer;
    // Asks for more than there is: from 40 to the end of 100 bytes 60 are left.
    auto window = MakeRecycledMemoryWindow(buffer, 40, 1000);
    // From here on the window alone keeps the buffer alive.
    buffer.reset();
    EXPECT_FALSE(watched.expired());
    EXPECT_EQ(window->Data(), data + 40);
    EXPECT_EQ(window->Size(), 60u);
    // An offset at the very end leaves nothing, which gives null and not an empty window.
    EXPECT_EQ(MakeRecycledMemoryWindow(window, 60, 1), nullptr);
    EXPECT_EQ(MakeRecycledMemoryWindow(nullptr, 0, 1), nullptr);
    window.reset();
    EXPECT_TRUE(watched.expired());
}
