// What hosts see: every output layout and every size, from frames of other encoders too.
#include "DecodedFrame.h"
#include "Decoder/CodedFrame.h"
#include "FilteredFrame.h"
#include "ProResEngine/ProResDecoder.h"
#include "SourcePicture.h"
#include "Sources/SourceFetch.h"
#include "Sources/V210Unpacking.h"
#include "Syntax/ColorMatrix.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PictureLayout.h"
#include "Syntax/ScanTables.h"
#include "TestDecoder.h"
#include "TestEncoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <xmmintrin.h>

using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

namespace {

using Bytes = std::vector<uint8_t>;

// ---- Every layout ----

// Layouts that the encoder reads only after a conversion of their rows.
DecodedPicture MakeReadable(DecodedPicture picture) {
    // The bytes of this layout are taken as they stand; only the name changes, so that the
    // encoder's reader accepts them.
    if (picture.pixelFormat == kW216)
        picture.pixelFormat = kV216;
    // Each little-endian word holds its 10 bits at the bottom, while the reader wants them at the
    // top. White of 1023 becomes 1023 << 6 = 65472, stored as the bytes 0xC0, 0xFF.
    if (picture.pixelFormat == kW210) {
        for (size_t i = 0; i < picture.bytes.size(); i += 2) {
            const int word = (picture.bytes[i] | picture.bytes[i + 1] << 8) << 6;
            picture.bytes[i] = uint8_t(word);
            picture.bytes[i + 1] = uint8_t(word >> 8);
        }
        picture.pixelFormat = kV216;
    }
    // Reversing the four bytes turns B, G, R, A into A, R, G, B, the order that the ARGB reader
    // takes.
    if (picture.pixelFormat == kBGRA) {
        for (size_t i = 0; i < picture.bytes.size(); i += 4)
            std::reverse(&picture.bytes[i], &picture.bytes[i] + 4);
        picture.pixelFormat = kArgb8;
    }
    // Unpacking changes the size of a row, so the result goes to a new picture with its own
    // rowBytes instead of back into this one.
    if (picture.pixelFormat == kV210) {
        DecodedPicture unpacked(kV216, picture.width, picture.height);
        ProResEncoder::UnpackV210Rows(picture.bytes.data(), picture.rowBytes, unpacked.bytes.data(),
                                      unpacked.rowBytes, int32_t(picture.width),
                                      int32_t(picture.height), 0);
        return unpacked;
    }
    return picture;
}

// The largest difference from the planes, in steps of 12 bits.
uint32_t LargestDifference(const DecodedPicture& decoded, const DecodedFrame& expected) {
    // The picture is read back through the encoder's own fetch, which brings every layout to the
    // same blocks of samples. The planes can then be compared without a reader for each layout
    // here.
    const DecodedPicture picture = MakeReadable(decoded);
    // This is the chroma of the layout, not of the frame: a 4:2:2 frame shown as ARGB is fetched
    // as 4:4:4.
    const uint32_t chromaFormat = Is422(picture.pixelFormat) ? kChroma422 : kChroma444;
    const auto fetch = ProResEncoder::SelectSourceFetch(
        picture.pixelFormat, chromaFormat,
        ProResCodec::CodedMatrix(expected.matrixCoefficients, expected.height));
    uint32_t largest = 0;
    const auto compare = [&](uint32_t plane, uint32_t x, uint32_t y, int16_t sample) {
        // Planes of fewer bits are scaled up to 12: at 10 bits, 940 becomes 940 << 2 = 3760.
        const int32_t shown = int32_t(expected.planes[plane].At(x, y) << (12 - expected.depth));
        // Fetched samples lie around zero, so 2048, the middle of 12 bits, is added before they
        // are compared.
        largest = std::max(largest, uint32_t(std::abs(sample + 2048 - shown)));
    };
    for (uint32_t top = 0; top < picture.height; top += 16)
        for (uint32_t left = 0; left < picture.width; left += 16) {
            // Macroblocks at the right and lower edges may be cut. At 717 by 483 the last column
            // starts at 704 and has 13 pixels, the last row starts at 480 and has 3. Samples
            // beyond the picture are not compared.
            const uint32_t rows = std::min(picture.height - top, 16u);
            const uint32_t columns = std::min(picture.width - left, 16u);
            // Room for 4:4:4: four blocks of luma and eight of chroma. 4:2:2 fills only the first
            // eight.
            int16_t blocks[12 * 64];
            ProResEncoder::FetchMacroblock(fetch, picture.Row(top) + left * fetch.bytesPerPixel,
                                           picture.rowBytes, int32_t(rows), int32_t(columns),
                                           blocks);
            for (uint32_t y = 0; y < rows; ++y)
                for (uint32_t x = 0; x < columns; ++x) {
                    // Luma blocks run left to right, then down. For x = 9, y = 10, lower is 2,
                    // right is 1 and inRow is 16, so the sample is number 1 of the third line in
                    // block 3: 3 * 64 + 16 + 1 = 209.
                    const uint32_t lower = y / 8 * 2, right = x / 8, inRow = y % 8 * 8;
                    compare(0, left + x, top + y, blocks[(lower + right) * 64 + inRow + x % 8]);
                    // Only the left pixel of a 4:2:2 pair has a sample of its own.
                    if (x % 2 != 0 && (!expected.is444 || chromaFormat == kChroma422))
                        continue;
                    // The two chroma planes alternate block by block, hence the plane - 1 below.
                    // At 4:4:4 plane 1 has blocks 4 and 6 on the left and 8 and 10 on the right;
                    // plane 2 has the block after each. At 4:2:2 one block spans the width, so
                    // right plays no part.
                    const uint32_t block =
                        chromaFormat == kChroma444 ? 4 + lower + right * 4 : 4 + lower;
                    // A 4:2:2 block covers 16 pixels with 8 samples, so x = 10 is in column 5.
                    const uint32_t column = chromaFormat == kChroma444 ? x % 8 : x / 2;
                    // The column in the plane depends on the frame, not on the layout. A 4:4:4
                    // frame in a 4:2:2 layout is thus held to the chroma of the left pixel, not to
                    // the mean of the pair.
                    const uint32_t shown = expected.is444 ? left + x : (left + x) / 2;
                    for (uint32_t plane : {1u, 2u})
                        compare(plane, shown, top + y,
                                blocks[(block + plane - 1) * 64 + inRow + column]);
                }
        }
    return largest;
}

// Copies the bytes because a pixel pointer promises no alignment for T. The value is taken in the
// byte order of the machine.
template<typename T>
T Read(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof(value));
    return value;
}

