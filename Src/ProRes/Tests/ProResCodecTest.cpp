/*
 * Tests the ProRes compressor from outside. Encode draws a computed picture in a host layout and
 * compresses it; FFmpeg decodes the frame, and WorstPSNR and ExpectAlpha compare the samples with
 * the formula of the picture, not with the drawn pixels, so mistakes in channel order, range or
 * matrix show up as noise. Further tests cover the offered formats, the target size and the
 * refusal of wrong input. ProResHeaderInfo is checked on the same frames, on those of the ffmpeg
 * tool and on headers made by hand.
 */
#include "CodecTest.h"
#include "Wendrix/ProRes.h"

#include <Samples/FFmpegCodec.h>

#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <cstring>
#include <functional>

using namespace Wendrix;
using namespace quonmediatypes;

namespace {

// In macroblocks of 16, the width is 11 and 10 pixels more, the height 6 and 2 lines more.
constexpr int kWidth = 186, kHeight = 98; // the last macroblocks are partial
constexpr uint16_t kBT709 = 1;

using Color = std::array<double, 4>; // red, green, blue, alpha, 0 to 1

// Soft, with one hard corner and no symmetry.
Color ColorAt(int x, int y) {
    // The hard edges make a shifted picture visible, and the alpha of exactly 0.5 falls between
    // two 8-bit values.
    if (x < 24 && y < 12)
        return {0.9, 0.1, 0.2, 0.5};
    const double u = double(x) / kWidth, v = double(y) / kHeight;
    // Nothing has to be clipped: red stays within 0.1 and 0.9, blue is above 0.1 and alpha above
    // 0.5.
    return {0.5 + 0.4 * std::sin(3 * u + v), v, 0.6 - 0.5 * u * v, 1 - u / 2};
}

// Y', Cb and Cr of the picture, as BT.709 code values of this depth, and alpha.
std::array<double, 4> CodeValuesAt(int x, int y, int bits) {
    const auto [r, g, b, a] = ColorAt(x, y);
    // White is 235 at 8 bits, 940 at 10 and 3760 at 12, since unit is 1, 4 and 16. The chroma
    // divisors are 2 * (1 - 0.0722) and 2 * (1 - 0.2126). Alpha uses the full range instead, up to
    // 255 or 4095.
    const double luma = 0.2126 * r + 0.7152 * g + 0.0722 * b, unit = 1 << (bits - 8);
    return {(16 + 219 * luma) * unit, (128 + 224 * (b - luma) / 1.8556) * unit,
            (128 + 224 * (r - luma) / 1.5748) * unit, a * ((1 << bits) - 1)};
}

void DrawArgb(const Picture& pixels) {
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto [r, g, b, a] = ColorAt(x, y);
            // White is 32768 in this format, not 65535, and ExpectAlpha counts on the same number.
            const uint16_t pixel[4] = {
                uint16_t(std::lround(a * 32768)), uint16_t(std::lround(r * 32768)),
                uint16_t(std::lround(g * 32768)), uint16_t(std::lround(b * 32768))};
            std::memcpy(pixels.Row(y) + 8 * x, pixel, 8);
        }
}

// 8-bit 4:2:2; the position of the first luma sample tells the order.
void Draw422(const Picture& pixels, int lumaPosition) {
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto code = CodeValuesAt(x, y, 8);
            uint8_t* pair = pixels.Row(y) + 4 * (x / 2);
            // With the first luma sample at 1 the four bytes are Cb Y Cr Y, with 0 they are Y Cb Y
            // Cr.
            pair[lumaPosition + 2 * (x % 2)] = uint8_t(std::lround(code[0]));
            // Chroma is taken from the left pixel of a pair without averaging. WorstPSNR reads the
            // formula at the same even positions, so the two agree.
            if (x % 2 == 0) {
                pair[1 - lumaPosition] = uint8_t(std::lround(code[1]));
                pair[3 - lumaPosition] = uint8_t(std::lround(code[2]));
            }
        }
}

