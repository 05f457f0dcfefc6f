#include "DNxFilm.h"

#include <Calls/Calls.h>
#include <FFmpegBridge/Planes.h>
#include <quoncore/debug.h>
#include <Samples/FFmpegCodec.h>

#include <gmock/gmock.h>

#include <cstring>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 322, kHeight = 178;

using DNxHDDecompressor = DNxTest;

Picture Reduce(const Picture& picture, int reduction) {
    const auto view = [](const Picture& from) {
        return FFmpegBridge::PictureTarget{FFmpegBridge::kBGRA, from.Width(),
                                           from.Height(),       false,
                                           {from.Row(0)},       {from.RowStep()}};
    };
    Picture reduced(kPixelFormat_bgra, picture.Width() / reduction, picture.Height() / reduction);
    EXPECT_TRUE(FFmpegBridge::CopyPlanes(view(picture), view(reduced)));
    return reduced;
}

const Picture& Opaque(const Picture& picture) {
    for (int y = 0; y < picture.Height(); ++y)
        for (int x = 0; x < picture.Width(); ++x)
            picture.Row(y)[4 * x + 3] = 255;
    return picture;
}

} // namespace

// One decompressor for all requests: what one of them set must not show in the next.
TEST_F(DNxHDDecompressor, EveryFormatAtEverySize) {
    for (const int id : {1270, 1271, 1272})
        for (const int width : {kWidth, kWidth - 1}) {
            const auto format = GetPreferredPixelFormat(id, DnxAlphaType::None);
            const Bytes frame = Encode(id, DrawPicture(format, width, kHeight));
            const Picture drawn = Samples::DrawFrame(3, width, kHeight);
            const auto decompressor = BeginDecompression(id, width, kHeight);
            for (const PixelFormatEntry& entry : ListPixelFormats()) {
                if (entry.format.IsCustom()) // only in GPU memory
                    continue;
                for (const int reduction : {1, 4, 2}) {
                    SCOPED_TRACE(testing::Message() << id << " " << width << " / " << reduction
                                                    << " " << entry.format);
                    const int toWidth = width / reduction, toHeight = kHeight / reduction;
                    const Picture picture(entry.format, toWidth, toHeight);
                    const CodecErrorType answer =
                        Decompress(*decompressor, frame, toWidth, toHeight, entry.format, picture);
                    if (entry.format.IsPlanar()) {
                        EXPECT_EQ(answer, CodecErrorType::InvalidArgument);
                        continue;
                    }
                    ASSERT_EQ(answer, CodecErrorType::None);
                    const Picture seen = picture.ConvertedTo(kPixelFormat_bgra);
                    // Chroma may have half the columns on the way.
                    const Picture expected = Reduce(drawn, reduction);
                    const Picture subsampled =
                        expected.ConvertedTo(kPixelFormat_v211).ConvertedTo(kPixelFormat_bgra);
                    EXPECT_GT(std::max(PSNR(expected, seen), PSNR(subsampled, seen)), 37);
                    EXPECT_EQ(seen.Contents(), Opaque(seen).Contents());
                }
            }
        }
}

