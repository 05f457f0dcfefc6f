// Where containers, shared objects and frame bytes get their memory.
#pragma once

#include "quoncore/Export.h"
#include "quoncore/sharedas.h"

#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

namespace quoncore::allocator {

template<typename T>
using STLAllocator = std::allocator<T>;

template<typename T>
using MemoryRecycler = STLAllocator<T>;

// One block for the object and its counts.
template<typename T, typename... Arguments>
std::shared_ptr<T> MakeShared(Arguments&&... arguments) {
    return std::allocate_shared<T>(STLAllocator<T>(), std::forward<Arguments>(arguments)...);
}

// A shared byte buffer, aligned to 64 bytes. Freed blocks are kept for reuse, within a bound.
// Without memory Data() is null; nothing is thrown.
class QUON_API RecycledMemory : public utility::EnableSharedAs {
public:
    static constexpr size_t kAlignment = 64;

    // Size 0 makes an empty one, to be allocated later.
    static std::shared_ptr<RecycledMemory> Create(size_t size);

    RecycledMemory() = default;
    ~RecycledMemory() override;

    // Replaces the contents; the new bytes are undefined. False, and empty, without memory.
    bool Allocate(size_t size);

    // Refers to memory of somebody else and keeps its owner alive.
    void AttachToExternalBuffer(void* data, size_t size, std::shared_ptr<const void> owner);

    std::byte* Data() { return mData; }
    const std::byte* Data() const { return mData; }
    size_t Size() const { return mSize; }

private:
    void Release();

    std::byte* mData = nullptr;
    size_t mSize = 0;
    size_t mCapacity = 0; // 0: not ours
    std::shared_ptr<const void> mOwner;
};

} // namespace quoncore::allocator
