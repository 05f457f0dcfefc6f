/*
 * Scales built-in base tables by the caller's factor and softens what comes out too coarse.
 * BuildScaledSettings chooses one luminance and one chrominance table from the flags and the
 * sampling factors. ScaleTable then multiplies each value, keeps the result as the dead zone's
 * threshold, and compresses it towards a limit for its frequency to get the quantiser value. The
 * built-in tables and limits are read in zigzag order and the results stored in natural order.
 */
#include "Quantization/ScaledTables.h"

#include "Syntax/Zigzag.h"

#include <algorithm>
#include <cmath>

namespace JexJPEG::Impl {

namespace {

// All tables of this file are in zigzag order.
constexpr uint32_t kSubsampledOffset = 3; // chrominance with fewer samples than luma has finer ones
constexpr uint32_t kLuminanceTable = 6;   // and 7
// Tables 0 to 2 are for chrominance at full resolution, 3 to 5 for subsampled chrominance, and the
// last two for luminance. BuildScaledSettings computes its indices from this order.
constexpr uint8_t kTables[8][64] = {
    {17,  18,  18,  32,  29,  32,  60,  40,  40,  60,  88,  70,  58,  70,  88,  103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {17,  22,  22,  48,  30,  48,  88,  48,  48,  88,  103, 88,  88,  88,  103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {17,  22,  22,  48,  30,  48,  88,  48,  48,  88,  103, 88,  88,  88,  103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {17, 15, 15, 17, 19, 17, 21,  18,  18,  21,  27,  22,  26,  22,  27,  34,
     27, 29, 29, 27, 34, 50, 34,  34,  37,  34,  34,  50,  64,  46,  40,  40,
     40, 40, 46, 64, 57, 61, 52,  52,  52,  61,  57,  70,  70,  64,  64,  70,
     70, 88, 88, 84, 88, 88, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {17,  17,  17,  22,  19,  22,  35,  22,  22,  35,  49,  35,  29,  35,  49,  64,
     49,  39,  39,  49,  64,  88,  64,  60,  48,  60,  64,  88,  103, 88,  80,  76,
     76,  80,  88,  103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {17,  18,  18,  32,  29,  32,  60,  40,  40,  60,  88,  70,  58,  70,  88,  103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103,
     103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {16, 11, 11, 11, 12, 11, 16,  12,  12,  16,  23,  15,  13,  15,  23,  27,
     20, 16, 16, 20, 27, 31, 25,  25,  27,  25,  25,  31,  40,  31,  35,  34,
     34, 35, 31, 40, 40, 47, 49,  52,  49,  47,  40,  63,  63,  68,  68,  63,
     63, 92, 90, 90, 90, 92, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103},
    {16, 11,  11,  17,  12,  17,  27,  16,  16,  27,  34,  26,  21,  26,  34,  42,
     35, 34,  34,  35,  42,  56,  48,  48,  48,  48,  48,  56,  72,  59,  59,  59,
     59, 59,  59,  72,  76,  72,  72,  72,  72,  72,  76,  88,  88,  88,  88,  88,
     88, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103, 103}};

// What is coarser shows.
constexpr uint8_t kLuminanceLimits[64] = {
    255, 120, 120, 112, 110, 112, 95, 68, 68, 95, 66, 47, 47, 47, 66, 39, 28, 28, 28, 28, 39, 34,
    23,  23,  23,  23,  23,  34,  17, 12, 12, 12, 12, 12, 12, 17, 12, 12, 12, 12, 12, 12, 12, 12,
    12,  12,  12,  12,  12,  12,  12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12};
// Both limit tables begin with 255, which no table value exceeds, so the DC value is never
// compressed.
constexpr uint8_t kChrominanceLimits[64] = {
    255, 59, 59, 52, 38, 52, 34, 24, 24, 34, 20, 14, 14, 14, 20, 20, 14, 14, 14, 14, 20, 17,
    12,  12, 12, 12, 12, 17, 17, 12, 12, 12, 12, 12, 12, 17, 12, 12, 12, 12, 12, 12, 12, 12,
    12,  12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 12};

// Rounded, and what a table of bytes can hold, whatever the caller's factor was.
uint16_t ToTableValue(float value, uint16_t maxValue) {
    // A maximum of 0 counts as 1, since a quantiser value must not be 0.
    const float largest = std::clamp<uint16_t>(maxValue, 1, UINT8_MAX);
    const float rounded = std::floor(value + 0.5f);
    // The minimum is taken before the conversion, as a huge float wouldn't fit into 16 bits. 103 *
    // 3 = 309 becomes 255 if the maximum allows it; a negative product becomes 1. The comparison
    // is false for NaN, which therefore gives 1 too.
    return rounded >= 1 ? uint16_t(std::min(rounded, largest)) : 1; // also for what is no number
}

QuantSettings::Table ScaleTable(const uint8_t (&base)[64], const uint8_t (&limits)[64],
                                const ScaledTables& scaling) {
    QuantSettings::Table table;
    for (uint32_t k = 0; k < 64; ++k) {
        // Coarse DC values show first, as blocks: they grow by half of what is above the base.
        const float factor = k == 0 && scaling.scale > 1 ? (scaling.scale + 1) / 2 : scaling.scale;
        const uint16_t value = ToTableValue(base[k] * factor, scaling.maxValue);
        const uint32_t position = kZigzagToNatural[k];
        // The threshold keeps the value from before the compression, so a finer quantiser value
        // doesn't narrow the dead zone.
        table.thresholds[position] = value;
        // A value of 103 with limit 12 becomes 52 at a compress factor of 0.5. At 0.1 it would be
        // 10 and is held at 12, so compression never goes below the limit. Values up to the limit
        // stay as they are.
        table.values[position] =
            value > limits[k]
                ? std::max<uint16_t>(ToTableValue(value * scaling.compress, UINT8_MAX), limits[k])
                : value;
    }
    return table;
}

} // namespace

QuantSettings BuildScaledSettings(const ScaledTables& scaling, uint32_t componentCount) {
    // Looks only at the factors of components in use; the count must be from 1 to 4, or the search
    // has nothing to return or leaves the array.
    const auto largest = [&](const uint8_t(&factors)[4]) {
        return *std::max_element(factors, factors + componentCount);
    };
    // Factors of 1 in both directions add up to 2; 3 or more means that some component has a
    // higher factor.
    const bool isSubsampled = largest(scaling.horizontal) + largest(scaling.vertical) >= 3;
    // Any of bits 1 to 3 selects the second luminance table; bit 0 has no effect. Bits 4 and 5
    // choose the chrominance table: flags 0x12 with 2 x 2 sampling give tables 7 and 1 + 3 = 4.
    const uint32_t luminance = kLuminanceTable + ((scaling.flags & 0x0E) >= 2 ? 1 : 0);
    const uint32_t chrominance = (scaling.flags >> 4 & 3) + (isSubsampled ? kSubsampledOffset : 0);

    QuantSettings settings;
    settings.tables[0] = ScaleTable(kTables[luminance], kLuminanceLimits, scaling);
    settings.tables[1] = ScaleTable(kTables[chrominance], kChrominanceLimits, scaling);
    // The second table is filled in any case, but a single component doesn't count it.
    settings.tableCount = componentCount == 1 ? 1 : 2;
    settings.deadZone = true;
    for (uint32_t c = 0; c < componentCount; ++c)
        settings.components[c] = {uint8_t(c), scaling.horizontal[c], scaling.vertical[c],
                                  uint8_t(c == 1 || c == 2)};
    return settings;
}

} // namespace JexJPEG::Impl
