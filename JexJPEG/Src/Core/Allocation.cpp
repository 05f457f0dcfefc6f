#include "Core/Allocation.h"

#include "Core/Exceptions.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <forward_list>
#include <mutex>

namespace JexJPEG::Impl {

namespace {

constexpr size_t kVectorAlignment = 64;

// Before initialisation there is no memory.
constexpr JexJPEGAllocatorHooks kNoHooks = {
    nullptr, [](void*, uint64_t, uint32_t) -> void* { return nullptr; },
    [](void*, void*, uint32_t) {}};

constinit std::atomic<const JexJPEGAllocatorHooks*> currentHooks = &kNoHooks;

bool AreEqual(const JexJPEGAllocatorHooks& a, const JexJPEGAllocatorHooks& b) {
    return a.context == b.context && a.allocate == b.allocate && a.free == b.free;
}

void* AlignUp(void* address, size_t alignment) {
    const uintptr_t value = reinterpret_cast<uintptr_t>(address);
    return static_cast<uint8_t*>(address) + (-value & (alignment - 1));
}

} // namespace

// Other threads may be using the hooks in force. So a record is never changed or freed once it was
// published; hosts come back with the same few.
void SetAllocatorHooks(const JexJPEGAllocatorHooks& hooks) {
    static std::mutex mutex;
    static auto& known = *new std::forward_list<JexJPEGAllocatorHooks>;
    const std::lock_guard lock(mutex);
    auto found = std::find_if(known.begin(), known.end(),
                              [&](const auto& record) { return AreEqual(record, hooks); });
    if (found == known.end()) {
        known.push_front(hooks);
        found = known.begin();
    }
    currentHooks.store(&*found, std::memory_order_release);
}

void* AllocateMemory(uint64_t size, uint32_t kind) {
    const JexJPEGAllocatorHooks& hooks = *currentHooks.load(std::memory_order_acquire);
    if (void* block = hooks.allocate(hooks.context, size, kind))
        return block;
    ThrowInsufficientMemory();
}

void FreeMemoryOfKind(void* block, uint32_t kind) noexcept {
    if (block) {
        const JexJPEGAllocatorHooks& hooks = *currentHooks.load(std::memory_order_acquire);
        hooks.free(hooks.context, block, kind);
    }
}

void FreeMemory(void* block) noexcept {
    FreeMemoryOfKind(block, kDataMemory);
}

void* ReallocateMemory(void* block, uint64_t oldSize, uint64_t newSize) {
    void* moved = AllocateMemory(newSize, kDataMemory);
    if (block) {
        std::memcpy(moved, block, std::min(oldSize, newSize));
        FreeMemory(block);
    }
    return moved;
}

void* JPEGAllocator::operator new(size_t size) {
    return AllocateMemory(size, kObjectMemory);
}

void JPEGAllocator::operator delete(void* object) noexcept {
    FreeMemoryOfKind(object, kObjectMemory);
}

// Hooks only promise the alignment of malloc. The address to free stands right before the object.
void* JPEGAllocator::operator new(size_t size, std::align_val_t alignment) {
    const size_t align = size_t(alignment);
    void* block = AllocateMemory(size + align + sizeof(void*), kObjectMemory);
    void* object = AlignUp(static_cast<void**>(block) + 1, align);
    static_cast<void**>(object)[-1] = block;
    return object;
}

void JPEGAllocator::operator delete(void* object, std::align_val_t) noexcept {
    if (object)
        FreeMemoryOfKind(static_cast<void**>(object)[-1], kObjectMemory);
}

AlignedBlock AllocateAligned(uint64_t count, uint64_t elementSize) {
    if (count > (UINT64_MAX - kVectorAlignment) / elementSize)
        ThrowInsufficientMemory();
    const uint64_t size = count * elementSize;
    AlignedBlock result;
    result.block.reset(AllocateMemory(size + kVectorAlignment, kDataMemory));
    result.first = AlignUp(result.block.get(), kVectorAlignment);
    std::memset(result.first, 0, size);
    return result;
}

} // namespace JexJPEG::Impl
