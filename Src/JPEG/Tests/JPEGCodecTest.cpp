/*
 * Checks the JPEG codec against images that command line tools make from generated pictures.
 * Colours are compared with another decoder's output, cropped pictures with a whole one from the
 * same codec, and failures by their error code and trace. Some images are altered byte by byte to
 * get headers that the tools wouldn't write. Most tests decode through the fixture, which makes a
 * new decompressor for each image; the thread test brings its own session, since it has to see
 * that session end.
 */
#include "CodecTest.h"
#include "FailureTraces.h"

#include <TestSupport/CountThreads.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include <sys/resource.h>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

// Neither is a multiple of 8 or 16, so the blocks at the right and lower edges are only partly
// used: 83 is ten blocks of 8 and 3 columns more.
constexpr int kWidth = 83, kHeight = 50;

// The size asked for is separate from that of the pixels' buffer, so that tests can let the two
// differ.
CodecErrorType DecodeWith(DecompressorBase& decompressor, const Bytes& image,
                          const PixelFormat& format, const Picture& pixels, int width, int height) {
    EXPECT_EQ(decompressor.BeginDecompression(width, height, format, {}, {}), CodecErrorType::None);
    KPixHand handle = pixels.Handle();
    return decompressor.DecompressPixels(image.data(), image.size(), width, height, format, handle,
                                         {});
}

class JPEGCodec : public CodecTest {
protected:
    CodecErrorType Decode(const Bytes& image, const PixelFormat& format, const Picture& pixels,
                          int width = kWidth, int height = kHeight) {
        return DecodeWith(*MakeDecompressor(CodecType::JPEG), image, format, pixels, width, height);
    }
};

// The encoder gets the path of a picture and writes the image to its standard output.
Bytes MakeImage(const std::string& encoder, const std::string& picture = "testsrc2=s=83x50") {
    // The file is deleted with this object, so it has to live until the encoder has run.
    const TemporaryFile file(".ppm", RunTool("ffmpeg -v error -f lavfi -i " + picture +
                                             ",format=rgb24 -frames:v 1 -c:v ppm "
                                             "-f image2pipe -"));
    std::string command = encoder;
    // The encoder's command must contain an '@', where the path goes in; without one, replace
    // would throw.
    return RunTool(command.replace(command.find('@'), 1, file.Path()));
}

// Gives the first place where 0xFF and the marker's byte stand together, without following the
// segments. The callers count their offsets from the 0xFF.
Bytes::iterator Find(Bytes& image, uint8_t marker) {
    const uint8_t bytes[] = {0xFF, marker};
    const auto found = std::search(image.begin(), image.end(), std::begin(bytes), std::end(bytes));
    EXPECT_NE(found, image.end());
    return found;
}

constexpr uint8_t kBaselineFrame = 0xC0, kProgressiveFrame = 0xC2, kScan = 0xDA, kEndOfImage = 0xD9,
                  kColorSegment = 0xEE;

Bytes WithoutColorSegment(Bytes image) {
    const auto segment = Find(image, kColorSegment);
    // A segment's length counts its own two bytes but not the marker's, hence the 2 more. The low
    // byte of the length is enough for a segment this short: 14 there means that 16 bytes go.
    image.erase(segment, segment + 2 + segment[3]);
    return image;
}

// The same samples, read as they are: CMYK in place of YCCK.
Bytes WithoutColorTransform(Bytes image) {
    // The transform flag is the last of the segment's 16 bytes.
    Find(image, kColorSegment)[15] = 0;
    return image;
}

Bytes WithSize(Bytes image, uint8_t frame, uint16_t height, uint16_t width) {
    // Behind the marker come two bytes of length and one of sample precision, then height before
    // width, high byte first: 8000 is written as 0x1F, 0x40.
    const auto size = Find(image, frame) + 5;
    const uint8_t bytes[] = {uint8_t(height >> 8), uint8_t(height), uint8_t(width >> 8),
                             uint8_t(width)};
    std::ranges::copy(bytes, size);
    return image;
}

// Red, green and blue from the top left, as ImageMagick decodes them.
Bytes Expected(const Bytes& image) {
    const TemporaryFile file(".jpg", image);
    return RunTool("convert -define jpeg:dct-method=islow -define jpeg:fancy-upsampling=off " +
                   file.Path() + " -colorspace sRGB -depth 8 rgb:-");
}

