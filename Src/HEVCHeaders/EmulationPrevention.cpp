#include "HEVCHeaders/EmulationPrevention.h"

#include <algorithm>

namespace Wendrix::MfxHwH265Encode {

Status InsertEmulationPrevention(uint8_t* destination, const uint8_t* source,
                                 uint32_t* destinationSize, uint32_t size) {
    if (*destinationSize < size)
        return Status::NotEnoughBuffer;
    uint32_t spare = *destinationSize - size;
    const uint8_t* const end = source + size;
    if (size > 3) { // the start code
        destination = std::copy_n(source, 3, destination);
        source += 3;
    }
    while (end - source > 2) {
        const bool isEmulation = source[0] == 0 && source[1] == 0 && source[2] <= 3;
        *destination++ = *source++;
        if (!isEmulation)
            continue;
        if (spare <= 1)
            return Status::NotEnoughBuffer;
        --spare;
        *destination++ = *source++;
        *destination++ = 3;
    }
    std::copy(source, end, destination);
    *destinationSize -= spare;
    return Status::Success;
}

uint32_t CopyWithEmulationPrevention(const uint8_t* source, uint32_t size, uint8_t* destination,
                                     uint8_t* destinationEnd, bool insert) {
    uint32_t room = uint32_t(destinationEnd - destination);
    if (insert) {
        InsertEmulationPrevention(destination, source, &room, size);
        return room;
    }
    if (room < size)
        return room;
    std::copy_n(source, size, destination);
    return size;
}

} // namespace Wendrix::MfxHwH265Encode
