// Replaces the allocation functions of the program whose one source file includes it.
#pragma once

#include <atomic>
#include <cstdlib>
#include <limits>
#include <new>

inline constexpr int kEnough = std::numeric_limits<int>::max();
inline std::atomic<int> allocationsLeft = kEnough;

inline bool MayAllocate() {
    return allocationsLeft == kEnough || allocationsLeft-- > 0;
}

extern "C" void* aligned_alloc(size_t alignment, size_t size) {
    void* memory = nullptr;
    return MayAllocate() && posix_memalign(&memory, alignment, size) == 0 ? memory : nullptr;
}

[[gnu::noinline]] void* operator new(size_t size) {
    void* memory = MayAllocate() ? std::malloc(size ? size : 1) : nullptr;
    return memory ? memory : throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}
