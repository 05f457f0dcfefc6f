#include "CodecTest.h"
#include "Wendrix/Cineform.h"

#include <Calls/Calls.h>
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 384, kHeight = 600; // HD by its height, so that the matrix is BT.709

Bytes MakeSample(const char* pixelFormat, int width = kWidth, int height = kHeight) {
    return Samples::EncodeFilm(Samples::DrawFilm(1, width, height), "cfhd", pixelFormat).front();
}

class CineformCodec : public CodecTest {
protected:
    static std::shared_ptr<DecompressorBase> Begin(int width = kWidth, int height = kHeight) {
        const auto decompressor = MakeDecompressor(CodecType::Cineform);
        EXPECT_EQ(decompressor->BeginDecompression(width, height, kPixelFormat_bgra, {}, {}),
                  CodecErrorType::None);
        return decompressor;
    }
    void TearDown() override { EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty()); }
};

struct HeaderInfo {
    std::vector<KrPixelFormat> formats;
    char fieldType = -1;
    bool isIndependent = true;
};

HeaderInfo ReadHeader(const Bytes& sample) {
    HeaderInfo info;
    FillCineformHeaderInfo(sample.data(), int32_t(sample.size()), info.formats, info.fieldType,
                           info.isIndependent);
    return info;
}

constexpr KrPixelFormat Code(const char (&text)[5]) {
    return FourCharacterCode(text);
}

} // namespace

TEST_F(CineformCodec, AnySampleInEveryFormatAndSize) {
    const auto decompressor = Begin();
    for (const char* const coded : {"yuv422p10le", "gbrp12le", "gbrap12le"}) {
        const Bytes sample = MakeSample(coded);
        const Picture witness = Samples::FromFFmpeg(
            Samples::FFmpegDecoder({.codec = "cfhd", .threads = 1}).Decode(sample));
        for (const PixelFormat& format :
             {kPixelFormat_bgra, kPixelFormat_Argb, kPixelFormat_v211, kPixelFormat_yuy3})
            for (const int factor : {1, 2, 4}) {
                SCOPED_TRACE(testing::Message() << coded << " to " << format << " / " << factor);
                const int width = kWidth / factor, height = kHeight / factor;
                const Picture pixels(format, width, height);
                ASSERT_EQ(Decompress(*decompressor, sample, width, height, format, pixels),
                          CodecErrorType::None);
                const Picture shown = pixels.ConvertedTo(kPixelFormat_bgra);
                EXPECT_GT(Samples::PSNR(shown, Samples::Reduced(
                                                   Samples::DrawFrame(0, kWidth, kHeight), factor)),
                          33);
                EXPECT_GE(shown.Row(3)[7], 254) << "alpha";
                const bool losesChroma = coded[0] == 'g' && format.IsYCbCr();
                if (factor == 1) {
                    EXPECT_GT(Samples::PSNR(shown, witness), losesChroma ? 38 : 45);
                }
            }
    }
    decompressor->EndDecompression();
}

TEST_F(CineformCodec, RGBHasTheMatrixOfSDThere) {
    constexpr int kSDHeight = 576;
    const Bytes sample = MakeSample("gbrp12le", kWidth, kSDHeight);
    const auto decompressor = Begin(kWidth, kSDHeight);
    for (const int factor : {1, 2, 4}) {
        const int width = kWidth / factor, height = kSDHeight / factor;
        const Picture pixels(kPixelFormat_yuy2, width, height);
        ASSERT_EQ(Decompress(*decompressor, sample, width, height, kPixelFormat_yuy2, pixels),
                  CodecErrorType::None);
        EXPECT_GT(PSNR(pixels.ConvertedTo(kPixelFormat_bgra),
                       Samples::Reduced(Samples::DrawFrame(0, kWidth, kSDHeight), factor)),
                  33);
    }
}

// Whole groups of rows are coded; what fills up the last one isn't part of the picture.
TEST_F(CineformCodec, FewerRowsAreShownThanCoded) {
    constexpr int kShown = kHeight - 6;
    constexpr uint8_t kFrameNumber[] = {0xFF, 0xBB, 0, 0}; // libavcodec always writes it
    constexpr uint8_t kShownHeight[] = {0xFF, 0xAB, kShown >> 8, kShown & 0xFF};
    Bytes sample = MakeSample("yuv422p10le");
    const Picture all(kPixelFormat_v211, kWidth, kHeight), shown(kPixelFormat_v211, kWidth, kShown);
    ASSERT_EQ(Decompress(*Begin(), sample, kWidth, kHeight, kPixelFormat_v211, all),
              CodecErrorType::None);
    const auto place =
        std::search(sample.begin(), sample.end(), std::begin(kFrameNumber), std::end(kFrameNumber));
    ASSERT_NE(place, sample.end());
    std::ranges::copy(kShownHeight, place);
    ASSERT_EQ(Decompress(*Begin(kWidth, kShown), sample, kWidth, kShown, kPixelFormat_v211, shown),
              CodecErrorType::None);
    for (int y = 0; y < kShown; ++y)
        ASSERT_EQ(std::memcmp(shown.Row(y), all.Row(y), size_t(all.RowStep())), 0) << y;
}

