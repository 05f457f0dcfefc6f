#pragma once

#include "Core/Allocation.h"
#include "JexJPEG/Records.h"

namespace JexJPEG::Impl {

// The compressed bytes of a memory source, and how far they have been read.
class JPEGStreamData final : public JPEGAllocator {
public:
    explicit JPEGStreamData(const JexJPEGMemorySource& source) : mSource(source) {}

    // A reader of these bytes. The data stays the property of whoever made it.
    JexJPEGReader Reader();

private:
    bool Skip(uint32_t count);
    bool Read(void* buffer, uint32_t count, uint32_t* bytesRead);

    JexJPEGMemorySource mSource;
    uint32_t mPosition = 0;
};

} // namespace JexJPEG::Impl
