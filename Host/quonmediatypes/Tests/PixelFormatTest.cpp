/*
 * Pins down the codes, property words and sizes of the pixel formats with literal numbers. One
 * table drives the main test, which sends each row through the lookups, the row sizes and the row
 * order; the others take on comparison, naming, printing and frame sizes. A format added to the
 * library has to be added to this table as well, because the sizes of the two lists are compared.
 */
#include "quonmediatypes/PixelFormat.h"

#include <gtest/gtest.h>

#include <limits>
#include <sstream>

using namespace quonmediatypes;

namespace {

struct Expected {
    // Four characters, lowest byte first.
    const char* code;
    uint32_t properties;
    // 0 where the property bits give no whole number.
    uint32_t bytesPerPixel;
    // 47 is odd and one short of the 48 pixels of a v210 group, so it shows the rounding up to
    // whole groups. 0 stands for formats without a known size.
    int32_t rowBytes[3]; // of 1, 47 and 1920 pixels
    // B when the bottom row comes first in memory, which holds for packed formats with a fourth
    // sample. 'RGB1' has none, so it is T.
    char firstRow;       // B or T
};

// The numbers are written out and not taken from the kPixelFormat constants, so a changed constant
// makes the test fail. At 1920 pixels 'nv12' has 15 groups of 128 bytes, 'p010' 30 and 'v210' 40.
constexpr Expected kExpected[] = {
    {"bgra", 0x80120, 4, {4, 188, 7680}, 'B'},    {"bgrp", 0x80220, 4, {4, 188, 7680}, 'B'},
    {"bgrx", 0x80320, 4, {4, 188, 7680}, 'B'},    {"argb", 0x82120, 4, {4, 188, 7680}, 'B'},
    {"xrgb", 0x82320, 4, {4, 188, 7680}, 'B'},    {"Bgra", 0x80124, 8, {8, 376, 15360}, 'B'},
    {"Bgrp", 0x80224, 8, {8, 376, 15360}, 'B'},   {"Bgrx", 0x80324, 8, {8, 376, 15360}, 'B'},
    {"Argb", 0x82124, 8, {8, 376, 15360}, 'B'},   {"Xrgb", 0x82324, 8, {8, 376, 15360}, 'B'},
    {"BgrA", 0x80126, 8, {8, 376, 15360}, 'B'},   {"BgrX", 0x80326, 8, {8, 376, 15360}, 'B'},
    {"RGB1", 0x80022, 4, {4, 188, 7680}, 'T'},    {"BGra", 0x8013A, 16, {16, 752, 30720}, 'B'},
    {"BGrp", 0x8023A, 16, {16, 752, 30720}, 'B'}, {"BGrx", 0x8033A, 16, {16, 752, 30720}, 'B'},
    {"BGxL", 0x8433A, 16, {16, 752, 30720}, 'B'}, {"@CDA", 0x8011A, 16, {0, 0, 0}, 'B'},
    {"@CDa", 0x80116, 8, {0, 0, 0}, 'B'},         {"uyvy", 0x80881, 2, {4, 96, 3840}, 'T'},
    {"uyv7", 0x808A1, 2, {4, 96, 3840}, 'T'},     {"yuy2", 0x82881, 2, {4, 96, 3840}, 'T'},
    {"yuy3", 0x828A1, 2, {4, 96, 3840}, 'T'},     {"v210", 0x80883, 0, {128, 128, 5120}, 'T'},
    {"v211", 0x808A3, 0, {128, 128, 5120}, 'T'},  {"UYvy", 0x8089B, 8, {16, 384, 15360}, 'T'},
    {"UYv7", 0x808BB, 8, {16, 384, 15360}, 'T'},  {"Y210", 0x80BA3, 4, {8, 192, 7680}, 'T'},
    {"sv22", 0x280BA7, 2, {128, 128, 3840}, 'T'}, {"vuya", 0x80181, 4, {4, 188, 7680}, 'B'},
    {"VUYA", 0x801A1, 4, {4, 188, 7680}, 'B'},    {"vuyp", 0x80281, 4, {4, 188, 7680}, 'B'},
    {"vup7", 0x802A1, 4, {4, 188, 7680}, 'B'},    {"vuyx", 0x80381, 4, {4, 188, 7680}, 'B'},
    {"vux7", 0x803A1, 4, {4, 188, 7680}, 'B'},    {"Vuya", 0x80185, 8, {8, 376, 15360}, 'B'},
    {"Vuyp", 0x80285, 8, {8, 376, 15360}, 'B'},   {"y416", 0x80187, 8, {8, 376, 15360}, 'B'},
    {"y417", 0x801A7, 8, {8, 376, 15360}, 'B'},   {"x416", 0x80387, 8, {8, 376, 15360}, 'B'},
    {"x417", 0x803A7, 8, {8, 376, 15360}, 'B'},   {"VUya", 0x8019B, 16, {16, 752, 30720}, 'B'},
    {"vUYa", 0x801BB, 16, {16, 752, 30720}, 'B'}, {"VUp7", 0x802BB, 16, {16, 752, 30720}, 'B'},
    {"VUyx", 0x8039B, 16, {16, 752, 30720}, 'B'}, {"VUx7", 0x803BB, 16, {16, 752, 30720}, 'B'},
    {"nvi1", 0xE9801, 0, {128, 128, 1920}, 'T'},  {"nv11", 0xF1801, 0, {128, 128, 1920}, 'T'},
    {"nvi3", 0xE9881, 0, {128, 128, 1920}, 'T'},  {"nv13", 0xF1881, 0, {128, 128, 1920}, 'T'},
    {"nvi0", 0xE9821, 0, {128, 128, 1920}, 'T'},  {"nv10", 0xF1821, 0, {128, 128, 1920}, 'T'},
    {"nvi2", 0xE98A1, 0, {128, 128, 1920}, 'T'},  {"nv12", 0xF18A1, 0, {128, 128, 1920}, 'T'},
    {"p0i0", 0xE98A3, 4, {128, 128, 3840}, 'T'},  {"p010", 0xF18A3, 4, {128, 128, 3840}, 'T'},
    {"P0i0", 0xE98C3, 4, {128, 128, 3840}, 'T'},  {"P010", 0xF18C3, 4, {128, 128, 3840}, 'T'},
    {"POi0", 0xE98E3, 4, {128, 128, 3840}, 'T'},  {"PO10", 0xF18E3, 4, {128, 128, 3840}, 'T'},
    {"p0if", 0xE9823, 4, {128, 128, 3840}, 'T'},  {"p01f", 0xF1823, 4, {128, 128, 3840}, 'T'},
    {"P0if", 0xE9843, 4, {128, 128, 3840}, 'T'},  {"P01f", 0xF1843, 4, {128, 128, 3840}, 'T'},
    {"POif", 0xE9863, 4, {128, 128, 3840}, 'T'},  {"PO1f", 0xF1863, 4, {128, 128, 3840}, 'T'},
    {"Yvi7", 0xD98A1, 0, {128, 128, 1920}, 'T'},
};

// Builds the code from a pointer, which FourCharacterCode can't take as it wants an array of five
// characters.
PixelFormat GetFormat(const Expected& expected) {
    PixelFormat format{0, expected.properties};
    // The cast to uint8_t keeps a negative char from setting the higher bytes.
    for (int i = 0; i < 4; ++i)
        format.code |= uint32_t(uint8_t(expected.code[i])) << 8 * i;
    return format;
}

TEST(PixelFormat, HasTheValuesThatFilesAndCodecsRelyOn) {
    for (const Expected& expected : kExpected) {
        SCOPED_TRACE(expected.code);
        const PixelFormat format = GetFormat(expected);
        EXPECT_EQ(LookupPropertiesForName(format.code), expected.properties);
        EXPECT_EQ(GetBytesPerPixel(format), expected.bytesPerPixel);
        int i = 0;
        // The widths stand in the order of rowBytes, which the index follows.
        for (const int32_t width : {1, 47, 1920})
            EXPECT_EQ(UncompressedPixelFormatRowBytes(format, width), expected.rowBytes[i++]);
        EXPECT_EQ(format.IsBottomRowFirst(), expected.firstRow == 'B');
        // The two formats without row sizes here are custom ones, '@CDA' and '@CDa', which
        // GuessNameForProperties passes over. For all others the search must lead back to the same
        // code, so no two of them may share a properties word.
        if (expected.rowBytes[0] != 0) {
            EXPECT_EQ(GuessNameForProperties(expected.properties), format.code);
        }
    }
    // The table, and four formats that only their makers know.
    EXPECT_EQ(ListPixelFormats().size(), std::size(kExpected) + 4);
}

// 0x66646162 is 'badf' with its first character in the lowest byte. The code decides the order
// first and the properties only between equal codes, so {1, 9} comes before {2, 0}.
TEST(PixelFormat, IsEqualAndOrderedByCodeAndProperties) {
    EXPECT_EQ(PixelFormat(), (PixelFormat{0x66646162, 0x78000}));
    EXPECT_NE(kPixelFormat_bgra, (PixelFormat{kPixelFormat_bgra.code, 0x80320}));
    EXPECT_LT(kPixelFormat_bgra, (PixelFormat{kPixelFormat_bgra.code, 0x80121}));
    EXPECT_LT((PixelFormat{1, 9}), (PixelFormat{2, 0}));
}

TEST(PixelFormat, NamesWhatItCan) {
    EXPECT_EQ(LookupPropertiesForName(FourCharacterCode("what")), kNoFormatProperties);
    EXPECT_EQ(GuessNameForProperties(0x12345), PixelFormat().code);
    EXPECT_EQ(GuessNameForProperties(kUndescribedProperties), 0u);
    // The same kind of search must find '@CDA' only among custom formats; 0x80120 belongs to
    // 'bgra', which isn't one, so the next line expects 'badf'.
    EXPECT_EQ(FindCustomPixelFormatByProperties(0x8011A), FourCharacterCode("@CDA"));
    EXPECT_EQ(FindCustomPixelFormatByProperties(0x80120), PixelFormat().code);
    std::ostringstream text;
    // The second code has a zero byte in third place, which prints as a question mark, and its
    // properties show that 0 still gets one digit.
    text << kPixelFormat_v210 << ", " << PixelFormat{0x42004341, 0};
    EXPECT_EQ(text.str(), "'v210' 0x80883, 'AC?B' 0x0");
}

// 130 pixels need two groups of 128 in 'nv12', thus 256 bytes, and three groups of 64 in 'P010'
// and 'sv22', thus 384. Five luma rows come with three chroma rows in 4:2:0 and with five in
// 'sv22'. The two chroma planes of 'Yvi7' have rows of 128 bytes each.
TEST(PixelFormatSize, FollowsThePlanes) {
    EXPECT_EQ(PixelFormatSize(kPixelFormat_bgra, 5, 3), 60u);
    EXPECT_EQ(PixelFormatSize(kPixelFormat_nv12, 130, 5), 256u * (5 + 3));
    EXPECT_EQ(PixelFormatSize(kPixelFormat_P010, 130, 5), 384u * (5 + 3));
    EXPECT_EQ(PixelFormatSize(kPixelFormat_sv22, 130, 5), 384u * 10);
    EXPECT_EQ(PixelFormatSize(kPixelFormat_Yvi7, 130, 5), 256u * 5 + 128u * 3 * 2);
}

TEST(PixelFormatSize, IsZeroForWhatCannotBe) {
    constexpr int32_t kMax = std::numeric_limits<int32_t>::max();
    for (const PixelFormatEntry& entry : ListPixelFormats()) {
        EXPECT_EQ(PixelFormatSize(entry.format, 0, 4), 0u);
        EXPECT_EQ(PixelFormatSize(entry.format, 4, -1), 0u);
        // Rows this wide exceed 32 bits in every format with a known layout: even 'nv12' pads
        // 2147483647 pixels to 2147483648 bytes.
        EXPECT_EQ(PixelFormatSize(entry.format, kMax, kMax), 0u) << entry.format;
    }
    // 536870911 pixels take 2147483644 bytes, the most that fits; one more pixel makes 2^31, which
    // is answered with 0.
    EXPECT_EQ(UncompressedPixelFormatRowBytes(kPixelFormat_bgra, kMax / 4), kMax / 4 * 4);
    EXPECT_EQ(UncompressedPixelFormatRowBytes(kPixelFormat_bgra, kMax / 4 + 1), 0);
    EXPECT_EQ(PixelFormatSize({FourCharacterCode("@CFH"), kUndescribedProperties}, 4, 4), 0u);
    // A known code isn't enough: with other properties the format has no layout and thus no size.
    EXPECT_EQ(PixelFormatSize({kPixelFormat_bgra.code, 0}, 4, 4), 0u);
}

} // namespace
