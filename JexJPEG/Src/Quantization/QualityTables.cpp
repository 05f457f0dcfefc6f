/*
 * Builds the settings for a quality number by moving each table value from a coarsest table
 * towards a finest one. BuildQualitySettings picks the finest table by image size, lets TableAt
 * work out luminance, its thresholds and chrominance, and then assigns tables and sampling factors
 * to the components.
 */
#include "Quantization/QualityTables.h"

#include <algorithm>
#include <cmath>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kFinestStep = 11; // the last quality on the way from the coarsest table
constexpr uint32_t kLastSubsampled = 6;
constexpr uint32_t kLargeImage = 1300; // columns and rows

constexpr QuantValues kCoarsestLuminance = {
    32, 33, 51, 81, 66, 39, 34, 17, 33, 36, 48, 47, 28, 23, 12, 12, 51, 48, 47, 28, 23, 12,
    12, 12, 81, 47, 28, 23, 12, 12, 12, 12, 66, 28, 23, 12, 12, 12, 12, 12, 39, 23, 12, 12,
    12, 12, 12, 12, 34, 12, 12, 12, 12, 12, 12, 12, 17, 12, 12, 12, 12, 12, 12, 12,
};
constexpr QuantValues kCoarsestChrominance = {
    34, 51, 52, 34, 20, 20, 17, 17, 51, 38, 24, 14, 14, 12, 12, 12, 52, 24, 14, 14, 12, 12,
    12, 12, 34, 14, 14, 12, 12, 12, 12, 12, 20, 14, 12, 12, 12, 12, 12, 12, 20, 12, 12, 12,
    12, 12, 12, 12, 17, 12, 12, 12, 12, 12, 12, 12, 17, 12, 12, 12, 12, 12, 12, 12,
};
// Equal to the luminance table at the lowest frequencies and coarser beyond. At quality 0 the last
// coefficient of the first row has step 17 but threshold 93, so it is dropped below 46.5.
constexpr QuantValues kCoarsestThresholds = {
    32, 33, 51, 81, 93, 93, 93, 93, 33, 36, 48, 78, 93, 93, 93, 93, 51, 48, 63, 93, 93, 93,
    93, 93, 81, 78, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93,
    93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93, 93,
};

// Large images are seen smaller, and lose fine detail first.
QuantValues FinestTable(bool isLarge) {
    QuantValues table;
    for (uint32_t k = 0; k < 64; ++k) {
        const uint32_t row = k / 8, column = k % 8;
        const bool isAxisEnd = row + column == 7 && (row == 0 || column == 0);
        // For large images each position counts as one further out. The end of the first row has
        // distance 7 and gets 1 in a small image; in a large one it would still pass with 8, but
        // isAxisEnd makes it 2.
        const uint32_t distance = row + column + (isLarge ? 1 : 0);
        table[k] = distance <= 8 && !(isLarge && isAxisEnd) ? 1 : distance <= 10 ? 2 : 3;
    }
    return table;
}

// Equal ratios from quality to quality, from the coarsest table to twice the finest.
QuantValues TableAt(uint32_t quality, const QuantValues& coarsest, const QuantValues& finest) {
    if (quality > kFinestStep)
        return finest;
    QuantValues table;
    for (uint32_t k = 0; k < 64; ++k) {
        const double end = 2.0 * finest[k];
        // From 32 to a finest value of 1, quality 0 gives 32, quality 5 gives 32 * (2 / 32)^(5 /
        // 11), rounded to 9, and quality 11 gives 2. Only quality 12 reaches 1.
        const double value =
            coarsest[k] * std::pow(end / coarsest[k], double(quality) / kFinestStep);
        table[k] = std::min(uint16_t(std::lround(value)), coarsest[k]);
    }
    return table;
}

} // namespace

QuantSettings BuildQualitySettings(uint32_t quality, uint32_t componentCount, uint32_t width,
                                   uint32_t height, bool deadZone) {
    // Both sides must reach the limit: 4000 x 1000 doesn't count as large.
    const QuantValues finest = FinestTable(width >= kLargeImage && height >= kLargeImage);
    const QuantValues chrominance = TableAt(quality, kCoarsestChrominance, finest);
    QuantSettings settings;
    settings.tables[0] = {TableAt(quality, kCoarsestLuminance, finest),
                          TableAt(quality, kCoarsestThresholds, finest)};
    settings.tables[1] = {chrominance, chrominance};
    settings.tableCount = componentCount == 1 ? 1 : 2;
    settings.deadZone = deadZone && quality != kFinestQuality;
    const uint8_t lumaFactor = quality <= kLastSubsampled ? 2 : 1;
    for (uint32_t c = 0; c < componentCount; ++c) {
        // A fourth component shares the table and the sampling factors of luma.
        const bool isChroma = c == 1 || c == 2;
        const uint8_t factor = isChroma ? 1 : lumaFactor;
        settings.components[c] = {uint8_t(c), factor, factor, uint8_t(isChroma)};
    }
    return settings;
}

} // namespace JexJPEG::Impl
