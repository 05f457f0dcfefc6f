#include "GPUDecoder/CacheRoom.h"

#include <algorithm>

namespace Wendrix::GPUDecoder {

bool IsWorthCaching(int64_t frameNumber, int64_t requestedNumber, int64_t firstNumber,
                    uint64_t room) {
    if (frameNumber <= requestedNumber)
        return true;
    const uint64_t earlier = uint64_t(requestedNumber) - uint64_t(firstNumber);
    const uint64_t left = room - std::min(room, earlier);
    return uint64_t(frameNumber) - uint64_t(requestedNumber) <= std::max(left, room * 3 / 4);
}

} // namespace Wendrix::GPUDecoder
