// What the samples of a frame are and how they lie in memory.
#pragma once

#include "quoncore/Export.h"

#include <compare>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <span>

namespace quonmediatypes {

// The first character lies in the lowest byte.
constexpr uint32_t FourCharacterCode(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) | uint32_t(uint8_t(text[1])) << 8 |
           uint32_t(uint8_t(text[2])) << 16 | uint32_t(uint8_t(text[3])) << 24;
}

enum class SampleDepth : uint32_t {
    Bits8 = 0,
    Bits10 = 1,
    Word = 2,   // RGB: white is 32768; Y'CbCr: 16 bits
    Bits16 = 3, // with floating point: half
    Bits24 = 4,
    Bits32 = 5
};
enum class YCbCrMatrix : uint32_t { BT601 = 0, BT709 = 1, Rec2020 = 2, Rec2020PQ = 3 };
enum class AlphaType : uint32_t { None = 0, Straight = 1, Premultiplied = 2, Filler = 3 };
enum class ChromaSampling : uint32_t { Full = 0, Half422 = 1, Quarter420 = 3 };

using PixelFormatProperties = uint32_t;

// The properties word of no format, and of a format that only its maker knows.
inline constexpr PixelFormatProperties kNoFormatProperties = 0x78000;
inline constexpr PixelFormatProperties kUndescribedProperties = 0x178000;

// Two formats are the same only when code and properties are.
struct PixelFormat {
    uint32_t code = FourCharacterCode("badf");
    PixelFormatProperties properties = kNoFormatProperties;

    friend constexpr auto operator<=>(const PixelFormat&, const PixelFormat&) = default;

    constexpr bool IsDescribed() const { return (properties & 0x180000) == 0x80000; }
    constexpr bool IsYCbCr() const { return properties & 1; }
    constexpr bool IsFloat() const { return properties & 0x10; }
    constexpr bool IsVideoRange() const { return properties & 0x80; }
    constexpr bool IsLinearLight() const { return properties & 0x4000; }
    constexpr SampleDepth Depth() const { return SampleDepth(properties >> 1 & 7); }
    constexpr YCbCrMatrix Matrix() const { return YCbCrMatrix(properties >> 5 & 3); }
    constexpr ChromaSampling Chroma() const { return ChromaSampling(properties >> 11 & 3); }
    // Of formats with full chroma; the bits mean something else in the others.
    constexpr AlphaType Alpha() const { return AlphaType(properties >> 8 & 7); }
    constexpr bool HasAlpha() const {
        return IsDescribed() && Chroma() == ChromaSampling::Full && Alpha() != AlphaType::None &&
               Alpha() != AlphaType::Filler;
    }
    // Chroma in planes of its own.
    constexpr bool IsPlanar() const { return (properties & 0x78000) || (properties & 0x600000); }
    // A custom format belongs to its maker: no size is known and no conversion touches it.
    constexpr bool IsCustom() const { return (code & 0xFF) == '@' || (code & 0xFF) == '_'; }
    // Packed formats with four samples a pixel store the bottom row first, all others the top row.
    constexpr bool IsBottomRowFirst() const {
        return IsDescribed() && !IsPlanar() && Chroma() == ChromaSampling::Full &&
               Alpha() != AlphaType::None;
    }
};
static_assert(sizeof(PixelFormat) == 8);

// The samples in memory. Formats of one layout differ in matrix, range and meaning of the fourth
// sample. Words are little-endian where nothing else is said.
enum class SampleLayout : uint8_t {
    Unknown,
    BGRA8,
    ARGB8,
    BGRA15, // 16-bit words, white 32768
    ARGB15,
    BGRA16,
    BGRA32F,
    RGB10, // one big-endian word: R, G, B of 10 bits, 2 spare bits
    VUYA8,
    VUYA16,
    AYUV16,
    VUYA32F,
    UYVY8,
    YUYV8,
    UYVY32F,
    YUYV10, // high 10 bits of 16
    V210,
    NV12, // Y plane, UV plane with half the rows
    P010, // the same with the high 10 bits of 16
    P216, // Y plane, UV plane with all rows, 16 bits
    YV12, // planes Y, V, U
};

struct PixelFormatEntry {
    PixelFormat format;
    SampleLayout layout;
};

// Every format with a name.
QUON_API std::span<const PixelFormatEntry> ListPixelFormats();
QUON_API SampleLayout GetSampleLayout(const PixelFormat& format); // Unknown for custom formats