// The fourth byte of a pixel is a filler that nobody writes.
bool SameColors(const uint8_t* a, const uint8_t* b, int width) {
    for (int i = 0; i < 4 * width; ++i)
        if (i % 4 != 3 && a[i] != b[i])
            return false;
    return true;
}

// Linux counts this peak in kilobytes, and it doesn't fall when memory is freed. Tests can only
// look at how far it grows beyond an earlier reading.
long PeakMegabytes() {
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss / 1024;
}

} // namespace

TEST_F(JPEGCodec, RegistersItself) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::JPEGCodec"), 10u);
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::JPEGDecode"), 4u);
}

// Covers subsampled, progressive, grey, RGB and four-component images in both output formats. The
// 'bgrx' bytes are compared directly, the 'vuyx' ones after conversion back to red and blue.
TEST_F(JPEGCodec, HasTheColorsThatOtherProgramsSee) {
    const Bytes rgb = MakeImage("cjpeg -quality 95 -rgb @");
    const Bytes ycck = MakeImage("convert @ -colorspace CMYK -quality 95 jpeg:-");
    const struct {
        const char* name;
        Bytes image;
    } cases[] = {
        {"4:4:4", MakeImage("cjpeg -quality 95 -sample 1x1 @")},
        {"4:2:0", MakeImage("cjpeg -quality 95 -sample 2x2 @")},
        {"4:2:2, progressive", MakeImage("cjpeg -quality 95 -sample 2x1 -progressive @")},
        {"restart intervals", MakeImage("cjpeg -quality 95 -restart 1 @")},
        {"grey", MakeImage("cjpeg -quality 95 -grayscale @")},
        {"RGB", rgb},
        {"RGB, by its components' names", WithoutColorSegment(rgb)},
        {"YCCK", ycck},
        {"CMYK", WithoutColorTransform(ycck)},
    };
    for (const auto& [name, image] : cases) {
        SCOPED_TRACE(name);
        const Bytes expected = Expected(image);
        ASSERT_EQ(expected.size(), 3u * kWidth * kHeight);
        const Picture bgrx(kPixelFormat_bgrx, kWidth, kHeight),
            vuyx(kPixelFormat_vuyx, kWidth, kHeight);
        ASSERT_EQ(Decode(image, kPixelFormat_bgrx, bgrx), CodecErrorType::None);
        ASSERT_EQ(Decode(image, kPixelFormat_vuyx, vuyx), CodecErrorType::None);
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; ++x) {
                const uint8_t* color = expected.data() + 3 * (y * kWidth + x);
                const uint8_t* pixel = bgrx.Row(y) + 4 * x;
                // The expected bytes run red, green, blue, the pixel's blue, green, red, so index
                // i meets 2 - i. Decoders may round differently, hence the small tolerance.
                for (int i = 0; i < 3; ++i)
                    ASSERT_LE(std::abs(pixel[2 - i] - color[i]), 4) << x << ", " << y;
                ASSERT_EQ(pixel[3], 255);

                // Back from video range and BT.601, where no colour was cut off.
                const uint8_t* sample = vuyx.Row(y) + 4 * x;
                // Video range has fewer steps: one step of Cb moves blue by 1.772 * 255 / 224,
                // about 2. The tolerance below is therefore wider than that for 'bgrx'.
                const double luma = (sample[2] - 16) * 255 / 219.0,
                             cr = (sample[0] - 128) * 255 / 224.0,
                             cb = (sample[1] - 128) * 255 / 224.0;
                const double red = luma + 1.402 * cr, blue = luma + 1.772 * cb;
                // Where red or blue is at 0 or 255, the reference may have been clipped, and the
                // value computed here could rightly lie beyond it.
                if (std::min(color[0], color[2]) > 0 && std::max(color[0], color[2]) < 255) {
                    ASSERT_NEAR(red, color[0], 6) << x << ", " << y;
                    ASSERT_NEAR(blue, color[2], 6) << x << ", " << y;
                }
            }
    }
}

