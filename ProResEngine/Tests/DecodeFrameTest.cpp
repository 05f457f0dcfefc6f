/*
 * Checks whole decoded frames. Frames from this encoder and from FFmpeg's ProRes encoders are
 * decoded here and by a second decoder, then compared plane by plane: colours within a small
 * tolerance, since the transforms may round differently, and alpha exactly. The later tests need
 * no second decoder. They compare this decoder with itself, across row distances and output
 * layouts, and for a frame cut into pieces.
 */
#include "DecodedFrame.h"
#include "FilteredFrame.h"
#include "GuardedPicture.h"
#include "SourcePicture.h"
#include "TestDecoder.h"
#include "TestEncoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <random>

using namespace ProResPixelFormat;

namespace {

using Bytes = std::vector<uint8_t>;

struct Size {
    uint32_t width, height;
};

// Our picture in the form of the other decoder's, which has 10 bits for 4:2:2 and 12 for 4:4:4.
DecodedFrame DecodePlanes(TestDecoder& decoder, const Bytes& frame, Size size, bool is444) {
    const DecodedPicture picture =
        decoder.Decode(frame, is444 ? kY416 : kW216, size.width, size.height);
    DecodedFrame result = {
        .width = size.width, .height = size.height, .depth = is444 ? 12u : 10u, .is444 = is444};
    // With an odd width the last pixel still has chroma of its own: 717 pixels have 359 samples.
    const uint32_t chromaWidth = is444 ? size.width : (size.width + 1) / 2;
    for (const uint32_t width : {size.width, chromaWidth, chromaWidth, size.width})
        result.planes.push_back({width, size.height, {}});
    for (uint32_t y = 0; y < size.height; ++y)
        for (uint32_t x = 0; x < size.width; ++x) {
            uint16_t words[4]; // A, Y', Cb, Cr of a pixel, or Cb, Y', Cr, Y' of a pair
            // Both layouts use four 16-bit words, for one pixel in kY416 and for two in kW216, so
            // x is halved for 4:2:2. An odd width reads the last pair whole, though only its first
            // pixel is used.
            std::memcpy(words, picture.Row(y) + (is444 ? x : x / 2) * sizeof(words), sizeof(words));
            const auto put = [&](uint32_t plane, uint16_t word) {
                // The sample is in the upper bits of the word, so the shift drops 6 bits for
                // 10-bit samples and 4 for 12-bit ones, without rounding.
                result.planes[plane].samples.push_back(uint16_t(word >> (16 - result.depth)));
            };
            // In 4:2:2 the luma is word 1 for an even x and word 3 for an odd one; the chroma of a
            // pair is taken once, at its even pixel.
            put(0, words[is444 ? 1 : x % 2 * 2 + 1]);
            if (is444 || x % 2 == 0) {
                put(1, words[is444 ? 2 : 0]);
                put(2, words[is444 ? 3 : 2]);
            }
            // Only 4:4:4 has alpha in word 0. For 4:2:2 this is Cb, and the comparisons below
            // don't read plane 3 of this result.
            put(3, words[0]);
        }
    return result;
}

// The assertions leave only this function when they fail, so a caller goes on with its next frame.
void ExpectSameColors(const DecodedFrame& actual, const DecodedFrame& expected) {
    ASSERT_EQ(expected.error, "");
    ASSERT_EQ(expected.depth, actual.depth);
    // The codes at both ends synchronise SDI; decoders differ in whether they show them.
    const int32_t lowest = 4, highest = (1 << actual.depth) - 5;
    for (uint32_t plane = 0; plane < 3; ++plane) {
        const std::vector<uint16_t>& shown = actual.planes[plane].samples;
        ASSERT_EQ(shown.size(), expected.planes[plane].samples.size());
        int32_t largest = 0;
        size_t aboveOne = 0;
        for (size_t i = 0; i < shown.size(); ++i) {
            const int32_t difference =
                std::abs(std::clamp<int32_t>(shown[i], lowest, highest) -
                         std::clamp<int32_t>(expected.planes[plane].samples[i], lowest, highest));
            largest = std::max(largest, difference);
            aboveOne += difference > 1;
        }
        // The other transform rounds elsewhere; 12 bits of a 13-bit sample aren't rounded at all.
        if (actual.is444) {
            EXPECT_LE(largest, 3) << "plane " << plane;
        } else {
            // At 10 bits one sample in a thousand may differ by 2: 349 of the 349920 luma samples
            // at 720 x 486. The division rounds down, so pictures with fewer than 1000 samples in
            // a plane may have none.
            EXPECT_LE(largest, 2) << "plane " << plane;
            EXPECT_LE(aboveOne, shown.size() / 1000) << "plane " << plane;
        }
    }
}

std::string Scene(Size size) {
    return "testsrc2=size=720x486,format=yuv444p10le,scale=" + std::to_string(size.width) + ":" +
           std::to_string(size.height);
}

// Besides two common sizes there are odd ones, a size one pixel beyond a macroblock both ways, and
// a picture smaller than a single macroblock. None of the heights is a multiple of 16, so the last
// macroblock row is always cut.
constexpr Size kSizes[] = {{1920, 1080}, {720, 486}, {717, 483}, {17, 33}, {3, 2}};

bool Is444(uint32_t codec) {
    return codec == kAp4h || codec == kAp4x;
}

} // namespace