// Where each field has one colour a column, a progressive sample passes for an interlaced one with
// its fields exchanged: the difference of two rows has the other sign there.
TEST_F(CineformCodec, InterlacedSamplesAreRead) {
    constexpr uint8_t kProgressiveFlag[] = {0, 68, 0, 1};
    std::vector<Picture> film = Samples::DrawFilm(1, kWidth, kHeight);
    const Picture& frame = film.front();
    constexpr size_t kRowBytes = kWidth * 4;
    std::memcpy(frame.Row(1), frame.Row(kHeight / 2), kRowBytes);
    for (int y = 2; y < kHeight; ++y)
        std::memcpy(frame.Row(y), frame.Row(y % 2), kRowBytes);
    Bytes sample = Samples::EncodeFilm(film, "cfhd", "yuv422p10le").front();
    const auto flag = std::search(sample.begin(), sample.end(), std::begin(kProgressiveFlag),
                                  std::end(kProgressiveFlag));
    ASSERT_NE(flag, sample.end());
    flag[3] = 0;
    ASSERT_NE(ReadHeader(sample).fieldType, ReadHeader(MakeSample("yuv422p10le")).fieldType);
    const Picture shown(kPixelFormat_bgra, kWidth, kHeight);
    ASSERT_EQ(Decompress(*Begin(), sample, kWidth, kHeight, kPixelFormat_bgra, shown),
              CodecErrorType::None);
    const Picture exchanged(kPixelFormat_bgra, kWidth, kHeight);
    for (int y = 0; y < kHeight; ++y)
        std::memcpy(exchanged.Row(y), frame.Row(y ^ 1), kRowBytes);
    EXPECT_GT(Samples::PSNR(shown, exchanged), 28);
}

// And the next good sample decodes again.
TEST_F(CineformCodec, WhatIsRefused) {
    const Bytes sample = MakeSample("yuv422p10le");
    constexpr uint8_t kTransform[] = {0, 10, 0, 0};
    Bytes otherTransform = sample;
    const auto transform = std::search(otherTransform.begin(), otherTransform.end(),
                                       std::begin(kTransform), std::end(kTransform));
    ASSERT_NE(transform, otherTransform.end());
    transform[3] = 2;
    const auto decompressor = Begin();
    const struct {
        const char* name;
        Bytes data;
        int width, height;
        PixelFormat format;
        CodecErrorType answer;
    } cases[] = {
        {"another size", sample, 300, kHeight, kPixelFormat_bgra, CodecErrorType::InvalidArgument},
        {"another height", sample, kWidth, 200, kPixelFormat_bgra, CodecErrorType::InvalidArgument},
        {"a larger sample", MakeSample("yuv422p10le", 400, 608), kWidth, kHeight, kPixelFormat_bgra,
         CodecErrorType::InvalidArgument},
        {"another format", sample, kWidth, kHeight, kPixelFormat_vuyx,
         CodecErrorType::InvalidArgument},
        {"no header", Bytes(40), kWidth, kHeight, kPixelFormat_bgra,
         CodecErrorType::InvalidArgument},
        {"header alone", Bytes(sample.begin(), sample.begin() + 600), kWidth, kHeight,
         kPixelFormat_Argb, CodecErrorType::Failed},
        {"another transform", otherTransform, kWidth, kHeight, kPixelFormat_bgra,
         CodecErrorType::Failed},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Picture pixels(c.format, kWidth, kHeight);
        const Bytes untouched = pixels.Contents();
        EXPECT_EQ(Decompress(*decompressor, c.data, c.width, c.height, c.format, pixels), c.answer);
        EXPECT_EQ(pixels.Contents(), untouched);
        const Picture next(kPixelFormat_bgra, kWidth, kHeight);
        EXPECT_EQ(Decompress(*decompressor, sample, kWidth, kHeight, kPixelFormat_bgra, next),
                  CodecErrorType::None);
    }
}

TEST_F(CineformCodec, SamplesKeepTheirBitsBehindOneOfAnotherPrecision) {
    constexpr uint8_t kPrecision[] = {0, 70, 0, 12};
    const Bytes sample = MakeSample("gbrp12le");
    Bytes damaged = sample;
    const auto precision =
        std::search(damaged.begin(), damaged.end(), std::begin(kPrecision), std::end(kPrecision));
    ASSERT_NE(precision, damaged.end());
    precision[1] = 0;
    const Picture expected(kPixelFormat_Argb, kWidth, kHeight),
        next(kPixelFormat_Argb, kWidth, kHeight);
    ASSERT_EQ(Decompress(*Begin(), sample, kWidth, kHeight, kPixelFormat_Argb, expected),
              CodecErrorType::None);
    const auto decompressor = Begin();
    Decompress(*decompressor, damaged, kWidth, kHeight, kPixelFormat_Argb, next);
    ASSERT_EQ(Decompress(*decompressor, sample, kWidth, kHeight, kPixelFormat_Argb, next),
              CodecErrorType::None);
    EXPECT_EQ(next.Contents(), expected.Contents());
}

