// The common form of layouts with 8 and 10 bits: four planes of integers, B G R A or V U Y A, as
// the format stores them. Conversions between two such layouts need no floating point.
#pragma once

#include "Rows.h"

#include <cstdint>

namespace Plexar {

// From one plane of a row to the next: a strip of words and the rest of its last block.
inline constexpr int kPlaneBytes = 2 * (kStrip + 32);

struct IntegerLayout {
    using Read = void(const ConstRow& from, int width, uint8_t* to);
    using Write = void(const uint8_t* from, int width, const MutableRow& to);
    using WriteChroma = void(const uint8_t* first, const uint8_t* second, int width,
                             const MutableRow& to);

    int sampleBytes; // 1, or 2 for ten bits
    Read* read;
    Write* write;
    WriteChroma* writeChroma; // as in RowLayout
};

// Null for other depths.
const IntegerLayout* FindIntegerLayout(quonmediatypes::SampleLayout layout);

} // namespace Plexar