TEST(DecodeFrame, ShowsFramesOfOurEncoder) {
    // One encoder and one decoder serve all sizes, codecs and interlace modes, so buffers kept
    // from a larger or different frame must not show in the next.
    TestEncoder encoder;
    TestDecoder decoder;
    for (const Size size : kSizes) {
        const SourcePicture source = MakePicture(kY416, size.width, size.height, 6);
        for (const uint32_t codec : kCodecs)
            for (const uint32_t interlaceMode : {0u, 1u, 2u}) {
                SCOPED_TRACE(testing::Message() << codec << " interlaced " << interlaceMode << " "
                                                << size.width << " x " << size.height);
                const Bytes frame =
                    encoder.Encode({codec, interlaceMode, false}, source.frame).bytes;
                const DecodedFrame picture = DecodePlanes(decoder, frame, size, Is444(codec));
                // Of the sizes only 33 rows give a remainder of 1. Its fields have 17 and 16 rows,
                // so one needs two rows of macroblocks and the other only one.
                if (interlaceMode == 0 || size.height % 32 != 1) {
                    ExpectSameColors(picture, DecodeFrame(codec, frame));
                    continue;
                }
                // The other decoder can't read these.
                for (uint32_t y = 0; y < size.height; ++y)
                    for (uint32_t x = 0; x < size.width; ++x)
                        ASSERT_NEAR(picture.planes[0].At(x, y) << (12 - picture.depth),
                                    PictureSample(0, x, y, size.width, size.height, 6), 60);
            }
    }
}

TEST(DecodeFrame, ShowsFramesOfOtherEncoders) {
    TestDecoder decoder;
    const auto expect = [&](const std::string& encoder, uint32_t profile, Size size) {
        SCOPED_TRACE(testing::Message() << encoder << " profile " << profile << " " << size.width
                                        << " x " << size.height);
        // The profile number is also the index into kCodecs, so the order of that table matters
        // here.
        const uint32_t codec = kCodecs[profile];
        const Bytes frame =
            ReadFilteredFrame(Scene(size), encoder + " -profile:v " + std::to_string(profile),
                              Is444(codec) ? "yuv444p10le" : "yuv422p10le");
        ExpectSameColors(DecodePlanes(decoder, frame, size, Is444(codec)),
                         DecodeFrame(codec, frame));
    };
    // Sizes and slices take turns: starting the other program takes longer than all the rest.
    uint32_t run = 0;
    for (uint32_t profile = 0; profile < 6; ++profile)
        for (const char* const fields : {"", " -flags +ildct"}) {
            const Size size = kSizes[run % std::size(kSizes)];
            // The size is taken before run is raised, and both use the same number. Five sizes and
            // four slice widths pair up differently for 20 runs, so the 12 runs here have no pair
            // twice.
            const uint32_t sliceWidth = 1 << run++ % 4;
            expect("prores_ks -mbs_per_slice " + std::to_string(sliceWidth) + fields, profile,
                   size);
        }
    expect("prores_aw -flags +ildct", 2, {720, 486});
    expect("prores_aw", 4, {720, 486});
}

