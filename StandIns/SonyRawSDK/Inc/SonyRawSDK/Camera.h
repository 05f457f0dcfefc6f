// Records frames for the SDK beside: real sensor samples in this project's own coding, S-Log3 in
// S-Gamut3 with 12 bits. The SDK refuses the files of a real camera.
#pragma once

#include "SonyRawSDK/SonyRawDev.h"

#include <cstdint>
#include <vector>

namespace SonyRawSDK {

struct PictureSize {
    int32_t width = 0, height = 0;
};

// What cameras record in a bit stream of this type; 0 x 0 for unknown types.
SONY_RAW_API PictureSize SizeOfType(uint32_t bitStreamType);

// `rgb` holds R G B for each pixel, the top row first, in BT.709 with its curve. The type says how
// many; for unknown ones the frame is empty.
SONY_RAW_API std::vector<uint8_t> RecordFrame(const float* rgb, uint32_t bitStreamType);

// For tests: what the last init of the process was given.
SONY_RAW_API sony_raw_dev::RawDevControl5 LastControl();

} // namespace SonyRawSDK
