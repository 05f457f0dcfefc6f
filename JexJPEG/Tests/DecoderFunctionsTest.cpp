// What the interface promises its callers beyond right pixels.
#include "ByteSource.h"
#include "DecoderHarness.h"
#include "Pictures.h"
#include "ReferenceDecoder.h"
#include "ReferenceEncoder.h"
#include "StreamEditing.h"

#include "JexJPEG/Classes.h"
#include "Syntax/Zigzag.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>

namespace {

using testing::Message;

Bytes MakeJPEG(const std::string& arguments, uint32_t width = 100, uint32_t height = 75,
               uint32_t channels = 3) {
    return MakeStream("cjpeg " + arguments + " -outfile out.jpg " +
                          (channels == 1 ? "in.pgm" : "in.ppm"),
                      width, height, channels);
}

class DecoderFunctionsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!HasTool("cjpeg"))
            GTEST_SKIP() << "cjpeg is not installed";
    }
    ~DecoderFunctionsTest() override { EXPECT_EQ(CountingMemory::BlocksOut(), 0u); }

    CountingMemory memory;
};

TEST_F(DecoderFunctionsTest, RefusesWhatACallerMayNotAsk) {
    const Handle decoder(MakeJPEG(""));
    JexJPEGDecodeOptions options;
    ASSERT_EQ(JexJPEGDecoderGetOptions(decoder, &options), 0);
    options.reserved = 1;
    options.fastTransform = 1;
    EXPECT_EQ(JexJPEGDecoderSetOptions(decoder, &options), eJexJPEGErrorInvalidArgument);
    ASSERT_EQ(JexJPEGDecoderGetOptions(decoder, &options), 0);
    EXPECT_EQ(options.fastTransform, 0);
    options.reserved = 2;
    EXPECT_EQ(JexJPEGDecoderSetOptions(decoder, &options), 0);

    Canvas canvas;
    for (const uint32_t colorType : {3, 8, 10, 1000}) {
        EXPECT_EQ(JexJPEGDecoderSetColorType(decoder, colorType), eJexJPEGErrorInvalidArgument);
        EXPECT_EQ(JexJPEGDecoderDecode(decoder, colorType, &canvas.layout),
                  eJexJPEGErrorInvalidArgument);
    }
    EXPECT_EQ(JexJPEGDecoderSetUpsampling(decoder, 213), eJexJPEGErrorInvalidArgument);
    EXPECT_EQ(JexJPEGDecoderDecodeScaled(decoder, 7, &canvas.layout, 8, 8),
              eJexJPEGErrorInvalidArgument);
    // Half the size needs a decoder that was made for it: this one fills four times the memory.
    EXPECT_EQ(JexJPEGDecoderDecodeScaled(decoder, 7, &canvas.layout, 2, 2),
              eJexJPEGErrorInvalidArgument);
    // A colour type that this image hasn't got, and planes that aren't there.
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, eJexJPEGColorFourComponents, &canvas.layout),
              eJexJPEGErrorInvalidArgument);
    JexJPEGPlaneLayout incomplete = canvas.layout;
    incomplete.planes[2] = nullptr;
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &incomplete), eJexJPEGErrorInvalidArgument);
    EXPECT_TRUE(canvas.IsUntouched());
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), 0); // none of that has spoilt it

    EXPECT_EQ(JexJPEGDecoderOptionsInit(nullptr), eJexJPEGErrorInvalidArgument);
    EXPECT_EQ(JexJPEGDecoderReadHeader(nullptr, nullptr, nullptr), eJexJPEGErrorInvalidArgument);
    EXPECT_EQ(JexJPEGDecoderDecode(nullptr, 7, &canvas.layout), eJexJPEGErrorInvalidArgument);
    JexJPEGDecoderDestroy(nullptr);
}

TEST_F(DecoderFunctionsTest, CreationLeavesTheHandleAloneWhenItFails) {
    const Bytes stream = MakeJPEG("");
    const JexJPEGMemorySource source = {stream.data(), uint32_t(stream.size())};
    auto* const before = reinterpret_cast<JexJPEGDecoder*>(&memory);
    const struct {
        uint16_t first, second, divisor;
    } cases[] = {{2, 4, 1}, {3, 3, 1}, {0, 0, 1}, {2, 2, 2}};
    for (const auto& refused : cases) {
        JexJPEGDecoder* decoder = before;
        const JexJPEGDecoderOptions options = {refused.divisor, refused.divisor, 0, 0, nullptr};
        EXPECT_EQ(JexJPEGDecoderCreateFromMemoryScaled(&source, &options, 0, nullptr, &decoder,
                                                       refused.first, refused.second),
                  eJexJPEGErrorInvalidArgument);
        EXPECT_EQ(decoder, before);
    }
}

TEST_F(DecoderFunctionsTest, ANeededSchedulerCanStillBeSet) {
    const Bytes stream = MakeJPEG("");
    const Handle decoder(stream);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder, &options);
    const JexJPEGTaskScheduler scheduler = options.taskScheduler;
    options.taskScheduler.wait = nullptr;
    JexJPEGDecoderSetOptions(decoder, &options);
    Canvas canvas;
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), eJexJPEGErrorInvalidTaskScheduler);
    options.taskScheduler = scheduler;
    JexJPEGDecoderSetOptions(decoder, &options);
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), 0);
}

