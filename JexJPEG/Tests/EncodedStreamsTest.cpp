// What comes out of the encoder, in the eyes of decoders that nobody here wrote.
#include "DecoderHarness.h"
#include "EncoderHarness.h"
#include "ReferenceDecoder.h"
#include "ReferenceEncoder.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

using namespace JexJPEG;

namespace {

// Blocks beyond the image's edge have no say, and progressive scans leave them out.
bool HaveSameCoefficients(const ReferenceCoefficients& a, const ReferenceCoefficients& b) {
    if (a.components.size() != b.components.size())
        return false;
    for (size_t c = 0; c < a.components.size(); ++c) {
        const auto& first = a.components[c];
        const auto& second = b.components[c];
        // The sizes have to agree before any block is read: the three-argument std::equal below
        // takes the length of the second range on trust.
        if (first.ownColumns != second.ownColumns || first.ownRows != second.ownRows)
            return false;
        // Rows are compared one at a time because the two sides may pad them differently, so each
        // steps by its own blocksPerRow. With ownColumns 42 and blocksPerRow 44, row 1 starts at
        // block 44, and blocks 42 and 43 have been passed over.
        for (size_t row = 0; row < first.ownRows; ++row)
            if (!std::equal(&first.blocks[row * first.blocksPerRow * 64],
                            &first.blocks[(row * first.blocksPerRow + first.ownColumns) * 64 - 1],
                            &second.blocks[row * second.blocksPerRow * 64]))
                return false;
    }
    return true;
}

// Pairs a kind of scan with the way its Huffman tables are chosen. The name goes into SCOPED_TRACE
// and tells which turn of a loop has failed.
struct Coding {
    const char* name;
    uint32_t codingMode;
    uint32_t huffmanMode;
};
constexpr Coding kCodings[] = {
    {"baseline, preset", kBaseline, kPresetHuffman},
    {"baseline, sampled", kBaseline, kSampledHuffman},
    {"baseline, optimised", kBaseline, kOptimizedHuffman},
    {"extended, preset", kExtendedSequential, kPresetHuffman},
    {"extended, sampled", kExtendedSequential, kSampledHuffman},
    {"extended, optimised", kExtendedSequential, kOptimizedHuffman},
    {"progressive, two bands", kProgressive, kOptimizedHuffman},
    {"progressive, four bands", kProgressiveFourBands, kOptimizedHuffman},
    {"progressive, one refinement", kProgressiveRefined, kOptimizedHuffman},
    {"progressive, two refinements", kProgressiveRefinedTwice, kOptimizedHuffman},
};

// A colour type with a number of channels that fits it: DrawPicture makes the picture from the
// one, the encoder reads it by the other.
struct Colors {
    const char* name;
    uint32_t colorType;
    uint32_t channels;
};
// The order matters: the FFmpeg test takes entries 0 and 1, grey and RGB, by their index. The
// native type comes with two counts because it doesn't imply one.
constexpr Colors kColors[] = {
    {"grey", eJexJPEGColorGrey, 1},           {"RGB", eJexJPEGColorRGB, 3},
    {"CMYK", eJexJPEGColorFourComponents, 4}, {"two native", eJexJPEGColorNative, 2},
    {"four native", eJexJPEGColorNative, 4},
};

// Entropy coding loses nothing, so another coding may change the bytes but not the quantised
// coefficients. Comparing those needs no tolerance, as decoded samples would. Five colour layouts,
// two qualities and ten codings make 100 comparisons.
TEST(EncodedStreamsTest, EveryCodingHoldsTheSameCoefficients) {
    for (const Colors& colors : kColors)
        for (const uint32_t quality : {3, 10}) {
            // Neither side is a multiple of 8 (333 = 41 * 8 + 5, 117 = 14 * 8 + 5), so partly
            // filled blocks at the right and at the bottom take part.
            const Picture picture = DrawPicture(333, 117, colors.channels);
            EncodeSettings settings = {.colorType = colors.colorType};
            settings.options = Options(quality, kBaseline, kPresetHuffman);
            // Baseline with preset tables is the yardstick for its colours and quality. The first
            // entry of kCodings encodes with the same options once more.
            const ReferenceCoefficients expected =
                ReadReferenceCoefficients(Encode(picture, settings).bytes);
            for (const Coding& coding : kCodings) {
                SCOPED_TRACE(std::string(colors.name) + ", " + coding.name);
                settings.options = Options(quality, coding.codingMode, coding.huffmanMode);
                const EncodedStream stream = Encode(picture, settings);
                ASSERT_EQ(stream.result, 0);
                EXPECT_EQ(stream.finishCalls, 1u);
                const ReferenceCoefficients found = ReadReferenceCoefficients(stream.bytes);
                // A damaged stream can still yield coefficients, so the warnings are checked apart
                // from the comparison.
                EXPECT_EQ(found.warnings, 0);
                EXPECT_TRUE(HaveSameCoefficients(found, expected));
            }
        }
}

// Hands the sampling factors and quantisers of our options to the reference encoder, so that both
// lose the same by design. Table c goes to component c without a look at customTableOfComponent:
// the comparison is fair as long as each component uses the table of its own number.
std::vector<ReferenceEncoding::Component> ReferenceComponents(const EncoderOptions& options,
                                                              size_t count) {
    std::vector<ReferenceEncoding::Component> components(count);
    for (size_t c = 0; c < count; ++c)
        components[c] = {options.customHorizontal[c],
                         options.customVertical[c],
                         {std::begin(options.customTables[c]), std::end(options.customTables[c])}};
    return components;
}

// At least as good a picture as the other encoder's, in a file that is no larger.
void CompareWithReference(const Picture& picture, const EncodeSettings& settings,
                          const char* sampling) {
    SCOPED_TRACE(std::string(sampling) + ", " + std::to_string(picture.width) + " x " +
                 std::to_string(picture.height));
    // The caller's settings carry what is under test, such as SIMD or the layout in memory. The
    // copy keeps that and gets its sampling, quantisers and Huffman mode here.
    EncodeSettings optimized = settings;
    SetCustomTables(optimized.options, sampling, 6, 4);
    // Both encoders optimise their Huffman tables, the other one through isOptimized. A difference
    // in size then comes from coefficients and markers, not from the choice of codes.
    optimized.options.huffmanMode = kOptimizedHuffman;
    const EncodedStream stream = Encode(picture, optimized);
    ASSERT_EQ(stream.result, 0);
    const Bytes reference = EncodeReference(
        picture, {.components = ReferenceComponents(optimized.options, picture.channels),
                  .isOptimized = true});
    // One decoder reads both streams, so what it loses in upsampling and colour conversion weighs
    // on both sides alike.
    const Picture ours = DecodeReference(stream.bytes, ReferenceColors::Converted);
    const Picture theirs = DecodeReference(reference, ReferenceColors::Converted);
    ASSERT_EQ(ours.samples.size(), picture.samples.size());
    // In the smallest pictures the rounding of a single sample shows.
    const double tolerance = picture.width * picture.height < 200 ? 4 : 0.1;
    // The tolerance is 4 for 16 x 8 (128 pixels) and 0.1 for 17 x 15 (255 pixels). It limits one
    // direction alone: a picture better than the reference's passes by any margin.
    EXPECT_GE(PSNR(ours.samples, picture.samples),
              PSNR(theirs.samples, picture.samples) - tolerance);
    // Restart markers and the colour segment cost some bytes, which small files feel.
    EXPECT_LE(double(stream.bytes.size()), 1.01 * double(reference.size()) + 100);
}

TEST(EncodedStreamsTest, EverySamplingIsAsGoodAsTheReference) {
    // Both sides leave a remainder for MCUs of 8, 16 or 32 samples (517 = 16 * 32 + 5, 301 = 18 *
    // 16 + 13), so each sampling in the list has edges to fill up.
    const Picture picture = DrawPicture(517, 301, 3);
    for (const char* sampling :
         {"1x1,1x1,1x1", "2x1,1x1,1x1", "1x2,1x1,1x1", "2x2,1x1,1x1", "4x1,1x1,1x1", "4x2,1x1,1x1",
          "2x2,2x1,1x2", "2x2,1x2,2x2", "1x1,2x2,1x1"})
        for (const bool useSimd : {true, false})
            CompareWithReference(picture, {.useSimd = useSimd}, sampling);
}

TEST(EncodedStreamsTest, EverySizeAndLayoutIsAsGoodAsTheReference) {
    // Sizes around the edges of blocks: 16 x 8 fills two blocks exactly, 17 x 15 is one column
    // over 16 and one row short of it, and in 1 x 1 nearly the whole block is padding. Seven
    // sizes, four layouts in memory and two samplings make 56 comparisons.
    const uint32_t sizes[][2] = {{1, 1}, {7, 9}, {17, 15}, {16, 8}, {33, 64}, {100, 1}, {1, 100}};
    for (const auto& [width, height] : sizes)
        for (const bool isPlanar : {false, true})
            for (const bool isBottomUp : {false, true})
                for (const char* sampling : {"1x1,1x1,1x1", "2x2,1x1,1x1"})
                    CompareWithReference(DrawPicture(width, height, 3),
                                         {.isPlanar = isPlanar, .isBottomUp = isBottomUp},
                                         sampling);
}

// The same ink is handed over in two ways, as it is and inverted under a colour type that says so,
// and has to give the same file. An amount of 200 goes in as 55 the second time.
TEST(EncodedStreamsTest, ReturnsAmountsOfInk) {
    const Picture ink = DrawPicture(200, 100, 4);
    Picture inverted = ink;
    for (uint8_t& sample : inverted.samples)
        sample = uint8_t(255 - sample);
    EncodeSettings settings;
    // Quantisers of 1 leave little more than rounding as a loss, which is why 50 can be demanded
    // below. By the usual definition, with a peak of 255, that is a mean squared error of about
    // 0.65.
    SetCustomTables(settings.options, "1x1,1x1,1x1,1x1", 1);
    settings.options.huffmanMode = kOptimizedHuffman;
    for (const uint8_t simdLevel : {0, 1}) {
        settings.simdLevel = simdLevel;
        settings.colorType = eJexJPEGColorFourComponents;
        const EncodedStream plain = Encode(ink, settings);
        settings.colorType = eJexJPEGColorInvertedCMYK;
        // Equal bytes are expected within one simdLevel. The streams of the two levels aren't
        // compared with each other.
        EXPECT_EQ(Encode(inverted, settings).bytes, plain.bytes);
        EXPECT_GE(
            PSNR(DecodeReference(plain.bytes, ReferenceColors::StoredAsYCCK).samples, ink.samples),
            50);
    }
}

TEST(EncodedStreamsTest, SubsampledInkKeepsItsBlack) {
    const Picture ink = DrawPicture(203, 99, 4);
    EncodeSettings settings = {.colorType = eJexJPEGColorFourComponents};
    settings.options = Options(6, kBaseline, kPresetHuffman);
    const Picture back =
        DecodeReference(Encode(ink, settings).bytes, ReferenceColors::StoredAsYCCK);
    Bytes black, expected;
    // Four samples make a pixel, with black as the last: pixel p has it at 4p + 3, so at 3, 7, 11
    // and so on.
    for (size_t i = 3; i < ink.samples.size(); i += 4) {
        expected.push_back(ink.samples[i]);
        black.push_back(back.samples[i]);
    }
    // Black is judged by itself because an average over four channels could hide its errors behind
    // the other three. 37 allows a mean squared error of about 13, and 33 for the whole picture
    // about 33.
    EXPECT_GE(PSNR(black, expected), 37);
    EXPECT_GE(PSNR(back.samples, ink.samples), 33);
}

// The encoder must not convert native components, and AsCoded keeps the decoder from converting
// them either. The sampling string names four components even when the picture has fewer; the
// surplus must do no harm.
TEST(EncodedStreamsTest, NativeComponentsStayAsTheyAre) {
    for (uint32_t channels = 1; channels <= 4; ++channels) {
        const Picture picture = DrawPicture(77, 50, channels);
        EncodeSettings settings = {.colorType = eJexJPEGColorNative};
        SetCustomTables(settings.options, "1x1,1x1,1x1,1x1", 1);
        const EncodedStream stream = Encode(picture, settings);
        ASSERT_EQ(stream.result, 0);
        EXPECT_GE(
            PSNR(DecodeReference(stream.bytes, ReferenceColors::AsCoded).samples, picture.samples),
            50);
    }
}

// The caller's own APP14 segment tells other programs that four components are YCCK. They expect
// inverted amounts then.
TEST(EncodedStreamsTest, OtherProgramsReadCMYK) {
    if (!HasTool("convert"))
        GTEST_SKIP() << "ImageMagick is not installed";
    const TemporaryFolder folder;
    const Picture ink = DrawPicture(120, 80, 4);
    folder.Write("ink.cmyk", ink.samples);
    // ImageMagick encodes the same ink merely to supply an APP14 segment in its own form. The
    // picture in that file isn't used.
    ASSERT_TRUE(folder.Run("convert -size 120x80 -depth 8 ink.cmyk -quality 95 other.jpg"));
    const Bytes other = folder.Read("other.jpg");
    const Bytes marker = {0xFF, 0xEE};
    const auto segment = std::search(other.begin(), other.end(), marker.begin(), marker.end());
    ASSERT_NE(segment, other.end());
    constexpr uint16_t kSize = 12;
    EncodeSettings settings = {.colorType = eJexJPEGColorFourComponents};
    SetCustomTables(settings.options, "1x1,1x1,1x1,1x1", 1);
    settings.options.huffmanMode = kOptimizedHuffman;
    // The 4 skips two bytes of marker and two of length, neither of which belongs to the payload.
    // Without the assertion above, a file that lacks the segment would have this read beyond its
    // end.
    Bytes payload(segment + 4, segment + 4 + kSize);
    payload.back() = 2; // YCCK
    settings.segments = {{14, payload}};
    // On seeing the segment, the other program undoes an inversion. So inverted amounts go in, and
    // what comes back is compared with the plain ink.
    Picture inverted = ink;
    for (uint8_t& sample : inverted.samples)
        sample = uint8_t(255 - sample);
    const EncodedStream stream = Encode(inverted, settings);
    ASSERT_EQ(stream.result, 0);
    folder.Write("ours.jpg", stream.bytes);
    ASSERT_TRUE(folder.Run("convert ours.jpg -depth 8 back.cmyk"));
    const Bytes back = folder.Read("back.cmyk");
    ASSERT_EQ(back.size(), ink.samples.size());
    EXPECT_GE(PSNR(back, ink.samples), 45);
}

TEST(EncodedStreamsTest, FFmpegDecodesWithoutComplaint) {
    if (!HasTool("ffmpeg"))
        GTEST_SKIP() << "FFmpeg is not installed";
    const TemporaryFolder folder;
    // Grey and RGB alone, because the raw output format below is chosen between gray and rgb24.
    for (const Colors& colors : {kColors[0], kColors[1]})
        for (const Coding& coding : kCodings) {
            SCOPED_TRACE(std::string(colors.name) + ", " + coding.name);
            const Picture picture = DrawPicture(350, 230, colors.channels);
            EncodeSettings settings = {.colorType = colors.colorType};
            settings.options = Options(10, coding.codingMode, coding.huffmanMode);
            folder.Write("ours.jpg", Encode(picture, settings).bytes);
            const std::string format = colors.channels == 1 ? "gray" : "rgb24";
            // With "explode" FFmpeg gives up on damage that it would otherwise conceal, so the
            // success of the command is half of the test and the PSNR the other half.
            ASSERT_TRUE(folder.Run("ffmpeg -v error -err_detect explode -y -i ours.jpg -f rawvideo "
                                   "-pix_fmt " +
                                   format + " back.raw"));
            const Bytes back = folder.Read("back.raw");
            ASSERT_EQ(back.size(), picture.samples.size());
            EXPECT_GE(PSNR(back, picture.samples), 35);
        }
}

TEST(EncodedStreamsTest, TheTallestImage) {
    if (!HasTool("ffmpeg"))
        GTEST_SKIP() << "FFmpeg is not installed";
    const TemporaryFolder folder;
    // 65535 rows are the most that the 16-bit height in a JPEG frame can hold, and the interface
    // counts rows in uint16_t too. Rounded up to whole blocks this height is 65536, which no
    // longer fits: a rounded row count needs a wider type.
    const Picture picture = DrawPicture(20, UINT16_MAX, 1);
    for (const uint32_t huffmanMode : {kPresetHuffman, kSampledHuffman, kOptimizedHuffman})
        for (const SourceKind source :
             {SourceKind::Memory, SourceKind::Reader, SourceKind::Bands}) {
            // Bands of 1000 rows make 65 full ones and a last one of 535.
            EncodeSettings settings = {
                .colorType = eJexJPEGColorGrey, .source = source, .bandRows = 1000};
            settings.options = Options(10, kBaseline, huffmanMode);
            const EncodedStream stream = Encode(picture, settings);
            ASSERT_EQ(stream.result, 0);
            folder.Write("ours.jpg", stream.bytes);
            ASSERT_TRUE(folder.Run("ffmpeg -v error -y -i ours.jpg -f rawvideo -pix_fmt gray "
                                   "back.raw"));
            const Bytes back = folder.Read("back.raw");
            ASSERT_EQ(back.size(), picture.samples.size());
            EXPECT_GE(PSNR(back, picture.samples), 35);
        }
}

// However the rows come and whoever works on them: the same bytes.
TEST(EncodedStreamsTest, DoesNotDependOnThreadsOrBands) {
    // The yardstick comes from one thread without a scheduler, straight from memory. Five thread
    // counts, two schedulers and five ways to hand over the rows are then held against it, for two
    // qualities and two Huffman modes: 200 streams in all.
    for (const uint32_t quality : {5, 9}) {
        const Picture picture = DrawPicture(403, 517, 3);
        EncodeSettings settings = {.hasScheduler = false, .threadCount = 1};
        for (const uint32_t huffmanMode : {kPresetHuffman, kOptimizedHuffman}) {
            settings.options = Options(quality, kBaseline, huffmanMode);
            const Bytes expected = Encode(picture, settings).bytes;
            // 0 and UINT32_MAX are the extremes of the type. Both have to be accepted, and neither
            // may show in the bytes.
            for (const uint32_t threadCount : {0u, 1u, 2u, 8u, UINT32_MAX})
                for (const uint32_t schedulerKind : {0, 3})
                    for (const SourceKind source :
                         {SourceKind::Memory, SourceKind::Reader, SourceKind::Bands})
                        for (const uint32_t bandRows : {1, 10, 100}) {
                            // The number of rows matters for Bands alone, so the other sources run
                            // once, with 1. Bands of 1, 10 or 100 rows also end in the middle of a
                            // row of blocks, so rows have to be kept from one call to the next.
                            if (source != SourceKind::Bands && bandRows != 1)
                                continue;
                            EncodeSettings other = settings;
                            other.hasScheduler = true;
                            other.schedulerKind = schedulerKind;
                            other.threadCount = threadCount;
                            other.source = source;
                            other.bandRows = bandRows;
                            const EncodedStream stream = Encode(picture, other);
                            ASSERT_EQ(stream.result, 0);
                            EXPECT_EQ(stream.bytes, expected)
                                << threadCount << " threads, scheduler " << schedulerKind
                                << ", source " << int(source) << ", " << bandRows << " rows";
                        }
        }
    }
}

TEST(EncodedStreamsTest, EveryQualityIsAStepUp) {
    for (const uint32_t size : {400, 1300}) { // large images have tables of their own
        const Picture picture = DrawPicture(size, size, 3);
        // Starting at zero lets quality 0 pass with any positive values. From then on both
        // comparisons are strict, so two neighbouring qualities with the same result would fail.
        double lastPSNR = 0;
        size_t lastSize = 0;
        for (uint32_t quality = 0; quality <= 12; ++quality) {
            SCOPED_TRACE(quality);
            EncodeSettings settings = {.options = Options(quality, kBaseline, kOptimizedHuffman)};
            const Bytes stream = Encode(picture, settings).bytes;
            const double psnr =
                PSNR(DecodeReference(stream, ReferenceColors::Converted).samples, picture.samples);
            EXPECT_GT(psnr, lastPSNR);
            EXPECT_GT(stream.size(), lastSize);
            lastPSNR = psnr;
            lastSize = stream.size();

            // Set after the plain stream was made, which is the yardstick here. The settings are
            // new for each quality, so the dead zone doesn't reach the next one's plain stream.
            settings.deadZone = true;
            for (const uint8_t simdLevel : {0, 1}) {
                settings.simdLevel = simdLevel;
                const size_t smaller = Encode(picture, settings).bytes.size();
                if (quality < 11) { // the finest ones have nothing to drop
                    EXPECT_LT(smaller, stream.size());
                } else {
                    EXPECT_NEAR(double(smaller), double(stream.size()), 0.02 * double(smaller));
                }
            }
        }
    }
}

// Scaled tables drop what is less than the quantiser that was there before "compress". The caller's
// own ones, nearly the same, keep all from half a quantiser on.
TEST(EncodedStreamsTest, CompressedTablesDropSmallCoefficients) {
    Picture picture = {400, 300, 3, Bytes(400 * 300 * 3)};
    // Noise spreads over all frequencies and so gives many coefficients that are small beside the
    // quantiser. The fixed seed makes the same picture in each run.
    std::minstd_rand random(1);
    for (uint8_t& sample : picture.samples)
        sample = uint8_t(random());
    EncodeSettings settings;
    settings.options = Options(kScaledTables, kBaseline, kOptimizedHuffman);
    // The huge scale runs into the limit of 200, and 0.5 makes 100 of that, the quantiser of the
    // custom tables below. A coefficient of 120 is dropped here, being less than 200, but kept
    // there, being more than 50.
    settings.options.scaledTables = {1e30f, 0.5f, 0, 200, {1, 1, 1}, {1, 1, 1}};
    const size_t size = Encode(picture, settings).bytes.size();
    SetCustomTables(settings.options, "1x1,1x1,1x1", 100);
    EXPECT_LT(double(size), 0.9 * double(Encode(picture, settings).bytes.size()));
}

// The file of the size that cjpeg needs for a picture as good, or nearly so.
TEST(EncodedStreamsTest, TablesFromTheImageAreWorthTheirSize) {
    const Picture picture = DrawPicture(800, 600, 3);
    for (const uint32_t method : {kOptimizedTables401, kOptimizedTables402, kOptimizedTables403})
        for (const uint32_t codingMode : {kBaseline, kProgressiveRefined}) {
            SCOPED_TRACE(method);
            EncodeSettings settings;
            settings.options = Options(method, codingMode, kOptimizedHuffman);
            const EncodedStream stream = Encode(picture, settings);
            ASSERT_EQ(stream.result, 0);
            Bytes reference;
            // Goes down from 99 and stops at the first reference that is no larger than our file,
            // which makes it the best rival of that size. If none is small enough, the one for
            // quality 11 stays, the last that was tried.
            for (int quality = 99; quality > 10; --quality) {
                reference = EncodeReference(
                    picture, {.components = std::vector<ReferenceEncoding::Component>(3),
                              .quality = quality,
                              .isOptimized = true,
                              .isProgressive = codingMode != kBaseline});
                if (reference.size() <= stream.bytes.size())
                    break;
            }
            const auto quality = [&](const Bytes& bytes) {
                return PSNR(DecodeReference(bytes, ReferenceColors::Converted).samples,
                            picture.samples);
            };
            EXPECT_GE(quality(stream.bytes), quality(reference) - 1);
            settings.simdLevel = 1; // a matter of speed alone
            // The sizes may differ by one percent: the SIMD level isn't required to give the same
            // bytes when the tables are made from the image.
            EXPECT_NEAR(double(Encode(picture, settings).bytes.size()), double(stream.bytes.size()),
                        0.01 * double(stream.bytes.size()));
        }
}

} // namespace