// Whatever is smaller than the buffer takes its first rows in memory, the lowest of the picture.
TEST_F(JPEGCodec, PicturesOfOtherSizesThanTheImage) {
    const struct {
        const char* name;
        int width, height;             // asked for
        int bufferWidth, bufferHeight; // of the pixel buffer
    } cases[] = {
        {"smaller image", kWidth + 9, kHeight + 4, kWidth + 9, kHeight + 4},
        {"larger image", 30, 21, 30, 21},
        {"larger image, large buffer", 30, 21, kWidth, kHeight},
        {"wider image", 30, kHeight + 4, 30, kHeight + 4},
        {"taller image", kWidth + 9, 21, kWidth + 9, 21},
    };
    // Cropping takes another path through the library than whole images do, so it is tried with
    // subsampling, several scans and restart markers.
    for (const char* encoder : {"cjpeg -quality 95 -sample 2x2 @", "cjpeg -progressive @",
                                "cjpeg -quality 95 -restart 1 @"}) {
        const Bytes image = MakeImage(encoder);
        for (const PixelFormat& format : {kPixelFormat_vuyx, kPixelFormat_bgrx}) {
            // Serves as the reference for the cropped pictures; whether its colours are right is
            // the concern of the colour test.
            const Picture whole(format, kWidth, kHeight);
            ASSERT_EQ(Decode(image, format, whole), CodecErrorType::None);
            for (const auto& c : cases) {
                SCOPED_TRACE(testing::Message() << encoder << ", " << c.name << ", " << format);
                const Picture part(format, c.bufferWidth, c.bufferHeight);
                ASSERT_EQ(Decode(image, format, part, c.width, c.height), CodecErrorType::None);
                const int width = std::min(c.width, kWidth), height = std::min(c.height, kHeight);
                // Rows count from the top of the picture. With 30 x 21 wanted in a buffer of 83 x
                // 50, this is 29: rows 0 to 28 stay untouched, and rows 29 to 49 hold the image's
                // rows 0 to 20.
                const int above = c.bufferHeight - height;
                for (int y = 0; y < c.bufferHeight; ++y) {
                    const int written = y < above ? 0 : width;
                    ASSERT_TRUE(written == 0 ||
                                SameColors(part.Row(y), whole.Row(y - above), width))
                        << y;
                    // Starts behind the written pixels, or at the row's beginning if nothing was
                    // written there, so that all bytes up to the row's end must still have their
                    // fill value.
                    const uint8_t* const behind = part.Row(y) + 4 * written;
                    ASSERT_EQ(std::count(behind, behind + 4 * (c.bufferWidth - written),
                                         Picture::kUnwritten),
                              4 * (c.bufferWidth - written))
                        << y;
                }
            }
        }
    }
}

// Refusals found before decoding arrive as Failed, what the library throws as Exception. The
// 'short rows' case offers a buffer with two bytes a pixel where four are needed.
TEST_F(JPEGCodec, RefusesWhatItCannotDecode) {
    const Bytes image = MakeImage("cjpeg @");
    const Bytes cut(image.begin(), image.begin() + long(image.size() / 2));
    const struct {
        const char* name;
        Bytes image;
        PixelFormat format, bufferFormat;
        CodecErrorType answer;
        const char* trace;
    } cases[] = {
        {"other format", image, kPixelFormat_bgra, kPixelFormat_bgra, CodecErrorType::Failed,
         "unsupported pixel format 'bgra' 0x80120"},
        {"short rows", image, kPixelFormat_bgrx, kPixelFormat_uyvy, CodecErrorType::Failed,
         "no room in the pixel buffer for 83 x 50 pixels of 'bgrx' 0x80320"},
        {"no frame",
         {},
         kPixelFormat_bgrx,
         kPixelFormat_bgrx,
         CodecErrorType::Failed,
         "no frame, or too many bytes: 0"},
        {"half a frame", cut, kPixelFormat_bgrx, kPixelFormat_bgrx, CodecErrorType::Exception,
         "eJexJPEGErrorDataEndsEarly"},
    };
    FailureTraces traces;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Picture pixels(c.bufferFormat, kWidth, kHeight);
        EXPECT_EQ(Decode(c.image, c.format, pixels), c.answer);
        // Exactly one trace is expected for a failure, so a second report of the same one on its
        // way out would fail here.
        EXPECT_THAT(traces.Take(), testing::ElementsAre(std::string(c.trace) + "\r\n"));
    }
    // The library was ended properly: the next frame decodes.
    EXPECT_EQ(Decode(image, kPixelFormat_bgrx, Picture(kPixelFormat_bgrx, kWidth, kHeight)),
              CodecErrorType::None);
}

