// RGB pixels read and converted one by one, in the same single-precision steps as the kernels.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

struct ReferenceRgb {
    float red;
    float green;
    float blue;
};

// `range` is the distance from black to white in the units that `pixelAt` returns, and the matrix
// divides by it. For b64v it is 60160 - 4096 = 56064, because its reader subtracts black first.
struct ReferenceLayout {
    const char* name;
    int32_t bytesPerPixel;
    double range;
    ReferenceRgb (*pixelAt)(const uint8_t* row, int32_t column);
};

// Drops the unused low bits first, so that blue ends at bit 0 for either packing. 0xFFC00003 with
// two unused bits becomes 0x3FF00000: red 1023, green and blue 0.
inline ReferenceRgb Rgb10(uint32_t word, int32_t unusedLowBits) {
    word >>= unusedLowBits;
    return {float(word >> 20 & 1023), float(word >> 10 & 1023), float(word & 1023)};
}

inline uint32_t BigEndianWord(const uint8_t* bytes) {
    return uint32_t(bytes[0]) << 24 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 8 | bytes[3];
}

inline uint32_t LittleEndianWord(const uint8_t* bytes) {
    return uint32_t(bytes[3]) << 24 | uint32_t(bytes[2]) << 16 | uint32_t(bytes[1]) << 8 | bytes[0];
}

// Reads big-endian channels and skips the first two bytes, which do not affect the colour. A value
// under `black` gives a negative float; nothing is clamped here.
inline ReferenceRgb Rgb16(const uint8_t* pixel, int32_t black) {
    return {float(pixel[2] * 256 + pixel[3] - black), float(pixel[4] * 256 + pixel[5] - black),
            float(pixel[6] * 256 + pixel[7] - black)};
}

inline constexpr ReferenceLayout kReferenceArgb8 = {
    "ARGB", 4, 255, [](const uint8_t* row, int32_t x) {
        return ReferenceRgb{float(row[4 * x + 1]), float(row[4 * x + 2]), float(row[4 * x + 3])};
    }};
inline constexpr ReferenceLayout kReferenceR10k = {
    "R10k", 4, 1023,
    [](const uint8_t* row, int32_t x) { return Rgb10(BigEndianWord(row + 4 * x), 2); }};
inline constexpr ReferenceLayout kReferenceR210 = {
    "r210", 4, 1023,
    [](const uint8_t* row, int32_t x) { return Rgb10(BigEndianWord(row + 4 * x), 0); }};
inline constexpr ReferenceLayout kReferenceN302 = {
    "n302", 4, 1023,
    [](const uint8_t* row, int32_t x) { return Rgb10(LittleEndianWord(row + 4 * x), 2); }};
inline constexpr ReferenceLayout kReferenceB64a = {
    "b64a", 8, 65535, [](const uint8_t* row, int32_t x) { return Rgb16(row + 8 * x, 0); }};
inline constexpr ReferenceLayout kReferenceB64v = {
    "b64v", 8, 56064, [](const uint8_t* row, int32_t x) { return Rgb16(row + 8 * x, 4096); }};

struct ReferenceYCbCr {
    float y;
    float cb;
    float cr;
};

// `codeScale` is 16 for 12-bit samples and 256 for 16-bit ones.
class ReferenceMatrix {
public:
    // Codes other than 1 and 9 take the third set of weights, so 0 and 6 give the same factors.
    // The arithmetic is in double and is narrowed to float once, by the copy. For ARGB with code 1
    // and scale 16, green's luma factor is 0.7152 * 219 * 16 / 255 = 9.8277.
    ReferenceMatrix(uint32_t code, const ReferenceLayout& layout, double codeScale,
                    double chromaDivisor) {
        const double kr = code == 1 ? 0.2126 : code == 9 ? 0.2627 : 0.299;
        const double kb = code == 1 ? 0.0722 : code == 9 ? 0.0593 : 0.114;
        const double kg = 1 - kr - kb;
        const double sy = 219 * codeScale / layout.range;
        const double sc = 0.5 * 224 * codeScale / layout.range / chromaDivisor;
        const double factors[9] = {kr * sy,
                                   kg * sy,
                                   kb * sy,
                                   -kr / (1 - kb) * sc,
                                   -kg / (1 - kb) * sc,
                                   sc,
                                   sc,
                                   -kg / (1 - kr) * sc,
                                   -kb / (1 - kr) * sc};
        std::copy(factors, factors + 9, mFactors);
    }

    ReferenceYCbCr Apply(const ReferenceRgb& pixel) const {
        const auto sum = [&](const float* factors) {
            // Red and green are added before blue. Float addition is not associative, so another
            // grouping could change the last bit and, near a half, the rounded sample.
            const float redAndGreen = pixel.red * factors[0] + pixel.green * factors[1];
            return redAndGreen + pixel.blue * factors[2];
        };
        return {sum(mFactors), sum(mFactors + 3), sum(mFactors + 6)};
    }

private:
    float mFactors[9];
};

// Half to even, then to the signed 16-bit range.
inline int32_t RoundAndSaturate(float value) {
    // `nearbyint` follows the current rounding mode, so ties go to even only in the default one:
    // 2.5 gives 2 and 3.5 gives 4. The clamp precedes the cast because converting a float beyond
    // int32_t is undefined.
    return int32_t(std::clamp(std::nearbyint(value), -32768.0f, 32767.0f));
}
