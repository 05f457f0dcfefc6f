/*
 * Encodes synthetic pictures and judges the frames in two ways: by decoding them with DecodeFrame
 * and comparing samples with the formulas that drew the source, and by reading sizes, header bytes
 * and slice tables straight from the bytes. The helpers at the top measure the error and walk the
 * slices. The tests lead from whole round trips through source memory, refusals and header fields
 * to the picture encoder and the interface of the handle. Properties stay with a TestEncoder from
 * one frame to the next.
 */
#include "DecodedFrame.h"
#include "Encoder/PictureEncoder.h"
#include "GuardedPicture.h"
#include "SourcePicture.h"
#include "TestEncoder.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace ProResPixelFormat;

namespace {

using Bytes = std::vector<uint8_t>;

// The worst plane's, in dB.
double PictureQuality(const DecodedFrame& decoded, uint32_t matrixCoefficients) {
    // A plane without any error divides by zero below, which gives an infinite ratio; std::min
    // then keeps this ceiling.
    double worst = 1000;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const DecodedFrame::Plane& samples = decoded.planes[plane];
        // Chroma of 4:2:2 has half the columns, so its column 10 is compared with column 20 of the
        // source. Rows are not halved.
        const uint32_t step = plane > 0 && !decoded.is444 ? 2 : 1;
        double sum = 0;
        for (uint32_t y = 0; y < samples.height; ++y)
            for (uint32_t x = 0; x < samples.width; ++x) {
                const double expected = PictureSample(plane, x * step, y, decoded.width,
                                                      decoded.height, matrixCoefficients);
                // Brings the sample to 12 bits: a 10-bit 940 counts as 3760, a 12-bit sample stays
                // as it is.
                const double shown = samples.At(x, y) * std::exp2(12 - int(decoded.depth));
                sum += (shown - expected) * (shown - expected);
            }
        const double mean = sum / samples.samples.size();
        worst = std::min(worst, 10 * std::log10(4095.0 * 4095.0 / mean));
    }
    return worst;
}

// Compares exactly, without a tolerance. The 12-bit source alpha is cut to the decoder's depth: at
// 10 bits 4095 becomes 1023. Reads planes[3], so the caller first has to make sure that there are
// four planes.
uint32_t CountWrongAlpha(const DecodedFrame& decoded, uint32_t pixelFormat) {
    uint32_t wrong = 0;
    for (uint32_t y = 0; y < decoded.height; ++y)
        for (uint32_t x = 0; x < decoded.width; ++x)
            wrong += decoded.planes[3].At(x, y) !=
                     PictureAlpha(pixelFormat, x, y) >> (12 - decoded.depth);
    return wrong;
}

uint32_t Read16(const uint8_t* bytes) {
    return uint32_t(bytes[0] << 8 | bytes[1]);
}

// What a frame holds beside its budget: the alpha data and the two bytes that it adds to a slice
// header.
size_t AlphaBytes(const Bytes& frame) {
    const bool isInterlaced = frame[20] & 0x0C;
    size_t bytes = 0;
    // The frame starts with 8 bytes of size and tag, then comes a header of 148 bytes, which puts
    // the first picture at 156.
    const uint8_t* picture = frame.data() + 156;
    for (int i = 0; i <= isInterlaced; ++i) {
        const uint32_t sliceCount = Read16(picture + 5);
        // The picture header takes 8 bytes, then come the slice sizes of two bytes each, then the
        // slices in the same order.
        const uint8_t* index = picture + 8;
        const uint8_t* slice = index + 2 * sliceCount;
        for (uint32_t n = 0; n < sliceCount; ++n, index += 2) {
            // The size of Cr is in the slice header only when there is alpha, so this must not be
            // used on other frames. A slice of 500 bytes with planes of 300, 80 and 60 gives 500 -
            // 6 - 440 = 54.
            const uint32_t planes = Read16(slice + 2) + Read16(slice + 4) + Read16(slice + 6);
            bytes += Read16(index) - 6 - planes;
            slice += Read16(index);
        }
        // The slices must end exactly where the 32-bit size in the picture header says, since a
        // second field is taken to start there.
        EXPECT_EQ(slice - picture, ptrdiff_t(Read16(picture + 1) << 16 | Read16(picture + 3)));
        picture = slice;
    }
    return bytes;
}

} // namespace