TEST_F(DecoderFunctionsTest, AnImageIsDecodedOnce) {
    for (const char* arguments : {"", "-progressive"}) {
        const Bytes stream = MakeJPEG(arguments);
        const Handle decoder(stream);
        Canvas canvas;
        ASSERT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), 0);
        uint8_t more = 1;
        EXPECT_EQ(JexJPEGDecoderHasMoreRows(decoder, &more), 0);
        EXPECT_EQ(more, 0);
        Canvas second;
        EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &second.layout), eJexJPEGErrorNoScanData);
        EXPECT_EQ(JexJPEGDecoderDecodeNextStripe(decoder, &second.layout), 0);
        EXPECT_TRUE(second.IsUntouched());
    }
}

TEST_F(DecoderFunctionsTest, TheFirstErrorStays) {
    Bytes stream = MakeJPEG("");
    stream[FindMarker(stream, kSOS) + 5] = 77; // a component that doesn't exist
    for (const bool headerFirst : {false, true}) {
        const Handle decoder(stream);
        JexJPEGImageInfo info;
        if (headerFirst) {
            EXPECT_EQ(JexJPEGDecoderReadHeader(decoder, nullptr, &info), eJexJPEGErrorStartOfScan);
        }
        Canvas canvas;
        JexJPEGStripe stripe;
        EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), eJexJPEGErrorStartOfScan);
        EXPECT_EQ(JexJPEGDecoderDecodeNextStripe(decoder, &canvas.layout),
                  eJexJPEGErrorStartOfScan);
        EXPECT_EQ(JexJPEGDecoderGetStripeInfo(decoder, &stripe), eJexJPEGErrorStartOfScan);
        EXPECT_EQ(JexJPEGDecoderReadHeader(decoder, nullptr, &info), eJexJPEGErrorStartOfScan);
        uint8_t hasFastPath = 1;
        EXPECT_EQ(JexJPEGDecoderHasFastPath(decoder, &hasFastPath), 0);
        EXPECT_EQ(hasFastPath, 0);
        EXPECT_TRUE(canvas.IsUntouched());
    }
}

TEST_F(DecoderFunctionsTest, OptionsMayChangeOnceStripesArePlanned) {
    const Bytes stream = MakeJPEG("-restart 1", 300, 200);
    DecodeSettings settings;
    const DecodedImage expected = Decode(stream, settings);
    const Handle decoder(stream);
    JexJPEGStripe stripe;
    ASSERT_EQ(JexJPEGDecoderGetStripeInfo(decoder, &stripe), 0);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder, &options);
    options.parallelRestartIntervals = 0;
    options.threadCount = 0;
    JexJPEGDecoderSetOptions(decoder, &options);
    Canvas canvas(300, 200);
    ASSERT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), 0);
    EXPECT_EQ(canvas.pixels, expected.samples);
}

TEST_F(DecoderFunctionsTest, NoThreadsMeanOne) {
    for (const char* arguments : {"", "-restart 1", "-progressive"}) {
        const Bytes stream = MakeJPEG(arguments);
        DecodeSettings settings;
        const DecodedImage expected = Decode(stream, settings);
        settings.threadCount = 0;
        for (const bool stripes : {false, true}) {
            settings.stripes = stripes;
            EXPECT_EQ(Decode(stream, settings), expected) << arguments;
        }
    }
}

TEST_F(DecoderFunctionsTest, LargeImagesAreRefusedWithTheirSize) {
    const Bytes stream = MakeJPEG("", 200, 100);
    const Handle decoder(stream);
    JexJPEGDecoderSetMaxDimensions(decoder, 199, 100);
    JexJPEGImageInfo info = {};
    EXPECT_EQ(JexJPEGDecoderReadHeader(decoder, nullptr, &info), eJexJPEGErrorImageTooLarge);
    EXPECT_EQ(info.outputWidth, 200);
    Canvas canvas(200, 100);
    JexJPEGStripe stripe;
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), eJexJPEGErrorImageTooLarge);
    EXPECT_EQ(JexJPEGDecoderGetStripeInfo(decoder, &stripe), eJexJPEGErrorImageTooLarge);
    JexJPEGDecoderSetMaxDimensions(decoder, 200, 100);
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), 0);
}

TEST_F(DecoderFunctionsTest, ACallersColorTypeSurvivesTheHeader) {
    const Bytes stream = MakeJPEG("");
    const Handle decoder(stream);
    JexJPEGImageInfo info;
    JexJPEGDecoderSetColorType(decoder, eJexJPEGColorGrey);
    JexJPEGDecoderReadHeader(decoder, nullptr, &info);
    EXPECT_EQ(info.colorType, eJexJPEGColorGrey);
    JexJPEGDecoderSetColorType(decoder, eJexJPEGColorFromImage);
    JexJPEGDecoderReadHeader(decoder, nullptr, &info);
    EXPECT_EQ(info.colorType, eJexJPEGColorRGB);
}

