/*
 * Lets a chosen number of allocations through and then fails: once allocationsLeft is set below
 * kEnough, that many calls to operator new or aligned_alloc may succeed, and later ones fail until
 * it is set again.
 */
#include "FailingAllocations.h"

#include <cstdlib>
#include <new>

std::atomic<int> allocationsLeft = kEnough;

namespace {

bool MayAllocate() {
    return allocationsLeft == kEnough || allocationsLeft-- > 0;
}

} // namespace

extern "C" void* aligned_alloc(size_t alignment, size_t size) {
    void* memory = nullptr;
    return MayAllocate() && posix_memalign(&memory, alignment, size) == 0 ? memory : nullptr;
}

void* operator new(size_t size) {
    // malloc may answer a size of 0 with null, which would look like a failure here.
    void* memory = MayAllocate() ? std::malloc(size ? size : 1) : nullptr;
    return memory ? memory : throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}