// Codec, interlace mode and size are combined in full, while layout and matrix are taken by turns
// from lists, which keeps it at nine cases a codec. The counters run on from codec to codec, so
// adding a size or a layout changes which combinations meet.
TEST(EncodeFrame, EveryTypeModeSizeAndLayoutDecodesToTheSourcePicture) {
    constexpr struct { uint32_t width, height; } kSizes[] = {{1920, 1080}, {720, 486}, {717, 483}};
    constexpr uint32_t kLayouts422[] = {kV210, k2vuy, kB64a, kV216, kR10k, kY416,  kYuvs,
                                        kR4fl, kR210, kV408, kB64v, kY408, kArgb8, kR408};
    constexpr uint32_t kLayouts444[] = {kB64a, kY416, kArgb8, kR4fl, kV408, kN302, kY408,
                                        kB64v, kR408, kR10k,  kR210, kV210, kV216};
    constexpr uint32_t kMatrixCodes[] = {1, 9, 6, 9};

    TestEncoder encoder;
    uint32_t next422 = 0, next444 = 0, nextMatrix = 0;
    for (const uint32_t codec : kCodecs)
        for (uint32_t interlaceMode = 0; interlaceMode < 3; ++interlaceMode)
            for (const auto& [width, height] : kSizes) {
                const bool is422Codec = ProResCodec::Is422Codec(codec);
                const uint32_t layout = is422Codec
                                            ? kLayouts422[next422++ % std::size(kLayouts422)]
                                            : kLayouts444[next444++ % std::size(kLayouts444)];
                const uint32_t matrix = kMatrixCodes[nextMatrix++ % std::size(kMatrixCodes)];
                SCOPED_TRACE(testing::Message()
                             << "codec " << codec << " interlace " << interlaceMode << " width "
                             << width << " layout " << layout << " matrix " << matrix);
                // The 9 and the 14 have to come back from the decoder as primaries and transfer
                // characteristic below.
                ASSERT_EQ(encoder.SetProperty("fcol", 9), 0);
                ASSERT_EQ(encoder.SetProperty("fxfr", 14), 0);
                ASSERT_EQ(encoder.SetProperty("fmat", matrix), 0);

                const SourcePicture source = MakePicture(layout, width, height, matrix);
                const EncodedFrame frame =
                    encoder.Encode({codec, interlaceMode, true}, source.frame);
                ASSERT_EQ(frame.result, 0);
                const DecodedFrame decoded = DecodeFrame(codec, frame.bytes);
                ASSERT_EQ(decoded.error, "");

                EXPECT_EQ(decoded.width, width);
                EXPECT_EQ(decoded.height, height);
                // A 4:4:4 codec still codes 4:2:2 when the layout has no more chroma than that.
                EXPECT_EQ(decoded.is444, !is422Codec && !Is422(layout));
                EXPECT_EQ(decoded.interlaceMode, interlaceMode);
                EXPECT_EQ(decoded.colourPrimaries, 9u);
                EXPECT_EQ(decoded.transferCharacteristic, 14u);
                EXPECT_EQ(decoded.matrixCoefficients, matrix);
                // 45 dB is a root mean square error of about 23 steps of 4095.
                EXPECT_GT(PictureQuality(decoded, matrix), 45);

                // Alpha is requested in each case, but the three layouts named here have none to
                // code.
                const bool codesAlpha =
                    decoded.is444 && layout != kN302 && layout != kR10k && layout != kR210;
                // Has to stop the test on a mismatch, because CountWrongAlpha and AlphaBytes rely
                // on the alpha being there.
                ASSERT_EQ(decoded.planes.size(), codesAlpha ? 4u : 3u);
                EXPECT_EQ(frame.alphaOpaque, !codesAlpha);
                if (codesAlpha) {
                    EXPECT_EQ(CountWrongAlpha(decoded, layout), 0u);
                }
                // The budget doesn't cover alpha, so that is taken off first. The 15 bytes leave
                // room for the padding to a multiple of 16.
                EXPECT_LE(int64_t(frame.bytes.size() - (codesAlpha ? AlphaBytes(frame.bytes) : 0)),
                          ProResCodec::GetTargetFrameBytes(codec, width * height, layout) + 15);
            }
}

