// What a camera's sensor records: one sample a pixel. With a colour filter, even rows hold
// R G R G ..., odd ones G B G B ...
//
// Samples are linear or logarithmic, as the camera has them; nothing here depends on it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#define RAWCAMERA_API __attribute__((visibility("default")))

namespace RawCamera {

enum class ColorFilter : uint8_t {
    RGGB,
    None, // a camera for black and white
};

// Somebody's samples, the top row first. Its rows and columns count from the picture's corner,
// since the colour of a sample follows from its place.
struct MosaicRows {
    const uint16_t* samples = nullptr;
    ptrdiff_t step = 0;            // samples from a row to the next
    int32_t width = 0, height = 0; // at least 2 each
    ColorFilter filter = ColorFilter::RGGB;
};

struct Mosaic {
    int32_t width = 0, height = 0;
    ColorFilter filter = ColorFilter::RGGB;
    std::vector<uint16_t> samples; // rows without gaps

    operator MosaicRows() const { return {samples.data(), width, width, height, filter}; }
};

// Exposes a sensor to a picture: R G B of the camera's colours for each pixel, the top row first,
// 1 is the largest sample. Without a filter, samples are the brightness.
RAWCAMERA_API Mosaic TakeMosaic(const float* rgb, int32_t width, int32_t height, int32_t bits = 12,
                                ColorFilter filter = ColorFilter::RGGB);

// The mosaic of a sensor with half the pixels in both directions, rounded down. Linear ramps stay
// exact, without a shift. `source` has at least 4 rows and columns.
RAWCAMERA_API Mosaic HalveMosaic(const MosaicRows& source);
// Rounded as the caller wants: each side is half the source's, up or down, and at least 2.
RAWCAMERA_API Mosaic HalveMosaic(const MosaicRows& source, int32_t width, int32_t height);

// Gives each pixel its two other colours, by averages of the nearest samples. `rgb` gets
// `rowCount` rows, `step` values apart, of R G B in the samples' own scale; without a filter all
// three are the sample. Rows may be developed in any order and on several threads.
RAWCAMERA_API void DevelopRows(const MosaicRows& mosaic, int32_t firstRow, int32_t rowCount,
                               uint16_t* rgb, ptrdiff_t step);

} // namespace RawCamera
