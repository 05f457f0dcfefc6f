/*
 * Checks the alpha encoder down to its bytes: small planes of alpha go through the encoder chosen
 * for a pixel layout, and the coded bytes and the opaque flag are compared with literal codes or
 * with the codes of an equal plane. Pixels builds the input, and Encode derives the number of rows
 * from its size and cuts the output to the bytes that were written.
 */
#include "Encoder/AlphaCoder.h"
#include "Syntax/PixelFormats.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <vector>

using namespace ProResPixelFormat;
using Bytes = std::vector<uint8_t>;

namespace {

struct CodedAlpha {
    Bytes bytes;
    bool opaque;
};

CodedAlpha Encode(uint32_t pixelFormat, const Bytes& pixels, uint32_t columns, uint32_t padColumns,
                  uint32_t capacity = 100) {
    const size_t rowBytes = size_t(columns) * Find(pixelFormat)->bytesPerPixel;
    CodedAlpha coded = {Bytes(capacity), false};
    coded.bytes.resize(ProResEncoder::SelectAlphaEncoder(true, pixelFormat)
                           .encode({pixels.data(), ptrdiff_t(rowBytes), columns, padColumns,
                                    uint32_t(pixels.size() / rowBytes)},
                                   coded.bytes.data(), capacity, coded.opaque));
    return coded;
}

// Pixels of one value in every component, so that the place of alpha doesn't matter.
template<typename Sample>
Bytes Pixels(const std::vector<Sample>& alpha) {
    Bytes pixels;
    for (const Sample sample : alpha)
        for (int component = 0; component < 4; ++component) {
            uint8_t bytes[sizeof(Sample)];
            std::memcpy(bytes, &sample, sizeof(Sample));
            pixels.insert(pixels.end(), std::begin(bytes), std::end(bytes));
        }
    return pixels;
}

} // namespace

// The value before the first counts as -1. In the third case 255 lies 256 above it, written in
// full as 1 00000000. A 1 then says that the value isn't repeated, and the step to 0, -255, is
// again written in full, as 1 00000001. The last step, -8, fits the short form 0 111 1: the size
// less one, then the sign.
TEST(AlphaCoder, WritesDifferencesAndRuns) {
    const auto plane8 = [](uint8_t value) { return Pixels(std::vector<uint8_t>(256, value)); };
    const struct {
        uint32_t pixelFormat;
        Bytes pixels;
        uint32_t columns;
        Bytes coded;
        bool opaque;
    } cases[] = {
        {kArgb8, plane8(255), 16, {0x80, 0x00, 0x7F, 0x80}, true},
        {kArgb8, plane8(0), 16, {0x00, 0x07, 0xF8}, false},
        {kArgb8, Pixels<uint8_t>({255, 0, 255, 247}), 4, {0x80, 0x60, 0x3F, 0xFD, 0xF0}, false},
        {kV408, plane8(235), 16, {0x80, 0x00, 0x7F, 0x80}, true},
        {kY416, Pixels(std::vector<uint16_t>(256, 65535)), 16, {0x80, 0, 0, 0x7F, 0x80}, true},
        {kY416, Pixels<uint16_t>({0, 64, 65, 0}), 4, {0x00, 0xBF, 0x40, 0x3F, 0xFB, 0xF8}, false},
    };
    for (const auto& c : cases) {
        const CodedAlpha coded = Encode(c.pixelFormat, c.pixels, c.columns, 0);
        EXPECT_EQ(coded.bytes, c.coded);
        EXPECT_EQ(coded.opaque, c.opaque);
    }
}

TEST(AlphaCoder, RepeatsTheLastColumnInEveryRow) {
    // 5 real columns and 11 more, twice: a run of 32 values.
    EXPECT_EQ(Encode(kArgb8, Pixels(std::vector<uint8_t>(10, 0)), 5, 11).bytes,
              Encode(kArgb8, Pixels(std::vector<uint8_t>(32, 0)), 16, 0).bytes);
}

// Each float must give the same bytes as its 16-bit value: scaled by 65535, rounded to the nearest
// (0.5 gives 32767.5, so 32768), held within 0 and 65535, with NaN as 0.
TEST(AlphaCoder, TakesFloatsIntoSixteenBits) {
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    const struct {
        float alpha;
        uint16_t coded;
    } cases[] = {{0, 0},  {0.5f, 32768}, {1, 65535},          {7, 65535},
                 {-1, 0}, {kNaN, 0},     {1.5f / 65535.0f, 2}};
    for (const auto& c : cases)
        EXPECT_EQ(Encode(kR4fl, Pixels<float>({c.alpha}), 1, 0).bytes,
                  Encode(kY416, Pixels<uint16_t>({c.coded}), 1, 0).bytes)
            << c.alpha;
}

// Three bytes hold 24 bits. The codes of 255 and 0 and the bit for no repeat after each take 20,
// and the nine bits of the next difference would end at 29, so the rest of the third byte stays
// zero.
TEST(AlphaCoder, StopsBeforeTheFirstCodeWithoutRoom) {
    const CodedAlpha coded = Encode(kArgb8, Pixels<uint8_t>({255, 0, 255, 247}), 4, 0, 3);
    EXPECT_EQ(coded.bytes, (Bytes{0x80, 0x60, 0x30}));
}