TEST_F(DNxHDDecompressor, EveryIdOfOtherPrograms) {
    const struct {
        int id;
        const char* options;
    } cases[] = {
        {1235, "yuv422p10le -b:v 175M"},
        {1237, "yuv422p -b:v 115M"},
        {1238, "yuv422p -b:v 175M"},
        {1241, "yuv422p10le -b:v 185M -flags +ildct"},
        {1242, "yuv422p -b:v 120M -flags +ildct"},
        {1243, "yuv422p -b:v 185M -flags +ildct"},
        {1244, "yuv422p -b:v 120M -flags +ildct -s 1440x1080"},
        {1250, "yuv422p10le -b:v 90M -s 1280x720"},
        {1251, "yuv422p -b:v 90M -s 1280x720"},
        {1252, "yuv422p -b:v 60M -s 1280x720"},
        {1253, "yuv422p -b:v 36M"},
        {1258, "yuv422p -b:v 42M -s 960x720"},
        {1259, "yuv422p -b:v 84M -s 1440x1080"},
        {1260, "yuv422p -b:v 80M -s 1440x1080 -flags +ildct -strict experimental"},
        {1270, "gbrp10le -profile:v dnxhr_444"},
        {1271, "yuv422p10le -profile:v dnxhr_hqx"},
        {1272, "yuv422p -profile:v dnxhr_hq"},
        {1273, "yuv422p -profile:v dnxhr_sq"},
        {1274, "yuv422p -profile:v dnxhr_lb"},
    };
    for (const auto& [id, options] : cases) {
        SCOPED_TRACE(id);
        const Bytes frame = RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=25 "
                                    "-frames:v 1 -threads 1 -c:v dnxhd -pix_fmt " +
                                    std::string(options) + " -f rawvideo -");
        const int width = GetHeight(id) == 720 ? 1280 : 1920;
        const int height = GetHeight(id) == 720 ? 720 : 1080;
        ASSERT_EQ(frame.size(), GetCompressedFrameSizeFromCompressionID(id, width, height));
        const Picture picture(kPixelFormat_bgra, width, height);
        ASSERT_EQ(Decompress(*BeginDecompression(id, width, height), frame, width, height,
                             kPixelFormat_bgra, picture),
                  CodecErrorType::None);
        const Picture seen = ReadByFFmpeg(frame);
        if (seen.Width() == width) {
            EXPECT_GT(PSNR(picture, seen), 50);
        } else {
            // Thin rasters hold three of four columns.
            EXPECT_EQ(seen.Width(), width * 3 / 4);
            for (int y = 8; y < height; y += 97)
                for (int x = 0; x < 3; ++x)
                    EXPECT_NEAR(picture.Row(y)[4 * (width - 1) + x],
                                seen.Row(y)[4 * (seen.Width() - 1) + x], 40);
        }
    }
}

// Frames of full chroma are coded with an even width here, but not by everybody.
TEST_F(DNxHDDecompressor, OddWidthsOfOtherPrograms) {
    constexpr int kOdd = kWidth - 1;
    const Picture drawn = Samples::DrawFrame(3, kOdd, kHeight);
    const Bytes theirs =
        Samples::EncodeFilm({drawn}, "dnxhd", "gbrp10le", {{"profile", "dnxhr_444"}}).front();
    const Bytes ours = Encode(1270, drawn.ConvertedTo(kPixelFormat_Bgrx));
    const auto decompressor = BeginDecompression(1270, kOdd, kHeight);
    for (const Bytes& frame : {theirs, ours, theirs})
        for (const PixelFormat& format :
             {kPixelFormat_bgra, kPixelFormat_Bgra, kPixelFormat_v211}) {
            const Picture picture(format, kOdd, kHeight);
            ASSERT_EQ(Decompress(*decompressor, frame, kOdd, kHeight, format, picture),
                      CodecErrorType::None);
            EXPECT_GT(PSNR(drawn, picture.ConvertedTo(kPixelFormat_bgra)),
                      format.IsYCbCr() ? 36 : 48);
        }
}

TEST_F(DNxHDDecompressor, AlphaTravelsWithTheFrame) {
    const struct {
        int id;
        PixelFormat format;
    } cases[] = {{1270, kPixelFormat_Bgra}, {1271, kPixelFormat_vUYa}, {1272, kPixelFormat_VUYA},
                 {1272, kPixelFormat_bgra}, {1274, kPixelFormat_bgrp}, {1271, kPixelFormat_VUp7}};
    for (const auto& [id, format] : cases)
        for (const int width : {kWidth, kWidth - 1}) {
            SCOPED_TRACE(testing::Message() << id << " " << format << " " << width);
            const Picture picture = DrawPicture(format, width, kHeight);
            const Bytes frame = Encode(id, picture);
            const Picture decoded(format, width, kHeight);
            ASSERT_EQ(Decompress(*BeginDecompression(id, width, kHeight), frame, width, kHeight,
                                 format, decoded),
                      CodecErrorType::None);
            EXPECT_EQ(AlphaOf(decoded), AlphaOf(picture));
        }
}

