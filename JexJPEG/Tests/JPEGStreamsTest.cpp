// Every kind of stream, as the installed tools write it, against the installed JPEG library.
#include "DecoderHarness.h"
#include "Pictures.h"
#include "ReferenceDecoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ostream>

namespace {

struct StreamCase {
    const char* name;
    const char* tool;
    const char* arguments; // for cjpeg and jpegtran; the others get a whole command
    uint32_t width = 203;
    uint32_t height = 157;
    uint32_t channels = 3;

    friend void PrintTo(const StreamCase& stream, std::ostream* out) { *out << stream.name; }
};

constexpr StreamCase kStreams[] = {
    {"Quality1", "cjpeg", "-quality 1"}, // 16-bit quantisation tables
    {"Quality50", "cjpeg", "-quality 50"},
    {"Quality100", "cjpeg", "-quality 100"},
    {"Sampling1x1", "cjpeg", "-sample 1x1"},
    {"Sampling2x1", "cjpeg", "-sample 2x1"},
    {"Sampling1x2", "cjpeg", "-sample 1x2"},
    {"Sampling2x2", "cjpeg", "-sample 2x2"},
    {"Sampling3x1", "cjpeg", "-sample 3x1"},
    {"Sampling4x1", "cjpeg", "-sample 4x1"},
    {"Sampling4x2", "cjpeg", "-sample 4x2"},
    {"SamplingMixed", "cjpeg", "-sample 2x2,2x1,1x2"},
    {"SamplingLumaBelowChroma", "cjpeg", "-sample 1x1,2x2,1x2"},
    {"Grey", "cjpeg", "", 203, 157, 1},
    {"GreyFromColor", "cjpeg", "-grayscale"},
    {"GreyProgressive", "cjpeg", "-progressive", 203, 157, 1},
    {"RGB", "cjpeg", "-rgb"},
    {"Progressive", "cjpeg", "-progressive"},
    {"ProgressiveQuality100", "cjpeg", "-progressive -quality 100 -sample 1x1"},
    {"ProgressiveRestarts", "cjpeg", "-progressive -restart 2"},
    {"ProgressiveSingleCoefficientBands", "cjpeg",
     "-scans <(echo '0,1,2: 0-0,0,1; 0: 1-1,0,2; 0: 2-5,0,0; 1: 1-1,0,0; 1: 2-63,0,0;"
     " 2: 1-63,0,1; 2: 1-63,1,0; 0: 6-63,0,0; 0: 1-1,2,1; 0: 1-1,1,0; 0,1,2: 0-0,1,0;')"},
    {"RestartEveryRow", "cjpeg", "-restart 1"},
    {"RestartEveryThirdRow", "cjpeg", "-restart 3"},
    {"RestartEveryMcu", "cjpeg", "-restart 1B"},
    {"RestartWithinRows", "cjpeg", "-restart 13B -sample 1x1"}, // a row has 26 MCUs
    {"RestartAcrossRows", "cjpeg", "-restart 7B"},
    {"ScanPerComponent", "cjpeg", "-sample 1x1 -scans <(echo '0; 1; 2;')"},
    {"ScanPerComponentSubsampled", "cjpeg", "-sample 2x2 -scans <(echo '0; 2; 1;')"},
    {"ScanPerComponentRestarts", "cjpeg", "-sample 2x1 -restart 5B -scans <(echo '0; 1; 2;')"},
    {"ScanOfTwoComponents", "cjpeg", "-sample 2x2 -scans <(echo '1,2; 0;')"},
    {"OptimizedTables", "jpegtran", "-optimize"},
    {"VideoFrame422", "ffmpeg",
     "ffmpeg -v error -i in.ppm -c:v mjpeg -pix_fmt yuvj422p -q:v 3 -frames:v 1 out.jpg"},
    {"VideoFrame420", "ffmpeg",
     "ffmpeg -v error -i in.ppm -c:v mjpeg -pix_fmt yuvj420p -q:v 8 -frames:v 1 out.jpg"},
    {"CMYK", "convert", "convert in.ppm -colorspace CMYK -quality 92 out.jpg"},
    {"Size1x1", "cjpeg", "", 1, 1},
    {"Size7x9", "cjpeg", "", 7, 9},
    {"Size15x17", "cjpeg", "", 15, 17},
    {"Size16x16", "cjpeg", "", 16, 16},
    {"Size17x15", "cjpeg", "", 17, 15},
    {"Size17x15Progressive", "cjpeg", "-progressive", 17, 15},
    {"Size767", "cjpeg", "", 767, 33},
    {"Size768", "cjpeg", "", 768, 33},
    {"Size769", "cjpeg", "-restart 1", 769, 33},
    {"Size4607", "cjpeg", "", 4607, 20},
    {"Size4608", "cjpeg", "-progressive", 4608, 20},
    {"Size4609", "cjpeg", "", 4609, 20},
    {"Height65500", "cjpeg", "", 3, 65500}, // the most that the tool writes
};

Bytes MakeStream(const StreamCase& stream) {
    const std::string tool = stream.tool;
    const std::string input = stream.channels == 1 ? "in.pgm" : "in.ppm";
    const std::string arguments = stream.arguments;
    std::string command = arguments;
    if (tool == "cjpeg") {
        command = "cjpeg " + arguments + " -outfile out.jpg " + input;
    } else if (tool == "jpegtran") {
        command = "cjpeg -outfile plain.jpg " + input + " && jpegtran " + arguments +
                  " -outfile out.jpg plain.jpg";
    }
    return ::MakeStream(command, stream.width, stream.height, stream.channels);
}

struct Difference {
    int largest = 0;
    double psnr = 100;
};

// The reference's channels stand at the offset in the decoded pixels.
Difference Compare(const Picture& reference, const DecodedImage& image, uint32_t offset) {
    Difference difference;
    double squares = 0;
    for (size_t pixel = 0; pixel < size_t{reference.width} * reference.height; ++pixel) {
        for (size_t c = 0; c < reference.channels; ++c) {
            const int error = reference.samples[pixel * reference.channels + c] -
                              image.samples[pixel * image.channels + offset + c];
            difference.largest = std::max(difference.largest, std::abs(error));
            squares += error * error;
        }
    }
    if (squares > 0)
        difference.psnr = 10 * std::log10(255.0 * 255.0 * reference.samples.size() / squares);
    return difference;
}

class JPEGStreamsTest : public testing::TestWithParam<StreamCase> {
protected:
    void SetUp() override {
        if (!HasTool(GetParam().tool))
            GTEST_SKIP() << GetParam().tool << " is not installed";
        stream = MakeStream(GetParam());
        ASSERT_FALSE(stream.empty());
    }

