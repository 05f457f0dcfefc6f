// Sensor samples without loss in fewer bytes: the difference to the sample two columns before,
// which has the same colour, in blocks of 32 with one bit width. A noisy sample of 12 bits takes
// about 7.
#pragma once

#include "RawCamera/Mosaic.h"

#include <cstdint>
#include <span>
#include <vector>

namespace RawCamera {

// Appends to `coded`, so that headers and parts can stand before. Samples have 1 to 16 bits.
RAWCAMERA_API void EncodeMosaic(const MosaicRows& mosaic, int32_t bits,
                                std::vector<uint8_t>& coded);

// No mosaic of this size has fewer bytes. Ask before making room for what a header claims.
RAWCAMERA_API uint64_t LeastCodedBytes(int32_t width, int32_t height);

// Fills rows that stand `step` samples apart. False for damaged or missing data; the rows then hold
// anything. Samples never have more than `bits` bits. Bytes behind the last row are ignored.
RAWCAMERA_API bool DecodeMosaic(std::span<const uint8_t> coded, int32_t bits, uint16_t* samples,
                                ptrdiff_t step, int32_t width, int32_t height);

// Whether DecodeMosaic will succeed: for those who can't tell of a failure later.
RAWCAMERA_API bool IsWholeMosaic(std::span<const uint8_t> coded, int32_t bits, int32_t width,
                                 int32_t height);

} // namespace RawCamera