// Puts a size of 8000 x 8000 into the header of a small grey image, once baseline and once
// progressive, and checks that decoding doesn't take memory for all those pixels.
TEST_F(JPEGCodec, MemoryFollowsThePictureNotTheHeader) {
    const Picture pixels(kPixelFormat_bgrx, kWidth, kHeight);
    const long before = PeakMegabytes();
    const struct {
        const char* encoder;
        uint8_t frame;
    } cases[] = {{"cjpeg -grayscale -optimize @", kBaselineFrame},
                 {"cjpeg -grayscale -progressive @", kProgressiveFrame}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.encoder);
        Bytes image = WithSize(MakeImage(c.encoder, "color=c=gray:s=83x50"), c.frame, 8000, 8000);
        // The data still covers just 83 x 50 pixels, so it ends long before the claimed image
        // does.
        EXPECT_EQ(Decode(image, kPixelFormat_bgrx, pixels), CodecErrorType::Exception);

        // The blocks of one grey are a few bits that are all 0.
        const auto scan = Find(image, kScan);
        // Keeps the scan's header and drops its data and whatever follows. The zeros that resize
        // appends are the new data: 8000 x 8000 pixels are a million blocks of 8 x 8, which leaves
        // 8 bits for each.
        image.erase(scan + 2 + scan[3], image.end());
        image.resize(image.size() + 1'000'000);
        image.insert(image.end(), {0xFF, kEndOfImage});
        EXPECT_EQ(Decode(image, kPixelFormat_bgrx, pixels), CodecErrorType::None);
    }
    EXPECT_LT(PeakMegabytes() - before, 100); // of 256 MB that the pixels of each would take
}

// Uses no fixture, as the session has to begin after the first count of threads and end before the
// last.
TEST(JPEGThreads, EndWithTheSession) {
    const Bytes image = MakeImage("cjpeg @");
    const size_t before = CountThreads();
    {
        const Session::HostSession session;
        // Declared after the session, so the decompressor is released before the session ends.
        std::shared_ptr<DecompressorBase> decompressor;
        CodecFactory::MakeDecompressor(CodecType::JPEG, decompressor, CodecVendor::Software);
        const Picture pixels(kPixelFormat_bgrx, kWidth, kHeight);
        ASSERT_EQ(DecodeWith(*decompressor, image, kPixelFormat_bgrx, pixels, kWidth, kHeight),
                  CodecErrorType::None);
        EXPECT_GT(CountThreads(), before);
    }
    // Threads may take a moment to disappear from the count, so the test waits for up to five
    // seconds.
    EXPECT_TRUE(ThreadsFallTo(before, std::chrono::seconds(5))) << CountThreads() << " threads";
}

TEST_F(JPEGCodec, CompressorHandsOnTheRows) {
    const auto compressor = MakeCompressor(CodecType::JPEG);
    PixelFormats formats;
    compressor->GetSupportedPixelFormats(formats);
    EXPECT_EQ(formats, PixelFormats{kPixelFormat_vuyx});
    compressor->BeginCompression(16, 4, false, 0, kPixelFormat_vuyx, {});
    const Picture pixels(kPixelFormat_vuyx, 16, 4);
    for (int y = 0; y < 4; ++y)
        std::memset(pixels.Row(y), y, 64);
    // Each row is filled with its own number, so rows in a wrong order would show.
    EXPECT_EQ(Compress(*compressor, pixels), pixels.Contents());

    std::shared_ptr<quoncore::allocator::RecycledMemory> output;
    size_t size = 0;
    // Row 3 is the lowest of the picture and the first in memory. Four rows of 64 bytes need 256,
    // so 255 is one byte too few, and no output may be made.
    EXPECT_EQ(compressor->CompressPixels(pixels.Row(3), 255, 64, output, size),
              CodecErrorType::InvalidArgument);
    EXPECT_EQ(output, nullptr);
}