void DrawVuya(const Picture& pixels) {
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto code = CodeValuesAt(x, y, 8);
            uint8_t* pixel = pixels.Row(y) + 4 * x;
            // Bytes in the order V, U, Y, A, whereas the code values come as Y, Cb, Cr, A.
            pixel[0] = uint8_t(std::lround(code[2]));
            pixel[1] = uint8_t(std::lround(code[1]));
            pixel[2] = uint8_t(std::lround(code[0]));
            pixel[3] = uint8_t(std::lround(code[3]));
        }
}

void DrawFloats(const Picture& pixels) {
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            const auto code = CodeValuesAt(x, y, 8);
            // Undoes the 8-bit scale without rounding: luma 235 becomes 1, chroma 240 becomes 0.5
            // and neutral 128 becomes 0.
            const float pixel[4] = {float((code[2] - 128) / 224), float((code[1] - 128) / 224),
                                    float((code[0] - 16) / 219), float(code[3] / 255)};
            std::memcpy(pixels.Row(y) + 16 * x, pixel, 16);
        }
}

// A host layout to encode from, with the function that draws the picture in it. The format and the
// function have to agree, as the drawing writes bytes without asking the format.
struct Source {
    const char* name;
    PixelFormat format;
    double opaque; // its alpha for 1; 0: too fine to matter, or none
    std::function<void(const Picture&)> draw;
};

const Source kArgb{"Argb", kPixelFormat_Argb, 32768, DrawArgb};
const Source kUyvy{"uyv7", kPixelFormat_uyv7, 0, [](const Picture& p) { Draw422(p, 1); }};
const Source kYuyv{"yuy3", kPixelFormat_yuy3, 0, [](const Picture& p) { Draw422(p, 0); }};
const Source kVuya{"VUYA", kPixelFormat_VUYA, 255, DrawVuya};
const Source kFloat{"vUYa", kPixelFormat_vUYa, 0, DrawFloats};

// Of the worst plane, against the picture's own code values.
double WorstPSNR(const FFmpegBridge::PictureView& frame, int bits, bool is422) {
    // Also the answer for a perfect plane: a mean error of 0 gives infinity, and the minimum keeps
    // 200.
    double worst = 200;
    for (size_t plane = 0; plane < 3; ++plane) {
        // Chroma planes of 4:2:2 have half the samples in a row, so every second pixel is compared
        // and x / step finds its sample.
        const int step = is422 && plane > 0 ? 2 : 1;
        double sum = 0;
        for (int y = 0; y < kHeight; ++y)
            for (int x = 0; x < kWidth; x += step) {
                uint16_t sample;
                // Samples take two bytes at either depth; the copy avoids a cast of the byte
                // pointer.
                std::memcpy(&sample,
                            frame.planes[plane] + frame.rowSteps[plane] * y + 2 * (x / step), 2);
                sum += std::pow(sample - CodeValuesAt(x, y, bits)[plane], 2);
            }
        // Corrects for the skipped pixels: a chroma plane of 4:2:2 adds up 93 * 98 errors, and
        // twice that is the 186 * 98 of the divisor.
        const double mean = sum * step / (kWidth * kHeight);
        worst = std::min(worst, 10 * std::log10(std::pow((1 << bits) - 1, 2) / mean));
    }
    return worst;
}

// Alpha is coded without loss: only the two depths differ.
void ExpectAlpha(const FFmpegBridge::PictureView& frame, const Source& source) {
    for (int y = 0; y < kHeight; ++y)
        for (int x = 0; x < kWidth; ++x) {
            double alpha = ColorAt(x, y)[3];
            // Repeats the rounding of the drawn pixels. With 255 steps an alpha of 0.5 was drawn
            // as 128, which is about 2055.5 of 4095, while the unrounded value would be 2047.5 and
            // miss the tolerance.
            if (source.opaque > 0)
                alpha = std::round(alpha * source.opaque) / source.opaque;
            uint16_t sample;
            std::memcpy(&sample, frame.planes[3] + frame.rowSteps[3] * y + 2 * x, 2);
            // The scale is that of 12 bits, so this suits only the 4444 types. The assertion stops
            // at the first wrong pixel and spares thousands of messages.
            ASSERT_NEAR(sample, alpha * 4095, 1) << x << ", " << y;
        }
}

