/*
 * Compares the PNG decoder with FFmpeg, which writes the test images and also reads them back to
 * give the expected rows. The tests cover the layouts a PNG may have, conversion and clipping for
 * both pixel formats, and damaged files. They need the ffmpeg tool to run.
 */
#include "CodecTest.h"

#include <algorithm>
#include <cstdlib>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

// Has to match the size in MakeImage. With 35 pixels a row of one-bit samples ends within a byte:
// 5 bytes hold 40 bits, of which 5 are unused.
constexpr int kWidth = 35, kHeight = 21;

class PNGCodec : public CodecTest {
protected:
    // Uses a new decompressor for each image, so no state passes from one to the next.
    CodecErrorType Decode(const Bytes& image, const PixelFormat& format, const Picture& pixels,
                          int width = kWidth, int height = kHeight) {
        const auto decompressor = MakeDecompressor(CodecType::PNG);
        decompressor->BeginDecompression(width, height, format, {}, {});
        return Decompress(*decompressor, image, width, height, format, pixels);
    }
};

// Draws one frame of FFmpeg's test pattern and returns the file from the tool's standard output.
// The options choose the layout that is stored.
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

// Leaves out what may pad the rows, as FFmpeg's raw output has none. In bgra a row gives 35 * 4 =
// 140 bytes and the picture 2940.
Bytes Rows(const Picture& pixels, int bytesPerPixel, int height = kHeight) {
    Bytes rows;
    for (int y = 0; y < height; ++y)
        rows.insert(rows.end(), pixels.Row(y), pixels.Row(y) + kWidth * bytesPerPixel);
    return rows;
}

} // namespace

TEST_F(PNGCodec, ReadsWhatOtherProgramsWrite) {
    // Layouts of up to 8 bits a sample, each stored plain and interlaced.
    for (const char* layout : {"rgb24", "rgba", "gray", "ya8", "monob", "pal8"})
        for (const char* interlacing : {"", " -flags +ildct"}) {
            SCOPED_TRACE(std::string(layout) + interlacing);
            const Bytes image = MakeImage(std::string("-pix_fmt ") + layout + interlacing);
            const Picture pixels(kPixelFormat_bgra, kWidth, kHeight);
            ASSERT_EQ(Decode(image, kPixelFormat_bgra, pixels), CodecErrorType::None);
            EXPECT_EQ(Rows(pixels, 4), Expected(image, "bgra"));
        }

    for (const char* layout : {"rgb48be", "rgba64be", "gray16be", "ya16be"}) {
        SCOPED_TRACE(layout);
        const Bytes image = MakeImage(std::string("-pix_fmt ") + layout);
        const Picture pixels(kPixelFormat_BgrA, kWidth, kHeight);
        ASSERT_EQ(Decode(image, kPixelFormat_BgrA, pixels), CodecErrorType::None);
        Bytes expected = Expected(image, "rgba64le");
        // A pixel is four samples of two bytes, R G B A. Swapping bytes 0 and 1 with 4 and 5 gives
        // B G R A, the order of the decoded picture.
        for (size_t i = 0; i < expected.size(); i += 8)
            std::swap_ranges(&expected[i], &expected[i + 2], &expected[i + 4]);
        EXPECT_EQ(Rows(pixels, 8), expected);
    }
}

TEST_F(PNGCodec, ConvertsAndClipsToTheRequest) {
    const Bytes deep = MakeImage("-pix_fmt rgba64be");
    const Picture shallow(kPixelFormat_bgra, kWidth, kHeight);
    EXPECT_EQ(Decode(deep, kPixelFormat_bgra, shallow), CodecErrorType::None);
    const Bytes rows = Rows(shallow, 4), expected = Expected(deep, "bgra");
    // Going from 16 bits to 8, the two programs may round differently, so a difference of 1 is
    // allowed.
    for (size_t i = 0; i < rows.size(); ++i)
        ASSERT_LE(std::abs(rows[i] - expected[i]), 1) << i;

    // The top left of the image stands at the top left, for both roads through the copy.
    const struct {
        PixelFormat format;
        int bytes; // a pixel
    } formats[] = {{kPixelFormat_bgra, 4}, {kPixelFormat_BgrA, 8}};
    // The source is deep, so bgra goes through kpixCopy and BgrA through CopyDeepImage.
    for (const auto& [format, bytes] : formats) {
        SCOPED_TRACE(testing::Message() << format);
        const Picture exact(format, kWidth, kHeight);
        EXPECT_EQ(Decode(deep, format, exact), CodecErrorType::None);
        // The unclipped picture is the measure for the larger and the smaller buffer.
        const Bytes all = Rows(exact, bytes);

        // The buffer of 40 x 24 is filled with 0x11, which must survive right of the image and
        // below it.
        const Picture larger(format, kWidth + 5, kHeight + 3, 0x11);
        EXPECT_EQ(Decode(deep, format, larger, kWidth + 5, kHeight + 3), CodecErrorType::None);
        EXPECT_EQ(Rows(larger, bytes), all);
        EXPECT_EQ(larger.Row(0)[bytes * kWidth], 0x11);
        EXPECT_EQ(larger.Row(kHeight)[0], 0x11);

        // Only 13 of the 21 rows fit. In bgra the last 8 * 4 * 35 = 1120 bytes of 2940 drop out
        // and 1820 remain.
        const Picture smaller(format, kWidth, kHeight - 8);
        EXPECT_EQ(Decode(deep, format, smaller, kWidth, kHeight - 8), CodecErrorType::None);
        EXPECT_EQ(Rows(smaller, bytes, kHeight - 8),
                  Bytes(all.begin(), all.end() - 8 * bytes * kWidth));
    }
}

TEST_F(PNGCodec, DamagedImagesLeaveThePictureAlone) {
    const Bytes image = MakeImage("-pix_fmt rgba");
    const Picture pixels(kPixelFormat_bgra, kWidth, kHeight, 0x11);
    const Bytes before = pixels.Contents();
    // A PNG signature takes 8 bytes, and 33 with the header chunk, so the first two cuts hold no
    // picture data. The third ends in the middle of the file.
    for (const size_t size : {size_t(8), size_t(33), image.size() / 2})
        EXPECT_EQ(Decode({image.begin(), image.begin() + long(size)}, kPixelFormat_bgra, pixels),
                  CodecErrorType::Failed)
            << size;
    // An empty image is answered as a bad argument, not as a damaged file.
    EXPECT_EQ(Decode({}, kPixelFormat_bgra, pixels), CodecErrorType::InvalidArgument);
    EXPECT_EQ(pixels.Contents(), before);
}