// Older files: a plane behind the frame, or a second frame with the alpha's negative.
TEST_F(DNxHDDecompressor, LegacyAlpha) {
    const auto alphaAt = [](int x, int y) { return uint8_t(40 + x / 2 + y / 4); };
    Picture negative(kPixelFormat_bgra, kWidth, kHeight, 255);
    Bytes plane;
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            plane.push_back(alphaAt(x, y));
            for (int i = 0; i < 3; ++i)
                negative.Row(y)[4 * x + i] = uint8_t(255 - alphaAt(x, y));
        }
    for (const int id : {1272, 1271}) {
        const auto source = GetPreferredPixelFormat(id, DnxAlphaType::None);
        const Bytes frame = Encode(id, DrawPicture(source, kWidth, kHeight));
        Bytes withPlane = frame, withFrame = frame;
        withPlane.insert(withPlane.end(), plane.begin(), plane.end());
        withPlane.resize(frame.size() + (id == 1271 ? plane.size() * 10 / 8 : plane.size()));
        const Bytes second = Encode(id, negative.ConvertedTo(source));
        withFrame.insert(withFrame.end(), second.begin(), second.end());
        ASSERT_EQ(withFrame.size(), 2 * frame.size());

        for (const bool isAnnounced : {true, false}) {
            const auto decompressor = BeginDecompression(id, kWidth, kHeight, isAnnounced);
            for (const PixelFormat& format :
                 {kPixelFormat_VUYA, kPixelFormat_bgra, kPixelFormat_vUYa, kPixelFormat_BGra})
                for (const int reduction : {1, 2})
                    for (Bytes sample : {withPlane, withFrame, frame})
                        for (const int padding : {0, 4}) {
                            const bool isPlain = sample.size() <= frame.size() + 4;
                            SCOPED_TRACE(testing::Message()
                                         << id << " " << format << " / " << reduction << ", "
                                         << sample.size() << " bytes");
                            sample.resize(sample.size() + size_t(padding));
                            const int width = kWidth / reduction, height = kHeight / reduction;
                            const Picture picture(format, width, height);
                            ASSERT_EQ(
                                Decompress(*decompressor, sample, width, height, format, picture),
                                CodecErrorType::None);
                            const std::vector<double> alpha = AlphaOf(picture);
                            const double unit = format.IsFloat() ? 257 : 1;
                            for (const auto& [x, y] :
                                 {std::pair{0, 0}, {width - 1, 3}, {5, height - 1}}) {
                                const double expected =
                                    isPlain ? 255 : alphaAt(x * reduction, y * reduction);
                                EXPECT_NEAR(alpha[size_t(width * y + x)] / unit, expected, 3)
                                    << x << ", " << y;
                            }
                        }
            Bytes damaged = withFrame;
            damaged[frame.size()] = 1;
            const Picture picture(kPixelFormat_VUYA, kWidth, kHeight);
            EXPECT_EQ(
                Decompress(*decompressor, damaged, kWidth, kHeight, kPixelFormat_VUYA, picture),
                CodecErrorType::Failed);
            EXPECT_EQ(picture.Contents(), Picture(kPixelFormat_VUYA, kWidth, kHeight).Contents());
        }
    }
}

TEST_F(DNxHDDecompressor, RefusesWhatItCannotServe) {
    const Bytes frame = Encode(1272, DrawPicture(kPixelFormat_uyv7, kWidth, kHeight));
    const Picture picture(kPixelFormat_bgra, kWidth, kHeight);
    const auto decode = [&](DecompressorBase& decompressor, const Bytes& bytes, int width,
                            int height) {
        return Decompress(decompressor, bytes, width, height, kPixelFormat_bgra, picture);
    };

    const auto fresh = MakeDecompressor(CodecType::DNxHD);
    CodecParameters parameters =
        MakeDNxHDCodecParams(kPixelFormat_uyv7, 1272, 0, DnxAlphaType::None);
    for (const size_t bytes : {0, 23, 25}) {
        parameters.resize(bytes);
        EXPECT_EQ(fresh->BeginDecompression(kWidth, kHeight, kPixelFormat_bgra, parameters, {}),
                  CodecErrorType::Failed);
    }
    parameters = MakeDNxHDCodecParams(kPixelFormat_Bgra, 1270, 0, DnxAlphaType::None);
    for (const int side : {INT32_MIN, 0, INT32_MAX})
        EXPECT_EQ(fresh->BeginDecompression(side, side, kPixelFormat_Bgra, parameters, {}),
                  CodecErrorType::Failed);
    EXPECT_EQ(decode(*fresh, frame, kWidth, kHeight), CodecErrorType::InvalidArgument);

    const auto decompressor = BeginDecompression(1272, kWidth, kHeight);
    EXPECT_EQ(decode(*decompressor, {}, kWidth, kHeight), CodecErrorType::InvalidArgument);
    for (const auto& [width, height] : {std::pair{kWidth - 2, kHeight},
                                        {kWidth, kHeight / 2},
                                        {kWidth / 2, kHeight},
                                        {kWidth / 8, kHeight / 8},
                                        {0, 0}})
        EXPECT_EQ(decode(*decompressor, frame, width, height), CodecErrorType::InvalidArgument)
            << width << " x " << height;
    for (const size_t size : {43, 44, 700, int(frame.size()) - 1})
        EXPECT_EQ(
            decode(*decompressor, {frame.begin(), frame.begin() + long(size)}, kWidth, kHeight),
            CodecErrorType::Failed)
            << size;
    EXPECT_EQ(decode(*decompressor, Encode(1273, DrawPicture(kPixelFormat_uyv7, kWidth, kHeight)),
                     kWidth, kHeight),
              CodecErrorType::Failed);
    EXPECT_EQ(decode(*decompressor, Encode(1272, DrawPicture(kPixelFormat_uyv7, 640, 360)), kWidth,
                     kHeight),
              CodecErrorType::Failed);
    EXPECT_EQ(picture.Contents(), Picture(kPixelFormat_bgra, kWidth, kHeight).Contents());

    // A second beginning is refused and changes nothing.
    parameters = MakeDNxHDCodecParams(kPixelFormat_uyv7, 1273, 0, DnxAlphaType::None);
    EXPECT_EQ(decompressor->BeginDecompression(640, 360, kPixelFormat_v211, parameters, {}),
              CodecErrorType::Failed);
    EXPECT_EQ(decode(*decompressor, frame, kWidth, kHeight), CodecErrorType::None);
}

