/*
 * Checks the kernels that turn 16 x 16 packed Y'CbCr pixels into blocks of 64 samples centred on
 * zero. For each layout a plain formula fetches and rescales one pixel, ReferenceBlocks arranges
 * these samples into blocks, and the kernel's output has to be identical. kCases pairs each kernel
 * with its formula, and random pictures, special floats and guarded memory supply the input.
 * Further tests go through all 16-bit values, fix known results as numbers and check that the
 * caller's rounding mode neither matters nor changes.
 */
#include "Sources/YCbCrKernels.h"

#include "GuardedPicture.h"
#include "ReferenceBlocks.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <gtest/gtest.h>
#include <limits>
#include <xmmintrin.h>

using namespace ProResEncoder;

namespace {

// Steps of 16 bring 8 bits to the 12-bit scale: 16 becomes -1792, 235 becomes 1712.
int32_t Sample8(int32_t value) {
    return (value - 128) * 16;
}

// Luma whose black is stored as 0 rather than 16: 0 gives -1792 and 219 gives 1712. From 239 on
// the result stays at 2032.
int32_t Sample8Luma(int32_t value) {
    return std::min(value - 112, 127) * 16;
}

// Rounds to 12 bits, halves upwards: 7 gives -2048 and 8 gives -2047. Without the limit, values
// from 65528 on would round to 4096, one more than 12 bits hold.
int32_t Sample16(int32_t value) {
    return std::min((value + 8) / 16, 4095) - 2048;
}

int32_t SampleFloat(float value, int32_t offset) {
    // 4080 is 255 * 16, so 1.0 corresponds to the 8-bit value 255 on the 12-bit scale.
    const float product = value * 4080.0f;
    // SSE's conversion to 32-bit integers gives the most negative number for whatever doesn't fit,
    // large positive values included, and that ends up at the lower limit. The negated comparison
    // also catches NaN.
    if (!(std::fabs(product) < 2147483648.0f))
        return -2048;
    // Limits to 16 bits come before the offset is subtracted, then the result is limited once
    // more. nearbyint rounds halves to even in the default mode: 0.09375 gives 382.5, then 382,
    // and as luma -1410.
    const double centred = std::clamp(std::nearbyint(double(product)), -32768.0, 32767.0) - offset;
    return int32_t(std::clamp(centred, -2048.0, 2032.0));
}

// How one component is stored: its place within the pixel, or within the pair of pixels.
template<typename T>
T Component(const uint8_t* unit, int32_t index) {
    T value;
    // Copied because rows may start at odd addresses, where reading a T directly would be
    // undefined.
    std::memcpy(&value, unit + index * int32_t(sizeof(T)), sizeof(T));
    return value;
}

template<typename T, int32_t Y0, int32_t Y1, int32_t Cb, int32_t Cr, int32_t (*Rescale)(int32_t)>
ReferenceSample PairSample(const uint8_t* row, int32_t column) {
    // Two pixels share four components: column 5 belongs to pair 2 and takes Y1, with the same Cb
    // and Cr as column 4.
    const uint8_t* pair = row + column / 2 * 4 * int32_t(sizeof(T));
    return {Rescale(Component<T>(pair, column % 2 ? Y1 : Y0)), Rescale(Component<T>(pair, Cb)),
            Rescale(Component<T>(pair, Cr))};
}

// Luma has its own rescaling because r408 stores it with another offset than chroma. The fourth
// component isn't used.
template<typename T, int32_t Y, int32_t Cb, int32_t Cr, int32_t (*Luma)(int32_t),
         int32_t (*Chroma)(int32_t)>
ReferenceSample PixelSample(const uint8_t* row, int32_t column) {
    const uint8_t* pixel = row + column * 4 * int32_t(sizeof(T));
    return {Luma(Component<T>(pixel, Y)), Chroma(Component<T>(pixel, Cb)),
            Chroma(Component<T>(pixel, Cr))};
}

ReferenceSample FloatSample(const uint8_t* row, int32_t column) {
    const uint8_t* pixel = row + column * 16;
    // Luma is offset by 1792, not 2048, so that 0.0 becomes -1792, the same black as in the
    // integer layouts.
    return {SampleFloat(Component<float>(pixel, 1), 1792),
            SampleFloat(Component<float>(pixel, 2), 2048),
            SampleFloat(Component<float>(pixel, 3), 2048)};
}

constexpr auto k2vuySample = PairSample<uint8_t, 1, 3, 0, 2, Sample8>;
constexpr auto kYuvsSample = PairSample<uint8_t, 0, 2, 1, 3, Sample8>;
constexpr auto kV216Sample = PairSample<uint16_t, 1, 3, 0, 2, Sample16>;
constexpr auto kV408Sample = PixelSample<uint8_t, 1, 0, 2, Sample8, Sample8>;
constexpr auto kY408Sample = PixelSample<uint8_t, 1, 2, 3, Sample8, Sample8>;
constexpr auto kR408Sample = PixelSample<uint8_t, 1, 2, 3, Sample8Luma, Sample8>;
constexpr auto kY416Sample = PixelSample<uint16_t, 1, 2, 3, Sample16, Sample16>;

// One kernel with the formula it has to match. bytesPerPixel also decides the input: 16 means
// floats, anything else random bytes.
struct KernelCase {
    const char* name;
    BlockKernel* kernel;
    bool is444;
    int32_t bytesPerPixel;
    ReferenceSample (*sampleAt)(const uint8_t* row, int32_t column);
};

const KernelCase kCases[] = {
    {"2vuy", Convert2vuyBlock422, false, 2, k2vuySample},
    {"yuvs", ConvertYuvsBlock422, false, 2, kYuvsSample},
    {"v216", ConvertV216Block422, false, 4, kV216Sample},
    {"v216 by SSE2", ConvertV216Block422SSE2, false, 4, kV216Sample},
    {"v408 4:2:2", ConvertV408Block422, false, 4, kV408Sample},
    {"v408 4:4:4", ConvertV408Block444, true, 4, kV408Sample},
    {"y408 4:2:2", ConvertY408Block422, false, 4, kY408Sample},
    {"y408 4:4:4", ConvertY408Block444, true, 4, kY408Sample},
    {"r408 4:2:2", ConvertR408Block422, false, 4, kR408Sample},
    {"r408 4:4:4", ConvertR408Block444, true, 4, kR408Sample},
    {"y416 4:2:2", ConvertY416Block422, false, 8, kY416Sample},
    {"y416 4:4:4", ConvertY416Block444, true, 8, kY416Sample},
    {"r4fl 4:2:2", ConvertR4flBlock422, false, 16, FloatSample},
    {"r4fl 4:4:4", ConvertR4flBlock444, true, 16, FloatSample},
};

void FillWithFloats(GuardedPicture& picture, std::mt19937& random) {
    constexpr float infinity = std::numeric_limits<float>::infinity();
    // Covers infinities, NaN, a denormal and both limits. 526343.9 scaled by 4080 stays just below
    // 2^31 and so ends at the upper limit, while 1e6 exceeds it and ends at the lower one.
    const float extremes[] = {0.0f, 1.0f,     -0.5f,     2.0f,      0.09375f,
                              1e6f, infinity, -infinity, -1e30f,    std::nanf(""),
                              8.0f, -8.0f,    1e-40f,    526343.9f, 128.0f / 255.0f};
    std::uniform_real_distribution<float> value(-0.2f, 1.2f);
    for (int32_t row = 0; row < 16; ++row)
        for (int32_t i = 0; i < 64; ++i) {
            // Odd multiples of 1/32 lie exactly halfway between two integers once they are scaled.
            float sample = random() % 2 ? value(random) : float(random() % 32) / 32;
            // About one sample in eight becomes an extreme, so that they turn up next to ordinary
            // values in the same vector.
            if (random() % 8 == 0)
                sample = extremes[random() % std::size(extremes)];
            std::memcpy(picture.Row(row) + i * 4, &sample, 4);
        }
}

std::vector<int16_t> ConvertPicture(const KernelCase& test, GuardedPicture& picture) {
    // Four luma blocks, followed by two blocks for each chroma plane in 4:2:2 or four in 4:4:4.
    std::vector<int16_t> blocks(test.is444 ? 12 * 64 : 8 * 64);
    test.kernel(picture.Row(0), picture.RowBytes(), blocks.data(), 1);
    return blocks;
}

} // namespace