TEST_F(DecoderFunctionsTest, RareComponentsAndTheirColorTypes) {
    const Bytes two = EncodeReference(RareFormat::TwoComponents, 40, 30);
    DecodeSettings settings;
    settings.colorType = eJexJPEGColorARGB;
    EXPECT_EQ(Decode(two, settings).result, eJexJPEGErrorInvalidArgument);
    settings.colorType = eJexJPEGColorNative;
    settings.columnStep = 2;
    const DecodedImage native = Decode(two, settings);
    const Picture reference = DecodeReference(two, ReferenceColors::AsCoded);
    ASSERT_EQ(native.samples.size(), reference.samples.size());
    for (size_t i = 0; i < native.samples.size(); ++i)
        ASSERT_NEAR(native.samples[i], reference.samples[i], 1);

    const Bytes ycck = EncodeReference(RareFormat::YCCK, 40, 30);
    settings.colorType = eJexJPEGColorFourComponents;
    settings.columnStep = 4;
    const DecodedImage cmyk = Decode(ycck, settings);
    const Picture converted = DecodeReference(ycck, ReferenceColors::Converted);
    ASSERT_EQ(cmyk.samples.size(), converted.samples.size());
    for (size_t i = 0; i < cmyk.samples.size(); ++i)
        ASSERT_NEAR(cmyk.samples[i], converted.samples[i], 3) << i;
    settings.colorType = eJexJPEGColorARGB;
    const DecodedImage argb = Decode(ycck, settings);
    ASSERT_EQ(argb.result, 0);
    for (size_t i = 0; i < argb.samples.size(); i += 4) {
        ASSERT_EQ(argb.samples[i], 255);
        for (size_t c = 0; c < 3; ++c) { // inks are stored inverted: 255 is none
            ASSERT_NEAR(argb.samples[i + 1 + c], cmyk.samples[i + c] * cmyk.samples[i + 3] / 255,
                        2);
        }
    }
}

// --- Sizes ------------------------------------------------------------------------------------

TEST_F(DecoderFunctionsTest, ThreeQuartersOfAGreyImageAreTheReferences) {
    const Bytes stream = MakeJPEG("", 104, 72, 1);
    DecodeSettings settings;
    settings.first = 3;
    settings.second = 4;
    settings.colorType = eJexJPEGColorGrey;
    settings.columnStep = 1;
    const DecodedImage image = Decode(stream, settings);
    const Picture reference = DecodeReference(stream, ReferenceColors::AsCoded, 6);
    ASSERT_EQ(image.result, 0);
    EXPECT_EQ(image.width, 78u);
    EXPECT_EQ(image.samples, reference.samples);
}

// The mean of a group of samples that the corner's coefficients alone describe.
double CornerMean(const int16_t* block, const uint16_t* table, uint32_t corner, uint32_t x,
                  uint32_t y) {
    constexpr double kPi = std::numbers::pi;
    const uint32_t group = 8 / corner;
    double sum = 0;
    for (uint32_t v = 0; v < corner; ++v) {
        for (uint32_t u = 0; u < corner; ++u) {
            const double scale =
                (u == 0 ? std::numbers::sqrt2 / 2 : 1) * (v == 0 ? std::numbers::sqrt2 / 2 : 1) / 4;
            double waves = 0;
            for (uint32_t j = 0; j < group; ++j) {
                for (uint32_t i = 0; i < group; ++i) {
                    waves += std::cos((2 * (x * group + i) + 1) * u * kPi / 16) *
                             std::cos((2 * (y * group + j) + 1) * v * kPi / 16);
                }
            }
            sum += scale * block[8 * v + u] * table[8 * v + u] * waves / (group * group);
        }
    }
    return std::clamp(sum + 128, 0.0, 255.0);
}

TEST_F(DecoderFunctionsTest, HalfQuarterAndEighthAreMeansOfTheBlocksCorner) {
    const Bytes stream = MakeJPEG("", 104, 72, 1);
    const ReferenceCoefficients coefficients = ReadReferenceCoefficients(stream);
    JexJPEGTables tables;
    JexJPEGImageInfo info;
    {
        const Handle decoder(stream);
        ASSERT_EQ(JexJPEGDecoderReadHeaderAndTables(decoder, nullptr, &info, &tables), 0);
    }
    uint16_t table[64];
    for (size_t k = 0; k < 64; ++k)
        table[JexJPEG::Impl::kZigzagToNatural[k]] = tables.quantization[0][k];
    for (const uint16_t divisor : {2, 4, 8}) {
        DecodeSettings settings;
        settings.colorType = eJexJPEGColorGrey;
        settings.columnStep = 1;
        if (divisor == 8)
            settings.options = {8, 8, 0, 0, nullptr};
        else
            settings.first = settings.second = divisor;
        const DecodedImage image = Decode(stream, settings);
        ASSERT_EQ(image.result, 0);
        ASSERT_EQ(image.width, 104u / divisor);
        ASSERT_EQ(image.writtenOutside, 0u);
        settings.stripes = true;
        EXPECT_EQ(Decode(stream, settings), image);
        const uint32_t corner = 8 / divisor;
        for (uint32_t y = 0; y < image.height; ++y) {
            for (uint32_t x = 0; x < image.width; ++x) {
                const int16_t* block =
                    coefficients.components[0].blocks.data() + (y / corner * 13 + x / corner) * 64;
                ASSERT_NEAR(image.samples[y * image.width + x],
                            CornerMean(block, table, corner, x % corner, y % corner), 1.01)
                    << "1/" << divisor << " at " << x << ", " << y;
            }
        }
    }
}