// Also where a band has just ended, and with a whole sample before it.
TEST_F(CineformCodec, CutSamplesGiveNoPicture) {
    constexpr int kSmallWidth = 96, kSmallHeight = 64;
    const Bytes sample = MakeSample("yuv422p10le", kSmallWidth, kSmallHeight);
    const auto decompressor = Begin(kSmallWidth, kSmallHeight);
    const Picture pixels(kPixelFormat_bgra, kSmallWidth, kSmallHeight);
    const auto decode = [&](const Bytes& bytes) {
        return Decompress(*decompressor, bytes, kSmallWidth, kSmallHeight, kPixelFormat_bgra,
                          pixels);
    };
    constexpr size_t kEndTags = 64;
    ASSERT_EQ(decode(sample), CodecErrorType::None);
    for (size_t size = 4; size + kEndTags < sample.size(); size += 4)
        ASSERT_NE(decode({sample.begin(), sample.begin() + ptrdiff_t(size)}), CodecErrorType::None)
            << size;
    EXPECT_EQ(decode(sample), CodecErrorType::None);
}

// Each call once, and the host gets an answer and keeps its picture, or a whole one.
TEST_F(CineformCodec, AnyCallMayFail) {
    const Bytes sample = MakeSample("gbrp12le");
    const auto run = [&](const Picture& pixels) {
        const auto decompressor = MakeDecompressor(CodecType::Cineform);
        if (decompressor->BeginDecompression(kWidth, kHeight, kPixelFormat_yuy3, {}, {}) !=
            CodecErrorType::None)
            return false;
        return Decompress(*decompressor, sample, kWidth, kHeight, kPixelFormat_yuy3, pixels) ==
               CodecErrorType::None;
    };
    Calls::Reset();
    const Picture expected(kPixelFormat_yuy3, kWidth, kHeight);
    ASSERT_TRUE(run(expected));
    const auto counts = Calls::CallCounts();
    EXPECT_THAT(counts, testing::Contains(testing::Key("CFHD_SetActiveMetadata")));
    for (const auto& [entry, count] : counts) {
        if (entry.starts_with("CFHD_Close"))
            continue; // an SDK that doesn't close keeps what it has
        SCOPED_TRACE(entry);
        Calls::Fail(entry);
        const Picture pixels(kPixelFormat_yuy3, kWidth, kHeight);
        const Bytes untouched = pixels.Contents();
        const bool isDecoded = run(pixels);
        EXPECT_EQ(pixels.Contents(), isDecoded ? expected.Contents() : untouched);
        Calls::Reset();
    }
}

TEST_F(CineformCodec, DecodersAreClosed) {
    const auto decompressor = Begin();
    decompressor->BeginDecompression(kWidth, kHeight, kPixelFormat_bgra, {}, {});
    EXPECT_EQ(Calls::AliveCount("Cineform decoder"), 1);
    decompressor->EndDecompression();
    EXPECT_EQ(Calls::AliveCount("Cineform decoder"), 0);
    decompressor->BeginDecompression(kWidth, kHeight, kPixelFormat_bgra, {}, {}); // and no end
}

TEST_F(CineformCodec, HeaderInfo) {
    using testing::ElementsAre;
    const HeaderInfo tall = ReadHeader(MakeSample("yuv422p10le"));
    EXPECT_THAT(tall.formats, ElementsAre(Code("v211"), Code("yuy3"), Code("@CFY")));
    EXPECT_EQ(tall.fieldType, 0);
    EXPECT_TRUE(tall.isIndependent);
    EXPECT_THAT(ReadHeader(MakeSample("yuv422p10le", 64, 576)).formats,
                ElementsAre(Code("v210"), Code("yuy2"), Code("@CFY")));
    Bytes rgb = MakeSample("gbrap12le");
    EXPECT_THAT(ReadHeader(rgb).formats, ElementsAre(Code("Argb"), Code("bgra"), Code("@CFH")));

    ASSERT_EQ(rgb[25], 10); // the transform type, behind the sizes of four channels
    rgb[27] = 2;
    const HeaderInfo group = ReadHeader(rgb);
    EXPECT_THAT(group.formats, ElementsAre(Code("Argb"), Code("bgra")));
    EXPECT_FALSE(group.isIndependent);
}

TEST_F(CineformCodec, TheHostKnowsItsRegistrar) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::CineformCodec"), 10u);
    EXPECT_TRUE(MakeCompressor(CodecType::Cineform));
}
