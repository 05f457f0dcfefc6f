#include "CodecTest.h"

#include <algorithm>
#include <cstdlib>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

constexpr int kWidth = 35, kHeight = 21;

class PNGCodec : public CodecTest {
protected:
    CodecErrorType Decode(const Bytes& image, const PixelFormat& format, const HostPixels& pixels,
                          int width = kWidth, int height = kHeight) {
        const auto decompressor = MakeDecompressor(CodecType::PNG);
        decompressor->BeginDecompression(width, height, format, {}, {});
        return Decompress(*decompressor, image, width, height, format, pixels);
    }
};

Bytes MakeImage(const std::string& options) {
    return RunTool("ffmpeg -v error -f lavfi -i testsrc2=s=35x21,format=rgba -frames:v 1 " +
                   options + " -c:v png -f image2pipe -");
}

// The image's rows from the top, as FFmpeg reads them.
Bytes Expected(const Bytes& image, const std::string& pixelFormat) {
    const TemporaryFile file(".png", image);
    return RunTool("ffmpeg -v error -i " + file.Path() + " -pix_fmt " + pixelFormat +
                   " -f rawvideo -");
}

Bytes Rows(const HostPixels& pixels, int bytesPerPixel, int height = kHeight) {
    Bytes rows;
    for (int y = 0; y < height; ++y)
        rows.insert(rows.end(), pixels.Row(y), pixels.Row(y) + kWidth * bytesPerPixel);
    return rows;
}

} // namespace

TEST_F(PNGCodec, ReadsWhatOtherProgramsWrite) {
    for (const char* layout : {"rgb24", "rgba", "gray", "ya8", "monob", "pal8"})
        for (const char* interlacing : {"", " -flags +ildct"}) {
            SCOPED_TRACE(std::string(layout) + interlacing);
            const Bytes image = MakeImage(std::string("-pix_fmt ") + layout + interlacing);
            const HostPixels pixels(kPixelFormat_bgra, kWidth, kHeight);
            ASSERT_EQ(Decode(image, kPixelFormat_bgra, pixels), CodecErrorType::None);
            EXPECT_EQ(Rows(pixels, 4), Expected(image, "bgra"));
        }

    for (const char* layout : {"rgb48be", "rgba64be", "gray16be", "ya16be"}) {
        SCOPED_TRACE(layout);
        const Bytes image = MakeImage(std::string("-pix_fmt ") + layout);
        const HostPixels pixels(kPixelFormat_BgrA, kWidth, kHeight);
        ASSERT_EQ(Decode(image, kPixelFormat_BgrA, pixels), CodecErrorType::None);
        Bytes expected = Expected(image, "rgba64le");
        for (size_t i = 0; i < expected.size(); i += 8)
            std::swap_ranges(&expected[i], &expected[i + 2], &expected[i + 4]);
        EXPECT_EQ(Rows(pixels, 8), expected);
    }
}

TEST_F(PNGCodec, ConvertsAndClipsToTheRequest) {
    const Bytes deep = MakeImage("-pix_fmt rgba64be");
    const HostPixels shallow(kPixelFormat_bgra, kWidth, kHeight);
    EXPECT_EQ(Decode(deep, kPixelFormat_bgra, shallow), CodecErrorType::None);
    const Bytes rows = Rows(shallow, 4), expected = Expected(deep, "bgra");
    for (size_t i = 0; i < rows.size(); ++i)
        ASSERT_LE(std::abs(rows[i] - expected[i]), 1) << i;

    const HostPixels larger(kPixelFormat_bgra, kWidth + 5, kHeight + 3, 0x11);
    EXPECT_EQ(Decode(deep, kPixelFormat_bgra, larger, kWidth + 5, kHeight + 3),
              CodecErrorType::None);
    EXPECT_EQ(Rows(larger, 4), rows);
    EXPECT_EQ(larger.Row(0)[4 * kWidth], 0x11);
    EXPECT_EQ(larger.Row(kHeight)[0], 0x11);

    const HostPixels smaller(kPixelFormat_bgra, kWidth, kHeight - 8);
    EXPECT_EQ(Decode(deep, kPixelFormat_bgra, smaller, kWidth, kHeight - 8), CodecErrorType::None);
    EXPECT_EQ(Rows(smaller, 4, kHeight - 8), Bytes(rows.begin(), rows.end() - 8 * 4 * kWidth));
}

TEST_F(PNGCodec, DamagedImagesLeaveThePictureAlone) {
    const Bytes image = MakeImage("-pix_fmt rgba");
    const HostPixels pixels(kPixelFormat_bgra, kWidth, kHeight, 0x11);
    const Bytes before = pixels.Contents();
    for (const size_t size : {size_t(8), size_t(33), image.size() / 2})
        EXPECT_EQ(Decode({image.begin(), image.begin() + long(size)}, kPixelFormat_bgra, pixels),
                  CodecErrorType::Failed)
            << size;
    EXPECT_EQ(Decode({}, kPixelFormat_bgra, pixels), CodecErrorType::InvalidArgument);
    EXPECT_EQ(pixels.Contents(), before);
}