TEST_F(DecoderFunctionsTest, AnEighthHasASampleForEachBlockAndRepeatsChroma) {
    const Bytes stream = MakeJPEG("-sample 2x2");
    const ReferenceCoefficients coefficients = ReadReferenceCoefficients(stream);
    JexJPEGTables tables;
    JexJPEGImageInfo info;
    {
        const Handle decoder(stream);
        ASSERT_EQ(JexJPEGDecoderReadHeaderAndTables(decoder, nullptr, &info, &tables), 0);
    }
    DecodeSettings settings;
    settings.options = {8, 8, 0, 0, nullptr};
    settings.columnStep = 3;
    const DecodedImage image = Decode(stream, settings);
    ASSERT_EQ(image.result, 0);
    ASSERT_EQ(image.width, 14u); // whole MCUs
    ASSERT_EQ(image.height, 10u);
    for (uint32_t c = 0; c < 3; ++c) {
        const uint32_t ratio = c == 0 ? 1 : 2;
        const auto& component = coefficients.components[c];
        for (uint32_t y = 0; y < image.height; ++y) {
            for (uint32_t x = 0; x < image.width; ++x) {
                const size_t block = size_t{y / ratio} * component.blocksPerRow + x / ratio;
                const double mean =
                    component.blocks[block * 64] * tables.quantization[c == 0 ? 0 : 1][0] / 8.0;
                ASSERT_NEAR(image.samples[(y * image.width + x) * 3 + c],
                            std::clamp(mean + 128, 0.0, 255.0), 1.01);
            }
        }
    }
}

TEST_F(DecoderFunctionsTest, SizesThatTheHeaderReports) {
    const struct {
        JexJPEGDecoderOptions options;
        int32_t result;
        uint16_t width, height;
    } cases[] = {
        {{1, 1, 0, 0, nullptr}, 0, 100, 75},
        {{2, 2, 0, 0, nullptr}, 0, 50, 37},
        {{8, 8, 0, 0, nullptr}, 0, 14, 10},
        {{0, 0, 60, 50, nullptr}, 0, 60, 50},
        {{0, 0, 101, 50, nullptr}, eJexJPEGErrorInvalidArgument, 101, 50},
        {{0, 1, 0, 0, nullptr}, eJexJPEGErrorInvalidArgument, 0, 75},
        {{1000, 2, 0, 0, nullptr}, 0, 1, 37},
    };
    const Bytes stream = MakeJPEG("");
    for (const auto& size : cases) {
        DecodeSettings settings;
        settings.options = size.options;
        const Handle decoder(stream, settings);
        JexJPEGImageInfo info = {};
        EXPECT_EQ(JexJPEGDecoderReadHeader(decoder, nullptr, &info), size.result);
        EXPECT_EQ(info.outputWidth, size.width);
        EXPECT_EQ(info.outputHeight, size.height);
    }
}

TEST_F(DecoderFunctionsTest, ReducedSizesNeedASimpleLayout) {
    const struct {
        const char* arguments;
        int32_t result;
    } cases[] = {{"-sample 2x2", 0},
                 {"-sample 1x1", 0},
                 {"-sample 2x1", eJexJPEGErrorNoReducedPath},
                 {"-progressive", eJexJPEGErrorNoReducedPath},
                 {"-sample 1x1 -scans <(echo '0;1;2;')", 0}};
    for (const auto& layout : cases) {
        DecodeSettings settings;
        settings.first = settings.second = 2;
        settings.colorType = eJexJPEGColorRGB;
        const Bytes stream = MakeJPEG(layout.arguments);
        EXPECT_EQ(Decode(stream, settings).result, layout.result) << layout.arguments;
        const Handle decoder(stream);
        uint8_t hasFastPath = 2;
        EXPECT_EQ(JexJPEGDecoderHasFastPath(decoder, &hasFastPath), 0);
        EXPECT_EQ(hasFastPath, layout.result == 0) << layout.arguments;
    }
}

// --- Callbacks --------------------------------------------------------------------------------

// Writes down what it hears; takes the image into planes of its own.
class Listener final : public JexJPEG::TiledContentWriter {
public:
    bool Start(uint32_t rows, uint32_t width, uint8_t dcOnly) override {
        heard += "start " + std::to_string(rows) + "x" + std::to_string(width) +
                 (dcOnly ? " DC" : "") + "; ";
        return refused != "start";
    }
    bool Tile(JexJPEGStripe stripe, JexJPEGPlaneLayout* layout) override {
        heard += "tile " + std::to_string(stripe.firstRow) + "+" + std::to_string(stripe.rowCount) +
                 "; ";
        *layout = canvas.layout;
        for (uint8_t*& plane : layout->planes)
            plane += stripe.firstRow * layout->rowStep;
        return refused != "tile";
    }
    bool TileDone(JexJPEGStripe stripe, JexJPEGPlaneLayout) override {
        heard += "done " + std::to_string(stripe.firstRow) + "; ";
        return refused != "done";
    }
    void Finish() override { heard += "finish"; }

