#include "quoncore/guid.h"

#include <random>

namespace quoncore::utility {

Guid Guid::CreateUnique() {
    std::random_device random;
    Guid guid;
    for (size_t i = 0; i < guid.mBytes.size(); i += 4) {
        const uint32_t word = random();
        for (size_t j = 0; j < 4; ++j)
            guid.mBytes[i + j] = uint8_t(word >> 8 * j);
    }
    guid.mBytes[6] = uint8_t(0x40 | (guid.mBytes[6] & 0x0F)); // RFC 4122: made of random bits
    guid.mBytes[8] = uint8_t(0x80 | (guid.mBytes[8] & 0x3F));
    return guid;
}

} // namespace quoncore::utility
