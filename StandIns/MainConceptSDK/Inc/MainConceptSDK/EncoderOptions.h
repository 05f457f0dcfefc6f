// What both encoders take beside their settings.
#pragma once

#include <cstdint>

// Ended by an entry with the identifier 0. The pointer of kOptionStatistics is the bufstream that
// OpenStatistics made; both passes need it.
struct mc_option {
    uint32_t id;
    void* value;
};
inline constexpr uint32_t kOptionStatistics = 26;

// Layouts of pictures, as four characters in memory order. Rows may run upwards: the address is the
// top row's, and the step to the next is negative. Planes follow each other at row bytes × height.
constexpr uint32_t PictureCode(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) | uint32_t(uint8_t(text[1])) << 8 |
           uint32_t(uint8_t(text[2])) << 16 | uint32_t(uint8_t(text[3])) << 24;
}
inline constexpr uint32_t kPictureVUYA = PictureCode("VUYA"); // 4:4:4 with alpha, V first
inline constexpr uint32_t kPictureNV12 = PictureCode("NV12");
inline constexpr uint32_t kPictureP010 = PictureCode("P010");
inline constexpr uint32_t kPictureV210 = PictureCode("v210");
// Floats: V, U, Y, alpha. Y has 0 for black and 1 for white, V and U reach from -0.5 to 0.5.
inline constexpr uint32_t kPictureY32F = PictureCode("Y32F");
