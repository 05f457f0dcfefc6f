// Every layout and size beside FFmpeg's decoder, and what damage leaves.
#include <FFmpegBridge/Decoder.h>
#include <FFmpegBridge/PictureEncoder.h>
#include <FFmpegBridge/Planes.h>
#include <ProResOpt/ProResDecoderInterface.h>
#include <TestFilms/MovingPicture.h>

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

using namespace FFmpegBridge;
using namespace TestFilms;
using Bytes = std::vector<uint8_t>;
using Coding = ProResDecoderInterface::ColorCoding;
using Target = ProResDecoderInterface::OptimizationTarget;

namespace {

// 366 is 22 macroblocks of 16 and 14 pixels more, 198 is 12 and 6 rows more. Halving gives widths
// of 183 and 91, so rows of pairs end in the middle of a pair.
constexpr int kWidth = 366, kHeight = 198; // the last macroblocks are cut, and so are some halves
constexpr YCbCrCoding kBT709{ColorMatrix::BT709, false};

Bytes Encode(const char* pixelFormat, bool isInterlaced = false) {
    const Picture film = DrawMovingPicture(
        {.format = PlanarYCbCr(ChromaSampling::Half422, 10), .width = kWidth, .height = kHeight},
        5);
    std::string reason;
    const auto encoder =
        PictureEncoder::Open({.codec = "prores_ks",
                              .pixelFormat = pixelFormat,
                              .width = kWidth,
                              .height = kHeight,
                              .coding = kBT709,
                              .options = {{"flags", isInterlaced ? "+ildct" : "0"}}},
                             reason);
    EXPECT_TRUE(encoder) << reason;
    // The expectation above only records the failure, so an empty frame is returned rather than
    // using a null encoder.
    if (!encoder)
        return {};
    Bytes frame = encoder->Encode(film.view);
    // Byte 16 of the frame header, which starts at byte 8. 1 is BT.709, the matrix the expected
    // pictures are made with; RGB output depends on it.
    frame[24] = 1; // the encoder leaves the matrix open
    return frame;
}

constexpr PictureFormat Pairs(uint8_t bits) {
    return {SampleOrder::UYVY, ChromaSampling::Half422, bits};
}
constexpr PictureFormat AYCbCr(uint8_t bits) {
    return {SampleOrder::AYUV, ChromaSampling::Full444, bits, false, true};
}

struct Layout {
    const char* name;
    const char* coded; // FFmpeg's name of the frame's samples
    Coding coding;
    uint32_t bitDepth;
    PictureFormat format;
    int mostDifference; // from FFmpeg's samples, in steps of the layout
};

constexpr char k422[] = "yuv422p10le", k4444[] = "yuva444p10le";
// Limits are in steps of each layout's own samples: 160 of a 16-bit word is less than one 8-bit
// step. Those of ARGB15 apply after doubling, on a scale up to 65535.
constexpr Layout kLayouts[] = {
    {"Pairs8", k422, Coding::YCbCr, 8, Pairs(8), 2},
    {"Pairs10", k422, Coding::YCbCr, 10, Pairs(10), 2},
    {"Pairs10From444", k4444, Coding::YCbCr, 10, Pairs(10), 4},
    {"Pairs16", k422, Coding::YCbCr, 16, Pairs(16), 160},
    {"AYCbCr8", k4444, Coding::YCbCr, 8, AYCbCr(8), 2},
    {"AYCbCr16", k4444, Coding::YCbCr, 16, AYCbCr(16), 160},
    {"ARGB8", k4444, Coding::RGB, 8, kARGB, 3},
    {"ARGB15", k4444, Coding::RGB, 15, kARGB16, 600},
};

// GoogleTest finds this by argument-dependent lookup and prints the name in failures instead of
// the raw bytes of the struct.
void PrintTo(const Layout& layout, std::ostream* output) {
    *output << layout.name;
}

// A picture in memory of its own, with room to the right.
struct Canvas {
    // Lays the picture out wider than it is and then cuts the view's width. The row step keeps the
    // margin, so bytes written too far to the right stay inside the buffer, where a comparison can
    // see them.
    Canvas(const PictureFormat& format, int width, int height, uint8_t fill = 0)
        : bytes(PictureBytes(format, width + kMargin, height), fill),
          view(LayOutPicture(format, width + kMargin, height, bytes.data())) {
        view.width = width;
    }

