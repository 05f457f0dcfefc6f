#pragma once

#include <cstdint>

namespace Wendrix::GPUDecoder {

// Whether to keep a picture that nobody waits for, in a cache where the oldest goes first and that
// has room for so many. Pictures before the requested one always stay for a while. Of those after
// it, which are decoded last, only as many are kept as the earlier ones leave room for, or three
// quarters of the room if that is more: who plays a group that is larger than the cache finds the
// next pictures there, instead of the group's last ones.
bool IsWorthCaching(int64_t frameNumber, int64_t requestedNumber, int64_t firstNumber,
                    uint64_t room);

} // namespace Wendrix::GPUDecoder
