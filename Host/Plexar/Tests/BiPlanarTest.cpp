/*
 * Checks the copying of pictures that have a luma plane and a plane of chroma pairs, and their
 * conversion to three planes. The sources hold random bytes, while the targets start out filled
 * with one known byte. The tests compare whole buffers, padding included, so a write beyond the
 * end of a row shows up just as a wrong sample does. For the conversion the expected planes are
 * computed sample by sample with AverageOf. The last test passes arguments that have to be
 * refused.
 */
#include "Plexar/BiPlanar.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

namespace {

constexpr uint8_t kUnwritten = 0xCD;
constexpr int32_t kPadding = 5; // between rows, so that they begin anywhere

// The order of the members matters: rowBytes is computed from width, and bytes from rowBytes.
// Padding follows the last row too, so At(0, row) + width may be filled in any row.
struct Plane {
    int32_t width, height, rowBytes = width + kPadding;
    std::vector<uint8_t> bytes =
        std::vector<uint8_t>(size_t(rowBytes) * size_t(height), kUnwritten);

    uint8_t& At(int32_t x, int32_t y) { return bytes[size_t(y) * size_t(rowBytes) + size_t(x)]; }
};

// The generator is static with a fixed seed, so a plane depends on how many were made before it in
// the same run. Padding gets random bytes as well.
Plane RandomPlane(int32_t width, int32_t height) {
    static std::minstd_rand random(3);
    Plane plane{width, height};
    std::ranges::generate(plane.bytes, [] { return uint8_t(random() >> 8); });
    return plane;
}

// Halves round up: 2 and 3 give 3. The sum is an int and can't overflow a byte, and two equal
// values give themselves.
uint8_t AverageOf(int first, int second) {
    return uint8_t((first + second + 1) / 2);
}

// Odd widths and heights end in a chroma pair or row that has luma on one side alone. 31, 32 and
// 33 lie just below, on and just above a multiple of 32.
constexpr std::pair<int32_t, int32_t> kSizes[]{{1, 1},  {2, 2},  {31, 3},  {32, 4},
                                               {33, 5}, {64, 2}, {161, 7}, {642, 3}};

} // namespace

TEST(BiPlanar, CopiesWholeChromaPairs) {
    for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(width);
        // An odd width still has a whole last pair: 31 pixels take 32 chroma bytes, and 3 rows
        // take 2 chroma rows.
        const int32_t pairBytes = width + width % 2, chromaRows = (height + 1) / 2;
        Plane luma = RandomPlane(width, height), chroma = RandomPlane(pairBytes, chromaRows);
        Plane y{width, height}, uv{pairBytes, chromaRows};
        const uint8_t* const from[]{luma.bytes.data(), chroma.bytes.data()};
        uint8_t* const to[]{y.bytes.data(), uv.bytes.data()};
        const int32_t rowBytes[]{luma.rowBytes, chroma.rowBytes};
        ASSERT_EQ(Plexar_CopyBiPlanar_8u(from, rowBytes, to, rowBytes, width, height),
                  kPlexar_Success);
        // The source's padding is random and must not be copied. Setting it to the byte that the
        // target started with lets one comparison cover both the samples and the untouched
        // padding.
        for (Plane* const source : {&luma, &chroma})
            for (int32_t row = 0; row < source->height; ++row)
                std::fill_n(&source->At(0, row) + source->width, kPadding, kUnwritten);
        EXPECT_TRUE(y.bytes == luma.bytes);
        EXPECT_TRUE(uv.bytes == chroma.bytes);
    }
}

TEST(BiPlanar, TakesChromaApartAtBothSizes) {
    for (const auto& [width, height] : kSizes)
        for (const int scale : {1, 2}) {
            SCOPED_TRACE(testing::Message() << width << " from " << scale << " times as much");
            const int32_t pairs = (width + 1) / 2, chromaRows = (height + 1) / 2;
            // The last chroma pair in the source. At scale 2 the source has 2 * width luma
            // columns, hence width pairs, even when width is odd.
            const int32_t lastPair = scale == 1 ? pairs - 1 : width - 1;
            Plane luma = RandomPlane(scale * width, scale * height);
            Plane chroma = RandomPlane(2 * (lastPair + 1), scale * chromaRows);
            Plane expected[]{{width, height}, {pairs, chromaRows}, {pairs, chromaRows}};
            Plane planes[]{{width, height}, {pairs, chromaRows}, {pairs, chromaRows}};
            for (int32_t y = 0; y < height; ++y)
                for (int32_t x = 0; x < width; ++x)
                    expected[0].At(x, y) =
                        scale == 1 ? luma.At(x, y)
                                   : AverageOf(luma.At(2 * x, 2 * y), luma.At(2 * x + 1, 2 * y));
            for (int32_t y = 0; y < chromaRows; ++y)
                for (int32_t x = 0; x < pairs; ++x)
                    for (int32_t channel = 0; channel < 2; ++channel) {
                        // At scale 1 this is x itself, and the average changes nothing. At scale 2
                        // with width 3, x = 1 would need pairs 2 and 3; pair 3 doesn't exist, so
                        // pair 2 counts twice.
                        const int32_t next = std::min(scale * x + scale - 1, lastPair);
                        // Rows aren't averaged: at scale 2 each second chroma row is taken, as
                        // with luma above.
                        expected[1 + channel].At(x, y) =
                            AverageOf(chroma.At(2 * scale * x + channel, scale * y),
                                      chroma.At(2 * next + channel, scale * y));
                    }

            uint8_t* const to[]{planes[0].bytes.data(), planes[1].bytes.data(),
                                planes[2].bytes.data()};
            const int32_t rowBytes[]{planes[0].rowBytes, planes[1].rowBytes, planes[2].rowBytes};
            // The template argument is 0 for the same size and 1 for a source twice as wide and
            // high.
            const auto convert =
                scale == 1 ? Plexar_ConvertNV12toYV12_SSE4<0> : Plexar_ConvertNV12toYV12_SSE4<1>;
            ASSERT_EQ(convert(luma.bytes.data(), luma.rowBytes, chroma.bytes.data(),
                              chroma.rowBytes, to, rowBytes, width, height),
                      kPlexar_Success);
            for (size_t plane = 0; plane < 3; ++plane)
                EXPECT_TRUE(planes[plane].bytes == expected[plane].bytes) << plane;
        }
}

TEST(BiPlanar, RefusesWhatCantHoldThePicture) {
    uint8_t bytes[256]{};
    uint8_t* const planes[]{bytes, bytes, bytes};
    uint8_t* const missing[]{bytes, nullptr, bytes};
    const int32_t rowBytes[]{16, 16, 16};
    const auto convert = [&](uint8_t* const to[3], int32_t width, int32_t height) {
        return Plexar_ConvertNV12toYV12_SSE4<0>(bytes, 16, bytes, 16, to, rowBytes, width, height);
    };
    EXPECT_NE(convert(missing, 16, 2), kPlexar_Success);
    // 17 samples don't fit into rows of 16 bytes.
    EXPECT_NE(convert(planes, 17, 2), kPlexar_Success);
    EXPECT_NE(convert(planes, 16, 0), kPlexar_Success);
    EXPECT_NE(Plexar_CopyBiPlanar_8u(planes, rowBytes, planes, rowBytes, 17, 2), kPlexar_Success);
    EXPECT_NE(Plexar_CopyBiPlanar_8u(planes, rowBytes, missing, rowBytes, 16, 2), kPlexar_Success);
}
