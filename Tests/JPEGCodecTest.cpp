#include "CodecTest.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 83, kHeight = 50;

class JPEGCodec : public CodecTest {
protected:
    CodecErrorType Decode(const Bytes& image, const PixelFormat& format, const HostPixels& pixels,
                          int width = kWidth, int height = kHeight) {
        const auto decompressor = MakeDecompressor(CodecType::JPEG);
        EXPECT_EQ(decompressor->BeginDecompression(width, height, format, {}, {}),
                  CodecErrorType::None);
        return Decompress(*decompressor, image, width, height, format, pixels);
    }
};

Bytes MakeImage(const std::string& options, const std::string& pixelFormat = "rgb24") {
    const TemporaryFile picture(
        ".ppm",
        RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=83x50,format=rgb24 -frames:v 1 -pix_fmt " +
                pixelFormat + " -c:v " + (pixelFormat == "gray" ? "pgm" : "ppm") +
                " -f image2pipe -"));
    return RunTool("cjpeg -quality 95 " + options + " " + picture.Path());
}

// Red, green and blue from the top left, as libjpeg's tool decodes them.
Bytes Expected(const Bytes& image) {
    const TemporaryFile file(".jpg", image);
    const Bytes ppm = RunTool("djpeg -dct int -nosmooth -rgb " + file.Path());
    return {ppm.end() - 3 * kWidth * kHeight, ppm.end()};
}

// The fourth byte of a pixel is a filler that nobody writes.
bool SameColors(const uint8_t* a, const uint8_t* b, int width) {
    for (int i = 0; i < 4 * width; ++i)
        if (i % 4 != 3 && a[i] != b[i])
            return false;
    return true;
}

} // namespace

TEST_F(JPEGCodec, ReadsWhatOtherProgramsWrite) {
    struct {
        const char* options;
        const char* pixelFormat;
    } const cases[] = {{"-sample 1x1", "rgb24"},
                       {"-sample 2x2", "rgb24"},
                       {"-sample 2x1 -progressive", "rgb24"},
                       {"-restart 1", "rgb24"},
                       {"-grayscale", "gray"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        const Bytes image = MakeImage(c.options, c.pixelFormat), expected = Expected(image);
        const HostPixels rgb(kPixelFormat_bgrx, kWidth, kHeight),
            yuv(kPixelFormat_vuyx, kWidth, kHeight);
        ASSERT_EQ(Decode(image, kPixelFormat_bgrx, rgb), CodecErrorType::None);
        ASSERT_EQ(Decode(image, kPixelFormat_vuyx, yuv), CodecErrorType::None);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const uint8_t* color = expected.data() + 3 * (y * kWidth + x);
                const uint8_t* bgrx = rgb.Row(y) + 4 * x;
                for (int i = 0; i < 3; ++i)
                    ASSERT_LE(std::abs(bgrx[2 - i] - color[i]), 4) << x << ", " << y;
                ASSERT_EQ(bgrx[3], 255);

                // Back from video range and BT.601, where no colour was cut off.
                const uint8_t* vuyx = yuv.Row(y) + 4 * x;
                const double luma = (vuyx[2] - 16) * 255 / 219.0,
                             cr = (vuyx[0] - 128) * 255 / 224.0, cb = (vuyx[1] - 128) * 255 / 224.0;
                const double red = luma + 1.402 * cr, blue = luma + 1.772 * cb;
                if (std::min(color[0], color[2]) > 0 && std::max(color[0], color[2]) < 255) {
                    ASSERT_NEAR(red, color[0], 6) << x << ", " << y;
                    ASSERT_NEAR(blue, color[2], 6) << x << ", " << y;
                }
            }
    }
}

TEST_F(JPEGCodec, VideoRangeReachesOnlyTheImage) {
    const Bytes image = MakeImage("-sample 1x1");
    const HostPixels exact(kPixelFormat_vuyx, kWidth, kHeight);
    ASSERT_EQ(Decode(image, kPixelFormat_vuyx, exact), CodecErrorType::None);

    // A smaller image fills the first rows in memory, the lowest of the picture.
    const HostPixels wide(kPixelFormat_vuyx, kWidth + 9, kHeight + 4, 0x77);
    ASSERT_EQ(Decode(image, kPixelFormat_vuyx, wide, kWidth + 9, kHeight + 4),
              CodecErrorType::None);
    for (int y = 0; y < kHeight; ++y) {
        ASSERT_TRUE(SameColors(wide.Row(y + 4), exact.Row(y), kWidth)) << y;
        ASSERT_EQ(wide.Row(y + 4)[4 * kWidth], 0x77);
    }
    EXPECT_EQ(wide.Row(3)[0], 0x77);

    // A larger one is cut at the top left.
    const HostPixels small(kPixelFormat_vuyx, 40, 30);
    ASSERT_EQ(Decode(image, kPixelFormat_vuyx, small, 40, 30), CodecErrorType::None);
    for (int y = 0; y < 30; ++y)
        ASSERT_TRUE(SameColors(small.Row(y), exact.Row(y), 40)) << y;
}

TEST_F(JPEGCodec, RefusesOtherFormatsAndReportsDamage) {
    const Bytes image = MakeImage("");
    const HostPixels pixels(kPixelFormat_bgra, kWidth, kHeight);
    EXPECT_EQ(Decode(image, kPixelFormat_bgra, pixels), CodecErrorType::Failed);
    EXPECT_EQ(Decode({}, kPixelFormat_bgrx, pixels), CodecErrorType::Failed);

    const Bytes cut(image.begin(), image.begin() + long(image.size() / 2));
    try {
        Decode(cut, kPixelFormat_bgrx, pixels);
        FAIL() << "half an image decoded";
    } catch (const std::exception&) {
    }
    // The library was ended properly: the next frame decodes.
    EXPECT_EQ(Decode(image, kPixelFormat_bgrx, pixels), CodecErrorType::None);
}

TEST_F(JPEGCodec, MakesNoMemoryForWhatAHeaderClaims) {
    Bytes image = MakeImage("-progressive");
    const uint8_t startOfFrame[] = {0xFF, 0xC2};
    const auto frame = std::ranges::search(image, startOfFrame).begin();
    ASSERT_NE(frame, image.end());
    std::fill_n(frame + 5, 4, uint8_t(0xFF)); // height and width
    const HostPixels pixels(kPixelFormat_bgrx, kWidth, kHeight);
    EXPECT_EQ(Decode(image, kPixelFormat_bgrx, pixels), CodecErrorType::Failed);
}

TEST_F(JPEGCodec, CompressorHandsOnTheRows) {
    const auto compressor = MakeCompressor(CodecType::JPEG);
    PixelFormats formats;
    compressor->GetSupportedPixelFormats(formats);
    EXPECT_EQ(formats, PixelFormats{kPixelFormat_vuyx});
    compressor->BeginCompression(16, 4, false, 0, kPixelFormat_vuyx, {});
    const HostPixels pixels(kPixelFormat_vuyx, 16, 4);
    for (int y = 0; y < 4; ++y)
        std::memset(pixels.Row(y), y, 64);
    EXPECT_EQ(Compress(*compressor, pixels), pixels.Contents());

    std::shared_ptr<quoncore::allocator::RecycledMemory> output;
    size_t size = 0;
    EXPECT_EQ(compressor->CompressPixels(pixels.Row(3), 255, 64, output, size),
              CodecErrorType::InvalidArgument);
    EXPECT_EQ(output, nullptr);
}