    std::string heard;
    std::string refused;
    Canvas canvas;
};

TEST_F(DecoderFunctionsTest, TheWriterHearsOfEveryStripe) {
    const struct {
        const char* arguments;
        const char* refused;
        int32_t result;
        const char* heard;
        uint16_t divisor = 1;
    } cases[] = {
        {"", "", 0,
         "start 16x100; tile 0+16; done 0; tile 16+16; done 16; tile 32+8; done 32; finish"},
        {"-restart 1", "", 0, "start 32x100; tile 0+32; done 0; tile 32+8; done 32; finish"},
        {"-progressive", "", 0, "start 40x100; tile 0+40; done 0; finish"},
        {"-grayscale -scans <(echo '0;')", "", 0,
         "start 8x100; tile 0+8; done 0; tile 8+8; done 8; tile 16+8; done 16; tile 24+8; done 24; "
         "tile 32+8; done 32; finish"},
        {"", "start", eJexJPEGErrorContentWriter, "start 16x100; finish"},
        {"", "tile", eJexJPEGErrorContentWriter, "start 16x100; tile 0+16; finish"},
        {"", "done", eJexJPEGErrorContentWriter, "start 16x100; tile 0+16; done 0; finish"},
        {"-progressive", "start", eJexJPEGErrorContentWriter, "start 40x100; "},
        {"-progressive", "tile", eJexJPEGErrorContentWriter, "start 40x100; tile 0+40; finish"},
        // A resampled size ends with the refusal.
        {"", "", 0, "start 8x33; tile 0+8; done 0; tile 8+5; done 8; finish", 3},
        {"", "start", eJexJPEGErrorContentWriter, "start 8x33; ", 3},
        {"", "tile", eJexJPEGErrorContentWriter, "start 8x33; tile 0+8; ", 3},
    };
    for (const auto& expected : cases) {
        SCOPED_TRACE(Message() << expected.arguments << " " << expected.refused);
        const Bytes stream = MakeJPEG(expected.arguments, 100, 40);
        DecodeSettings settings;
        settings.threadCount = 2;
        settings.options.horizontalDivisor = settings.options.verticalDivisor = expected.divisor;
        const Handle decoder(stream, settings);
        Listener listener;
        listener.refused = expected.refused;
        EXPECT_EQ(JexJPEGDecoderDecodeToWriter(decoder, 7, &listener.Get()), expected.result);
        EXPECT_EQ(listener.heard, expected.heard);
    }
}

// It may say once where the image goes.
TEST_F(DecoderFunctionsTest, StripesFollowEachOtherInAWritersPlanes) {
    for (const char* arguments : {"", "-sample 1x1 -scans <(echo '0; 1; 2;')"}) {
        const Bytes stream = MakeJPEG(arguments, 100, 76);
        for (const uint16_t divisor : {1, 2}) {
            SCOPED_TRACE(Message() << arguments << " 1/" << divisor);
            DecodeSettings settings;
            settings.options.horizontalDivisor = settings.options.verticalDivisor = divisor;
            const DecodedImage expected = Decode(stream, settings);
            Canvas canvas(expected.width, expected.height);
            JexJPEGTiledContentWriter writer = {};
            writer.context = &canvas;
            writer.tile = [](void* context, JexJPEGStripe, JexJPEGPlaneLayout* layout) {
                if (!layout->planes[0])
                    *layout = static_cast<Canvas*>(context)->layout;
                return true;
            };
            const Handle decoder(stream, settings);
            EXPECT_EQ(JexJPEGDecoderDecodeToWriter(decoder, 7, &writer), 0);
            EXPECT_EQ(canvas.pixels, expected.samples);
        }
    }
}

// Whoever shows the rows as they come can keep those above the damage.
TEST_F(DecoderFunctionsTest, TheWriterGetsWhatLiesAboveTheDamage) {
    Bytes stream = MakeJPEG("-restart 1", 100, 40);
    stream.resize(FindMarker(stream, kRST0) + 20);
    DecodeSettings settings;
    settings.parallelRestartIntervals = false;
    const Handle decoder(stream, settings);
    Listener listener;
    EXPECT_EQ(JexJPEGDecoderDecodeToWriter(decoder, 7, &listener.Get()),
              eJexJPEGErrorDataEndsEarly);
    EXPECT_EQ(listener.heard, "start 16x100; tile 0+16; done 0; finish");
}

// An image in several scans comes last, but each scan is announced like an image.
TEST_F(DecoderFunctionsTest, TheWriterHearsOfEveryScan) {
    const Bytes stream = MakeJPEG("-sample 1x1 -scans <(echo '0; 1; 2;')", 100, 16);
    const Handle decoder(stream);
    Listener listener;
    ASSERT_EQ(JexJPEGDecoderDecodeToWriter(decoder, 7, &listener.Get()), 0);
    const std::string scan = "start 8x100; tile 0+8; tile 8+8; finish";
    EXPECT_EQ(listener.heard,
              scan + scan + scan + "start 8x100; tile 0+8; done 0; tile 8+8; done 8; finish");
}

