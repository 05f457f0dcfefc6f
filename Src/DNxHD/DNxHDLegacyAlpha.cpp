/*
 * Tells by length alone whether alpha lies behind a compressed frame, turns it into opacities and
 * writes these into the host's pixels. FindLegacyAlpha decides which of the two readers fits; both
 * give one float per pixel, which GetDNxHDAlpha takes in the same order. It must get the reduced
 * width and height of that reading, since it walks through width * height values without asking
 * the vector for its size.
 */
#include "DNxHD/DNxHDLegacyAlpha.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <iterator>

namespace Wendrix {

using namespace quonmediatypes;

namespace DNxHD {

LegacyAlpha FindLegacyAlpha(const PixelFormat& format, DNX_CompressionID_t id, size_t frameBytes,
                            size_t sampleBytes, int width, int height) {
    constexpr PixelFormat kTargets[] = {kPixelFormat_VUYA, kPixelFormat_bgra, kPixelFormat_vUYa,
                                        kPixelFormat_BGra};
    if (std::ranges::find(kTargets, format) == std::end(kTargets) || IsRGBFlavor(id))
        return LegacyAlpha::None;
    // Four more bytes may follow, but no other surplus counts: at 1920 x 1080 and 8 bits it has to
    // be 2073600 or 2073604.
    const auto follows = [&](size_t bytes) {
        constexpr size_t kPadding = 4;
        return sampleBytes == frameBytes + bytes || sampleBytes == frameBytes + bytes + kPadding;
    };
    const size_t samples = size_t(width) * size_t(height);
    // Deep ids have 10 bits per alpha sample, so 1920 x 1080 makes 2592000 bytes. The plane is
    // asked for first and wins if a second frame would be just as long.
    if (follows(IsDeepDNxHDFlavor(id) ? samples * 10 / 8 : samples))
        return LegacyAlpha::Plane;
    return follows(frameBytes) ? LegacyAlpha::Frame : LegacyAlpha::None;
}

Opacity ReadAlphaPlane(const uint8_t* plane, int width, int height, int reduction) {
    const int toWidth = width / reduction, toHeight = height / reduction;
    // Averages and scales in one step: with a reduction of 2, four bytes of 255 sum to 1020, and
    // 1020 / (255 * 4) is 1.
    const float scale = 1 / (255.0f * float(reduction * reduction));
    Opacity opacity;
    opacity.reserve(size_t(toWidth) * size_t(toHeight));
    for (int y = 0; y < toHeight; ++y)
        for (int x = 0; x < toWidth; ++x) {
            const uint8_t* row = plane + size_t(width) * size_t(y * reduction) + x * reduction;
            int sum = 0;
            for (int i = 0; i < reduction; ++i, row += width)
                for (int j = 0; j < reduction; ++j)
                    sum += row[j];
            opacity.push_back(float(sum) * scale);
        }
    return opacity;
}

Opacity ReadAlphaFrame(const uint8_t* picture, int rowBytes, int bits, int width, int height) {
    Opacity opacity;
    opacity.reserve(size_t(width) * size_t(height));
    for (int y = 0; y < height; ++y, picture += rowBytes)
        for (int x = 0; x < width; ++x)
            if (bits == 8)
                opacity.push_back(float(255 - picture[4 * x]) / 255);
            else {
                // Copied out because a row of bytes need not be aligned for words. Blue alone is
                // read; 0 there means opaque.
                uint16_t blue;
                std::memcpy(&blue, picture + 8 * x, sizeof(blue));
                opacity.push_back(float(65535 - blue) / 65535);
            }
    return opacity;
}

} // namespace DNxHD

void GetDNxHDAlpha(const DNxHD::Opacity& opacity, const PixelFormat& format,
                   const Framework::PixelRows& pixels, int width, int height) {
    const float* from = opacity.data();
    for (int y = 0; y < height; ++y) {
        uint8_t* const row = pixels.Row(y);
        for (int x = 0; x < width; ++x, ++from)
            if (format.IsFloat())
                std::memcpy(row + 16 * x + 12, from, sizeof(*from));
            else
                row[4 * x + 3] = uint8_t(std::lround(*from * 255));
    }
}

} // namespace Wendrix
