// Records clips for the SDK beside: real sensor samples in this project's own coding, Canon Log 2
// in Cinema Gamut with 12 bits. The SDK refuses the files of a real camera.
#pragma once

#include "CanonRawSDK/CrmSdk.h"

#include <cstdint>
#include <vector>

namespace CanonRawSDK {

// What the camera was set to, as its codes.
struct CameraSettings {
    uint16_t colorTemperature = 5600;
    uint32_t info60007 = 200;
    uint8_t adjustment = 128; // of colours from green to magenta; 128 is none
    uint8_t gamma = 10;
    uint8_t colorSpace = 3;
};

struct Clip {
    std::vector<uint8_t> header1, header2; // the two clip metadata buffers
    std::vector<uint8_t> frameHeader;      // the frame's
};

CANON_RAW_API Clip DescribeClip(int32_t width, int32_t height, const CameraSettings& settings = {});

// `rgb` holds R G B for each pixel, the top row first, in BT.709 with its curve. At least 8 x 8.
CANON_RAW_API std::vector<uint8_t> RecordFrame(const float* rgb, int32_t width, int32_t height);

// For tests: what the process references were made for, in their order.
struct ReferenceSettings {
    uint32_t deviceKind, gpuMask, role;

    bool operator==(const ReferenceSettings&) const = default;
};
CANON_RAW_API std::vector<ReferenceSettings> TakeCreatedReferences();

} // namespace CanonRawSDK