class SegmentTaker final : public JexJPEG::MetaDataHandler {
public:
    explicit SegmentTaker(uint16_t length) : mLength(length), taken(length + 1u, 0x77) {}

    void Begin(uint32_t appNumber, uint32_t, JexJPEGSegmentRequest* request) override {
        if (appNumber != 0) {
            request->buffer = taken.data();
            request->length = mLength;
        }
    }
    void Data(uint32_t, uint32_t length, void*, uint8_t readSucceeded) override {
        lengthHeard = length;
        succeeded = readSucceeded;
    }

private:
    uint16_t mLength;

public:
    Bytes taken;
    uint32_t lengthHeard = 0;
    uint8_t succeeded = 0;
};

// Part of a segment is enough for a handler: the rest must not be taken for the image's own
// markers.
TEST_F(DecoderFunctionsTest, AThumbnailStaysOutOfTheWay) {
    Bytes stream = MakeJPEG("");
    Insert(stream, 2, MakeSegment(kAPP1, MakeJPEG("-grayscale", 16, 16)));
    const uint32_t payload = uint32_t(SegmentEnd(stream, 2)) - 6;
    for (const uint16_t length : {0, 5, 60000}) {
        const Handle decoder(stream);
        SegmentTaker taker(length);
        JexJPEGImageInfo info;
        ASSERT_EQ(JexJPEGDecoderReadHeader(decoder, &taker.Get(), &info), 0);
        EXPECT_EQ(info.outputWidth, 100);
        EXPECT_EQ(taker.lengthHeard, std::min<uint32_t>(length, payload));
        EXPECT_EQ(taker.succeeded, 1);
        EXPECT_TRUE(std::equal(taker.taken.begin(), taker.taken.begin() + taker.lengthHeard,
                               stream.begin() + 6));
        EXPECT_EQ(taker.taken[taker.lengthHeard], 0x77);
    }
}

// The segment that tells RGB from Y'CbCr counts, however little of it a handler takes.
TEST_F(DecoderFunctionsTest, ColorsDoNotDependOnTheMetaDataHandler) {
    const Bytes stream = MakeJPEG("-rgb");
    DecodeSettings settings;
    settings.colorType = eJexJPEGColorRGB;
    const DecodedImage expected = Decode(stream, settings);
    const Handle decoder(stream);
    SegmentTaker taker(3);
    JexJPEGImageInfo info;
    ASSERT_EQ(JexJPEGDecoderReadHeader(decoder, &taker.Get(), &info), 0);
    EXPECT_EQ(taker.lengthHeard, 3u);
    Canvas canvas(100, 75);
    std::ranges::fill(canvas.pixels, settings.background);
    ASSERT_EQ(JexJPEGDecoderDecode(decoder, eJexJPEGColorRGB, &canvas.layout), 0);
    EXPECT_EQ(canvas.pixels, expected.samples);
}

TEST_F(DecoderFunctionsTest, SegmentOrComponentNamesTellRGB) {
    DecodeSettings settings;
    settings.colorType = eJexJPEGColorRGB;
    const Bytes stream = MakeJPEG("-rgb");
    const Bytes components = Decode(stream).samples;
    const Bytes asStored = Decode(stream, settings).samples;
    const struct {
        const char* names;
        int version; // of the colour-transform segment; without one, there is no segment
        uint8_t transform;
        bool isRGB;
    } cases[] = {
        {"RGB", -1, 0, true},  {"RGB", 100, 1, false},   {"\1\2\3", -1, 0, false},
        {"BGR", -1, 0, false}, {"\1\2\3", 100, 0, true}, {"\1\2\3", 101, 0, true},
    };
    for (const auto& image : cases) {
        SCOPED_TRACE(Message() << image.names << " " << image.version);
        Bytes edited = stream;
        for (size_t c = 0; c < 3; ++c) {
            edited[FindMarker(edited, kSOF0) + 10 + 3 * c] = uint8_t(image.names[c]);
            edited[FindMarker(edited, kSOS) + 5 + 2 * c] = uint8_t(image.names[c]);
        }
        const size_t segment = FindMarker(edited, kAPP14);
        edited[segment + 10] = uint8_t(image.version);
        edited[segment + 15] = image.transform;
        if (image.version < 0)
            Erase(edited, segment, SegmentEnd(edited, segment));
        EXPECT_EQ(Decode(edited).samples, components);
        EXPECT_EQ(Decode(edited, settings).samples == asStored, image.isRGB);
    }
}

struct Warnings final : JexJPEG::WarningHandler {
    bool Notify(int32_t code) override {
        codes.push_back(code);
        return accepts;
    }
    std::vector<int32_t> codes;
    bool accepts = true;
};