// Encode gives one compressed frame of a source's picture with BT.709 codes in its header. It
// reports a refused beginning but goes on, so callers still check that the frame is not empty.
class ProResCodec : public CodecTest {
protected:
    Bytes Encode(CodecType type, const Source& source, FieldType fields = FieldType::Progressive,
                 bool hasAlpha = false) {
        const auto compressor = MakeCompressor(type);
        EXPECT_EQ(compressor->BeginCompression(
                      kWidth, kHeight, hasAlpha, 0, source.format,
                      MakeProResCompressorParams(fields, kBT709, kBT709, kBT709)),
                  CodecErrorType::None);
        const Picture pixels(source.format, kWidth, kHeight);
        source.draw(pixels);
        // The copy must come first in this line, as declarators are initialised in order. It shows
        // that the compressor leaves the host's pixels unchanged, even where a layout has to be
        // reordered.
        const Bytes before = pixels.Contents(), frame = Compress(*compressor, pixels);
        EXPECT_EQ(pixels.Contents(), before);
        return frame;
    }
};

} // namespace

TEST_F(ProResCodec, RegistersItself) {
    EXPECT_EQ(FlagsOfRegistrar("Wendrix::ProResCodec"), 10u);
}

TEST_F(ProResCodec, OtherProgramsReadEveryTypeFromEveryLayout) {
    // The floor is the least PSNR in decibels that the worst plane may have, and is lowest for
    // Proxy. The cases pair the types with packed 4:2:2 in both orders, 4:4:4 bytes, words and
    // floats, and with the three field types.
    struct {
        CodecType type;
        const Source& source;
        FieldType fields;
        bool hasAlpha;
        double floor;
    } const cases[] = {
        {CodecType::ProRes422Proxy, kUyvy, FieldType::Progressive, false, 32},
        {CodecType::ProRes422LT, kYuyv, FieldType::UpperFirst, false, 40},
        {CodecType::ProRes422, kUyvy, FieldType::LowerFirst, false, 40},
        {CodecType::ProRes422HQ, kYuyv, FieldType::Progressive, false, 40},
        {CodecType::ProRes4444, kArgb, FieldType::Progressive, true, 50},
        {CodecType::ProRes4444, kVuya, FieldType::UpperFirst, true, 45},
        {CodecType::ProRes4444XQ, kFloat, FieldType::Progressive, true, 50},
        {CodecType::ProRes4444XQ, kArgb, FieldType::LowerFirst, false, 50},
        {CodecType::ProRes4444, kUyvy, FieldType::Progressive, true, 40}, // written as 4:2:2
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message()
                     << std::hex << uint32_t(c.type) << " from " << c.source.name);
        const Bytes bytes = Encode(c.type, c.source, c.fields, c.hasAlpha);
        ASSERT_FALSE(bytes.empty());
        // FFmpeg keeps the first letter of a codec tag in the lowest byte, hence the swap of the
        // type's value.
        const FFmpegBridge::Picture picture =
            Samples::FFmpegDecoder({.codec = "prores",
                                    .codecTag = __builtin_bswap32(uint32_t(c.type)),
                                    .width = kWidth,
                                    .height = kHeight})
                .Decode(bytes);
        // The source decides the sampling, not the type: a 4444 type fed with uyv7 gives a 4:2:2
        // frame.
        const bool is422 = c.source.format.Chroma() == ChromaSampling::Half422;
        // Asking for alpha has no effect on a 4:2:2 source, which carries none.
        const bool hasAlpha = c.hasAlpha && !is422;
        const bool is4444 = c.type == CodecType::ProRes4444 || c.type == CodecType::ProRes4444XQ;
        const FFmpegBridge::PictureFormat& format = picture.view.format;
        EXPECT_EQ(format.chroma, is422 ? FFmpegBridge::ChromaSampling::Half422
                                       : FFmpegBridge::ChromaSampling::Full444);
        // The depth follows the type alone, so the 4:2:2 frame of type 4444 is read with 12 bits
        // as well.
        EXPECT_EQ(format.bits, is4444 ? 12 : 10);
        EXPECT_EQ(format.hasAlpha, hasAlpha);
        EXPECT_EQ(picture.view.isInterlaced, c.fields != FieldType::Progressive);
        EXPECT_EQ(picture.isTopFieldFirst, c.fields == FieldType::UpperFirst);
        EXPECT_EQ(picture.coding.matrix, FFmpegBridge::ColorMatrix::BT709);
        EXPECT_GE(WorstPSNR(picture.view, format.bits, is422), c.floor);
        if (hasAlpha)
            ExpectAlpha(picture.view, c.source);

        ProResHeaderInfo header;
        EXPECT_TRUE(header.AnalyzeFrame(bytes.data(), int32_t(bytes.size())));
        EXPECT_EQ(header.Is422(), is422);
        EXPECT_EQ(header.HasAlpha(), hasAlpha);
        // Relies on FieldType having the numbers of the header's interlace mode, 0 to 2.
        EXPECT_EQ(header.GetFieldType(), int(c.fields));
        EXPECT_TRUE(header.HasColorInfo());
        // At 98 lines the height alone would say Rec. 601, so this also shows that the colour
        // codes were written and come first.
        EXPECT_FALSE(header.IsRec601());
    }
}

