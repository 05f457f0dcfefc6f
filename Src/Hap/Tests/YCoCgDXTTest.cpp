#include "Hap/YCoCgDXT.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <vector>

using namespace Wendrix;
using namespace Wendrix::Hap;
using testing::ElementsAre;

namespace {

// Luma endpoints and indices in the first eight bytes, chroma in the others.
struct Block {
    uint8_t firstLuma, secondLuma;
    uint64_t lumaIndices;
    uint16_t firstChroma, secondChroma;
    uint32_t chromaIndices;

    std::array<uint8_t, 16> Bytes() const {
        std::array<uint8_t, 16> bytes{firstLuma, secondLuma};
        for (int i = 0; i < 6; ++i)
            bytes[2 + i] = uint8_t(lumaIndices >> 8 * i);
        for (int i = 0; i < 2; ++i) {
            bytes[8 + i] = uint8_t(firstChroma >> 8 * i);
            bytes[10 + i] = uint8_t(secondChroma >> 8 * i);
        }
        for (int i = 0; i < 4; ++i)
            bytes[12 + i] = uint8_t(chromaIndices >> 8 * i);
        return bytes;
    }
};

// The first pixel as R, G, B, A, by way of both decoders.
std::vector<int> DecodeFirstPixel(const Block& block) {
    const auto bytes = block.Bytes();
    uint8_t pixel[4], bgra[4];
    EXPECT_EQ(DeCompressYCoCgDXT5(bytes.data(), pixel, 1, 1, 4), 4u);
    ConvertCoCg_Y8888ToRGB_(pixel, pixel, 1, 1, 4, 4);
    DecodeYCoCgDXT5Row(bytes.data(), {bgra, 4}, 1, 1);
    std::swap(bgra[0], bgra[2]);
    EXPECT_EQ(std::vector<int>(bgra, bgra + 4), std::vector<int>(pixel, pixel + 4));
    return {pixel, pixel + 4};
}

} // namespace

TEST(YCoCgDXT, LumaAlwaysHasEightValues) {
    const auto block = Block{10, 200, 0xFAC688 /* 0, 1, ... 7 */, 0, 0, 0}.Bytes();
    uint8_t pixels[64] = {};
    DecodeYBlock(block.data(), pixels);
    std::vector<int> luma;
    for (int i = 0; i < 8; ++i)
        luma.push_back(pixels[4 * i + 3]);
    EXPECT_THAT(luma, ElementsAre(10, 200, 37, 64, 91, 119, 146, 173));
}

TEST(YCoCgDXT, ChromaHasFourColorsAndAScale) {
    // Orange 0 and 255, green 255 and 0.
    const auto block = Block{0, 0, 0, 0x07E0, 0xF800, 0xE4 /* 0, 1, 2, 3 */}.Bytes();
    uint8_t pixels[64] = {};
    DecodeCoCgBlock(block.data(), pixels);
    EXPECT_THAT(std::vector<int>(pixels, pixels + 16),
                ElementsAre(0, 255, 255, 0, 255, 0, 255, 0, 85, 170, 255, 0, 170, 85, 255, 0));

    // Orange 20 and 10 of 31 are 165 and 82, 37 above and 46 below 128; green 31 of 63 is 125.
    constexpr uint16_t kStrong = 20 << 11 | 31 << 5, kWeak = 10 << 11 | 31 << 5;
    const struct {
        const char* name;
        uint8_t luma;
        uint16_t chroma;
        std::vector<int> pixel;
    } cases[] = {
        {"scale 1", 200, kStrong, {240, 197, 166, 255}},
        {"scale 2", 200, kStrong | 1, {220, 199, 182, 255}},
        {"scale 4", 200, kStrong | 3, {210, 199, 192, 255}},
        {"negative, scale 4", 100, kWeak | 3, {90, 99, 112, 255}},
        {"red leaves the range", 250, kStrong, {255, 247, 216, 255}},
        {"blue and green do", 2, kStrong, {42, 0, 0, 255}},
    };
    for (const auto& [name, luma, chroma, pixel] : cases)
        EXPECT_EQ(DecodeFirstPixel({luma, luma, 0, chroma, chroma, 0}), pixel) << name;
}

TEST(YCoCgDXT, VectorCodeEqualsTheStepsAndStaysInside) {
    std::mt19937 random(3);
    const int sizes[][2] = {{1, 1}, {6, 5}, {4, 4}, {61, 3}, {1024, 256}, {7, 18}};
    for (const auto& [width, height] : sizes) {
        SCOPED_TRACE(testing::Message() << width << " x " << height);
        const size_t rowBlocks = CountBlocks(width) * kYCoCgDXT5BlockBytes;
        std::vector<uint8_t> blocks(rowBlocks * CountBlocks(height));
        for (uint8_t& byte : blocks)
            byte = uint8_t(random());

        const ptrdiff_t rowBytes = 4 * width + 8;
        std::vector<uint8_t> expected(rowBytes * height, 0xCD), actual = expected;
        DeCompressYCoCgDXT5(blocks.data(), expected.data(), width, height, rowBytes);
        ConvertCoCg_Y8888ToRGB_(expected.data(), expected.data(), width, height, rowBytes,
                                rowBytes);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                std::swap(expected[y * rowBytes + 4 * x], expected[y * rowBytes + 4 * x + 2]);

        for (int y = 0; y < height; y += 4)
            DecodeYCoCgDXT5Row(&blocks[y / 4 * rowBlocks], {&actual[y * rowBytes], rowBytes}, width,
                               std::min(4, height - y));
        EXPECT_EQ(actual, expected);
    }
}

TEST(YCoCgDXT, MatrixAddsBiasesAndRoundsTowardsZero) {
    const PixelMatrix matrix{
        .coefficients = {1, 0, 0, 0, /**/ 0, 1, 0, 0, /**/ 0, 0, -1, 0, /**/ 2, 0, 0, 100},
        .divisor = 4,
        .preBias = {-10, 0, 0, 1},
        .postBias = {0, 512, 1, 0},
    };
    const uint8_t source[8] = {20, 255, 3, 1, 1, 0, 0, 0};
    uint8_t destination[8];
    ImageMath_Matrix4x4Multiply_8888(source, 4, destination, 4, 1, 2, matrix);
    EXPECT_THAT(destination, ElementsAre(3, 191, 0, 50, 0, 128, 0, 25));
}