TEST_F(DecoderFunctionsTest, TheWarningHandlerDecides) {
    for (const char* arguments : {"", "-restart 1", "-progressive"}) {
        Bytes stream = MakeJPEG(arguments);
        stream.resize(stream.size() / 2);
        for (const bool accepts : {true, false}) {
            Warnings warnings;
            warnings.accepts = accepts;
            DecodeSettings settings;
            settings.tolerant = true;
            settings.warningHandler = &warnings.Get();
            EXPECT_EQ(Decode(stream, settings).result, accepts ? 0 : eJexJPEGErrorDataEndsEarly)
                << arguments;
            ASSERT_FALSE(warnings.codes.empty());
            EXPECT_EQ(warnings.codes.front(), eJexJPEGErrorDataEndsEarly);
        }
    }
}

// --- Damage that is tolerated -----------------------------------------------------------------

// The image's rows that equal the undamaged ones, in bands of 16.
std::string SameBands(const DecodedImage& image, const DecodedImage& original) {
    std::string same;
    const size_t bandSize = size_t{16} * image.width * image.channels;
    for (size_t begin = 0; begin < image.samples.size(); begin += bandSize) {
        const auto end = image.samples.begin() +
                         Bytes::difference_type(std::min(begin + bandSize, image.samples.size()));
        const auto first = Bytes::difference_type(begin);
        same += std::equal(image.samples.begin() + first, end, original.samples.begin() + first)
                    ? '='
                    : '.';
    }
    return same;
}

TEST_F(DecoderFunctionsTest, LostIntervalsLeaveTheOthersInPlace) {
    const Bytes stream = MakeJPEG("-restart 1", 100, 128); // eight rows of MCUs
    DecodeSettings settings;
    settings.tolerant = true;
    const DecodedImage original = Decode(stream, settings);
    const size_t second = FindMarker(stream, 0xD1);
    const size_t third = FindMarker(stream, 0xD2);
    const struct {
        const char* name;
        Bytes damaged;
        const char* sameBands;
    } cases[] = {
        {"an interval and its marker are gone",
         [&] {
             Bytes damaged = stream;
             Erase(damaged, second, third);
             return damaged;
         }(),
         "==.====="},
        {"the data ends early", Slice(stream, 0, third + 2), "===....."},
    };
    for (const auto& damage : cases) {
        for (const bool parallel : {false, true}) {
            settings.parallelRestartIntervals = parallel;
            const DecodedImage image = Decode(damage.damaged, settings);
            ASSERT_EQ(image.result, 0);
            EXPECT_EQ(SameBands(image, original), damage.sameBands)
                << damage.name << (parallel ? ", parallel" : "");
        }
    }
}

// A picture of 100 x 75 that claims to be 65500 x 65500 would need gigabytes.
TEST_F(DecoderFunctionsTest, MemoryFollowsTheDataAndNotTheHeader) {
    const struct {
        const char* arguments;
        uint8_t frameMarker;
        uint16_t divisor;
        uint64_t megabytes;
    } cases[] = {
        {"", kSOF0, 1, 64},
        {"-progressive", kSOF2, 1, 16},
        {"-progressive -restart 1", kSOF2, 1, 16},
        {"-scans <(echo '0; 1; 2;')", kSOF0, 1, 16},
        {"-progressive", kSOF2, 2, 64},
        {"", kSOF0, 1000, 64},
    };
    for (const auto& image : cases) {
        for (const size_t appended : {0, 1 << 20}) {
            SCOPED_TRACE(Message()
                         << image.arguments << " 1/" << image.divisor << ", " << appended);
            Bytes stream = MakeJPEG(image.arguments);
            SetFrameSize(stream, image.frameMarker, 65500, 65500);
            stream.resize(stream.size() + appended);
            DecodeSettings settings;
            settings.options.horizontalDivisor = settings.options.verticalDivisor = image.divisor;
            const Handle decoder(stream, settings);
            Canvas canvas;
            CountingMemory::LimitTo(image.megabytes << 20);
            EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), eJexJPEGErrorDataEndsEarly);
            CountingMemory::LimitTo(0);
            EXPECT_TRUE(canvas.IsUntouched());
        }
    }
}

TEST_F(DecoderFunctionsTest, ASourceThatHasNothingMoreEnds) {
    const Bytes stream = MakeJPEG("");
    for (const size_t size : {size_t{0}, size_t{1}, FindMarker(stream, kSOF0) + 6}) {
        DecodeSettings settings;
        const Bytes cut = Slice(stream, 0, size);
        settings.readerStep = 100; // answers true with 0 bytes at the end
        EXPECT_LT(Decode(cut, settings).result, 0);
        settings.buffered = false;
        EXPECT_LT(Decode(cut, settings).result, 0);
    }
}

// --- Streams in two parts ---------------------------------------------------------------------

TEST_F(DecoderFunctionsTest, TablesMayComeFromAStreamOfTheirOwn) {
    const Bytes complete = MakeJPEG("");
    Bytes image = complete;
    Bytes tables = {0xFF, kSOI};
    // A segment that holds an end marker: it must be skipped by its length.
    Insert(tables, tables.size(), MakeSegment(kAPP1, {0xFF, kEOI}));
    for (const uint8_t marker : {kDQT, kDQT, kDHT, kDHT, kDHT, kDHT}) {
        const size_t begin = FindMarker(image, marker);
        const Bytes segment = Slice(image, begin, SegmentEnd(image, begin));
        Insert(tables, tables.size(), segment);
        Erase(image, begin, begin + segment.size());
    }
    Insert(tables, tables.size(), {0xFF, kEOI});
    EXPECT_EQ(Decode(image).result, eJexJPEGErrorScanBeforeQuantTable);

    for (const uint16_t divisor : {1, 2}) {
        DecodeSettings settings;
        settings.options.horizontalDivisor = settings.options.verticalDivisor = divisor;
        const DecodedImage expected = Decode(complete, settings);
        ASSERT_EQ(expected.result, 0);
        ByteSource source = {tables};
        const JexJPEGReader reader = source.Reader();
        settings.options.tablesReader = &reader;
        EXPECT_EQ(Decode(image, settings), expected) << "1/" << divisor;
    }
}

