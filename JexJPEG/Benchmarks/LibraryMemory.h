#pragma once

#include <JexJPEG/Functions.h>

#include <cstdlib>

// The library runs as long as this lives.
class LibraryMemory {
public:
    LibraryMemory() {
        const JexJPEGAllocatorHooks hooks = {
            nullptr, [](void*, uint64_t size, uint32_t) { return std::malloc(size); },
            [](void*, void* block, uint32_t) { std::free(block); }};
        JexJPEGInitialize(&hooks);
    }
    ~LibraryMemory() { JexJPEGTerminate(); }
    LibraryMemory(const LibraryMemory&) = delete;
    LibraryMemory& operator=(const LibraryMemory&) = delete;
};