TEST(YCbCrKernels, MatchTheirFormulas) {
    std::mt19937 random(1);
    for (const KernelCase& test : kCases) {
        SCOPED_TRACE(test.name);
        const int32_t used = 16 * test.bytesPerPixel;
        // Adding 7 puts rows at odd addresses, and negative strides run bottom-up, with and
        // without a gap.
        for (const int32_t rowBytes : {used, used + 7, -used, -used - 16})
            for (const GuardedEnd end : {GuardedEnd::First, GuardedEnd::Last}) {
                GuardedPicture picture(size_t(used), 16, rowBytes, end);
                // Random bytes would make floats of mostly absurd size, which hardly test the
                // rounding.
                if (test.bytesPerPixel == 16)
                    FillWithFloats(picture, random);
                else
                    picture.FillRandomly(random);
                const auto expected = ReferenceBlocks(test.is444, [&](int32_t row, int32_t column) {
                    return test.sampleAt(picture.Row(row), column);
                });
                ASSERT_EQ(ConvertPicture(test, picture), expected);
            }
    }
}

TEST(YCbCrKernels, EveryStoredValue) {
    // 16 rows of 16 pixels with two samples each, 512 in all, so 128 pictures cover the 65536
    // values. Even values land on chroma and odd ones on luma.
    std::vector<uint16_t> row(16 * 16 * 2);
    std::vector<int16_t> blocks(8 * 64);
    for (int32_t first = 0; first < 65536; first += int32_t(row.size())) {
        for (size_t i = 0; i < row.size(); ++i)
            row[i] = uint16_t(first + int32_t(i));
        const uint8_t* src = reinterpret_cast<const uint8_t*>(row.data());
        ConvertV216Block422(src, 64, blocks.data(), 1);
        ASSERT_EQ(blocks, ReferenceBlocks(false, [&](int32_t y, int32_t x) {
                      return kV216Sample(src + y * 64, x);
                  }));
    }
}