    static constexpr int kMargin = 6;
    // Declared before `view`, because the view is laid out over this memory. Copying a Canvas
    // would leave the copy's view pointing at the first one's bytes.
    Bytes bytes;
    PictureTarget view;
};

// The canvas may be const: the decoder writes through the pointer in its view.
bool Decode(const Bytes& frame, uint32_t reduction, const Layout& layout, const Canvas& canvas) {
    return ProResDecoderInterface::DecompressFrameFromBits(
        frame.data(), frame.size(), reduction, layout.coding, layout.bitDepth,
        canvas.view.planes[0], int32_t(canvas.view.rowSteps[0]), Target::AVX2);
}

// The index counts samples from the start of the buffer, margin included. For words, sample 10 is
// at byte 20.
int SampleAt(const Canvas& canvas, size_t index) {
    if (canvas.view.format.bits == 8)
        return canvas.bytes[index];
    uint16_t word;
    std::memcpy(&word, &canvas.bytes[index * 2], sizeof(word));
    return word;
}

class Layouts : public testing::TestWithParam<Layout> {};

void ExpectFFmpegsPicture(const Layout& layout, const Bytes& frame) {
    // The tag is chosen by comparing pointers, not text. That works because the table's entries
    // use the array k422 itself; a literal with the same characters needn't compare equal.
    const auto witness = Decoder::Open({.codec = "prores",
                                        .codecTag = layout.coded == k422 ? 0x6E637061u  // "apcn"
                                                                         : 0x68347061u, // "ap4h"
                                        .width = kWidth,
                                        .height = kHeight});
    ASSERT_TRUE(witness->Send(frame));
    const auto picture = witness->Receive();
    ASSERT_TRUE(picture);

    for (uint32_t reduction = 0; reduction <= 3; ++reduction) {
        SCOPED_TRACE(reduction);
        const int width = kWidth >> reduction, height = kHeight >> reduction;
        // Both canvases get the same filling, so their margins agree as long as neither side
        // writes there.
        const Canvas expected(layout.format, width, height, 0xCD);
        ASSERT_TRUE(ConvertPlanes(picture->view, kBT709, expected.view, kBT709));
        const Canvas actual(layout.format, width, height, 0xCD);
        ASSERT_TRUE(Decode(frame, reduction, layout, actual));

        // The decoder's white is 32768 here and FFmpeg's is 65535. Doubled, the first becomes
        // 65536, one step off, well within the limit.
        const int scale = layout.bitDepth == 15 ? 2 : 1;
        const size_t samples = actual.bytes.size() / (layout.format.bits == 8 ? 1 : 2);
        // Small transforms aren't averages: only the mean tells there.
        int64_t sum = 0;
        int largest = 0;
        for (size_t i = 0; i < samples; ++i) {
            const int written = SampleAt(actual, i), wanted = SampleAt(expected, i);
            // Those beside the picture are equal, and have no scale.
            const int difference = written == wanted ? 0 : std::abs(written * scale - wanted);
            sum += difference;
            largest = std::max(largest, difference);
        }
        // The largest single difference is checked at full size only.
        if (reduction == 0) {
            EXPECT_LE(largest, layout.mostDifference);
        }
        EXPECT_LE(double(sum) / double(samples), layout.mostDifference);
    }
}

} // namespace

TEST_P(Layouts, ShowWhatFFmpegDecodes) {
    const Layout& layout = GetParam();
    for (const bool isInterlaced : {false, true}) {
        SCOPED_TRACE(isInterlaced ? "interlaced" : "progressive");
        const Bytes frame = Encode(layout.coded, isInterlaced);
        // Byte 12 of the frame header; the bits of 0x0C are zero for progressive frames. This
        // makes sure that the encoder's flag took effect, else both rounds would test the same
        // kind of frame.
        ASSERT_EQ((frame[20] & 0x0C) != 0, isInterlaced);
        ExpectFFmpegsPicture(layout, frame);
    }
}

// The names become part of the test names, so each has to be unique and made of letters, digits or
// underscores.
INSTANTIATE_TEST_SUITE_P(ProResOpt, Layouts, testing::ValuesIn(kLayouts),
                         [](const auto& layout) { return std::string(layout.param.name); });

