#include "DecoderHarness.h"
#include "ReferenceResampler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

namespace {

Plane ExtractPlane(const DecodedImage& image, uint32_t channel) {
    Plane plane{image.width, image.height, {}};
    for (size_t i = channel; i < image.samples.size(); i += image.channels)
        plane.samples.push_back(image.samples[i]);
    return plane;
}

DecodeSettings Scaled(uint16_t horizontal, uint16_t vertical, uint16_t width = 0,
                      uint16_t height = 0) {
    DecodeSettings settings;
    settings.options = {horizontal, vertical, width, height, nullptr};
    return settings;
}

constexpr uint8_t kUntouched = 0x5B; // the harness's

} // namespace

TEST(ScaledDecoder, DeliversTheFullSizeImageResampled) {
    const struct {
        const char* arguments;
        uint32_t width, height, channels;
        JexJPEGDecoderOptions options;
        uint32_t outputWidth, outputHeight;
        uint32_t colorType, planes;
        uint32_t upsampling;
    } cases[] = {
        {"", 640, 480, 3, {2, 2}, 320, 240, 7, 3, 0},
        {"", 100, 100, 3, {3, 3}, 33, 33, 6, 4, 211},
        {"-progressive", 201, 95, 3, {2, 4}, 100, 23, 1, 3, 0},
        {"-restart 1", 90, 301, 3, {1, 7}, 90, 43, 5, 3, 0},
        {"-sample 2x1", 50, 60, 3, {0, 0, 17, 60}, 17, 60, 1, 3, 212},
        {"", 61, 33, 1, {0, 3, 60, 0}, 60, 11, 6, 4, 0},
        {"", 40, 30, 3, {2, 31}, 20, 1, 2, 1, 0},
        {"", 5, 5, 1, {5, 5}, 1, 1, 0, 1, 0},
    };
    for (const auto& test : cases) {
        const Bytes stream =
            MakeStream(std::string("cjpeg ") + test.arguments +
                           (test.channels == 1 ? " in.pgm" : " in.ppm") + " > out.jpg",
                       test.width, test.height, test.channels);
        ASSERT_FALSE(stream.empty()) << test.arguments;
        for (const bool vector : {true, false})
            for (const bool stripes : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << test.width << "x" << test.height << " to " << test.outputWidth
                             << "x" << test.outputHeight << ", vector " << vector);
                DecodeSettings settings;
                settings.colorType = test.colorType;
                settings.upsampling = test.upsampling;
                settings.vectorKernels = vector;
                const DecodedImage full = Decode(stream, settings);
                ASSERT_EQ(full.result, 0);

                settings.options = test.options;
                settings.stripes = stripes;
                settings.bottomUp = stripes;
                settings.schedulerKind = stripes ? 3 : 0;
                const DecodedImage scaled = Decode(stream, settings);
                ASSERT_EQ(scaled.result, 0);
                EXPECT_EQ(scaled.width, test.outputWidth);
                EXPECT_EQ(scaled.height, test.outputHeight);
                EXPECT_EQ(scaled.writtenOutside, 0u);
                for (uint32_t plane = 0; plane < 4; ++plane) {
                    const Plane actual = ExtractPlane(scaled, plane);
                    if (plane >= test.planes) {
                        ASSERT_EQ(size_t(std::ranges::count(actual.samples, kUntouched)),
                                  actual.samples.size());
                        continue;
                    }
                    const Plane expected = Reduce(ExtractPlane(full, plane), test.outputWidth,
                                                  test.outputHeight, vector);
                    ASSERT_EQ(actual.samples, expected.samples) << "plane " << plane;
                }
            }
    }
    EXPECT_EQ(CountingMemory::BlocksOut(), 0u);
}

TEST(ScaledDecoder, ReportsWhatItCannotDeliver) {
    const Bytes stream = MakeStream("cjpeg in.ppm > out.jpg", 40, 30);
    const auto codeOf = [&](DecodeSettings settings, uint32_t colorType = 7) {
        settings.colorType = colorType;
        return Decode(stream, settings).result;
    };
    EXPECT_EQ(codeOf(Scaled(0, 0, 40, 30)), eJexJPEGErrorForeignException);
    EXPECT_EQ(codeOf(Scaled(0, 0, 41, 15)), eJexJPEGErrorInvalidArgument);
    EXPECT_EQ(codeOf(Scaled(0, 0)), eJexJPEGErrorInvalidArgument);
    EXPECT_EQ(codeOf(Scaled(2, 2), 3), eJexJPEGErrorInvalidArgument);
    EXPECT_EQ(codeOf(Scaled(2, 2), eJexJPEGColorFourComponents), eJexJPEGErrorInvalidArgument);
    DecodeSettings small = Scaled(2, 2);
    small.maxDimension = 39;
    EXPECT_EQ(codeOf(small), eJexJPEGErrorImageTooLarge);

    for (const uint32_t scaleMode : {1, 2, 9}) { // for decoders of full size only
        DecodeSettings settings = Scaled(2, 2);
        settings.scaleMode = scaleMode;
        EXPECT_EQ(Decode(stream, settings), Decode(stream, Scaled(2, 2))) << scaleMode;
        settings.options = {1, 1, 0, 0, nullptr};
        EXPECT_EQ(Handle(stream, settings).CreationResult(),
                  scaleMode == 9 ? eJexJPEGErrorInvalidArgument : 0);
    }

    const CountingMemory memory;
    const Handle decoder(stream, Scaled(2, 2));
    Bytes pixels(20 * 15 * 4);
    const JexJPEGPlaneLayout layout = {{&pixels[0], &pixels[1], &pixels[2], &pixels[3]}, 4, 80, 4};
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &layout), 0);
    EXPECT_EQ(JexJPEGDecoderDecode(decoder, 7, &layout), eJexJPEGErrorNoScanData);
    EXPECT_EQ(JexJPEGDecoderDecodeNextStripe(decoder, &layout), eJexJPEGErrorForeignException);
    uint8_t more = 1;
    EXPECT_EQ(JexJPEGDecoderHasMoreRows(decoder, &more), 0);
    EXPECT_EQ(more, 0);
}

// With more threads the image inside comes in higher stripes than the first one was.
TEST(ScaledDecoder, OptionsMayChangeBetweenStripes) {
    constexpr uint32_t kWidth = 20, kHeight = 200;
    const Bytes stream = MakeStream("cjpeg -progressive in.ppm > out.jpg", 3 * kWidth, kHeight);
    DecodeSettings settings = Scaled(3, 1);
    const DecodedImage expected = Decode(stream, settings);
    ASSERT_EQ(expected.result, 0);

    const CountingMemory memory;
    settings.threadCount = 1;
    const Handle decoder(stream, settings);
    ASSERT_EQ(JexJPEGDecoderSetColorType(decoder, settings.colorType), 0);
    Canvas canvas(kWidth, kHeight);
    JexJPEGPlaneLayout layout = canvas.layout;
    for (uint32_t row = 0; row < kHeight; row += 8) {
        ASSERT_EQ(JexJPEGDecoderDecodeNextStripe(decoder, &layout), 0) << "row " << row;
        for (uint8_t*& plane : layout.planes)
            plane += 8 * layout.rowStep;
        JexJPEGDecodeOptions options;
        JexJPEGDecoderGetOptions(decoder, &options);
        options.threadCount = 8;
        JexJPEGDecoderSetOptions(decoder, &options);
    }
    EXPECT_EQ(canvas.pixels, expected.samples);
}
