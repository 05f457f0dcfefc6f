// Rows of every sample layout, read into and written from one common form: four floats a pixel, B G
// R A or V U Y A. Luma, RGB and alpha run from 0 to 1, chroma from -0.5 to 0.5.
#pragma once

#include "quonmediatypes/PixelFormat.h"

#include <array>
#include <cstdint>

namespace Plexar {

// A sample of value v is stored as v * scale + bias, within its limits; one lane a channel.
struct alignas(16) Levels {
    std::array<float, 4> scale;
    std::array<float, 4> bias;
    std::array<float, 4> low;
    std::array<float, 4> high;
};

// Rows are converted in strips of this many pixels, whole groups of every layout, so that the
// common form stays in the processor's nearest cache.
inline constexpr int kStrip = 768;

// Where a row starts in each plane: Y, UV or Y, U, V.
using ConstRow = std::array<const uint8_t*, 3>;
using MutableRow = std::array<uint8_t*, 3>;

// One sample layout. Reading and writing start on a whole group of pixels. A writer of planes with
// half the chroma rows writes luma only; writeChroma takes the two rows that share a chroma row.
struct RowLayout {
    using Read = void(const ConstRow& from, int width, const Levels& levels, bool fourthSample,
                      float* to);
    using Write = void(const float* from, int width, const Levels& levels, const MutableRow& to);
    using WriteChroma = void(const float* first, const float* second, int width,
                             const Levels& levels, const MutableRow& to);

    Read* read;
    Write* write;
    WriteChroma* writeChroma;      // null where write does it
    int group;                     // pixels
    std::array<int, 3> groupBytes; // in each plane
};

// Null for formats without one.
const RowLayout* FindRowLayout(quonmediatypes::SampleLayout layout);

// Whether a format's rows are in the common form as they lie.
bool HasCommonForm(const quonmediatypes::PixelFormat& format);
// How a format stores its samples: depth, range and filler.
Levels GetLevels(const quonmediatypes::PixelFormat& format);
// The samples as they stand, for moves between layouts of the same depth.
Levels RawLevels(float high);

// What codec engines exchange with the host; none of them is a host format.
namespace EngineRows {
extern const RowLayout kBGR16;    // three tight 16-bit words
extern const RowLayout kBGRA16;   // four
extern const RowLayout kUYVY16;   // 16-bit words
extern const RowLayout kUYAVYA8;  // three samples a pixel, chroma of pairs
extern const RowLayout kUYAVYA16; // the same in 16-bit words
extern const RowLayout kPlanes16; // Y, U and V in planes of 16-bit words, half the chroma columns
} // namespace EngineRows

} // namespace Plexar
