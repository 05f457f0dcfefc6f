#pragma once

#include <cstdint>
#include <memory>

namespace MediaFoundation {

// As it comes: nobody clears it. Once used, it may wait for the next buffer of its size (see
// KeepBufferMemory).
class BufferMemory {
public:
    explicit BufferMemory(uint32_t size);
    ~BufferMemory();
    BufferMemory(const BufferMemory&) = delete;
    BufferMemory& operator=(const BufferMemory&) = delete;

    uint8_t* Address() const { return mBytes.get(); } // null when there is no memory
    uint32_t Size() const { return mSize; }

private:
    const uint32_t mSize;
    std::unique_ptr<uint8_t[]> mBytes;
};

} // namespace MediaFoundation