// 0x78000 when unknown.
QUON_API PixelFormatProperties LookupPropertiesForName(uint32_t code);
// The first code with these properties: 0 for undescribed ones, 'badf' when there is none.
QUON_API uint32_t GuessNameForProperties(PixelFormatProperties properties);
QUON_API uint32_t FindCustomPixelFormatByProperties(PixelFormatProperties properties);

// Bytes of one pixel of a packed format; 0 when that isn't a whole number, as for v210.
QUON_API uint32_t GetBytesPerPixel(const PixelFormat& format);

// Memory of a frame. Packed rows have no padding. The luma rows of planar formats are padded to 128
// bytes; chroma follows. All answer 0 for custom formats, sizes below 1 and sizes that overflow.
QUON_API int32_t UncompressedPixelFormatRowBytes(const PixelFormat& format, int32_t width);
QUON_API size_t PixelFormatSize(const PixelFormat& format, int32_t width, int32_t height);

// 'bgra' 0x80120
QUON_API std::ostream& operator<<(std::ostream& stream, const PixelFormat& format);

// RGB, 8 bits
inline constexpr PixelFormat kPixelFormat_bgra{FourCharacterCode("bgra"), 0x80120};
inline constexpr PixelFormat kPixelFormat_bgrp{FourCharacterCode("bgrp"), 0x80220};
inline constexpr PixelFormat kPixelFormat_bgrx{FourCharacterCode("bgrx"), 0x80320};
inline constexpr PixelFormat kPixelFormat_argb{FourCharacterCode("argb"), 0x82120};
inline constexpr PixelFormat kPixelFormat_xrgb{FourCharacterCode("xrgb"), 0x82320};

// RGB, 16-bit words with white at 32768
inline constexpr PixelFormat kPixelFormat_Bgra{FourCharacterCode("Bgra"), 0x80124};
inline constexpr PixelFormat kPixelFormat_Bgrp{FourCharacterCode("Bgrp"), 0x80224};
inline constexpr PixelFormat kPixelFormat_Bgrx{FourCharacterCode("Bgrx"), 0x80324};
inline constexpr PixelFormat kPixelFormat_Argb{FourCharacterCode("Argb"), 0x82124};
inline constexpr PixelFormat kPixelFormat_Xrgb{FourCharacterCode("Xrgb"), 0x82324};

// RGB, 16 and 10 bits
inline constexpr PixelFormat kPixelFormat_BgrA{FourCharacterCode("BgrA"), 0x80126};
inline constexpr PixelFormat kPixelFormat_BgrX{FourCharacterCode("BgrX"), 0x80326};
inline constexpr PixelFormat kPixelFormat_RGB1{FourCharacterCode("RGB1"), 0x80022};

// RGB, floating point
inline constexpr PixelFormat kPixelFormat_BGra{FourCharacterCode("BGra"), 0x8013A};
inline constexpr PixelFormat kPixelFormat_BGrp{FourCharacterCode("BGrp"), 0x8023A};
inline constexpr PixelFormat kPixelFormat_BGrx{FourCharacterCode("BGrx"), 0x8033A};
inline constexpr PixelFormat kPixelFormat_BGxL{FourCharacterCode("BGxL"), 0x8433A}; // linear light

// RGB, only in GPU memory: 32-bit and half float
inline constexpr PixelFormat kPixelFormat_GPU32f{FourCharacterCode("@CDA"), 0x8011A};
inline constexpr PixelFormat kPixelFormat_GPU16f{FourCharacterCode("@CDa"), 0x80116};

// Y'CbCr 4:2:2. Of each pair the first is BT.601, the second BT.709.
inline constexpr PixelFormat kPixelFormat_uyvy{FourCharacterCode("uyvy"), 0x80881};
inline constexpr PixelFormat kPixelFormat_uyv7{FourCharacterCode("uyv7"), 0x808A1};
inline constexpr PixelFormat kPixelFormat_yuy2{FourCharacterCode("yuy2"), 0x82881};
inline constexpr PixelFormat kPixelFormat_yuy3{FourCharacterCode("yuy3"), 0x828A1};
inline constexpr PixelFormat kPixelFormat_v210{FourCharacterCode("v210"), 0x80883};
inline constexpr PixelFormat kPixelFormat_v211{FourCharacterCode("v211"), 0x808A3};
inline constexpr PixelFormat kPixelFormat_UYvy{FourCharacterCode("UYvy"), 0x8089B};
inline constexpr PixelFormat kPixelFormat_UYv7{FourCharacterCode("UYv7"), 0x808BB};
inline constexpr PixelFormat kPixelFormat_Y210{FourCharacterCode("Y210"), 0x80BA3};
inline constexpr PixelFormat kPixelFormat_sv22{FourCharacterCode("sv22"), 0x280BA7};

