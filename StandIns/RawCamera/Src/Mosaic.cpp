#include "RawCamera/Mosaic.h"

#include <algorithm>
#include <cmath>

namespace RawCamera {
namespace {

int32_t ColorAt(int32_t x, int32_t y) {
    return (x & 1) + (y & 1); // red, green, blue
}

// Where the samples of one colour lie that make column (or row) `place` of the half-size mosaic.
// Its middle is at 2 * place + 0.5; the nearest sample of the colour is half a step away, the next
// on the other side three halves.
struct Sources {
    int32_t near, far;
};

Sources SourcesOf(int32_t place, int32_t limit, ColorFilter filter) {
    const int32_t corner = 2 * place;
    if (filter == ColorFilter::None)
        return {std::min(corner, limit - 1), std::min(corner + 1, limit - 1)};
    Sources sources = place & 1 ? Sources{corner + 1, corner - 1} : Sources{corner, corner + 2};
    if (sources.near >= limit)
        sources.near = sources.far;
    if (sources.far >= limit)
        sources.far = sources.near;
    return sources;
}

} // namespace

Mosaic TakeMosaic(const float* rgb, int32_t width, int32_t height, int32_t bits,
                  ColorFilter filter) {
    Mosaic mosaic{width, height, filter, std::vector<uint16_t>(size_t(width) * height)};
    const float largest = float((1 << bits) - 1);
    uint16_t* sample = mosaic.samples.data();
    for (int32_t y = 0; y < height; ++y)
        for (int32_t x = 0; x < width; ++x, rgb += 3) {
            const float light = filter == ColorFilter::RGGB
                                    ? rgb[ColorAt(x, y)]
                                    : 0.2126f * rgb[0] + 0.7152f * rgb[1] + 0.0722f * rgb[2];
            *sample++ = uint16_t(std::clamp(light, 0.f, 1.f) * largest + 0.5f);
        }
    return mosaic;
}

Mosaic HalveMosaic(const MosaicRows& source) {
    return HalveMosaic(source, source.width / 2, source.height / 2);
}

Mosaic HalveMosaic(const MosaicRows& source, int32_t width, int32_t height) {
    Mosaic half{width, height, source.filter, std::vector<uint16_t>(size_t(width) * height)};
    // 9, 3, 3 and 1 sixteenths of four samples: 3 and 1 quarters down, then across.
    const uint32_t nearWeight = source.filter == ColorFilter::RGGB ? 3 : 2,
                   farWeight = 4 - nearWeight;
    std::vector<uint32_t> column(source.width);
    std::vector<Sources> across(width);
    for (int32_t x = 0; x < width; ++x)
        across[x] = SourcesOf(x, source.width, source.filter);

    uint16_t* sample = half.samples.data();
    for (int32_t y = 0; y < height; ++y) {
        const Sources down = SourcesOf(y, source.height, source.filter);
        const uint16_t* near = source.samples + source.step * down.near;
        const uint16_t* far = source.samples + source.step * down.far;
        for (int32_t x = 0; x < source.width; ++x)
            column[x] = nearWeight * near[x] + farWeight * far[x];
        for (const Sources& from : across)
            *sample++ =
                uint16_t((nearWeight * column[from.near] + farWeight * column[from.far] + 8) >> 4);
    }
    return half;
}

} // namespace RawCamera