// One layout with the precision it is held to and the way to find its alpha.
struct LayoutCase {
    const char* name;
    uint32_t pixelFormat;
    uint32_t bits;                           // of a component; 12 stands for more
    // The steps between clear and opaque, from which the allowed error follows. It is 219 where
    // alpha runs from 16 to 235 instead of over the whole byte.
    double alphaSteps;                       // 0: the layout has no alpha
    // Null where alphaSteps is 0; the test then skips the alpha comparison.
    double (*alphaOf)(const uint8_t* pixel); // 0 to 1
};

double FirstByte(const uint8_t* pixel) {
    return pixel[0] / 255.0;
}

// The alpha readers differ in place and byte order: "y416" has a word in machine order at the
// front, "b64a" a big-endian one, and "v408" and "BGRA" keep theirs in the last byte.
const LayoutCase kLayouts[] = {
    {"2vuy", k2vuy, 8, 0, nullptr},
    {"v210", kV210, 10, 0, nullptr},
    {"v216", kV216, 12, 0, nullptr},
    {"w216", kW216, 10, 0, nullptr},
    {"w210", kW210, 10, 0, nullptr},
    {"r408", kR408, 8, 255, FirstByte},
    {"v408", kV408, 8, 219, [](const uint8_t* pixel) { return (pixel[3] - 16) / 219.0; }},
    {"y408", kY408, 8, 255, FirstByte},
    {"y416", kY416, 12, 65535,
     [](const uint8_t* pixel) { return Read<uint16_t>(pixel) / 65535.0; }},
    {"r4fl", kR4fl, 12, 65535, [](const uint8_t* pixel) { return double(Read<float>(pixel)); }},
    {"ARGB", kArgb8, 8, 255, FirstByte},
    {"BGRA", kBGRA, 8, 255, [](const uint8_t* pixel) { return pixel[3] / 255.0; }},
    {"b64a", kB64a, 12, 65535,
     [](const uint8_t* pixel) { return (pixel[0] * 256 + pixel[1]) / 65535.0; }},
    {"R10k", kR10k, 10, 0, nullptr},
    {"r210", kR210, 10, 0, nullptr},
    {"n302", kN302, 10, 0, nullptr},
};