// The last column's chroma is its pair's, though the second pixel of that pair isn't in the
// picture.
TEST(EncodeFrame, KeepsTheChromaOfTheLastColumnOfAnOddWidth) {
    // 19 columns make ten chroma columns, the last of which belongs to column 18 and the absent
    // column 19.
    constexpr uint32_t kWidth = 19, kHeight = 3;
    // Y', Cb and Cr of red in 8 bits. The decoded samples have 10, so 81, 90 and 240 are expected
    // as 324, 360 and 960.
    constexpr int32_t kRed[] = {81, 90, 240};
    TestEncoder encoder;
    for (const uint32_t layout : {k2vuy, kYuvs, kV216, kV210}) {
        SCOPED_TRACE(layout);
        const SourcePicture red = MakeRed(layout, kWidth, kHeight);
        const DecodedFrame decoded =
            DecodeFrame(kApch, encoder.Encode({kApch, 0, false}, red.frame).bytes);
        ASSERT_EQ(decoded.error, "");
        for (uint32_t plane = 0; plane < 3; ++plane)
            for (const uint16_t sample : decoded.planes[plane].samples)
                ASSERT_NEAR(sample, 4 * kRed[plane], 2) << "plane " << plane;
    }
}

// Rows that end at a page which may not be touched, in memory that may not be written, also
// bottom-up.
TEST(EncodeFrame, OnlyReadsTheRowsOfTheSource) {
    constexpr uint32_t kWidth = 37, kHeight = 35;
    TestEncoder encoder;
    for (const Description& layout : kDescriptions)
        for (const uint32_t codec : {kApcn, kAp4h}) {
            const SourcePicture source = MakePicture(layout.format, kWidth, kHeight, 6);
            const ProResFrameSettings settings = {codec, 1, true};
            const EncodedFrame expected = encoder.Encode(settings, source.frame);
            // Some layouts don't go with both codecs: kN302 as 4:2:2, for example, is refused,
            // which leaves nothing to compare.
            if (expected.result != 0)
                continue;
            const int32_t rowBytes = source.frame.rowBytes;
            // The negative stride puts each row in front of the one above it, and its four extra
            // bytes leave a gap between rows that must not be taken for pixels.
            for (const int32_t stride : {rowBytes, -rowBytes - 4}) {
                SCOPED_TRACE(testing::Message() << layout.format << " stride " << stride);
                GuardedPicture guarded(size_t(rowBytes), kHeight, stride, GuardedEnd::Last);
                for (uint32_t y = 0; y < kHeight; ++y)
                    std::copy_n(source.frame.pixels + size_t(y) * size_t(rowBytes), rowBytes,
                                guarded.Row(int32_t(y)));
                // Has to wait until the rows are copied in, as a write would fault from here on.
                guarded.MakeReadOnly();
                ProResSourceFrame frame = source.frame;
                frame.pixels = guarded.Row(0);
                frame.rowBytes = stride;
                EXPECT_EQ(encoder.Encode(settings, frame).bytes, expected.bytes);
                EXPECT_EQ(encoder.Encode(settings, frame).bytes, expected.bytes);
            }
        }
}

