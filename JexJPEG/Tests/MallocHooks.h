// Include this to give the library memory before the first test runs.
#pragma once

#include "Core/Initialize.h"

#include <cstdlib>

inline constexpr JexJPEGAllocatorHooks kMallocHooks = {
    nullptr, [](void*, uint64_t size, uint32_t) { return malloc(size); },
    [](void*, void* block, uint32_t) { free(block); }};

inline const bool kHasMemory = [] {
    JexJPEG::Impl::InitializeLibrary(kMallocHooks);
    return true;
}();