// In steps of 12 bits: both sides round to their own, and the transforms may differ by one.
uint32_t Tolerance(uint32_t layoutBits, uint32_t planeBits) {
    // Half a step of each side, rounded up, plus one for the transforms. For 8 bits against planes
    // of 10 that is 16 + 4 = 20, then 21 / 2 + 1 = 11. Neither argument may exceed 12, or the
    // shift would be negative.
    const uint32_t steps = (1 << (12 - layoutBits)) + (1 << (12 - planeBits));
    return (steps + 1) / 2 + 1;
}

// Both alphas are brought to the range 0 to 1 first, so the result doesn't depend on the depth of
// either side. Only for layouts whose alphaOf isn't null.
double LargestAlphaDifference(const LayoutCase& layout, const DecodedPicture& picture,
                              const DecodedFrame& expected) {
    const uint32_t pixelBytes = Find(layout.pixelFormat)->bytesPerPixel;
    // A frame without a fourth plane has no alpha, and the layout must then show every pixel as
    // opaque.
    const bool isOpaque = expected.planes.size() < 4;
    const double white = (1 << expected.depth) - 1;
    double largest = 0;
    for (uint32_t y = 0; y < picture.height; ++y)
        for (uint32_t x = 0; x < picture.width; ++x) {
            const double alpha = layout.alphaOf(picture.Row(y) + x * pixelBytes);
            const double shown = isOpaque ? 1 : expected.planes[3].At(x, y) / white;
            largest = std::max(largest, std::fabs(alpha - shown));
        }
    return largest;
}

} // namespace

// Each frame is decoded once by libavcodec through DecodeFrame, and that result judges all the
// layouts that our decoder makes of the same bytes.
TEST(DecodeLayouts, ShowWhatAnotherDecoderShows) {
    // Neither size is a multiple of 16, so the frames of this size end in cut macroblocks on the
    // right and below.
    constexpr uint32_t kWidth = 717, kHeight = 483;
    // Pale, because RGB clips colours that it doesn't have.
    const std::string source =
        "testsrc2=size=720x486,eq=contrast=0.6:saturation=0.5,format=yuva444p10le,"
        "geq=lum=p(X\\,Y):cb=p(X\\,Y):cr=p(X\\,Y):a=mod(X*5+Y*3\\,1024),"
        "crop=717:483:0:0:exact=1";
    const SourcePicture withAlpha = MakePicture(kY416, kWidth, kHeight, 6);
    const struct {
        const char* name;
        uint32_t codec;
        Bytes frame;
    } frames[] = {
        {"4:2:2", kApch, ReadFilteredFrame(source, "prores_ks -profile:v 3", "yuv422p10le")},
        {"4:4:4 with alpha, interlaced", kAp4h,
         ReadFilteredFrame(source, "prores_ks -profile:v 4 -flags +ildct", "yuva444p10le")},
        {"4:2:2 with alpha, interlaced", kApch, Encode422WithAlpha(withAlpha.frame, 1)},
        {"4:2:2 in HD that names no matrix", kApch,
         ReadFilteredFrame(source + ",scale=80:720", "prores_ks -profile:v 3", "yuv422p10le")},
    };
    // The rounding mode belongs to a thread. The second decoder gets a single thread so that the
    // mode set below can reach the decoding itself.
    TestDecoder decoder, onThisThread(1);
    for (const auto& frame : frames) {
        const DecodedFrame expected = DecodeFrame(frame.codec, frame.frame);
        // Stops the test here, because the comparisons below index planes that a failed decode
        // doesn't fill.
        ASSERT_EQ(expected.error, "");
        for (const LayoutCase& layout : kLayouts) {
            SCOPED_TRACE(testing::Message() << layout.name << " from " << frame.name);
            const auto decode = [&](TestDecoder& with) {
                // The size is that of the decoded frame, not the constants above: the last frame
                // is 80 by 720.
                return with.Decode(frame.frame, layout.pixelFormat, expected.width,
                                   expected.height);
            };
            const DecodedPicture picture = decode(decoder);
            EXPECT_LE(LargestDifference(picture, expected), Tolerance(layout.bits, expected.depth));
            if (layout.alphaOf) { // rounded here, cut there
                // A little over half a step of the layout plus one step of the frame's depth. With
                // 8 bits of alpha from 10 that is 0.501 / 255 + 1 / 1024, about 0.0029.
                EXPECT_LE(LargestAlphaDifference(layout, picture, expected),
                          0.501 / layout.alphaSteps + std::exp2(-int(expected.depth)));
            }
            // The mode is put back right after the decode, else the comparisons and later tests on
            // this thread would round down too.
            const unsigned saved = _MM_GET_ROUNDING_MODE();
            _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
            const DecodedPicture roundedDown = decode(onThisThread);
            _MM_SET_ROUNDING_MODE(saved);
            EXPECT_TRUE(roundedDown.bytes == picture.bytes) << "depends on the caller's rounding";
        }
    }
}

