/*
 * Compares TakeMosaic, HalveMosaic and DevelopRows with FFmpeg, with a plain average over
 * neighbours and with ramps whose value is known at each place. Random mosaics show wrong
 * neighbours or rounding; ramps show whether halving shifts the picture. The comparison with
 * FFmpeg runs the ffmpeg program, which must be installed.
 */
#include "RawCamera/Mosaic.h"
#include "ToolOutput.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <unistd.h>

using namespace RawCamera;

namespace {

Mosaic RandomMosaic(int32_t width, int32_t height) {
    std::mt19937 random(uint32_t(width * 31 + height));
    Mosaic mosaic{width, height, ColorFilter::RGGB, std::vector<uint16_t>(size_t(width) * height)};
    for (uint16_t& sample : mosaic.samples)
        sample = uint16_t(random());
    return mosaic;
}

// A slope of its own for each colour and direction, from the middles of the pixels.
double Ramp(int channel, double x, double y) {
    // Each channel stays between 0.1 and 0.9 over the picture, so TakeMosaic never clamps.
    // Averages of samples placed evenly around a point are exact on a slope, which leaves only
    // rounding as an error.
    constexpr double kAcross[] = {0.5, -0.3, 0.2}, kDown[] = {0.2, 0.4, -0.6};
    constexpr double kCorner[] = {0.1, 0.4, 0.7};
    return kCorner[channel] + kAcross[channel] * x + kDown[channel] * y;
}

Mosaic TakeRamp(int32_t width, int32_t height) {
    std::vector<float> rgb;
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x)
            for (int channel = 0; channel < 3; ++channel)
                rgb.push_back(float(Ramp(channel, (x + 0.5) / width, (y + 0.5) / height)));
    return TakeMosaic(rgb.data(), width, height);
}

std::vector<uint16_t> Develop(const MosaicRows& mosaic) {
    std::vector<uint16_t> rgb(size_t(mosaic.width) * mosaic.height * 3);
    // The last argument is the distance between rows in values, three for each pixel.
    DevelopRows(mosaic, 0, mosaic.height, rgb.data(), mosaic.width * 3);
    return rgb;
}

// In steps of 12 bits, two pixels inside the edge.
double LargestRampError(const Mosaic& mosaic, double width, double height) {
    const std::vector<uint16_t> rgb = Develop(mosaic);
    double largest = 0;
    // At the edge mirrored neighbours bend the slope, so errors there would say nothing about
    // position.
    for (int32_t y = 2; y < mosaic.height - 2; ++y)
        for (int32_t x = 2; x < mosaic.width - 2; ++x)
            for (int channel = 0; channel < 3; ++channel) {
                // `width` and `height` may be fractions: 259 columns halve to 129, but the ramp
                // still spans 129.5 of them. Dividing by 129 would look like a shift.
                const double expected = Ramp(channel, (x + 0.5) / width, (y + 0.5) / height) * 4095;
                const double got = rgb[(size_t(mosaic.width) * y + x) * 3 + channel];
                largest = std::max(largest, std::abs(got - expected));
            }
    return largest;
}

} // namespace

// FFmpeg rounds its averages down. It has a rule of its own for edges.
TEST(Mosaic, DevelopsAsFFmpegDoes) {
    const Mosaic mosaic = RandomMosaic(70, 46);
    const std::string path =
        std::filesystem::temp_directory_path() / ("Mosaic" + std::to_string(getpid()) + ".raw");
    // The stream is a temporary, closed at the end of this statement and thus before ffmpeg opens
    // the file.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(mosaic.samples.data()),
               std::streamsize(mosaic.samples.size() * 2));
    const std::vector<uint8_t> output = ReadToolOutput(
        "ffmpeg -v error -filter_threads 1 -f rawvideo -pix_fmt bayer_rggb16le -s 70x46 -i " +
        path + " -f rawvideo -pix_fmt rgb48le -");
    std::filesystem::remove(path);
    const std::vector<uint16_t> rgb = Develop(mosaic);
    ASSERT_EQ(output.size(), rgb.size() * 2);

    // `i` counts values, not pixels. Two pixels on each side are left out for the edges, and a
    // difference of 1 is allowed for the rounding.
    for (int32_t y = 2; y < 44; ++y)
        for (int32_t i = 2 * 3; i < 68 * 3; ++i) {
            uint16_t expected = 0;
            std::memcpy(&expected, &output[(size_t(70) * 3 * y + i) * 2], 2);
            ASSERT_NEAR(rgb[size_t(70) * 3 * y + i], expected, 1) << "row " << y << ", value " << i;
        }
}