TEST_F(ProResCodec, OffersTheFormatThatFitsTypeAlphaAndHeight) {
    // 576 is the last height that gets v210 and 577 the first that gets v211. For the 4444 types
    // alpha chooses between Xrgb and Argb.
    struct {
        CodecType type;
        int height;
        bool hasAlpha;
        PixelFormat format;
    } const cases[] = {
        {CodecType::ProRes422, 576, false, kPixelFormat_v210},
        {CodecType::ProRes422, 577, false, kPixelFormat_v211},
        {CodecType::ProRes4444, 577, false, kPixelFormat_Xrgb},
        {CodecType::ProRes4444XQ, 577, true, kPixelFormat_Argb},
    };
    const CodecParameters parameters = MakeProResCompressorParams(FieldType::LowerFirst, 1, 1, 1);
    // The layout of the parameters: four bytes for the field type, then two for each of the three
    // colour codes, low byte first.
    EXPECT_THAT(parameters, testing::ElementsAre(2, 0, 0, 0, 1, 0, 1, 0, 1, 0));
    for (const auto& c : cases) {
        const auto compressor = MakeCompressor(c.type);
        compressor->BeginCompression(64, c.height, c.hasAlpha, 0, c.format, parameters);
        // Starts with three entries, so the answer has to replace the list and not add to it.
        PixelFormats formats(3);
        EXPECT_EQ(compressor->GetSupportedPixelFormats(formats), CodecErrorType::None);
        EXPECT_THAT(formats, testing::ElementsAre(c.format));
    }
}

TEST_F(ProResCodec, TellsItsTargetSizeWhileItRuns) {
    const auto compressor = MakeCompressor(CodecType::ProRes422HQ);
    const CodecParameters parameters = MakeProResCompressorParams(FieldType::Progressive, 1, 1, 1);
    // An unlikely value, to show which calls write: a compressor of another codec and a null
    // pointer leave it alone, while a ProRes compressor that hasn't begun sets it to 0.
    int32_t size = -7;
    EXPECT_FALSE(GetProResTargetFrameSize(MakeCompressor(CodecType::Demo).get(), size));
    EXPECT_FALSE(GetProResTargetFrameSize(nullptr, size));
    EXPECT_EQ(size, -7);
    EXPECT_FALSE(GetProResTargetFrameSize(compressor.get(), size));
    EXPECT_EQ(size, 0);
    for (int run = 0; run < 2; ++run) { // beginning again replaces the engine
        EXPECT_EQ(compressor->BeginCompression(1920, 1080, false, 0, kPixelFormat_v211, parameters),
                  CodecErrorType::None);
        EXPECT_TRUE(GetProResTargetFrameSize(compressor.get(), size));
        EXPECT_EQ(size, 917504);
    }
    compressor->EndCompression();
    EXPECT_FALSE(GetProResTargetFrameSize(compressor.get(), size));

    // Without parameters the beginning fails, and the engine of an earlier run must not answer for
    // it.
    EXPECT_EQ(compressor->BeginCompression(1920, 1080, false, 0, kPixelFormat_v211, {}),
              CodecErrorType::InvalidArgument);
    EXPECT_FALSE(GetProResTargetFrameSize(compressor.get(), size));
}