TEST(ProResOpt, BottomUpRowsHoldTheSamePicture) {
    const Layout& layout = kLayouts[0];
    const Bytes frame = Encode(layout.coded);
    const Canvas down(layout.format, kWidth, kHeight), up(layout.format, kWidth, kHeight);
    ASSERT_TRUE(Decode(frame, 0, layout, down));
    const ptrdiff_t step = up.view.rowSteps[0];
    // Starts at the last row of memory and steps backwards. This side runs SSE2 while Decode asks
    // for AVX2, so equal rows also show that both instruction sets give the same picture.
    ASSERT_TRUE(ProResDecoderInterface::DecompressFrameFromBits(
        frame.data(), frame.size(), 0, layout.coding, layout.bitDepth,
        up.view.planes[0] + step * (kHeight - 1), int32_t(-step), Target::SSE2));
    // Row 0 of one is row 197 of the other. The layout has two bytes for each pixel, so the margin
    // is left out.
    for (int y = 0; y < kHeight; ++y)
        ASSERT_EQ(std::memcmp(down.view.planes[0] + step * y,
                              up.view.planes[0] + step * (kHeight - 1 - y), size_t(kWidth) * 2),
                  0)
            << y;
}

// Nothing of a former picture shows, whatever the layout.
TEST(ProResOpt, DamagedSlicesAreBlack) {
    for (const Layout& layout : kLayouts) {
        SCOPED_TRACE(layout.name);
        Bytes frame = Encode(layout.coded);
        // Wipes the third quarter of the frame. The headers at the front stay whole, so there
        // still is a picture, with damaged slices in it.
        for (size_t i = frame.size() / 2; i < frame.size() * 3 / 4; ++i)
            frame[i] = 0;
        // Half size also brings in the averaging path, for the layouts that the engine doesn't
        // reduce itself.
        for (const uint32_t reduction : {0, 1}) {
            const int width = kWidth >> reduction, height = kHeight >> reduction;
            // The same frame over zeros and over 0xFF: the rows can agree only if no byte of the
            // old filling shows through.
            const Canvas dark(layout.format, width, height, 0),
                bright(layout.format, width, height, 0xFF);
            ASSERT_TRUE(Decode(frame, reduction, layout, dark));
            ASSERT_TRUE(Decode(frame, reduction, layout, bright));
            // The width of the picture, not of the canvas: the margins keep their different
            // fillings.
            const size_t rowBytes = SizeOfPlane(layout.format, width, height, 0).rowBytes;
            for (int y = 0; y < height; ++y)
                ASSERT_EQ(std::memcmp(dark.view.planes[0] + dark.view.rowSteps[0] * y,
                                      bright.view.planes[0] + bright.view.rowSteps[0] * y,
                                      rowBytes),
                          0)
                    << y;
        }
    }
}

TEST(ProResOpt, WithoutAPictureTheMemoryStaysAsItWas) {
    const Layout& layout = kLayouts[0];
    const Bytes frame = Encode(layout.coded);
    const Canvas canvas(layout.format, kWidth, kHeight, 0xCD);
    const Bytes untouched = canvas.bytes;

    Bytes noSlices = frame; // the picture header claims more than there is
    // Byte 9 is the low byte of the frame header's big-endian size, so this index is where the
    // picture header begins. All 8 of its bytes are overwritten.
    std::memset(&noSlices[8 + noSlices[9]], 0xFF, 8);
    const Bytes cut(frame.begin(), frame.begin() + 100), none;
    for (const Bytes& damaged : {noSlices, cut, none})
        EXPECT_FALSE(Decode(damaged, 0, layout, canvas));
    // One past the largest factor, an eighth.
    EXPECT_FALSE(Decode(frame, 4, layout, canvas));
    Layout unknown = layout;
    // No layout has 12 bits, so the lookup finds nothing although the frame is intact.
    unknown.bitDepth = 12;
    EXPECT_FALSE(Decode(frame, 0, unknown, canvas));
    // All five refused calls share the canvas, so this one comparison covers each of them, margin
    // included.
    EXPECT_EQ(canvas.bytes, untouched);
}