TEST(EncodeFrame, RefusesWhatItCantCodeAndWritesNothing) {
    Bytes pixels(1 << 20);
    const ProResSourceFrame good = {pixels.data(), 4096, kB64a, 64, 48};
    const auto with = [good](auto member, auto value) {
        ProResSourceFrame frame = good;
        frame.*member = value;
        return frame;
    };
    using Frame = ProResSourceFrame;
    // A case passes missingCapacity bytes less than GetFrameBufferSize asks for. Width and height
    // have 16 bits in the frame header, so 65536 is refused, with -3 instead of -50. The buffer
    // holds far less than 65536 rows, so the size has to be checked before pixels are read. A
    // single row can't fill two fields.
    const struct {
        const char* what;
        Frame source;
        ProResFrameSettings settings;
        int32_t missingCapacity;
        int32_t result;
    } cases[] = {
        {"good", good, {kAp4h, 0, true}, 0, 0},
        {"output too small", good, {kAp4h, 0, true}, 1, -50},
        {"no pixels", with(&Frame::pixels, nullptr), {kAp4h, 0, false}, 0, -50},
        {"no width", with(&Frame::width, 0), {kAp4h, 0, false}, 0, -50},
        {"no height", with(&Frame::height, 0), {kAp4h, 0, false}, 0, -50},
        {"a field without rows", with(&Frame::height, 1), {kAp4h, 1, false}, 0, -50},
        {"unknown interlace mode", good, {kAp4h, 3, false}, 0, -50},
        {"too wide", {pixels.data(), 1 << 19, kB64a, 65536, 2}, {kAp4h, 0, false}, 0, -3},
        {"too high", with(&Frame::height, 65536), {kAp4h, 0, false}, 0, -3},
        {"BGRA", with(&Frame::pixelFormat, kBGRA), {kAp4h, 0, false}, 0, -50},
        {"l302", with(&Frame::pixelFormat, kL302), {kAp4h, 0, false}, 0, -50},
        {"unknown layout", with(&Frame::pixelFormat, 1), {kAp4h, 0, false}, 0, -50},
        {"n302 as 4:4:4", with(&Frame::pixelFormat, kN302), {kAp4h, 0, false}, 0, 0},
        {"n302 as 4:2:2", with(&Frame::pixelFormat, kN302), {kApch, 0, false}, 0, -50},
    };
    TestEncoder encoder;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        uint32_t capacity;
        ProResEncoder::GetFrameBufferSize(c.settings.codec, c.settings.hasAlpha, c.source.width,
                                          c.source.height, &capacity, nullptr);
        // The fill and the 7 below are marks that a refused call must leave as they are.
        Bytes output(capacity, 0x5A);
        int32_t written = 7;
        EXPECT_EQ(ProResEncoder::EncodeFrame(encoder.Handle(), &c.settings, &c.source,
                                             output.data(), int32_t(capacity) - c.missingCapacity,
                                             &written, nullptr),
                  c.result);
        if (c.result != 0) {
            EXPECT_EQ(output, Bytes(capacity, 0x5A));
            EXPECT_EQ(written, 7);
        }
    }
}

TEST(EncodeFrame, RefusesRowsShorterThanTheLayout) {
    constexpr uint32_t kWidth =
        15; // the packed layouts end with a whole pair, "v210" with six pixels
    // 15 pixels round up to 16 in the packed 4:2:2 layouts, 16 * 2 = 32 bytes for k2vuy, and to 18
    // in kV210, three groups of 16 bytes. The others take 15 whole pixels, such as 15 * 16 = 240
    // for kR4fl.
    constexpr struct {
        uint32_t layout;
        int32_t rowBytes;
    } kShortest[] = {{k2vuy, 32},  {kYuvs, 32},  {kV216, 64},  {kV210, 48},  {kV408, 60},
                     {kY408, 60},  {kR408, 60},  {kY416, 120}, {kR4fl, 240}, {kArgb8, 60},
                     {kB64a, 120}, {kB64v, 120}, {kR10k, 60},  {kR210, 60},  {kN302, 60}};
    TestEncoder encoder;
    const Bytes pixels(1024);
    for (const auto& [layout, rowBytes] : kShortest)
        for (const int32_t sign : {1, -1}) {
            SCOPED_TRACE(testing::Message() << layout << " sign " << sign);
            // Starts in the middle of the 1024 bytes, so that two rows of up to 240 bytes fit in
            // either direction.
            ProResSourceFrame frame = {pixels.data() + 512, sign * rowBytes, layout, kWidth, 2};
            EXPECT_EQ(encoder.Encode({kAp4h, 0, false}, frame).result, 0);
            // Makes the row one byte shorter for both signs: 32 becomes 31, and -32 becomes -31.
            frame.rowBytes -= sign;
            EXPECT_EQ(encoder.Encode({kAp4h, 0, false}, frame).result, -50);
        }
}