// The plainest form, for each pixel and width: vector code takes eight pixels at a time.
TEST(Mosaic, DevelopsAllWidthsAlike) {
    for (int32_t width = 2; width < 40; ++width) {
        const Mosaic mosaic = RandomMosaic(width, 5);
        const std::vector<uint16_t> rgb = Develop(mosaic);
        // Mirrors about the edge sample without repeating it: -1 becomes 1, and 5 of 5 becomes 3.
        // This keeps odd places odd and even ones even, and so the colour.
        const auto mirror = [](int32_t place, int32_t limit) {
            return place < 0 ? -place : place >= limit ? 2 * limit - 2 - place : place;
        };
        for (int32_t y = 0; y < 5; ++y)
            for (int32_t x = 0; x < width; ++x)
                for (int32_t channel = 0; channel < 3; ++channel) {
                    uint32_t sum = 0, count = 0;
                    // A colour that the pixel itself has is taken as it is. Others are averaged
                    // over the 3 x 3 around it: four greens beside a red, but only two reds beside
                    // a green.
                    const bool isOwn = (x & 1) + (y & 1) == channel;
                    for (int32_t v = y - 1; v <= y + 1; ++v)
                        for (int32_t u = x - 1; u <= x + 1; ++u)
                            if (isOwn ? u == x && v == y : (u & 1) + (v & 1) == channel) {
                                sum += mosaic.samples[width * mirror(v, 5) + mirror(u, width)];
                                ++count;
                            }
                    // Rounds to the nearest, halves up: a sum of 5 over 2 samples gives (5 + 1) /
                    // 2 = 3.
                    ASSERT_EQ(rgb[(width * y + x) * 3 + channel], (sum + count / 2) / count)
                        << width << " wide, at " << x << ", " << y << ", channel " << channel;
                }
    }
}

TEST(Mosaic, RampsStayExact) {
    // The second size is odd, so halving drops a column or row on the way.
    for (const auto& [width, height] : {std::pair{256, 192}, {259, 197}}) {
        Mosaic mosaic = TakeRamp(width, height);
        // Half a step from rounding the samples and half from rounding the average make 1; the
        // rest is for float errors.
        EXPECT_LE(LargestRampError(mosaic, width, height), 1.01);
        for (int part = 2; part <= 16; part *= 2) {
            // Halves the result of the last round, so errors of position would add up down to a
            // sixteenth.
            mosaic = HalveMosaic(mosaic);
            EXPECT_LE(LargestRampError(mosaic, double(width) / part, double(height) / part), 1.5)
                << "1/" << part << " of " << width;
        }
    }
}

TEST(Mosaic, HalvesRoundedUp) {
    // Column 65 of the half would need samples 131 and 129 of a row that ends at 130, so
    // HalveMosaic uses 129 alone. The ramp spans 131 / 2 = 65.5 columns, not 66.
    const Mosaic mosaic = TakeRamp(131, 67), half = HalveMosaic(mosaic, 66, 34);
    EXPECT_EQ(half.samples.size(), size_t(66) * 34);
    EXPECT_LE(LargestRampError(half, 65.5, 33.5), 1.5);
}

TEST(Mosaic, CamerasWithoutFilterSeeBrightness) {
    std::vector<float> rgb;
    // Red is 0 and blue 1 throughout, so only green tells the pixels apart, and wrong weights
    // would show.
    for (int32_t i = 0; i < 6 * 4; ++i)
        for (const float light : {0.f, float(i) / 24, 1.f})
            rgb.push_back(light);
    const Mosaic mosaic = TakeMosaic(rgb.data(), 6, 4, 16, ColorFilter::None);
    const auto expected = [](double place) { return (0.7152 * place / 24 + 0.0722) * 65535; };
    EXPECT_NEAR(mosaic.samples[7], expected(7), 1);
    const Mosaic half = HalveMosaic(mosaic);
    // Sample 4 is the middle of a row of three, made from columns 2 and 3 of rows 2 and 3: pixels
    // 14, 15, 20 and 21. Without a filter they count equally, as if taken at 17.5.
    EXPECT_NEAR(half.samples[4], expected((14 + 15 + 20 + 21) / 4.), 1);
    // The blue value of pixel 4: without a filter it is the sample itself, not an average of
    // neighbours.
    EXPECT_EQ(Develop(half)[4 * 3 + 2], half.samples[4]);
}