    Bytes stream;
};

TEST_P(JPEGStreamsTest, PixelsMatchTheReference) {
    const Picture coded = DecodeReference(stream, ReferenceColors::AsCoded);
    const Picture converted = DecodeReference(stream, ReferenceColors::Converted);
    const bool isGrey = coded.channels == 1;
    struct Family {
        bool vectorKernels;
        bool fastTransform;
        int largest;
    };
    for (const Family family : {Family{false, false, 3}, {true, false, 3}, {true, true, 4}}) {
        SCOPED_TRACE(testing::Message() << family.vectorKernels << family.fastTransform);
        DecodeSettings settings;
        settings.vectorKernels = family.vectorKernels;
        settings.fastTransform = family.fastTransform;
        const DecodedImage native = Decode(stream, settings);
        ASSERT_EQ(native.result, 0);
        ASSERT_EQ(native.width, coded.width);
        ASSERT_EQ(native.height, coded.height);
        EXPECT_EQ(native.writtenOutside, 0u);
        EXPECT_LE(Compare(coded, native, 0).largest, family.fastTransform && !isGrey ? 2 : 1);
        if (coded.channels == 4)
            continue;

        settings.colorType = eJexJPEGColorARGB;
        const DecodedImage image = Decode(stream, settings);
        ASSERT_EQ(image.result, 0);
        const Difference difference = Compare(converted, image, 1);
        EXPECT_LE(difference.largest, isGrey ? 1 : family.largest);
        if (image.samples.size() > 1000) { // few pixels have no steady mean
            EXPECT_GE(difference.psnr, 50);
        }
        for (size_t pixel = 0; pixel < image.samples.size(); pixel += 4)
            ASSERT_EQ(image.samples[pixel], 255);
    }
}

TEST_P(JPEGStreamsTest, CoefficientsAreExact) {
    const ReferenceCoefficients reference = ReadReferenceCoefficients(stream);
    const CountingMemory memory;
    DecodeSettings settings;
    settings.scaleMode = 1;
    const Handle decoder(stream, settings);
    JexJPEGImageInfo info;
    JexJPEGTables tables;
    ASSERT_EQ(JexJPEGDecoderReadHeaderAndTables(decoder, nullptr, &info, &tables), 0);
    ASSERT_EQ(info.componentCount, reference.components.size());

    const auto largest = [&](const uint8_t* factors) {
        return *std::max_element(factors, factors + info.componentCount);
    };
    const uint32_t horizontal = largest(tables.horizontalSampling);
    const uint32_t vertical = largest(tables.verticalSampling);
    const uint32_t mcusPerRow = (info.outputWidth + 8 * horizontal - 1) / (8 * horizontal);
    const uint32_t mcuRows = (info.outputHeight + 8 * vertical - 1) / (8 * vertical);
    std::vector<int16_t> planes[4];
    JexJPEGPlaneLayout layout = {{}, 1, 0, 4};
    for (uint32_t c = 0; c < info.componentCount; ++c) {
        planes[c].resize(size_t{mcusPerRow} * mcuRows * horizontal * vertical * 64);
        layout.planes[c] = reinterpret_cast<uint8_t*>(planes[c].data());
    }
    ASSERT_EQ(JexJPEGDecoderDecode(decoder, eJexJPEGColorNative, &layout), 0);

    for (uint32_t c = 0; c < info.componentCount; ++c) {
        const uint32_t h = tables.horizontalSampling[c];
        const uint32_t v = tables.verticalSampling[c];
        const ReferenceCoefficients::Component& expected = reference.components[c];
        // The reference doesn't pad the grid of a lone component's scans; compare what both have.
        const uint32_t columns = std::min(expected.blocksPerRow, mcusPerRow * h);
        const uint32_t rows = std::min(expected.blockRows, mcuRows * v);
        for (uint32_t row = 0; row < rows; ++row) {
            for (uint32_t column = 0; column < columns; ++column) {
                const size_t mcu = size_t{row / v} * mcusPerRow + column / h;
                const int16_t* block =
                    planes[c].data() +
                    (mcu * horizontal * vertical + (row % v) * h + column % h) * 64;
                const int16_t* wanted =
                    expected.blocks.data() + (size_t{row} * expected.blocksPerRow + column) * 64;
                ASSERT_TRUE(std::equal(wanted, wanted + 64, block))
                    << "component " << c << ", block " << column << ", " << row;
            }
        }
    }
}

// Neither threads nor the way the bytes come in or the rows go out change a single sample.
TEST_P(JPEGStreamsTest, EveryRoadGivesTheSamePixels) {
    for (const uint32_t upsampling : {0, 211, 212}) {
        DecodeSettings settings;
        settings.colorType = eJexJPEGColorFromImage;
        settings.upsampling = upsampling;
        settings.schedulerKind = 3;
        settings.threadCount = 1;
        const DecodedImage expected = Decode(stream, settings);
        ASSERT_EQ(expected.result, 0);

        const auto expectSame = [&](const char* road, auto change) {
            DecodeSettings changed = settings;
            change(changed);
            EXPECT_EQ(Decode(stream, changed), expected) << road << ", upsampling " << upsampling;
        };
        using Settings = DecodeSettings;
        expectSame("8 parts inline", [](Settings& s) { s.threadCount = 8; });
        expectSame("pool, 1 part", [](Settings& s) { s.schedulerKind = 0; });
        expectSame("pool, 2 parts", [](Settings& s) { s.schedulerKind = 0, s.threadCount = 2; });
        expectSame("pool, 8 parts", [](Settings& s) { s.schedulerKind = 0, s.threadCount = 8; });
        expectSame("no parallel intervals",
                   [](Settings& s) { s.parallelRestartIntervals = false; });
        expectSame("unbuffered", [](Settings& s) { s.buffered = false; });
        expectSame("short reads", [](Settings& s) { s.readerStep = 7; });
        expectSame("stripes", [](Settings& s) { s.stripes = true; });
        expectSame("stripes on the pool",
                   [](Settings& s) { s.stripes = true, s.schedulerKind = 0, s.threadCount = 3; });
        expectSame("bottom-up", [](Settings& s) { s.bottomUp = true; });
    }
}

INSTANTIATE_TEST_SUITE_P(, JPEGStreamsTest, testing::ValuesIn(kStreams),
                         [](const auto& test) { return std::string(test.param.name); });

} // namespace