TEST(EncodeFrame, TellsWhetherAlphaIsOpaqueInBothFields) {
    constexpr uint32_t kWidth = 150, kHeight = 20;
    Bytes pixels(kWidth * kHeight * 4, 255);
    const ProResSourceFrame source = {pixels.data(), kWidth * 4, kArgb8, kWidth, kHeight};
    TestEncoder encoder;
    EXPECT_TRUE(encoder.Encode({kAp4h, 1, true}, source).alphaOpaque);
    // The first pixel of row 0, the first of row 1, which is in the other field, and the last of
    // the picture.
    for (const uint32_t pixel : {0u, kWidth, kWidth * kHeight - 1}) {
        // Alpha is the first of the four bytes in kArgb8, and 254 is the smallest step away from
        // opaque.
        pixels[pixel * 4] = 254;
        EXPECT_FALSE(encoder.Encode({kAp4h, 1, true}, source).alphaOpaque) << pixel;
        // Without alpha in the settings the frame counts as opaque, whatever the pixels hold.
        EXPECT_TRUE(encoder.Encode({kAp4h, 1, false}, source).alphaOpaque) << pixel;
        pixels[pixel * 4] = 255;
    }
}

// Room for alpha is set aside for two types only; others must not code it.
TEST(EncodeFrame, CodesNoAlphaWithoutRoomForIt) {
    const SourcePicture noise = MakeNoise(kB64a, 640, 640, 1);
    const EncodedFrame frame = TestEncoder().Encode({FourCharCode("apxx"), 0, true}, noise.frame);
    ASSERT_EQ(frame.result, 0);
    EXPECT_EQ(frame.bytes[25], 0xA0);
    // Decoded as kAp4h, a type that can carry alpha, so that a fourth plane would show if it had
    // been coded.
    EXPECT_EQ(DecodeFrame(kAp4h, frame.bytes).planes.size(), 3u);
}

TEST(EncodeFrame, WritesTheFrameHeader) {
    // A matrix of 2 leaves the choice to the encoder, which here writes 6 for 486 rows and 1 for
    // 720; the 9 is kept.
    constexpr struct {
        uint32_t codec, height, matrixCoefficients;
        uint8_t matrixCode, lastLumaWeight;
    } kCases[] = {{kApco, 486, 2, 6, 63}, {kApcn, 720, 2, 1, 21}, {kAp4x, 486, 9, 9, 4}};
    TestEncoder encoder;
    // Both values share the byte 0x38 expected below: 3 in its upper half and 8 in its lower.
    encoder.SetProperty("fasp", 3);
    encoder.SetProperty("spff", 8);
    for (const auto& c : kCases) {
        encoder.SetProperty("fmat", c.matrixCoefficients);
        const SourcePicture source = MakePicture(kV210, 17, c.height, 6);
        const Bytes bytes = encoder.Encode({c.codec, 1, false}, source.frame).bytes;
        const uint8_t height[2] = {uint8_t(c.height >> 8), uint8_t(c.height)};
        // The first 20 bytes of the frame header, which starts at byte 8. The 148 is its length,
        // on which the offset 156 in these tests rests, and 17 is the width.
        const uint8_t expected[] = {
            0,         148,       0,    0,    'z', 'v', 'k',          '4',  0, 17,
            height[0], height[1], 0x84, 0x38, 2,   2,   c.matrixCode, 0x20, 0, 3};
        EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), bytes.begin() + 8));
        // The luma weights follow those 20 bytes, so the last of the 64 is at 8 + 20 + 63 = 91.
        EXPECT_EQ(bytes[91], c.lastLumaWeight);
        EXPECT_EQ(bytes.size() % 16, 0u);
        EXPECT_EQ(size_t(bytes[1] << 16 | bytes[2] << 8 | bytes[3]), bytes.size());
    }
}

