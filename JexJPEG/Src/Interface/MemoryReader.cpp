#include "Interface/MemoryReader.h"

#include <algorithm>

namespace JexJPEG::Impl {

JexJPEGReader JPEGStreamData::Reader() {
    return {
        this,
        [](void* self, uint32_t count) { return static_cast<JPEGStreamData*>(self)->Skip(count); },
        [](void* self, void* buffer, uint32_t count, uint32_t* bytesRead) {
            return static_cast<JPEGStreamData*>(self)->Read(buffer, count, bytesRead);
        },
        [](void*) {}};
}

bool JPEGStreamData::Skip(uint32_t count) {
    if (count > mSource.size - mPosition)
        return false;
    mPosition += count;
    return true;
}

bool JPEGStreamData::Read(void* buffer, uint32_t count, uint32_t* bytesRead) {
    const uint32_t available = std::min(count, mSource.size - mPosition);
    const uint8_t* next = static_cast<const uint8_t*>(mSource.data) + mPosition;
    std::copy_n(next, available, static_cast<uint8_t*>(buffer));
    mPosition += available;
    if (bytesRead)
        *bytesRead = available;
    return available != 0;
}

} // namespace JexJPEG::Impl