// ---- Reduced sizes ----

namespace {

// Both are powers of two: h = 1, v = 2 makes a picture half as wide and a quarter as high.
struct Reduction {
    uint32_t h, v;
};

// As callers do who cut frames into rows themselves. Of an interlaced frame the first field.
DecodedPicture DecodeRows(const Bytes& bytes, Reduction reduction) {
    using namespace ProResDecoder;
    const auto [h, v] = reduction;
    const BufferChunk chunk = {bytes.data(), bytes.size(), nullptr};
    CodedFrame frame;
    EXPECT_TRUE(frame.Parse(&chunk));
    const FrameHeaderInfo& header = frame.Header();
    // An interlaced frame of 1080 lines has fields of 540, so v = 2 leaves 135 rows.
    const uint32_t fieldHeight = header.height / ProResCodec::PictureCount(header.interlaceMode);
    DecodedPicture decoded(kY408, header.width >> h, fieldHeight >> v);

    const OutputDescription output = {.pixelFormat = kY408};
    const auto scan = ProResCodec::SelectBlockShapeScan(header.interlaceMode, h, v);
    // Every slice job keeps a pointer to this one description, so it must outlive the loop over
    // the rows. The width is that of the coded frame, while the stride is that of the reduced
    // picture.
    PictureContext picture = {
        .dstStride = decoded.rowBytes,
        .width = int32_t(header.width),
        .hReduction = h,
        .vReduction = v,
        .blocksPerMacroblock = int32_t(ProResCodec::BlocksPerMacroblock(header.chromaFormat)),
        .scan = scan.positions,
        .scanLength = scan.length,
        .inverseTransform = SelectInverseTransform(h, v),
        .outputBits = SelectOutputBits(kY408),
        .lumaMatrix = header.lumaMatrix,
        .chromaMatrix = header.chromaMatrix,
    };
    SelectPixelStore(&picture.pixelStore, &output, header.chromaFormat, h, v, false);

    // One context serves all rows in turn: it is initialized before the first and released after
    // the last.
    DecoderContext context;
    InitializeContext(&context);
    for (const CodedRow& row : frame.FirstPictureRows()) {
        // Positions of coded rows are in full lines. A field of 540 lines has 67 at v = 3; the row
        // at 528 starts at 66, and only 1 line remains even if 16 >> 3 gives 2. Without the limit
        // it would write past the picture.
        const uint32_t top = row.top >> v;
        const uint32_t rows = std::min(row.height >> v, decoded.height - top);
        std::vector<SliceJob> slices;
        // A copy, because the cursor moves on from slice to slice.
        ChunkCursor data = row.slices;
        uint32_t macroblocksLeft = frame.MacroblocksPerRow();
        for (const uint16_t size : row.sliceSizes) {
            // The width depends on what is left of the row, so macroblocksLeft must be reduced
            // after each slice.
            const uint32_t width = ProResCodec::SliceWidth(macroblocksLeft, row.log2SliceWidth);
            // The cursor is read before Skip moves it past this slice's bytes.
            slices.push_back({data.Data(), data.Available(), data.Next(), size, int32_t(width),
                              int32_t(rows), &picture});
            data.Skip(size);
            macroblocksLeft -= width;
        }
        // Built only when the vector is complete, since a further push_back could move the jobs it
        // points to.
        MacroblockRow job = {slices.data(), int32_t(slices.size()),
                             int32_t(frame.MacroblocksPerRow()),
                             decoded.bytes.data() + ptrdiff_t(top) * decoded.rowBytes, 1};
        EXPECT_EQ(DecodeMacroblockRow(&context, &job), kSuccess);
    }
    ReleaseContext(&context);
    return decoded;
}

// Of a component of "y408" against the means of the areas that the pixels stand for, in dB.
double ReductionQuality(const DecodedPicture& reduced, const DecodedPicture& full,
                        Reduction reduction, uint32_t component) {
    const auto [h, v] = reduction;
    double sum = 0;
    for (uint32_t y = 0; y < reduced.height; ++y)
        for (uint32_t x = 0; x < reduced.width; ++x) {
            uint32_t area = 0;
            for (uint32_t i = 0; i < 1u << (h + v); ++i)
                area += full.Row((y << v) + (i >> h))[((x << h) + i % (1 << h)) * 4 + component];
            // Divides the sum by the number of pixels without rounding: at h = v = 1 a sum of 1022
            // is a mean of 255.5.
            const double error = reduced.Row(y)[x * 4 + component] - std::ldexp(area, -int(h + v));
            sum += error * error;
        }
    // The ratio of peak to mean squared error. 50 dB is a mean squared error of about 0.65, 48 dB
    // one of about 1.03. Equal pictures give infinity, which passes any lower bound.
    return 10 * std::log10(255.0 * 255.0 * reduced.width * reduced.height / sum);
}

} // namespace

