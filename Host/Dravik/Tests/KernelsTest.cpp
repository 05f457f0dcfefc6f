/*
 * Runs the swizzle and SonyRaw kernels on a software device and compares pixels with the same
 * arithmetic done here on the CPU. Source data are random but seeded, so a failure repeats.
 * Results land in a Target, which reads both float and half pixels and starts out filled with
 * 0xEE, so that a test can check the colours and then that nothing outside the picture changed.
 * SonyRawKernel adds a lookup table, bound as a texture before anything is launched.
 */
#include "Dravik/CommandQueue.h"
#include "Dravik/DeviceMemory.h"
#include "Dravik/HalfFloat.h"
#include "Dravik/SoftwareDevice.h"
#include "Dravik/Swizzle.h"
#include "Dravik/Texture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

using namespace Dravik;
using quonmediatypes::kPixelFormat_GPU16f;
using quonmediatypes::kPixelFormat_GPU32f;
using quonmediatypes::PixelFormat;

namespace {

constexpr int kWidth = 37, kHeight = 5;
// Row-major, and not symmetric, so that a transposed matrix gives other colours.
constexpr std::array<float, 9> kMatrix{0.7f, 0.2f, 0.1f, -0.1f, 1.2f, -0.3f, 0.05f, 0.5f, 0.9f};

using Color = std::array<float, 3>; // R, G, B

Color Multiply(const std::array<float, 9>& matrix, const Color& color) {
    Color result;
    for (size_t row = 0; row < 3; ++row)
        result[row] = matrix[3 * row] * color[0] + matrix[3 * row + 1] * color[1] +
                      matrix[3 * row + 2] * color[2];
    return result;
}

// Pixels of four floats or half floats, with rows longer than the picture.
class Target {
public:
    // RowBytes() reads mIsHalf, so mIsHalf must stay declared before mBytes: members are
    // initialised in the order of their declaration.
    explicit Target(const PixelFormat& format)
        : mIsHalf(format == kPixelFormat_GPU16f), mBytes(size_t(RowBytes()) * kHeight, 0xEE) {}

    int PixelsPerRow() const { return kWidth + 2; }
    int RowBytes() const { return PixelsPerRow() * (mIsHalf ? 8 : 16); }
    void* Data() { return mBytes.data(); }

    Color Get(int x, int row, float* alpha = nullptr) const {
        const uint8_t* pixel = &mBytes[size_t(row * RowBytes() + x * (mIsHalf ? 8 : 16))];
        float bgra[4];
        if (mIsHalf)
            ConvertHalfToFloat(reinterpret_cast<const uint16_t*>(pixel), bgra, 4);
        else
            std::copy_n(reinterpret_cast<const float*>(pixel), 4, bgra);
        if (alpha)
            *alpha = bgra[3];
        return {bgra[2], bgra[1], bgra[0]};
    }
    // Rounding to a half's 11 significant bits errs by up to 2^-11 of the value, about 0.002 at 4.
    // The constant keeps the bound from vanishing near zero.
    float Tolerance(float value) const {
        return std::abs(value) * (mIsHalf ? 0x1p-11f : 0x1p-20f) + 1e-6f;
    }
    // Rows within the height are checked from the width on, the others from column 0. For 32 by 3
    // that is columns 32 to 38 of rows 0 to 2, then rows 3 and 4 whole.
    bool IsUntouchedOutside(int width, int height) const {
        for (int row = 0; row < kHeight; ++row)
            for (int x = row < height ? width : 0; x < PixelsPerRow(); ++x)
                for (int i = 0; i < (mIsHalf ? 8 : 16); ++i)
                    if (mBytes[size_t(row * RowBytes() + x * (mIsHalf ? 8 : 16) + i)] != 0xEE)
                        return false;
        return true;
    }

private:
    const bool mIsHalf;
    std::vector<uint8_t> mBytes;
};

void ExpectPixel(const Target& target, int x, int row, const Color& expected) {
    float alpha = 0;
    const Color color = target.Get(x, row, &alpha);
    for (size_t i = 0; i < 3; ++i)
        ASSERT_NEAR(color[i], expected[i], target.Tolerance(expected[i]))
            << x << ", " << row << ", " << i;
    ASSERT_EQ(alpha, 1);
}

struct Kernels : testing::Test {
    ~Kernels() override { device->Unregister(); }

