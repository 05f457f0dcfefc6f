// Records ProRes RAW frames for the decoder beside: real sensor samples in this project's own
// coding. Clips of real cameras can't be decoded, because no text describes their bit stream.
#pragma once

#include "MediaFoundation/ProResRaw.h"

#include <cstdint>
#include <vector>

namespace MediaFoundation {

// The developed picture is the same whatever they are, but for light that the sensor can't hold.
struct CameraSettings {
    std::array<float, 3> gains{1.75f, 1, 1.5f}; // a sensor sees most of green
    float exposure = 0;                         // stops that development adds
    uint16_t black = 64;                        // of 4095
    bool hasWideGamut = true;                   // else Rec. 709's own
};

// `rgb` holds R G B for each pixel, the top row first, in linear light of Rec. 709: 1 is white.
// Empty for a side below 2 or above 16384.
MEDIA_FOUNDATION_API std::vector<uint8_t> RecordProResRawFrame(const float* rgb, int32_t width,
                                                               int32_t height,
                                                               const CameraSettings& settings = {});

} // namespace MediaFoundation