// Y'CbCr 4:4:4 with a fourth sample
inline constexpr PixelFormat kPixelFormat_vuya{FourCharacterCode("vuya"), 0x80181};
inline constexpr PixelFormat kPixelFormat_VUYA{FourCharacterCode("VUYA"), 0x801A1};
inline constexpr PixelFormat kPixelFormat_vuyp{FourCharacterCode("vuyp"), 0x80281};
inline constexpr PixelFormat kPixelFormat_vup7{FourCharacterCode("vup7"), 0x802A1};
inline constexpr PixelFormat kPixelFormat_vuyx{FourCharacterCode("vuyx"), 0x80381};
inline constexpr PixelFormat kPixelFormat_vux7{FourCharacterCode("vux7"), 0x803A1};
inline constexpr PixelFormat kPixelFormat_Vuya{FourCharacterCode("Vuya"), 0x80185};
inline constexpr PixelFormat kPixelFormat_Vuyp{FourCharacterCode("Vuyp"), 0x80285};
inline constexpr PixelFormat kPixelFormat_y416{FourCharacterCode("y416"), 0x80187};
inline constexpr PixelFormat kPixelFormat_y417{FourCharacterCode("y417"), 0x801A7};
inline constexpr PixelFormat kPixelFormat_x416{FourCharacterCode("x416"), 0x80387};
inline constexpr PixelFormat kPixelFormat_x417{FourCharacterCode("x417"), 0x803A7};
inline constexpr PixelFormat kPixelFormat_VUya{FourCharacterCode("VUya"), 0x8019B};
inline constexpr PixelFormat kPixelFormat_vUYa{FourCharacterCode("vUYa"), 0x801BB};
inline constexpr PixelFormat kPixelFormat_VUp7{FourCharacterCode("VUp7"), 0x802BB};
inline constexpr PixelFormat kPixelFormat_VUyx{FourCharacterCode("VUyx"), 0x8039B};
inline constexpr PixelFormat kPixelFormat_VUx7{FourCharacterCode("VUx7"), 0x803BB};

// Y'CbCr 4:2:0 in planes; an i in the name stands for interlaced chroma.
inline constexpr PixelFormat kPixelFormat_nvi1{FourCharacterCode("nvi1"), 0xE9801};
inline constexpr PixelFormat kPixelFormat_nv11{FourCharacterCode("nv11"), 0xF1801};
inline constexpr PixelFormat kPixelFormat_nvi3{FourCharacterCode("nvi3"), 0xE9881};
inline constexpr PixelFormat kPixelFormat_nv13{FourCharacterCode("nv13"), 0xF1881};
inline constexpr PixelFormat kPixelFormat_nvi0{FourCharacterCode("nvi0"), 0xE9821};
inline constexpr PixelFormat kPixelFormat_nv10{FourCharacterCode("nv10"), 0xF1821};
inline constexpr PixelFormat kPixelFormat_nvi2{FourCharacterCode("nvi2"), 0xE98A1};
inline constexpr PixelFormat kPixelFormat_nv12{FourCharacterCode("nv12"), 0xF18A1};
inline constexpr PixelFormat kPixelFormat_p0i0{FourCharacterCode("p0i0"), 0xE98A3};
inline constexpr PixelFormat kPixelFormat_p010{FourCharacterCode("p010"), 0xF18A3};
inline constexpr PixelFormat kPixelFormat_P0i0{FourCharacterCode("P0i0"), 0xE98C3};
inline constexpr PixelFormat kPixelFormat_P010{FourCharacterCode("P010"), 0xF18C3};
inline constexpr PixelFormat kPixelFormat_POi0{FourCharacterCode("POi0"), 0xE98E3};
inline constexpr PixelFormat kPixelFormat_PO10{FourCharacterCode("PO10"), 0xF18E3};
inline constexpr PixelFormat kPixelFormat_p0if{FourCharacterCode("p0if"), 0xE9823};
inline constexpr PixelFormat kPixelFormat_p01f{FourCharacterCode("p01f"), 0xF1823};
inline constexpr PixelFormat kPixelFormat_P0if{FourCharacterCode("P0if"), 0xE9843};
inline constexpr PixelFormat kPixelFormat_P01f{FourCharacterCode("P01f"), 0xF1843};
inline constexpr PixelFormat kPixelFormat_POif{FourCharacterCode("POif"), 0xE9863};
inline constexpr PixelFormat kPixelFormat_PO1f{FourCharacterCode("PO1f"), 0xF1863};
inline constexpr PixelFormat kPixelFormat_Yvi7{FourCharacterCode("Yvi7"), 0xD98A1};

} // namespace quonmediatypes