// The fields of 65 rows differ in macroblock rows, and each changes the layout. They have to be
// those of the frames with a row more and a row less, whose fields are alike.
TEST(EncodeFrame, CodesFieldsOfDifferentHeight) {
    // Of 65 rows the field with row 0 gets 33, which need three macroblock rows, and the other
    // gets 32, which need two. With 66 rows both have 33, with 64 both have 32.
    const SourcePicture source = MakePicture(kV216, 100, 66, 6);
    TestEncoder encoder;
    for (const uint32_t interlaceMode : {1u, 2u}) {
        const auto encodeFields = [&](uint32_t height) {
            ProResSourceFrame frame = source.frame;
            frame.height = height;
            const Bytes bytes = encoder.Encode({kApcn, interlaceMode, false}, frame).bytes;
            std::vector<Bytes> fields;
            auto field = bytes.begin() + 156;
            for (int i = 0; i < 2; ++i) {
                // Takes the lower 16 bits of the field's 32-bit size, so this works for fields
                // below 64 KiB.
                const auto end = field + Read16(&field[3]);
                fields.emplace_back(field, end);
                field = end;
            }
            // At least 50 bytes follow the fields, and padding to a multiple of 16 adds at most
            // 15: 50 + 15 = 65.
            EXPECT_GE(bytes.end() - field, 50);
            EXPECT_LE(bytes.end() - field, 65);
            return fields;
        };
        const std::vector<Bytes> shorter = encodeFields(64), odd = encodeFields(65);
        // Mode 1 stores the field with row 0 first, mode 2 stores it second.
        const size_t top = interlaceMode == 1 ? 0 : 1;
        EXPECT_EQ(odd[top], encodeFields(66)[top]);
        EXPECT_EQ(odd[1 - top], shorter[1 - top]);
        EXPECT_EQ(Read16(&odd[top][5]), 9u); // slices of 4, 2 and 1 macroblocks in three rows
        EXPECT_EQ(Read16(&odd[1 - top][5]), 6u);
    }
}

TEST(EncodePicture, WritesNothingWhenThePictureDoesNotFit) {
    const SourcePicture noise = MakeNoise(kV216, 100, 50, 1);
    const ProResPictureSource source = {
        noise.frame, 2, ProResEncoder::SelectSourceFetch(kV216, 2, 6), {}};
    const ProResPictureParams params = {false, 1, 1, 1 << 20, 1 << 20};
    const auto pool = WorkerPool::Create(2, nullptr);
    ProResPictureEncoder encoder(*pool);
    Bytes output(1 << 20);
    // The first run has ample room and tells the size. Exactly that much must then be enough, and
    // one byte less must give 0.
    const uint32_t size = encoder.EncodePicture(source, params, output);
    ASSERT_GT(size, 0u);
    EXPECT_EQ(encoder.EncodePicture(source, params, std::span(output).first(size)), size);

    // The runs above have written to the buffer, so it is filled anew. All of it is compared,
    // which also shows a write behind the span.
    std::fill(output.begin(), output.end(), uint8_t{0x5A});
    const Bytes untouched = output;
    EXPECT_EQ(encoder.EncodePicture(source, params, std::span(output).first(size - 1)), 0u);
    EXPECT_EQ(output, untouched);
}

// Thousands of tiny slices, whose DC codes alone can exceed the budget.
TEST(EncodeFrame, DecodesOrIsRefusedWhenTheDcCodesAloneFillTheBudget) {
    TestEncoder encoder;
    // Both widths fit in one macroblock, so 60000 rows make 3750 slices. Either outcome is
    // accepted, but a frame that is returned has to decode.
    for (const uint32_t width : {1u, 5u}) {
        const SourcePicture noise = MakeNoise(kV216, width, 60000, width);
        const EncodedFrame frame = encoder.Encode({kApco, 0, false}, noise.frame);
        if (frame.result == 0) {
            EXPECT_EQ(DecodeFrame(kApco, frame.bytes).error, "");
        } else {
            EXPECT_EQ(frame.result, -50);
        }
    }
}