    std::shared_ptr<SoftwareDevice> device =
        SoftwareDevice::Register({.vendor = DeviceVendor::NVIDIA});
};

TEST_F(Kernels, SwizzleTurnsThePictureAndItsChannelsRound) {
    // One float of padding after 37 RGB pixels: 112 floats, or 448 bytes. Single-channel rows use
    // the same pitch and leave more of it unread.
    constexpr size_t kPitch = (kWidth * 3 + 1) * sizeof(float);
    std::vector<float> source(kPitch / sizeof(float) * kHeight);
    std::mt19937 random(1);
    // Reaches below 0 and above 1, so that a result clamped to that range would show.
    std::uniform_real_distribution<float> distribution(-1, 4);
    std::generate(source.begin(), source.end(), [&] { return distribution(random); });
    const auto params = std::make_shared<ColorConvertParams>(
        ColorConvertParams{.matrix = kMatrix, .sourceBits = 32});

    for (const PixelFormat& format : {kPixelFormat_GPU32f, kPixelFormat_GPU16f})
        for (const bool hasMatrix : {false, true})
            for (const int channels : {1, 3}) {
                Target target(format);
                const auto swizzle =
                    channels == 1 ? SwizzleMonochrome32ftoBGRA32f : SwizzleRGB32ftoBGRA32f;
                ASSERT_EQ(swizzle(device, source.data(), kPitch, kWidth, kHeight, target.Data(),
                                  format, target.RowBytes(), hasMatrix ? params : nullptr, {}),
                          0);
                for (int y = 0; y < kHeight; ++y)
                    for (int x = 0; x < kWidth; ++x) {
                        const float* from =
                            &source[size_t(y) * (kPitch / 4) + size_t(x * channels)];
                        // With one channel all three indices are 0, which makes grey; with three
                        // they are 0, 1 and 2.
                        const Color color{from[0], from[channels / 2], from[channels - 1]};
                        // The picture is turned upside down: source row 0 lands in target row 4.
                        ExpectPixel(target, x, kHeight - 1 - y,
                                    hasMatrix ? Multiply(kMatrix, color) : color);
                    }
                EXPECT_TRUE(target.IsUntouchedOutside(kWidth, kHeight));
            }
}

TEST_F(Kernels, SwizzleRefusesWhatItCannotRead) {
    float source[12] = {};
    Target target(kPixelFormat_GPU32f);
    const auto swizzle = [&](const std::shared_ptr<Device>& on, size_t pitch, int width,
                             const PixelFormat& format, int rowBytes, int32_t sourceBits) {
        return SwizzleRGB32ftoBGRA32f(
            on, source, pitch, width, 1, target.Data(), format, rowBytes,
            std::make_shared<ColorConvertParams>(ColorConvertParams{.sourceBits = sourceBits}), {});
    };
    // Four pixels need 4 * 12 = 48 source bytes and 4 * 16 = 64 target bytes. This call succeeds,
    // so each refusal below is due to the one argument it changes.
    EXPECT_EQ(swizzle(device, 48, 4, kPixelFormat_GPU32f, 64, 32), 0);
    EXPECT_LT(swizzle(nullptr, 48, 4, kPixelFormat_GPU32f, 64, 32), 0);
    EXPECT_LT(swizzle(device, 47, 4, kPixelFormat_GPU32f, 64, 32), 0);
    EXPECT_LT(swizzle(device, 48, 0, kPixelFormat_GPU32f, 64, 32), 0);
    EXPECT_LT(swizzle(device, 48, 4, quonmediatypes::kPixelFormat_bgra, 64, 32), 0);
    EXPECT_LT(swizzle(device, 48, 4, kPixelFormat_GPU32f, 63, 32), 0);
    EXPECT_LT(swizzle(device, 48, 4, kPixelFormat_GPU32f, 64, 0), 0);
}

// Every argument has a value of its own, so that a swapped one shows.
struct SonyRawArguments {
    std::array<float, 3> factors{1.25f, 0.75f, 1.5f}; // of R, G, B
    float offset = 0.03f;
    float low = -0.2f;
    float high = 1.7f;
    bool hasMatrix = false;
};

// The base class registers the device before the members here are initialised, so the texture can
// be loaded from it, and unregisters it only after they are gone.
struct SonyRawKernel : Kernels {
    SonyRawKernel() {
        std::mt19937 random(2);
        std::generate(words.begin(), words.end(), [&] { return uint16_t(random()); });
        // Makes sure that the last entry of the table is looked up.
        words[1] = 0xFFFF;
        // Holds 65536 texels of 16 bytes, one for each value of a word. They are bound as 4 rows
        // of 16384, so 0xFFFF is column 16383 of row 3.
        const auto table = AllocateDeviceMemory(device, 0x100000);
        auto* texels = static_cast<std::array<float, 4>*>(table.get());
        for (size_t i = 0; i < 65536; ++i)
            texels[i] = {LookUp(uint16_t(i)), 0, 0, 0};
        EXPECT_EQ(BindTexture(device, texture, table, 0, 262144, 16384, 4,
                              quonmediatypes::kPixelFormat_BGrx, 0),
                  0);
        // Keeps the table allocated for as long as the fixture's tests read the texture.
        memory = table;
    }

