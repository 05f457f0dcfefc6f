// The library's memory comes from the hooks that the host gave at initialisation.
#pragma once

#include "JexJPEG/Records.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <type_traits>

namespace JexJPEG::Impl {

// In force from now on, also for blocks that earlier hooks allocated.
void SetAllocatorHooks(const JexJPEGAllocatorHooks& hooks);

enum MemoryKind : uint32_t { kObjectMemory = 0, kDataMemory = 1 };

// Never null: without memory, or before initialisation, -103 is thrown.
void* AllocateMemory(uint64_t size, uint32_t kind);
// Data memory; null is ignored.
void FreeMemory(void* block) noexcept;
void FreeMemoryOfKind(void* block, uint32_t kind) noexcept;
// Data memory; keeps what fits of the old block and frees it. A failure leaves the old block alone.
void* ReallocateMemory(void* block, uint64_t oldSize, uint64_t newSize);

// Root of the library's own classes: their objects live in the host's object memory.
class JPEGAllocator {
public:
    virtual ~JPEGAllocator() = default;

    static void* operator new(size_t size);
    static void* operator new(size_t size, std::align_val_t alignment);
    static void operator delete(void* object) noexcept;
    static void operator delete(void* object, std::align_val_t alignment) noexcept;

protected:
    JPEGAllocator() = default;
    JPEGAllocator(const JPEGAllocator&) = default;
    JPEGAllocator& operator=(const JPEGAllocator&) = default;
};

struct DataDeleter {
    void operator()(void* block) const noexcept { FreeMemory(block); }
};

// For containers that grow with the image.
template<class T>
struct DataAllocator {
    using value_type = T;

    DataAllocator() = default;
    template<class Other>
    DataAllocator(const DataAllocator<Other>&) {}

    T* allocate(size_t count) {
        return static_cast<T*>(AllocateMemory(count * sizeof(T), kDataMemory));
    }
    void deallocate(T* block, size_t) noexcept { FreeMemory(block); }
    bool operator==(const DataAllocator&) const = default;
};

// Zeroed data memory for plain values, aligned for the vector kernels.
template<class T>
class DataArray {
    static_assert(std::is_trivial_v<T>);

public:
    DataArray() = default;
    explicit DataArray(uint64_t count);

    T* data() const { return mFirst; }
    size_t size() const { return mSize; }
    T& operator[](size_t index) const { return mFirst[index]; }
    std::span<T> span() const { return {mFirst, mSize}; }
    explicit operator bool() const { return mFirst != nullptr; }

private:
    std::unique_ptr<void, DataDeleter> mBlock;
    T* mFirst = nullptr;
    size_t mSize = 0;
};

// Zeroed, on a 64-byte boundary.
struct AlignedBlock {
    std::unique_ptr<void, DataDeleter> block;
    void* first;
};
AlignedBlock AllocateAligned(uint64_t count, uint64_t elementSize);

template<class T>
DataArray<T>::DataArray(uint64_t count) {
    AlignedBlock aligned = AllocateAligned(count, sizeof(T));
    mBlock = std::move(aligned.block);
    mFirst = static_cast<T*>(aligned.first);
    mSize = count;
}

} // namespace JexJPEG::Impl
