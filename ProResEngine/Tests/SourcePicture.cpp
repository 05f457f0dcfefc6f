/*
 * Makes test pictures in many pixel formats from one formula for color and one for alpha, so that
 * pictures in different formats show the same content. Fill asks for the color at each position
 * and PutPixel encodes it in the layout of the format; MakeNoise skips both and fills the bytes at
 * random. PictureSample and PictureAlpha evaluate the same formulas again and give the 12-bit
 * values a test can compare with. Both sides must keep using the same formulas, and PictureSample
 * needs the size and matrix the picture was made with.
 */
#include "SourcePicture.h"

#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <random>

using namespace ProResPixelFormat;

namespace {

struct Color {
    double r, g, b;   // 0 to 1
    double y, cb, cr; // 0 to 1, chroma -0.5 to 0.5
};

// The weights are those of BT.709 for 1, BT.2020 for 9 and BT.601 for anything else. The divisors
// bring chroma to -0.5 to 0.5: for pure blue, y equals kb, and (1 - kb) / (2 - 2 * kb) is 0.5.
Color FromRgb(double r, double g, double b, uint32_t matrixCoefficients) {
    const double kr = matrixCoefficients == 1 ? 0.2126 : matrixCoefficients == 9 ? 0.2627 : 0.299;
    const double kb = matrixCoefficients == 1 ? 0.0722 : matrixCoefficients == 9 ? 0.0593 : 0.114;
    const double y = kr * r + (1 - kr - kb) * g + kb * b;
    return {r, g, b, y, (b - y) / (2 - 2 * kb), (r - y) / (2 - 2 * kr)};
}

Color ColorAt(uint32_t x, uint32_t y, uint32_t width, uint32_t height,
              uint32_t matrixCoefficients) {
    // With u and v below 1, red stays within 0.1 to 0.9, green within 0.2 to 0.8 and blue within
    // 0.2 to 0.9, so no format has to clip. Positions are relative to the size, so a picture of
    // another size is scaled, not cropped.
    const double u = double(x) / width, v = double(y) / height;
    return FromRgb(0.1 + 0.8 * u, 0.5 + 0.3 * std::sin(5 * u + 3 * v), 0.9 - 0.7 * v * v,
                   matrixCoefficients);
}

// Runs of every length, small and large steps, in 16 bits.
uint32_t AlphaAt(uint32_t x, uint32_t y) {
    // The step changes every 37 columns and every 5 rows. Three of seven steps are opaque, one is
    // noise from the upper half of a product that wraps at 32 bits, and the others begin at 36000,
    // 45000 or 54000 and rise by 1 every three pixels.
    const uint32_t step = (x / 37 + y / 5) % 7;
    return step < 3    ? 65535
           : step == 3 ? (x * 2654435761u + y * 40503u) >> 16
                       : step * 9000 + x / 3;
}

// Nothing is clamped here, so the callers have to stay within 0 to 255; Luma8 ends at 235 and
// Chroma8 at 240.
uint8_t Code8(double full) {
    return uint8_t(std::lround(full));
}
double Luma8(const Color& c) {
    return 16 + 219 * c.y;
}
double Chroma8(double chroma) {
    return 128 + 224 * chroma;
}

void Put16Little(uint8_t* to, double value) {
    const uint32_t code = uint32_t(std::lround(value));
    to[0] = uint8_t(code);
    to[1] = uint8_t(code >> 8);
}

void Put16Big(uint8_t* to, double value) {
    const uint32_t code = uint32_t(std::lround(value));
    to[0] = uint8_t(code >> 8);
    to[1] = uint8_t(code);
}

void Put32(uint8_t* to, uint32_t word, bool bigEndian) {
    for (int i = 0; i < 4; ++i)
        to[i] = uint8_t(word >> 8 * (bigEndian ? 3 - i : i));
}

// `row` is the start of the row; the packed layouts take their chroma from the even pixels.
void PutPixel(uint32_t pixelFormat, uint8_t* row, uint32_t x, const Color& c, uint32_t alpha) {
    // An even pixel carries Cb and an odd one Cr. This works because Fill passes the chroma of the
    // pair's first pixel for both.
    const double chroma = x % 2 ? c.cr : c.cb;
    const auto ten = [](double value) { return uint32_t(std::lround(1023 * value)); };
    uint8_t* pixel = row + size_t(x) * Find(pixelFormat)->bytesPerPixel;
    const auto put4 = [pixel](uint8_t a, uint8_t b, uint8_t d, uint8_t e) {
        pixel[0] = a, pixel[1] = b, pixel[2] = d, pixel[3] = e;
    };
    const uint8_t y8 = Code8(Luma8(c)), cb8 = Code8(Chroma8(c.cb)), cr8 = Code8(Chroma8(c.cr));
    const uint8_t alpha8 = uint8_t(alpha >> 8);

    switch (pixelFormat) {
    case k2vuy:
        pixel[0] = Code8(Chroma8(chroma)), pixel[1] = y8;
        break;
    case kYuvs:
        pixel[0] = y8, pixel[1] = Code8(Chroma8(chroma));
        break;
    case kV216:
        Put16Little(pixel, 256 * Chroma8(chroma));
        Put16Little(pixel + 2, 256 * Luma8(c));
        break;
    // Six pixels share 16 bytes, as 12 samples with three in each word. For x = 8 the group starts
    // at byte 16 and the indices are 4 and 5, so both samples go into the word at byte 20, shifted
    // by 10 and 20.
    case kV210: {
        const uint32_t samples[] = {uint32_t(std::lround(4 * Chroma8(chroma))),
                                    uint32_t(std::lround(4 * Luma8(c)))};
        for (uint32_t i = 0; i < 2; ++i) {
            const uint32_t index = x % 6 * 2 + i;
            uint8_t* word = row + x / 6 * 16 + index / 3 * 4;
            uint32_t bits;
            std::memcpy(&bits, word, 4);
            // Samples are added to what the word already holds, so the row must be 0 at the start,
            // as Allocate leaves it.
            bits |= samples[i] << 10 * (index % 3);
            std::memcpy(word, &bits, 4);
        }
        break;
    }
    case kV408:
        put4(cb8, y8, cr8, alpha8);
        break;
    case kY408:
        put4(alpha8, y8, cb8, cr8);
        break;
    case kR408:
        // This layout stores luma without the offset of 16, so black is 0.
        put4(alpha8, uint8_t(y8 - 16), cb8, cr8);
        break;
    case kArgb8:
        put4(alpha8, Code8(255 * c.r), Code8(255 * c.g), Code8(255 * c.b));
        break;
    case kY416:
        Put16Little(pixel, alpha);
        Put16Little(pixel + 2, 256 * Luma8(c));
        Put16Little(pixel + 4, 256 * Chroma8(c.cb));
        Put16Little(pixel + 6, 256 * Chroma8(c.cr));
        break;
    case kR4fl: {
        // Luma has no offset here either, so white is 219 / 255, while chroma keeps its centre at
        // 128 / 255.
        const float values[] = {float(alpha / 65535.0), float(c.y * 219 / 255),
                                float(Chroma8(c.cb) / 255), float(Chroma8(c.cr) / 255)};
        std::memcpy(pixel, values, sizeof(values));
        break;
    }
    case kB64a:
    case kB64v: {
        // kB64a uses the full 16 bits. kB64v has video range, the 8-bit 16 and 219 times 256, and
        // ends at 60160.
        const double black = pixelFormat == kB64a ? 0 : 4096;
        const double range = pixelFormat == kB64a ? 65535 : 56064;
        Put16Big(pixel, alpha);
        Put16Big(pixel + 2, black + range * c.r);
        Put16Big(pixel + 4, black + range * c.g);
        Put16Big(pixel + 6, black + range * c.b);
        break;
    }
    case kR10k:
    case kN302:
        Put32(pixel, ten(c.r) << 22 | ten(c.g) << 12 | ten(c.b) << 2, pixelFormat == kR10k);
        break;
    case kR210:
        Put32(pixel, ten(c.r) << 20 | ten(c.g) << 10 | ten(c.b), true);
        break;
    }
}

SourcePicture Allocate(uint32_t pixelFormat, uint32_t width, uint32_t height) {
    const int64_t rowBytes = MinRowBytes(pixelFormat, width);
    SourcePicture picture;
    // The new bytes are 0. The frame points into them, so they must not be resized once it is set.
    picture.bytes.resize(size_t(rowBytes) * height);
    picture.frame = {picture.bytes.data(), int32_t(rowBytes), pixelFormat, width, height};
    return picture;
}

// The packed layouts hold whole pairs, each with the chroma of its first pixel.
template<typename ColorOf>
SourcePicture Fill(uint32_t pixelFormat, uint32_t width, uint32_t height, ColorOf colorOf) {
    SourcePicture picture = Allocate(pixelFormat, width, height);
    const bool isPacked = Is422(pixelFormat);
    for (uint32_t y = 0; y < height; ++y) {
        uint8_t* row = picture.bytes.data() + ptrdiff_t(y) * picture.frame.rowBytes;
        // An odd width of a packed layout gets one more pixel, so that its last pair has a Cr too.
        for (uint32_t x = 0; x < (isPacked ? (width + 1) / 2 * 2 : width); ++x) {
            Color color = colorOf(isPacked ? x / 2 * 2 : x, y);
            // Chroma comes from the first pixel of the pair, without averaging, but each pixel
            // keeps its own luma.
            color.y = colorOf(x, y).y;
            PutPixel(pixelFormat, row, x, color, AlphaAt(x, y));
        }
    }
    return picture;
}

} // namespace