    static float LookUp(uint16_t word) { return std::sqrt(float(word) / 65535) - 0.1f; }

    // Arguments go in by position, so the pushes must keep their order. The target's row length is
    // given in pixels, 39, not in bytes, and a matrix goes between the offset and the limits.
    int32_t Launch(Target& target, const PixelFormat& format, const SonyRawArguments& values,
                   const LaunchGrid& grid) {
        const auto kernel = LoadKernel(device, "SonyRaw",
                                       values.hasMatrix ? "SonyRaw_ConvertKernel_WithMatrix"
                                                        : "SonyRaw_ConvertKernel");
        CommandQueue& queue = device->GetCommandQueue();
        const auto arguments = queue.MakeArguments(kernel, 19);
        const auto push = [&](auto value) { arguments->Push(&value, 4, 4); };
        arguments->PushBuffer(words.data());
        arguments->PushTexture(texture);
        arguments->PushBuffer(target.Data());
        push(kWidth);
        push(1);
        push(target.PixelsPerRow());
        push(int(format != kPixelFormat_GPU16f));
        push(kWidth);
        push(kHeight);
        push(1);
        for (const float factor : values.factors)
            push(factor);
        push(values.offset);
        if (values.hasMatrix)
            for (size_t i = 0; i < 9; i += 3) {
                // Each row is padded to four floats, since it is pushed as one 16-byte value with
                // 16-byte alignment.
                const float row[4] = {kMatrix[i], kMatrix[i + 1], kMatrix[i + 2], 0};
                arguments->Push(row, 16, 16);
            }
        push(values.low);
        push(values.high);
        EXPECT_EQ(arguments->Finish(), 0);
        return queue.Enqueue(kernel, arguments, grid);
    }

    Color Convert(int x, int y, const SonyRawArguments& values) const {
        const uint16_t* bgrx = &words[size_t(y * kWidth + x) * 4];
        Color color;
        // The words of a pixel are B, G, R and one that isn't read, so R (i = 0) is word 2.
        for (size_t i = 0; i < 3; ++i)
            color[i] = LookUp(bgrx[2 - i]) * values.factors[i] + values.offset;
        if (values.hasMatrix)
            color = Multiply(kMatrix, color);
        // The limits apply after the matrix. With R and B words of 0xFFFF and a G word of 0, the
        // colour is 1.155, -0.045, 1.38; the matrix makes green about -0.58, which is raised to
        // -0.2.
        for (float& sample : color)
            sample = std::clamp(sample, values.low, values.high);
        return color;
    }

    std::vector<uint16_t> words = std::vector<uint16_t>(size_t(kWidth) * kHeight * 4);
    Texture texture = LoadTexture(device, "SonyRaw", "inLUT", 1, 1, 0);
    std::shared_ptr<void> memory;
};

TEST_F(SonyRawKernel, AppliesEveryArgument) {
    for (const PixelFormat& format : {kPixelFormat_GPU32f, kPixelFormat_GPU16f})
        for (const bool hasMatrix : {false, true}) {
            const SonyRawArguments values{.hasMatrix = hasMatrix};
            Target target(format);
            ASSERT_EQ(Launch(target, format, values, MakeLaunchGrid(*device, kWidth, kHeight)), 0);
            for (int y = 0; y < kHeight; ++y)
                for (int x = 0; x < kWidth; ++x)
                    ExpectPixel(target, x, y, Convert(x, y, values));
            EXPECT_TRUE(target.IsUntouchedOutside(kWidth, kHeight));
        }
}

TEST_F(SonyRawKernel, DoesWhatWasLaunched) {
    Target target(kPixelFormat_GPU32f);
    // The grid, not the width and height among the arguments, decides what is written: 2 * 16 = 32
    // columns and 1 * 3 = 3 rows of the 37 by 5 picture. The last item is (31, 2).
    ASSERT_EQ(Launch(target, kPixelFormat_GPU32f, {}, {2, 1, 16, 3}), 0);
    ExpectPixel(target, 31, 2, Convert(31, 2, {}));
    EXPECT_TRUE(target.IsUntouchedOutside(32, 3));
}

} // namespace