TEST(YCbCrKernels, KnownValues) {
    // Fills the picture with one value, so the position of luma within the pixel doesn't matter,
    // and returns the first luma sample.
    const auto luma8 = [](BlockKernel* kernel, uint8_t value) {
        std::vector<uint8_t> pixels(16 * 16 * 4, value);
        int16_t blocks[12 * 64];
        kernel(pixels.data(), 64, blocks, 1);
        return blocks[0];
    };
    EXPECT_EQ(luma8(ConvertY408Block444, 16), -1792);
    EXPECT_EQ(luma8(ConvertY408Block444, 235), 1712);
    EXPECT_EQ(luma8(ConvertY408Block444, 255), 2032);
    EXPECT_EQ(luma8(ConvertR408Block444, 0), -1792);
    EXPECT_EQ(luma8(ConvertR408Block444, 219), 1712);
    EXPECT_EQ(luma8(ConvertR408Block444, 239), 2032);
    EXPECT_EQ(luma8(ConvertR408Block444, 255), 2032);

    const auto luma16 = [](uint16_t value) {
        std::vector<uint16_t> pixels(16 * 16 * 4, value);
        int16_t blocks[12 * 64];
        ConvertY416Block444(reinterpret_cast<const uint8_t*>(pixels.data()), 128, blocks, 1);
        return blocks[0];
    };
    EXPECT_EQ(luma16(7), -2048);
    EXPECT_EQ(luma16(8), -2047);
    EXPECT_EQ(luma16(4096), -1792);
    EXPECT_EQ(luma16(32768), 0);
    EXPECT_EQ(luma16(60160), 1712);
    EXPECT_EQ(luma16(65527), 2047);
    EXPECT_EQ(luma16(65535), 2047);

    const auto expectFloat = [](float value, int32_t luma, int32_t chroma) {
        std::vector<float> pixels(16 * 16 * 4, value);
        int16_t blocks[12 * 64];
        ConvertR4flBlock444(reinterpret_cast<const uint8_t*>(pixels.data()), 256, blocks, 1);
        EXPECT_EQ(blocks[0], luma) << value;
        // The first chroma block follows the four luma blocks.
        EXPECT_EQ(blocks[4 * 64], chroma) << value;
    };
    expectFloat(0.0f, -1792, -2048);
    expectFloat(0.09375f, -1410, -1666);
    // 0.5 scales to 2040: less 1792 that is 248, less 2048 it is -8.
    expectFloat(0.5f, 248, -8);
    expectFloat(128.0f / 255.0f, 256, 0);
    expectFloat(219.0f / 255.0f, 1712, 1456);
    // Luma would be 4080 - 1792 = 2288 and is limited, while chroma reaches 2032 exactly.
    expectFloat(1.0f, 2032, 2032);
    expectFloat(-0.5f, -2048, -2048);
    // Too large for a 32-bit integer once scaled, hence the lower limit and not the upper one.
    expectFloat(1e6f, -2048, -2048);
    expectFloat(std::nanf(""), -2048, -2048);
}

TEST(YCbCrKernels, FloatsIgnoreTheCallersRounding) {
    std::mt19937 random(2);
    // Rows of 256 bytes suit the widest layout, 16 bytes per pixel. The other kernels read only
    // the start of each row.
    GuardedPicture picture(256, 16, 256, GuardedEnd::Last);
    FillWithFloats(picture, random);
    for (const KernelCase& test : kCases) {
        const std::vector<int16_t> expected = ConvertPicture(test, picture);
        const unsigned saved = _MM_GET_ROUNDING_MODE();
        // Truncation would show: 5/32 scales to 637.5, which rounds to 638 but truncates to 637.
        _MM_SET_ROUNDING_MODE(_MM_ROUND_TOWARD_ZERO);
        const std::vector<int16_t> blocks = ConvertPicture(test, picture);
        // Read before the mode is restored, to see whether the kernel left the caller's setting as
        // it was. The checks wait until afterwards, so they run in the usual mode.
        const unsigned left = _MM_GET_ROUNDING_MODE();
        _MM_SET_ROUNDING_MODE(saved);
        EXPECT_EQ(left, unsigned(_MM_ROUND_TOWARD_ZERO));
        EXPECT_EQ(blocks, expected) << test.name;
    }
}