TEST(DecodeLayouts, ReducedPicturesShowTheMeansOfTheFullOne) {
    // Progressive frames are reduced at least as much in height as in width, fields at most as
    // much, as they start with half the lines.
    constexpr Reduction kProgressive[] = {{0, 1}, {1, 1}, {1, 2}, {2, 2}, {2, 3}, {3, 3}};
    constexpr Reduction kInterlaced[] = {{1, 0}, {1, 1}, {2, 1}, {2, 2}, {3, 2}, {3, 3}};
    TestDecoder decoder;
    for (const bool isInterlaced : {false, true})
        for (const bool is444 : {false, true}) {
            const Bytes frame =
                ReadFilteredFrame("testsrc2=size=1920x1080,gblur=2",
                                  std::string("prores_ks") + (isInterlaced ? " -flags +ildct" : ""),
                                  is444 ? "yuv444p10le" : "yuv422p10le");
            // The reference goes through the same code without reduction, so for interlaced frames
            // both sides show the same first field.
            const DecodedPicture full = DecodeRows(frame, {0, 0});
            for (const auto& [h, v] : isInterlaced ? kInterlaced : kProgressive) {
                SCOPED_TRACE(testing::Message() << "4:4:4 " << is444 << " interlaced "
                                                << isInterlaced << " by " << h << ", " << v);
                const DecodedPicture reduced = DecodeRows(frame, {h, v});
                // Byte 0 of a "y408" pixel is alpha, so the components compared start at 1.
                EXPECT_GT(ReductionQuality(reduced, full, {h, v}, 1), 50);
                if (is444) { // else a pair shares what is the mean of more pixels
                    EXPECT_GT(ReductionQuality(reduced, full, {h, v}, 2), 48);
                    EXPECT_GT(ReductionQuality(reduced, full, {h, v}, 3), 48);
                }
                // Only these pairs keep the shape of the frame, which is what the public decoder
                // makes from a single reduction. For an interlaced frame {1, 0} gives 960 by 540,
                // half of 1920 by 1080. There the two ways must agree to the byte.
                if (h == v + isInterlaced) { // a field already has half the rows
                    EXPECT_EQ(decoder.Decode(frame, kY408, 1920, 1080, h).bytes, reduced.bytes);
                }
            }
        }
}
