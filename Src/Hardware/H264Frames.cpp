#include "Hardware/H264Frames.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace Wendrix {

bool IsNonReferenceH264Frame(const void* data, int size) {
    constexpr int kSmallestFrame = 100;
    constexpr int kLastSearchedOffset = 50;
    constexpr uint8_t kStartCode[4] = {0, 0, 0, 1};
    if (!data || size < kSmallestFrame)
        return false;

    const auto* bytes = static_cast<const uint8_t*>(data);
    const auto unitType = [](uint8_t header) { return header & 0x1F; };
    int type = unitType(bytes[4]);
    int position = 0; // the unit's header stands 4 bytes on
    while (type >= 6 && type <= 10 && position + 6 < size && position < kLastSearchedOffset) {
        position = std::max(position, 3) + 1;
        if (std::memcmp(bytes + position, kStartCode, sizeof(kStartCode)) == 0)
            type = unitType(bytes[position + 4]);
    }
    return type == 1 && position + 6 < size && (bytes[position + 4] & 0x60) == 0;
}

} // namespace Wendrix
