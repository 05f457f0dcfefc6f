/*
 * Checks the block decoders against answers found in another way: libsquish decodes the same
 * random DXT1 and DXT5 blocks, and for single-channel blocks the test works out the palette
 * itself, for every pair of endpoints. The seeds are fixed, so a failure can be repeated.
 */
#include "Hap/DXT.h"

#include <gtest/gtest.h>
#include <squish.h>

#include <random>
#include <vector>

using namespace Wendrix;
using namespace Wendrix::Hap;

namespace {

struct Format {
    const char* name;
    BlockRowDecoder* decodeRow;
    size_t blockBytes;
    int squishFlag;
};
constexpr Format kFormats[] = {
    {"DXT1", DecodeDXT1Row, kDXT1BlockBytes, squish::kDxt1},
    {"DXT5", DecodeDXT5Row, kDXT5BlockBytes, squish::kDxt5},
};

} // namespace

TEST(DXT, BlocksEqualLibsquishs) {
    std::mt19937 random(5);
    // Widths and heights that aren't multiples of 4 cut the last blocks: 6 x 5 pixels touch 2 x 2
    // blocks and show one row of the lower ones.
    const int sizes[][2] = {{1, 1}, {6, 5}, {67, 9}, {1024, 128}};
    for (const Format& format : kFormats)
        for (const auto& [width, height] : sizes) {
            SCOPED_TRACE(testing::Message() << format.name << ' ' << width << " x " << height);
            const size_t rowBlocks = CountBlocks(width) * format.blockBytes;
            std::vector<uint8_t> blocks(rowBlocks * CountBlocks(height));
            for (uint8_t& byte : blocks)
                byte = uint8_t(random());
            // Equal endpoints choose the mode too.
            for (size_t i = 0; i < blocks.size(); i += 5 * format.blockBytes)
                for (size_t half = 0; half < format.blockBytes; half += 8) {
                    // In a colour half these four bytes are both 16-bit endpoints, in an alpha
                    // half the two 8-bit ones and some indices. Random colours alone would be
                    // equal once in 65536 blocks.
                    blocks[i + half + 1] = blocks[i + half];
                    blocks[i + half + 2] = blocks[i + half + 3] = blocks[i + half];
                }

            // The 12 spare bytes of each row keep 0xCD in the expected picture, so writing past
            // the width fails the comparison.
            const ptrdiff_t rowBytes = 4 * width + 12;
            std::vector<uint8_t> expected(rowBytes * height, 0xCD), actual = expected;
            squish::DecompressImage(expected.data(), width, height, int(rowBytes), blocks.data(),
                                    format.squishFlag);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x) {
                    uint8_t* pixel = &expected[y * rowBytes + 4 * x];
                    // libsquish writes red first, the decoders blue.
                    std::swap(pixel[0], pixel[2]);
                    if (format.squishFlag == squish::kDxt1)
                        pixel[3] = 255; // the textures are opaque
                }
            // One call decodes one row of blocks. The last call gets the rows that are left, 1 for
            // a height of 5 or 9.
            for (int y = 0; y < height; y += 4)
                format.decodeRow(&blocks[y / 4 * rowBlocks], {&actual[y * rowBytes], rowBytes},
                                 width, std::min(4, height - y));
            EXPECT_EQ(actual, expected);
        }
}

TEST(DXT, SingleChannelBlocksReplaceAlpha) {
    std::mt19937 random(7);
    for (int first = 0; first < 256; ++first)
        for (int second = 0; second < 256; ++second) {
            // The order of the endpoints chooses the mode. If first is greater, six values lie
            // between them: for 10 and 3, entry 2 is (6 * 10 + 3) / 7 = 9. Otherwise there are
            // four, and entries 6 and 7 keep the 0 and 255 from here.
            int palette[8] = {first, second, 0, 0, 0, 0, 0, 255};
            const int steps = first > second ? 7 : 5;
            for (int i = 1; i < steps; ++i)
                palette[1 + i] = ((steps - i) * first + i * second) / steps;

            uint8_t block[8] = {uint8_t(first), uint8_t(second)};
            uint64_t indices = 0;
            for (int i = 2; i < 8; ++i) {
                block[i] = uint8_t(random());
                // Six bytes make 48 bits, three for each of the 16 pixels, the first pixel lowest.
                indices |= uint64_t(block[i]) << 8 * (i - 2);
            }
            uint8_t pixels[64], expected[64];
            for (int i = 0; i < 64; ++i) {
                pixels[i] = uint8_t(random());
                expected[i] = i % 4 == 3 ? uint8_t(palette[indices >> 3 * (i / 4) & 7]) : pixels[i];
            }
            DecodeRGTC1AlphaRow(block, {pixels, 16}, 4, 4);
            ASSERT_TRUE(std::equal(pixels, pixels + 64, expected)) << first << ' ' << second;
        }
}
