// A frame: its mark, width and height, then the sensor's samples.
#pragma once

#include "CodedBytes.h"

#include <RawCamera/Mosaic.h>

namespace CanonRawSDK {

inline constexpr uint32_t kFrameMark = 0x496D7243;
inline constexpr int32_t kBits = 12;              // of a sample, as the camera records it
inline constexpr int32_t kFinerBits = 16 - kBits; // so that averages of samples lose nothing

// Samples of 16 bits at 1/scale of the size, in rows `step` samples apart. False for a frame that
// is damaged or has another size; the rows then hold anything.
bool ReadSamples(Bytes frame, uint32_t width, uint32_t height, uint32_t scale, uint16_t* samples,
                 ptrdiff_t step);

std::vector<uint8_t> WriteFrame(const RawCamera::Mosaic& mosaic);

} // namespace CanonRawSDK