// A failure of any entry answers Failed, leaves the picture alone, and the next frame is right.
TEST_F(DNxHDDecompressor, GoesOnAfterAFailureOfTheSDK) {
    const Bytes frame = Encode(1272, DrawPicture(kPixelFormat_uyv7, kWidth, kHeight));
    const auto decompressor = BeginDecompression(1272, kWidth, kHeight);
    const struct {
        PixelFormat format;
        int reduction;
    } requests[] = {{kPixelFormat_VUYA, 1}, {kPixelFormat_uyv7, 2}};
    const auto decode = [&](const auto& request) {
        const int width = kWidth / request.reduction, height = kHeight / request.reduction;
        const Picture picture(request.format, width, height);
        const bool works = Decompress(*decompressor, frame, width, height, request.format,
                                      picture) == CodecErrorType::None;
        return std::pair{works, picture.Contents()};
    };
    const std::pair<bool, Bytes> expected[] = {decode(requests[0]), decode(requests[1])};
    Calls::Reset();
    decode(requests[0]);
    for (const auto& [entry, count] : Calls::CallCounts()) {
        SCOPED_TRACE(entry);
        EXPECT_EQ(decode(requests[1]), expected[1]);
        Calls::Fail(entry);
        const auto& [works, pixels] = decode(requests[0]);
        EXPECT_FALSE(works);
        EXPECT_THAT(pixels, testing::Each(Picture::kUnwritten));
        EXPECT_EQ(decode(requests[0]), expected[0]);
    }
    Calls::Reset();
}

TEST_F(DNxHDDecompressor, SetsTheDecoderOnlyWhenTheRequestDiffers) {
    std::vector<std::string> lines;
    quoncore::debug::SetTraceLevel("DNxHDCodec", 7);
    quoncore::debug::SetTraceSink(
        [&](int, std::string_view, std::string_view text) { lines.emplace_back(text); });
    const Bytes frame = Encode(1272, DrawPicture(kPixelFormat_uyv7, kWidth, kHeight));
    const auto decompressor = BeginDecompression(1272, kWidth, kHeight);
    EXPECT_THAT(lines,
                testing::ElementsAre("width: 322 x height: 178, depth: 8, compressionID: 1272, "
                                     "alphaPresence: 1\r\n",
                                     "compType: 1, colorFormat: 2, compOrder: BGRA, rowBytes: "
                                     "1288, rowBytes2: 0\r\n",
                                     "decode resolution: 1, decode alpha: 1\r\n"));
    Calls::Reset();
    for (const int reduction : {1, 1, 2, 2, 1}) {
        const int width = kWidth / reduction, height = kHeight / reduction;
        const Picture picture(kPixelFormat_bgra, width, height);
        EXPECT_EQ(Decompress(*decompressor, frame, width, height, kPixelFormat_bgra, picture),
                  CodecErrorType::None);
    }
    EXPECT_EQ(Calls::CallCount("DNX_ConfigureDecoder"), 2);
    EXPECT_THAT(lines, testing::Contains("decode resolution: 2, decode alpha: 0\r\n"));
    quoncore::debug::SetTraceSink({});
    quoncore::debug::SetTraceLevel("DNxHDCodec", 0);
}