// Alpha isn't compressed with a loss.
TEST(DecodeFrame, ShowsTheAlphaOfTheFrame) {
    constexpr Size kSize = {717, 483};
    // Of every 90 columns, 49 are fully opaque and give long runs; in the other 41 the alpha
    // climbs by 5 a pixel and 3 a row, so neighbours differ. The crop to odd sizes cuts the last
    // macroblocks.
    const std::string scene = "testsrc2=size=720x486,format=yuva444p10le,geq=lum=512:"
                              "a=if(gt(mod(X\\,90)\\,40)\\,1023\\,mod(X*5+Y*3\\,1024)),"
                              "crop=717:483:0:0:exact=1";
    const SourcePicture source = MakePicture(kY416, kSize.width, kSize.height, 6);
    TestDecoder decoder;
    const struct {
        const char* name;
        uint32_t codec;
        Bytes frame;
    } cases[] = {
        {"8 bits", kAp4h, ReadFilteredFrame(scene, "prores_ks -alpha_bits 8", "yuva444p10le")},
        {"16 bits, interlaced", kAp4h,
         ReadFilteredFrame(scene, "prores_ks -flags +ildct", "yuva444p10le")},
        {"4:2:2", kApch, Encode422WithAlpha(source.frame, 0)},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        const DecodedFrame expected = DecodeFrame(test.codec, test.frame);
        // Has to stop the test here, as plane 3 is read below without another check.
        ASSERT_EQ(expected.planes.size(), 4u);
        const DecodedPicture picture = decoder.Decode(test.frame, kY416, kSize.width, kSize.height);
        for (uint32_t y = 0; y < kSize.height; ++y)
            for (uint32_t x = 0; x < kSize.width; ++x) {
                uint16_t alpha;
                // Alpha is the first word of each 8-byte pixel in kY416. It is shifted down to the
                // other decoder's depth, and then no difference is allowed.
                std::memcpy(&alpha, picture.Row(y) + x * 8, sizeof(alpha));
                ASSERT_EQ(alpha >> (16 - expected.depth), expected.planes[3].At(x, y))
                    << x << ", " << y;
            }
    }
}

namespace {

// One of each kind of store: blocks and rows, 4:2:2 and 4:4:4, with alpha, interlaced.
std::vector<Bytes> EncodeKinds(Size size) {
    const SourcePicture source = MakePicture(kY416, size.width, size.height, 6);
    TestEncoder encoder;
    std::vector<Bytes> frames;
    for (const uint32_t codec : {kApch, kAp4h})
        for (const uint32_t interlaceMode : {0u, 2u})
            frames.push_back(encoder.Encode({codec, interlaceMode, true}, source.frame).bytes);
    frames.push_back(Encode422WithAlpha(source.frame, 1));
    return frames;
}

constexpr uint32_t kOutputs[] = {k2vuy, kV210, kV216,  kW216, kW210, kR408, kV408, kY408,
                                 kY416, kR4fl, kArgb8, kBGRA, kB64a, kR10k, kR210, kN302};

bool CanReduce(uint32_t pixelFormat) {
    // Decides which layouts the test below asks for at a half, a quarter and an eighth of the
    // size.
    return pixelFormat == k2vuy || pixelFormat == kR408 || pixelFormat == kY408;
}

} // namespace