TEST_F(ProResCodec, AFailureLeavesNoSize) {
    const CodecParameters parameters = MakeProResCompressorParams(FieldType::Progressive, 1, 1, 1);
    const Picture pixels(kPixelFormat_Argb, kWidth, kHeight);
    // Each case lacks one thing that encoding needs. The first has no parameters, so its
    // BeginCompression is refused and the compressor counts as not begun.
    struct {
        const char* name;
        CodecParameters parameters;
        PixelFormat format;
        int width;
        const void* pixels;
    } const cases[] = {
        {"not begun", {}, kPixelFormat_Argb, kWidth, pixels.Row(0)},
        {"no layout", parameters, kPixelFormat_bgra, kWidth, pixels.Row(0)},
        {"no width", parameters, kPixelFormat_Argb, 0, pixels.Row(0)},
        {"no pixels", parameters, kPixelFormat_Argb, kWidth, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto compressor = MakeCompressor(CodecType::ProRes4444);
        // The result is left unchecked, because the cases differ in it; what they share is the
        // failure of CompressPixels.
        compressor->BeginCompression(c.width, kHeight, false, 0, c.format, c.parameters);
        std::shared_ptr<quoncore::allocator::RecycledMemory> output;
        // Not 0, so that the check below proves that a failure writes the size.
        size_t size = 7;
        EXPECT_EQ(
            compressor->CompressPixels(c.pixels, pixels.Size(), pixels.RowStep(), output, size),
            CodecErrorType::Failed);
        EXPECT_EQ(size, 0u);
    }
}

TEST_F(ProResCodec, RefusesPixelsThatAreShorterThanTheFrame) {
    const auto compressor = MakeCompressor(CodecType::ProRes422);
    const Picture pixels(kPixelFormat_v211, kWidth, kHeight);
    compressor->BeginCompression(kWidth, kHeight, false, 0, pixels.Format(),
                                 MakeProResCompressorParams(FieldType::Progressive, 1, 1, 1));
    std::shared_ptr<quoncore::allocator::RecycledMemory> output;
    size_t size = 7;
    // One byte too few, a doubled step that puts the last rows past the end, a step much shorter
    // than a row of 186 pixels, and no step at all.
    for (const auto& [bytes, step] : {std::pair{pixels.Size() - 1, pixels.RowStep()},
                                      {pixels.Size(), pixels.RowStep() * 2},
                                      {pixels.Size(), 16},
                                      {pixels.Size(), 0}}) {
        EXPECT_EQ(compressor->CompressPixels(pixels.Row(0), bytes, step, output, size),
                  CodecErrorType::InvalidArgument);
        EXPECT_EQ(size, 0u);
    }
}

TEST_F(ProResCodec, RefusesFramesItHasNoLayoutFor) {
    const auto compressor = MakeCompressor(CodecType::ProRes4444);
    const CodecParameters parameters = MakeProResCompressorParams(FieldType::Progressive, 1, 1, 1);
    for (const PixelFormat& format : {kPixelFormat_bgra, kPixelFormat_nv12, kPixelFormat_UYv7}) {
        // A format that was good before must not linger.
        compressor->BeginCompression(kWidth, kHeight, false, 0, kPixelFormat_Argb, parameters);
        // Beginning succeeds even without a layout; the refusal comes with the first frame.
        EXPECT_EQ(compressor->BeginCompression(kWidth, kHeight, false, 0, format, parameters),
                  CodecErrorType::None);
        EXPECT_TRUE(Compress(*compressor, Picture(format, kWidth, kHeight)).empty()) << format;
    }
}

TEST_F(ProResCodec, RefusesSizesThatNoFrameCanHave) {
    const auto compressor = MakeCompressor(CodecType::ProRes4444);
    const CodecParameters parameters = MakeProResCompressorParams(FieldType::Progressive, 1, 1, 1);
    // Far smaller than some of the sizes below, so the size has to be refused before pixels are
    // read by it.
    const Picture pixels(kPixelFormat_Argb, 8, 8);
    // The header keeps width and height in 16 bits each, which makes 65535 the largest. The
    // negative pair has a positive product, so a test of the area alone would let it pass.
    for (const auto& [width, height] :
         {std::pair{0, 8}, {8, 0}, {65536, 1}, {1, 65536}, {-8, -8}}) {
        compressor->BeginCompression(width, height, false, 0, kPixelFormat_Argb, parameters);
        EXPECT_TRUE(Compress(*compressor, pixels).empty()) << width << " x " << height;
    }
}

TEST(ProResHeaderInfo, ReadsFramesOfOtherPrograms) {
    // The first case has no colour options and 576 lines, the others have 720, so isRec601 covers
    // both sides of the height rule.
    struct {
        const char* options;
        bool is422, hasAlpha;
        int fieldType;
        bool isRec601;
    } const cases[] = {
        {"testsrc2=s=720x576 -pix_fmt yuv422p10 -profile:v 2", true, false, 0, true},
        {"testsrc2=s=1280x720 -pix_fmt yuv422p10 -profile:v 2 -flags +ildct -top 1", true, false, 1,
         false},
        {"testsrc2=s=1280x720 -pix_fmt yuva444p10 -profile:v 4 -alpha_bits 16", false, true, 0,
         false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.options);
        // The raw output has no container around it, so the bytes start with the frame's size and
        // identifier.
        const Bytes frame = RunTool(std::string("ffmpeg -v error -f lavfi -i ") + c.options +
                                    " -frames:v 1 -c:v prores_ks -f rawvideo -");
        ProResHeaderInfo info;
        ASSERT_TRUE(info.AnalyzeFrame(frame.data(), int32_t(frame.size())));
        EXPECT_EQ(info.Is422(), c.is422);
        EXPECT_EQ(info.HasAlpha(), c.hasAlpha);
        EXPECT_EQ(info.GetFieldType(), c.fieldType);
        EXPECT_EQ(info.IsRec601(), c.isRec601);
        // One byte below the smallest frame. The failure must also wipe what the successful call
        // above has stored, which brings back Is422's default of true, even after the 4:4:4 case.
        EXPECT_FALSE(info.AnalyzeFrame(frame.data(), 35));
        EXPECT_FALSE(info.IsValid());
        EXPECT_TRUE(info.Is422());
    }
}

TEST(ProResHeaderInfo, ColorCodesDecideBeforeTheHeight) {
    // The first two rows hold only codes that describe nothing, so the height decides on either
    // side of 576. The others have a real code: 480 lines with 1, 1, 1 are not Rec. 601, while
    // 1080 lines are as soon as one of the three codes says so.
    struct {
        int height;
        std::array<uint8_t, 3> codes;
        bool hasColorInfo, isRec601;
    } const cases[] = {{576, {2, 2, 2}, false, true}, {577, {2, 0, 3}, false, false},
                       {480, {1, 1, 1}, true, false}, {1080, {9, 1, 6}, true, true},
                       {1080, {5, 1, 1}, true, true}, {1080, {1, 6, 1}, true, true}};
    for (const auto& c : cases) {
        // The smallest size that is accepted, filled with zeros. AnalyzeFrame doesn't look at the
        // size field, so it can stay 0.
        Bytes frame(36);
        std::memcpy(frame.data() + 4, "icpf", 4);
        frame[18] = uint8_t(c.height >> 8);
        frame[19] = uint8_t(c.height);
        // Primaries, transfer and matrix lie next to each other in bytes 22 to 24.
        std::copy(c.codes.begin(), c.codes.end(), frame.begin() + 22);
        ProResHeaderInfo info;
        ASSERT_TRUE(info.AnalyzeFrame(frame.data(), 36));
        EXPECT_EQ(info.HasColorInfo(), c.hasColorInfo);
        EXPECT_EQ(info.IsRec601(), c.isRec601) << c.height;
    }
}
