// What a clip's headers say. A pack holds the three parts, each behind its size.
#pragma once

#include "CodedBytes.h"

#include <optional>

namespace CanonRawSDK {

inline constexpr uint32_t kHeader1Mark = 0x316D7243, kHeader2Mark = 0x326D7243,
                          kFrameHeaderMark = 0x466D7243, kPackMark = 0x506D7243;
inline constexpr size_t kHeader1Size = 12, kHeader2Size = 8, kFrameHeaderSize = 192;

inline constexpr uint32_t kLeastSide = 8, kLargestSide = 16384;

struct ClipInfo {
    uint32_t width = 0, height = 0;
    uint32_t info60007 = 0;
    uint16_t colorTemperature = 0;
};

// Empty for anything but a whole pack with a picture's size.
std::optional<ClipInfo> ReadPack(const void* pack, uint32_t size);

} // namespace CanonRawSDK