// Planes for samples have no room for coefficients.
TEST_F(DecoderFunctionsTest, TheProgressiveOptionIsForWritersOnly) {
    const Bytes stream = MakeJPEG("-progressive");
    const DecodedImage expected = Decode(stream);
    const Handle decoder(stream);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder, &options);
    options.progressiveOption = 1;
    JexJPEGDecoderSetOptions(decoder, &options);
    Canvas canvas(100, 75);
    ASSERT_EQ(JexJPEGDecoderDecode(decoder, 7, &canvas.layout), 0);
    EXPECT_EQ(canvas.pixels, expected.samples);
}

// --- Coefficients in the caller's buffer ------------------------------------------------------

TEST_F(DecoderFunctionsTest, ProgressiveCoefficientsGoWhereTheRecordSays) {
    const Bytes stream = MakeJPEG("-progressive -sample 2x2");
    const ReferenceCoefficients reference = ReadReferenceCoefficients(stream);
    const Handle decoder(stream);
    JexJPEGDecodeOptions options;
    JexJPEGDecoderGetOptions(decoder, &options);
    options.progressiveOption = 1;
    JexJPEGDecoderSetOptions(decoder, &options);

    constexpr size_t kComponents = 3, kMcusPerRow = 7, kMcuRows = 5;
    constexpr size_t kLead = 16 * 100 * kComponents;
    std::vector<int16_t> buffer((kLead + 128 * kComponents * 4 * kMcusPerRow * kMcuRows) / 2, 99);
    struct Taker final : JexJPEG::TiledContentWriter {
        explicit Taker(std::vector<int16_t>& values) : mValues(values) {}
        bool Start(uint32_t, uint32_t, uint8_t) override { return true; }
        bool Tile(JexJPEGStripe, JexJPEGPlaneLayout* layout) override {
            layout->planes[0] = reinterpret_cast<uint8_t*>(mValues.data());
            return true;
        }
        bool TileDone(JexJPEGStripe, JexJPEGPlaneLayout) override { return true; }
        void Finish() override {}
        std::vector<int16_t>& mValues;
    } taker(buffer);
    ASSERT_EQ(JexJPEGDecoderDecodeToWriter(decoder, 7, &taker.Get()), 0);

    EXPECT_TRUE(std::all_of(buffer.begin(), buffer.begin() + kLead / 2,
                            [](int16_t value) { return value == 99; }));
    for (size_t c = 0; c < kComponents; ++c) {
        const size_t factor = c == 0 ? 2 : 1;
        const size_t displacement = c == 0 ? 0 : 100 * 75 / 3 * kComponents;
        const auto& expected = reference.components[c];
        for (size_t row = 0; row < expected.blockRows; ++row) {
            for (size_t column = 0; column < expected.blocksPerRow; ++column) {
                const size_t mcu = row / factor * kMcusPerRow + column / factor;
                const size_t block = (mcu * factor + row % factor) * factor + column % factor;
                for (size_t k = 0; k < 64; ++k) {
                    ASSERT_EQ(buffer[kLead / 2 + displacement + (block * 64 + k) * kComponents + c],
                              expected.blocks[(row * expected.blocksPerRow + column) * 64 + k])
                        << "component " << c << ", block " << column << ", " << row << ", " << k;
                }
            }
        }
    }
}

// --- Classes ----------------------------------------------------------------------------------

TEST_F(DecoderFunctionsTest, TheClassesThrowWhatTheFunctionsAnswer) {
    const auto codeOf = [](auto work) {
        try {
            work();
        } catch (const JexJPEG::Exception& exception) {
            EXPECT_EQ(std::string(exception.what()).find("eJexJPEGError"), 0u);
            return exception.GetCode();
        }
        return 0;
    };
    const Bytes noise(100, 0x12);
    JexJPEG::Decoder decoder({noise.data(), 100}, {1, 1, 0, 0, nullptr}); // parses nothing yet
    JexJPEGImageInfo info;
    EXPECT_EQ(codeOf([&] { decoder.ReadHeader(info); }), eJexJPEGErrorEmptyImage);
    EXPECT_EQ(codeOf([&] { decoder.SetColorType(3); }), eJexJPEGErrorInvalidArgument);
    CountingMemory::FailFrom(1);
    EXPECT_EQ(codeOf([&] {
                  JexJPEG::Decoder({noise.data(), 100}, {1, 1, 0, 0, nullptr});
              }),
              eJexJPEGErrorInsufficientMemory);
    CountingMemory::FailFrom(0);
}

} // namespace
