/*
 * Pins the numeric renderer codes of the pixel formats and the way planes are laid out in one
 * block of memory. A table pairs each format with its code; the first test walks it in both
 * directions and then counts the library's own list against it, so neither side can gain an entry
 * alone. The second test asks for planes by code and checks addresses, row sizes and what a
 * refusal leaves behind.
 */
#include "Plexar/Format.h"

#include <gtest/gtest.h>

using namespace quonmediatypes;

namespace {

struct Code {
    PixelFormat format;
    uint32_t code;
};

// They stand in files: a change here breaks them.
constexpr Code kCodes[] = {
    {kPixelFormat_bgra, 0x4},       {kPixelFormat_bgrp, 0x8},       {kPixelFormat_bgrx, 0xC},
    {kPixelFormat_argb, 0x1004},    {kPixelFormat_xrgb, 0x100C},    {kPixelFormat_Bgra, 0x84},
    {kPixelFormat_Bgrp, 0x88},      {kPixelFormat_Bgrx, 0x8C},      {kPixelFormat_Argb, 0x1084},
    {kPixelFormat_Xrgb, 0x108C},    {kPixelFormat_BgrA, 0x4084},    {kPixelFormat_BgrX, 0x408C},
    {kPixelFormat_RGB1, 0x40},      {kPixelFormat_BGra, 0x104},     {kPixelFormat_BGrp, 0x108},
    {kPixelFormat_BGrx, 0x10C},     {kPixelFormat_BGxL, 0x10E},     {kPixelFormat_uyvy, 0x811},
    {kPixelFormat_uyv7, 0xA11},     {kPixelFormat_yuy2, 0x1811},    {kPixelFormat_yuy3, 0x1A11},
    {kPixelFormat_v210, 0x851},     {kPixelFormat_v211, 0xA51},     {kPixelFormat_UYvy, 0x911},
    {kPixelFormat_UYv7, 0xB11},     {kPixelFormat_Y210, 0x2A51},    {kPixelFormat_sv22, 0x4A91},
    {kPixelFormat_vuya, 0x805},     {kPixelFormat_VUYA, 0xA05},     {kPixelFormat_vuyp, 0x809},
    {kPixelFormat_vup7, 0xA09},     {kPixelFormat_vuyx, 0x80D},     {kPixelFormat_vux7, 0xA0D},
    {kPixelFormat_Vuya, 0x885},     {kPixelFormat_Vuyp, 0x889},     {kPixelFormat_y416, 0x4885},
    {kPixelFormat_y417, 0x4A85},    {kPixelFormat_x416, 0x488D},    {kPixelFormat_x417, 0x4A8D},
    {kPixelFormat_VUya, 0x905},     {kPixelFormat_vUYa, 0xB05},     {kPixelFormat_VUp7, 0xB09},
    {kPixelFormat_VUyx, 0x90D},     {kPixelFormat_VUx7, 0xB0D},     {kPixelFormat_nvi1, 0xD000031},
    {kPixelFormat_nv11, 0xE000031}, {kPixelFormat_nvi3, 0xD000831}, {kPixelFormat_nv13, 0xE000831},
    {kPixelFormat_nvi0, 0xD000231}, {kPixelFormat_nv10, 0xE000231}, {kPixelFormat_nvi2, 0xD000A31},
    {kPixelFormat_nv12, 0xE000A31}, {kPixelFormat_p0i0, 0xD000A71}, {kPixelFormat_p010, 0xE000A71},
    {kPixelFormat_P0i0, 0xD000C71}, {kPixelFormat_P010, 0xE000C71}, {kPixelFormat_POi0, 0xD000E71},
    {kPixelFormat_PO10, 0xE000E71}, {kPixelFormat_p0if, 0xD000271}, {kPixelFormat_p01f, 0xE000271},
    {kPixelFormat_P0if, 0xD000471}, {kPixelFormat_P01f, 0xE000471}, {kPixelFormat_POif, 0xD000671},
    {kPixelFormat_PO1f, 0xE000671}, {kPixelFormat_Yvi7, 0xB000A31},
};

// The mapping must be reversible, so no two formats may share a code. The row order read from the
// code must also agree with that of the format.
TEST(RendererCode, HasTheValuesThatFilesHold) {
    for (const auto& [format, code] : kCodes) {
        EXPECT_EQ(Plexar_QUONPixelFormatToPlexarPixelFormat(format), code) << format;
        EXPECT_EQ(Plexar_PlexarPixelFormatToQUONPixelFormat(code), format);
        EXPECT_EQ(Plexar_IsOriginBottomLeft(code), format.IsBottomRowFirst()) << format;
    }
    // A code of 0 marks a format that the renderer doesn't know. Counting the others makes the
    // test fail when a format gains a code without an entry in the table.
    size_t described = 0;
    for (const PixelFormatEntry& entry : ListPixelFormats())
        described += Plexar_QUONPixelFormatToPlexarPixelFormat(entry.format) != 0;
    EXPECT_EQ(described, std::size(kCodes));
}

TEST(Planes, AreFoundWhateverTheirOrder) {
    uint8_t memory[4096];
    uint8_t* planes[3];
    int32_t rowBytes[3];
    const auto code = Plexar_QUONPixelFormatToPlexarPixelFormat;
    // Rows of 130 bytes are padded to 256 and chroma rows of 65 to 128, while 5 rows of luma need
    // 3 of chroma. The third plane lies first, at 1280, and the second follows at 1280 + 384 =
    // 1664.
    EXPECT_EQ(Plexar_GetPlanarBuffers(memory, code(kPixelFormat_Yvi7), 130, 5, planes, rowBytes),
              0);
    EXPECT_EQ(planes[0], memory);
    EXPECT_EQ(planes[2], memory + 5 * 256);
    EXPECT_EQ(planes[1], memory + 5 * 256 + 3 * 128);
    EXPECT_EQ(rowBytes[1], 128);
    // Three planes can't be given as two. The refusal also has to clear the pointers, which still
    // hold the results of the call before.
    EXPECT_NE(Plexar_GetBiPlanarBuffers(memory, code(kPixelFormat_Yvi7), 130, 5, planes, rowBytes),
              0);
    EXPECT_EQ(planes[0], nullptr);

    // Here U and V share a row: 65 pairs make 130 bytes, padded to 256 like the luma.
    EXPECT_EQ(Plexar_GetBiPlanarBuffers(memory, code(kPixelFormat_nv12), 130, 5, planes, rowBytes),
              0);
    EXPECT_EQ(planes[1], memory + 5 * 256);
    EXPECT_EQ(rowBytes[1], 256);
    // A packed format has no planes to find, so the call fails and clears the row sizes along with
    // the pointers.
    EXPECT_NE(Plexar_GetPlanarBuffers(memory, code(kPixelFormat_vuyx), 130, 5, planes, rowBytes),
              0);
    EXPECT_EQ(planes[0], nullptr);
    EXPECT_EQ(rowBytes[0], 0);
}

} // namespace