TEST(ProResEncoderInterface, SizesFrames) {
    // The target is eight ninths of the buffer without its alpha part, rounded down: 212992 * 8 /
    // 9 = 189326. Alpha adds three bytes a pixel for kAp4h, 1548288 + 6220800 = 7769088, but
    // nothing for kApcs. Results beyond 31 bits are held at 0x7FFFFFFF; 65535 x 65535 in kApch
    // stays just below.
    constexpr struct {
        uint32_t codec;
        bool hasAlpha;
        uint32_t width, height, bufferBytes, targetBytes;
    } kCases[] = {
        {kApco, false, 1920, 1080, 212992, 189326},
        {kApcs, true, 1920, 1080, 479232, 425984},
        {kApcn, false, 1920, 1080, 688128, 611669},
        {kApch, false, 1920, 1080, 1032192, 917504},
        {kAp4h, true, 1920, 1080, 7769088, 1376256},
        {kAp4x, false, 1920, 1080, 2322432, 2064384},
        {kApch, false, 720, 486, 294912, 262144},
        {kApch, false, 3840, 2160, 4145152, 3684579},
        {kAp4x, false, 20000, 12000, 269996032, 239996472},
        {kApch, false, 65535, 65535, 2147418112, 1908816099},
        {kAp4x, true, 65535, 65535, 0x7FFFFFFF, 0x7FFFFFFF},
        {kAp4x, true, 0xFFFFFFFF, 0xFFFFFFFF, 0x7FFFFFFF, 0x7FFFFFFF},
    };
    for (const auto& c : kCases) {
        uint32_t bufferBytes = 0, targetBytes = 0;
        ProResEncoder::GetFrameBufferSize(c.codec, c.hasAlpha, c.width, c.height, &bufferBytes,
                                          &targetBytes);
        EXPECT_EQ(bufferBytes, c.bufferBytes) << c.width;
        EXPECT_EQ(targetBytes, c.targetBytes) << c.width;
    }
    // The last but one needs more than a capacity can say.
    TestEncoder encoder;
    const ProResFrameSettings settings = {kAp4x, 0, true};
    uint8_t byte = 0;
    // Source and output are one byte each, so the refusal has to come before pixels are read or
    // written.
    const ProResSourceFrame huge = {&byte, 65535 * 8, kB64a, 65535, 65535};
    EXPECT_EQ(ProResEncoder::EncodeFrame(encoder.Handle(), &settings, &huge, &byte, 0x7FFFFFFF,
                                         nullptr, nullptr),
              -50);

    // A 4:2:2 layout gets two thirds of the 4:4:4 budget: 1548288 * 2 / 3 = 1032192.
    EXPECT_EQ(ProResCodec::GetTargetFrameBytes(kAp4h, 1920 * 1080, kV210), 1032192);
    EXPECT_EQ(ProResCodec::GetTargetFrameBytes(kAp4h, 1920 * 1080, kB64a), 1548288);
}

TEST(ProResEncoderInterface, RefusesMissingArguments) {
    const Bytes pixels(4096);
    const ProResFrameSettings settings = {kApch, 0, false};
    const ProResSourceFrame source = {pixels.data(), 64, k2vuy, 32, 32};
    Bytes output(1 << 20);
    TestEncoder encoder;
    const auto encode = [&](ProResEncoderHandle* handle, const ProResFrameSettings* how,
                            const ProResSourceFrame* what, uint8_t* where) {
        return ProResEncoder::EncodeFrame(handle, how, what, where, 1 << 20, nullptr, nullptr);
    };
    // The complete call succeeds, so each refusal below is due to its one null pointer.
    EXPECT_EQ(encode(encoder.Handle(), &settings, &source, output.data()), 0);
    EXPECT_EQ(encode(nullptr, &settings, &source, output.data()), -50);
    EXPECT_EQ(encode(encoder.Handle(), nullptr, &source, output.data()), -50);
    EXPECT_EQ(encode(encoder.Handle(), &settings, nullptr, output.data()), -50);
    EXPECT_EQ(encode(encoder.Handle(), &settings, &source, nullptr), -50);
    ProResEncoder::Destroy(nullptr);
}

TEST(ProResEncoderInterface, ChecksProperties) {
    TestEncoder encoder;
    const uint32_t four = 4, minusOne = ~0u;
    // The results also fix the order of the checks. An unknown property of 2 bytes gives -2195 and
    // not the -2184 of a wrong size, so the name is checked before the size; a null value gives
    // -50 even with an unknown name, so it is checked before the name.
    const struct {
        ProResEncoderHandle* handle;
        uint32_t property;
        int32_t size;
        const uint32_t* value;
        int32_t result;
    } cases[] = {
        {encoder.Handle(), FourCharCode("fasp"), 4, &four, -50},
        {encoder.Handle(), FourCharCode("spff"), 4, &four, 0},
        {encoder.Handle(), FourCharCode("fcol"), 4, &minusOne, -50},
        {encoder.Handle(), FourCharCode("fcol"), 2, &four, -2184},
        {encoder.Handle(), FourCharCode("what"), 2, &four, -2195},
        {encoder.Handle(), FourCharCode("what"), 4, nullptr, -50},
        {nullptr, FourCharCode("fcol"), 4, &four, -50},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ProResEncoder::SetProperty(c.handle, c.property, c.size, c.value), c.result);
}
