// The source layouts by their codes, and what the frame header calls them.
#pragma once

#include <cstdint>

constexpr uint32_t FourCharCode(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 |
           uint32_t(uint8_t(text[2])) << 8 | uint32_t(uint8_t(text[3]));
}

namespace ProResPixelFormat {

inline constexpr uint32_t k2vuy = FourCharCode("2vuy");
inline constexpr uint32_t kYuvs = FourCharCode("yuvs");
inline constexpr uint32_t kV210 = FourCharCode("v210");
inline constexpr uint32_t kV216 = FourCharCode("v216");
inline constexpr uint32_t kW216 = FourCharCode("w216"); // "v216" with 10 bits a sample
inline constexpr uint32_t kW210 = FourCharCode("w210"); // its samples at the low end of the words
inline constexpr uint32_t kR408 = FourCharCode("r408");
inline constexpr uint32_t kV408 = FourCharCode("v408");
inline constexpr uint32_t kY408 = FourCharCode("y408");
inline constexpr uint32_t kY416 = FourCharCode("y416");
inline constexpr uint32_t kR4fl = FourCharCode("r4fl");
inline constexpr uint32_t kArgb8 = 32;
inline constexpr uint32_t kBGRA = FourCharCode("BGRA");
inline constexpr uint32_t kB64a = FourCharCode("b64a");
inline constexpr uint32_t kB64v = FourCharCode("b64v");
inline constexpr uint32_t kR10k = FourCharCode("R10k");
inline constexpr uint32_t kR210 = FourCharCode("r210");
inline constexpr uint32_t kL302 = FourCharCode("l302");
inline constexpr uint32_t kN302 = FourCharCode("n302");

struct Description {
    uint32_t format;
    uint8_t headerCode;    // the frame header's record of the source layout; 0: none
    uint8_t bytesPerPixel; // 0: not addressable by pixel
    bool is422;
};

inline constexpr Description kDescriptions[] = {
    {k2vuy, 1, 2, true},   {kYuvs, 1, 2, true},   {kV210, 2, 0, true},   {kV216, 3, 4, true},
    {kR408, 4, 4, false},  {kV408, 5, 4, false},  {kR4fl, 6, 16, false}, {kArgb8, 7, 4, false},
    {kBGRA, 8, 4, false},  {kN302, 9, 4, false},  {kL302, 9, 4, false},  {kB64a, 10, 8, false},
    {kR10k, 11, 4, false}, {kB64v, 12, 8, false}, {kY408, 13, 4, false}, {kY416, 14, 8, false},
    {kR210, 15, 4, false}, {kW216, 0, 4, true},   {kW210, 0, 4, true},
};

// Null for a layout the engine doesn't know.
constexpr const Description* Find(uint32_t format) {
    for (const Description& description : kDescriptions)
        if (description.format == format)
            return &description;
    return nullptr;
}

// The first layout with this header code; 0 when there is none.
constexpr uint32_t FromHeaderCode(uint32_t code) {
    for (const Description& description : kDescriptions)
        if (code != 0 && description.headerCode == code)
            return description.format;
    return 0;
}

constexpr bool Is422(uint32_t format) {
    const Description* description = Find(format);
    return description && description->is422;
}

// What a row takes at least; 0 for an unknown layout. The 4:2:2 layouts end with a whole pair of
// pixels, "v210" with a whole group of six.
constexpr int64_t MinRowBytes(uint32_t format, uint32_t width) {
    if (format == kV210)
        return (int64_t{width} + 5) / 6 * 16;
    const Description* description = Find(format);
    if (!description)
        return 0;
    const int64_t pixels = description->is422 ? (int64_t{width} + 1) / 2 * 2 : width;
    return pixels * description->bytesPerPixel;
}

} // namespace ProResPixelFormat