// Rows of any distance hold the same pixels, and what lies between and around them stays.
TEST(DecodeFrame, WritesThePictureAndNothingElse) {
    TestDecoder decoder;
    for (const Size size : {Size{17, 33}, {39, 18}})
        for (const Bytes& frame : EncodeKinds(size))
            for (const uint32_t layout : kOutputs)
                for (uint32_t reduction = 0; reduction < (CanReduce(layout) ? 4 : 1); ++reduction) {
                    // Room for whole macroblocks: no row can touch another.
                    const uint32_t width = size.width >> reduction,
                                   height = size.height >> reduction;
                    // The 1024 bytes behind each row take up whatever a decoder might write beyond
                    // its width, so this first decode can serve as the reference for the others.
                    const int32_t used = int32_t(MinRowBytes(layout, width)), wide = used + 1024;
                    Bytes roomy(size_t(wide) * height);
                    ProResDecoder::TargetPicture target = {.pixels = roomy.data(),
                                                           .rowBytes = wide,
                                                           .width = width,
                                                           .height = height,
                                                           .reduction = reduction,
                                                           .output = {.pixelFormat = layout}};
                    ASSERT_EQ(decoder.Decode(frame, target), 0);
                    // Tight rows, rows that start at odd addresses, and both directions in memory.
                    // v210 is left out for negative distances, because the decoder refuses it
                    // there.
                    for (const int32_t rowBytes : {used, used + 5, -used, -used - 16}) {
                        if (layout == kV210 && rowBytes < 0)
                            continue;
                        SCOPED_TRACE(testing::Message()
                                     << layout << " reduced by " << reduction << ", " << size.width
                                     << " wide, rows of " << rowBytes);
                        const int32_t gap = std::abs(rowBytes) - used;
                        GuardedPicture picture(size_t(used), int32_t(height), rowBytes,
                                               GuardedEnd::Last);
                        // Row 0 is the top of the picture; with a negative distance it has the
                        // highest address, and the decoder goes down from there.
                        target.pixels = picture.Row(0);
                        target.rowBytes = rowBytes;
                        ASSERT_EQ(decoder.Decode(frame, target), 0);
                        // The gaps are looked for from the lowest address upwards, so for a
                        // picture stored from the bottom the walk starts at its last row.
                        const uint8_t* lowest = picture.Row(rowBytes < 0 ? int32_t(height) - 1 : 0);
                        for (uint32_t y = 0; y < height; ++y) {
                            ASSERT_TRUE(std::equal(roomy.data() + size_t(wide) * y,
                                                   roomy.data() + size_t(wide) * y + used,
                                                   picture.Row(int32_t(y))))
                                << "row " << y;
                            // The row at the highest address has no gap of its own, as the
                            // picture's memory ends with it. The gaps must still hold the zeros
                            // they had before the decode.
                            if (y + 1 < height) {
                                const uint8_t* behind =
                                    lowest + size_t(std::abs(rowBytes)) * y + used;
                                ASSERT_EQ(std::count(behind, behind + gap, 0), gap);
                            }
                        }
                    }
                }
}

TEST(DecodeFrame, ReadsFramesInPieces) {
    constexpr Size kSize = {100, 40};
    TestDecoder decoder;
    std::mt19937 random(4);
    for (const Bytes& frame : EncodeKinds(kSize)) {
        // The frame in one piece gives the picture that every way of cutting it must reproduce.
        const Bytes expected = decoder.Decode(frame, kY416, kSize.width, kSize.height).bytes;
        const auto expectSame = [&](const std::vector<size_t>& cuts) {
            // Each piece in memory of its own, some of them empty.
            std::vector<Bytes> pieces;
            size_t begin = 0;
            for (const size_t end : cuts) {
                pieces.emplace_back(frame.begin() + ptrdiff_t(begin),
                                    frame.begin() + ptrdiff_t(end));
                begin = end;
            }
            pieces.emplace_back(frame.begin() + ptrdiff_t(begin), frame.end());
            // Sized before the links are set: each chunk points at the next element, and a vector
            // that grew would leave those pointers dangling.
            std::vector<ProResDecoder::BufferChunk> chunks(pieces.size());
            for (size_t i = 0; i < chunks.size(); ++i)
                chunks[i] = {pieces[i].data(), pieces[i].size(),
                             i + 1 < chunks.size() ? &chunks[i + 1] : nullptr};
            DecodedPicture picture(kY416, kSize.width, kSize.height);
            ASSERT_EQ(decoder.Decode(chunks.data(), picture.Target()), 0);
            ASSERT_EQ(picture.bytes, expected);
        };
        // The start of the frame, the frame header, the picture header and the first 20 bytes
        // behind it. A cut at each of these places splits every header field once, and the cut at
        // 0 gives an empty first piece.
        constexpr size_t kHeaders = 8 + 148 + 8 + 20;
        for (size_t cut = 0; cut < kHeaders; ++cut)
            expectSame({cut});
        std::vector<size_t> everyByte(frame.size());
        // Cuts at 0, 1, 2 and so on make one empty piece and then pieces of a single byte, so no
        // value of two bytes or more lies within one piece.
        std::iota(everyByte.begin(), everyByte.end(), 0);
        expectSame(everyByte);
        for (int32_t i = 0; i < 50; ++i) {
            std::vector<size_t> cuts(1 + random() % 20);
            for (size_t& cut : cuts)
                cut = random() % frame.size();
            // The pieces are taken from front to back, so each cut must not lie before the last
            // one. Equal cuts are kept and give empty pieces.
            std::sort(cuts.begin(), cuts.end());
            expectSame(cuts);
        }
    }
}
