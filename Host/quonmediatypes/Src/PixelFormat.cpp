/*
 * Answers questions about pixel formats from one constant table that pairs each named format with
 * its layout in memory. Name and layout lookups scan that table. Sizes build on each other: the
 * layout gives a row group, the group gives the bytes of a row, and the row gives the size of the
 * frame, with 0 passed along as the answer for what has no size. GetBytesPerPixel is apart from
 * this: it reads only the property bits, so it also answers for formats that the table doesn't
 * hold.
 */
#include "quonmediatypes/PixelFormat.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <limits>
#include <ostream>

namespace quonmediatypes {

namespace {

constexpr PixelFormat Undescribed(const char (&code)[5]) {
    return {FourCharacterCode(code), kUndescribedProperties};
}

using enum SampleLayout;

// The order counts where several entries share a properties word, since searches by properties
// return the first match. A format with a layout other than Unknown gets its row size through
// GetRowGroup, so a new layout needs a case there too.
constexpr auto kFormats = std::to_array<PixelFormatEntry>({
    {kPixelFormat_bgra, BGRA8},     {kPixelFormat_bgrp, BGRA8},     {kPixelFormat_bgrx, BGRA8},
    {kPixelFormat_argb, ARGB8},     {kPixelFormat_xrgb, ARGB8},     {kPixelFormat_Bgra, BGRA15},
    {kPixelFormat_Bgrp, BGRA15},    {kPixelFormat_Bgrx, BGRA15},    {kPixelFormat_Argb, ARGB15},
    {kPixelFormat_Xrgb, ARGB15},    {kPixelFormat_BgrA, BGRA16},    {kPixelFormat_BgrX, BGRA16},
    {kPixelFormat_RGB1, RGB10},     {kPixelFormat_BGra, BGRA32F},   {kPixelFormat_BGrp, BGRA32F},
    {kPixelFormat_BGrx, BGRA32F},   {kPixelFormat_BGxL, BGRA32F},   {kPixelFormat_GPU32f, Unknown},
    {kPixelFormat_GPU16f, Unknown}, {kPixelFormat_uyvy, UYVY8},     {kPixelFormat_uyv7, UYVY8},
    {kPixelFormat_yuy2, YUYV8},     {kPixelFormat_yuy3, YUYV8},     {kPixelFormat_v210, V210},
    {kPixelFormat_v211, V210},      {kPixelFormat_UYvy, UYVY32F},   {kPixelFormat_UYv7, UYVY32F},
    {kPixelFormat_Y210, YUYV10},    {kPixelFormat_sv22, P216},      {kPixelFormat_vuya, VUYA8},
    {kPixelFormat_VUYA, VUYA8},     {kPixelFormat_vuyp, VUYA8},     {kPixelFormat_vup7, VUYA8},
    {kPixelFormat_vuyx, VUYA8},     {kPixelFormat_vux7, VUYA8},     {kPixelFormat_Vuya, VUYA16},
    {kPixelFormat_Vuyp, VUYA16},    {kPixelFormat_y416, AYUV16},    {kPixelFormat_y417, AYUV16},
    {kPixelFormat_x416, AYUV16},    {kPixelFormat_x417, AYUV16},    {kPixelFormat_VUya, VUYA32F},
    {kPixelFormat_vUYa, VUYA32F},   {kPixelFormat_VUp7, VUYA32F},   {kPixelFormat_VUyx, VUYA32F},
    {kPixelFormat_VUx7, VUYA32F},   {kPixelFormat_nvi1, NV12},      {kPixelFormat_nv11, NV12},
    {kPixelFormat_nvi3, NV12},      {kPixelFormat_nv13, NV12},      {kPixelFormat_nvi0, NV12},
    {kPixelFormat_nv10, NV12},      {kPixelFormat_nvi2, NV12},      {kPixelFormat_nv12, NV12},
    {kPixelFormat_p0i0, P010},      {kPixelFormat_p010, P010},      {kPixelFormat_P0i0, P010},
    {kPixelFormat_P010, P010},      {kPixelFormat_POi0, P010},      {kPixelFormat_PO10, P010},
    {kPixelFormat_p0if, P010},      {kPixelFormat_p01f, P010},      {kPixelFormat_P0if, P010},
    {kPixelFormat_P01f, P010},      {kPixelFormat_POif, P010},      {kPixelFormat_PO1f, P010},
    {kPixelFormat_Yvi7, YV12},      {Undescribed("@PRB"), Unknown}, {Undescribed("@CFH"), Unknown},
    {Undescribed("@CFY"), Unknown}, {Undescribed("@cv8"), Unknown},
});

// A row of a format's first plane: so many bytes for so many pixels, rounded up to whole groups.
struct RowGroup {
    // 0 marks a layout without a known size; it has to be tested before dividing by it.
    int32_t pixels;
    int32_t bytes;
};

// Packed formats use the smallest group that holds whole pixels, so 4:2:2 counts in pairs. The
// planar layouts use 128 bytes, which yields the row padding: 128 samples of 8 bits or 64 of 16
// bits. For V210 a group is 48 pixels, so 1920 pixels are 40 groups or 5120 bytes.
constexpr RowGroup GetRowGroup(SampleLayout layout) {
    switch (layout) {
    case BGRA8:
    case ARGB8:
    case VUYA8:
    case RGB10:
        return {1, 4};
    case BGRA15:
    case ARGB15:
    case BGRA16:
    case VUYA16:
    case AYUV16:
        return {1, 8};
    case BGRA32F:
    case VUYA32F:
        return {1, 16};
    case UYVY8:
    case YUYV8:
        return {2, 4};
    case YUYV10:
        return {2, 8};
    case UYVY32F:
        return {2, 16};
    case V210:
        return {48, 128};
    case NV12:
    case YV12:
        return {128, 128};
    case P010:
    case P216:
        return {64, 128};
    case Unknown:
        break;
    }
    return {0, 0};
}

// Custom and other formats are searched apart, so that a custom code is never given as the name of
// an ordinary format, nor the other way round. Without a match the answer is the code of a default
// PixelFormat, 'badf'.
uint32_t FindCode(PixelFormatProperties properties, bool custom) {
    for (const PixelFormatEntry& entry : kFormats)
        if (entry.format.IsCustom() == custom && entry.format.properties == properties)
            return entry.format.code;
    return PixelFormat().code;
}

} // namespace

std::span<const PixelFormatEntry> ListPixelFormats() {
    return kFormats;
}

// Code and properties must both match: 'bgra' with other properties is Unknown, and so has no
// size.
SampleLayout GetSampleLayout(const PixelFormat& format) {
    const auto entry = std::ranges::find(kFormats, format, &PixelFormatEntry::format);
    return entry == kFormats.end() ? Unknown : entry->layout;
}

PixelFormatProperties LookupPropertiesForName(uint32_t code) {
    for (const PixelFormatEntry& entry : kFormats)
        if (entry.format.code == code)
            return entry.format.properties;
    // Code 0 is the counterpart of GuessNameForProperties, which answers 0 for undescribed
    // properties.
    return code == 0 ? kUndescribedProperties : kNoFormatProperties;
}

uint32_t GuessNameForProperties(PixelFormatProperties properties) {
    return properties == kUndescribedProperties ? 0 : FindCode(properties, false);
}

uint32_t FindCustomPixelFormatByProperties(PixelFormatProperties properties) {
    // Undescribed formats all have the same word: it names none of them.
    return properties == kUndescribedProperties ? PixelFormat().code : FindCode(properties, true);
}

uint32_t GetBytesPerPixel(const PixelFormat& format) {
    // Depth() yields three bits, so eight entries cover every index. The last two values name no
    // depth and count as 0 bits.
    constexpr std::array<uint32_t, 8> kDepths{8, 10, 16, 16, 24, 32, 0, 0};
    const uint32_t planes = format.properties & 0x600000;
    const uint32_t packing = format.properties & 0x700;
    const uint32_t chroma = format.properties & 0x1800;
    const bool described = format.IsDescribed();
    const uint32_t depth = described ? kDepths[uint32_t(format.Depth())] : 0;

    // The depth is 0 for formats that aren't described, so this gives 0 for them.
    if (planes == 0x400000)
        return depth / 8;
    if (described && chroma == 0) {
        if (planes == 0x200000)
            return depth / 8;
        // Any value in the alpha bits, filler included, means four samples a pixel: 4 * 8 / 8 = 4
        // for 'bgra', 16 for 'BGra'.
        if (packing != 0)
            return 4 * depth / 8;
    }
    if (described && chroma == 0x800) {
        if (format.IsYCbCr() && planes == 0x200000)
            return 2;
        // With 10 bits only the packing tells the two kinds apart: 'Y210' keeps each sample in 16
        // bits, thus 4 bytes a pixel, while 'v210' has no whole number.
        if (depth == 10)
            return packing == 0x300 ? 4 : 0;
        // Two pixels share their chroma, which makes two samples a pixel on average.
        return 2 * depth / 8;
    }
    // Three samples of 10 bits fill one 32-bit word, as in 'RGB1'. 10-bit 4:2:0 formats such as
    // 'p010' end here as well and also get 4.
    if (depth == 10)
        return 4;
    // Three samples without a fourth. What is left, such as 8-bit 4:2:0, gets 0.
    return described && chroma == 0 ? 3 * depth / 8 : 0;
}

int32_t UncompressedPixelFormatRowBytes(const PixelFormat& format, int32_t width) {
    const RowGroup group = GetRowGroup(GetSampleLayout(format));
    if (group.pixels == 0 || width < 1)
        return 0;
    // In 64 bits neither the rounding up nor the product can overflow. 47 pixels of 'uyvy' are 24
    // pairs, thus 96 bytes.
    const int64_t bytes = (int64_t(width) + group.pixels - 1) / group.pixels * group.bytes;
    return bytes <= std::numeric_limits<int32_t>::max() ? int32_t(bytes) : 0;
}

size_t PixelFormatSize(const PixelFormat& format, int32_t width, int32_t height) {
    if (height < 1)
        return 0;
    // Below 2^31 each, so that three times the product still fits.
    const size_t rowBytes = size_t(UncompressedPixelFormatRowBytes(format, width));
    const size_t luma = rowBytes * size_t(height);
    // An odd height still needs a row of chroma for its last luma row: 5 rows have 3.
    const size_t chromaRows = (size_t(height) + 1) / 2;
    switch (GetSampleLayout(format)) {
    case NV12:
    case P010:
    case YV12: // two planes with half the row bytes
        return luma + rowBytes * chromaRows;
    case P216:
        return 2 * luma;
    default:
        return luma;
    }
}

std::ostream& operator<<(std::ostream& stream, const PixelFormat& format) {
    constexpr char kHex[] = "0123456789ABCDEF";
    stream << '\'';
    for (int shift = 0; shift < 32; shift += 8) {
        // The lowest byte comes first, as FourCharacterCode packs it. Bytes outside printable
        // ASCII become question marks.
        const unsigned char character = (unsigned char)(format.code >> shift);
        stream << (character >= 0x20 && character < 0x7F ? char(character) : '?');
    }
    stream << "' 0x";
    int digits = 1;
    // Starting at one digit makes 0 print as 0x0. The limit of 8 is tested first, since shifting a
    // 32-bit value by 32 is undefined.
    while (digits < 8 && format.properties >> (4 * digits))
        ++digits;
    while (digits-- > 0)
        stream << kHex[format.properties >> (4 * digits) & 15];
    return stream;
}

} // namespace quonmediatypes
