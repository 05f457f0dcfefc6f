#include "HEVCHeaders/StartCode.h"

#include <cstring>

namespace Wendrix::MfxHwH265Encode {

size_t FindStartCode(std::span<const uint8_t> bytes, size_t from) {
    // Coded pictures have few ones, and padding has none. Behind a one, the next code ends three
    // bytes on at the earliest.
    for (size_t last = from + 2; last < bytes.size(); last += 3) {
        const void* const one = std::memchr(bytes.data() + last, 1, bytes.size() - last);
        if (!one)
            break;
        last = size_t(static_cast<const uint8_t*>(one) - bytes.data());
        if (bytes[last - 1] == 0 && bytes[last - 2] == 0)
            return last - 2;
    }
    return bytes.size();
}

} // namespace Wendrix::MfxHwH265Encode