SourcePicture MakePicture(uint32_t pixelFormat, uint32_t width, uint32_t height,
                          uint32_t matrixCoefficients) {
    return Fill(pixelFormat, width, height, [=](uint32_t x, uint32_t y) {
        return ColorAt(x, y, width, height, matrixCoefficients);
    });
}

SourcePicture MakeRed(uint32_t pixelFormat, uint32_t width, uint32_t height) {
    // Matrix 6 selects the BT.601 weights, which give luma 81, Cb 90 and Cr 240 in 8 bits.
    return Fill(pixelFormat, width, height, [](uint32_t, uint32_t) { return FromRgb(1, 0, 0, 6); });
}

SourcePicture MakeNoise(uint32_t pixelFormat, uint32_t width, uint32_t height, uint32_t seed) {
    SourcePicture picture = Allocate(pixelFormat, width, height);
    std::mt19937 random(seed);
    for (uint8_t& byte : picture.bytes)
        byte = uint8_t(random());
    return picture;
}

double PictureSample(uint32_t plane, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                     uint32_t matrixCoefficients) {
    const Color c = ColorAt(x, y, width, height, matrixCoefficients);
    // The result is the 8-bit scale times 16 and is not rounded, so it differs from the stored
    // picture by that picture's own rounding.
    return 16 * (plane == 0 ? Luma8(c) : Chroma8(plane == 1 ? c.cb : c.cr));
}

uint32_t PictureAlpha(uint32_t pixelFormat, uint32_t x, uint32_t y) {
    const uint32_t alpha = AlphaAt(x, y);
    uint32_t alpha8 = alpha >> 8;
    switch (pixelFormat) {
    case kV408:
        // kV408 alpha has video range: 16 and below become 0, and 235 and above become 255.
        alpha8 = uint32_t(std::lround(255 / 219.0 * std::clamp(int(alpha8) - 16, 0, 219)));
        [[fallthrough]];
    case kArgb8:
    case kR408:
    case kY408:
        // Repeating the upper bits below fills the 12-bit range: 255 becomes 4095 and 128 becomes
        // 2056.
        return alpha8 << 4 | alpha8 >> 4;
    default:
        return alpha >> 4;
    }
}
