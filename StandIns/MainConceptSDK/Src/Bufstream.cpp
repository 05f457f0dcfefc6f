#include "MainConceptSDK/Bufstreams.h"

#include <algorithm>
#include <cstring>

uint8_t* bufstream::request(uint32_t) {
    return nullptr;
}

uint32_t bufstream::confirm(uint32_t) {
    return 0;
}

bool bufstream::copy(const void* data, uint64_t size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    while (size > 0) {
        const auto piece = uint32_t(std::min<uint64_t>(size, LargestRequest()));
        uint8_t* const room = request(piece);
        if (!room)
            return false;
        std::memcpy(room, bytes, piece);
        if (confirm(piece) != piece)
            return false;
        bytes += piece;
        size -= piece;
    }
    return true;
}

uint32_t bufstream::read(uint8_t*, uint32_t) {
    return 0;
}

bool bufstream::seek(int64_t) {
    return false;
}

int32_t bufstream::auxinfo(uint32_t, const void*, uint32_t) {
    return 0;
}

int32_t bufstream::done(bool) {
    return 0;
}
