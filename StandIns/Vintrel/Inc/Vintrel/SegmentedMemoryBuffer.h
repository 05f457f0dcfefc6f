// Chunks of memory as one stream of bytes, so that a run of samples needs no copy in one block.
#pragma once

#include <quoncore/allocator.h>
#include <quoncore/Export.h>

#include <cstdint>
#include <memory>
#include <vector>

// The stream is what the chunks use of their memory, one after the other. It shares the memory with
// everybody else who holds it. One thread at a time.
//
// Fill it either with AppendChunks or with Allocate: the first Allocate replaces what was appended.
class QUON_API SegmentedMemoryBuffer {
public:
    using Memory = std::shared_ptr<quoncore::allocator::RecycledMemory>;

    explicit SegmentedMemoryBuffer(int32_t defaultChunkSize = 0);

    // A chunk for each memory, empty ones too.
    void AppendChunks(const std::vector<Memory>& memories);

    // Room for so many bytes at the end of the stream; null without memory. Small pieces share a
    // chunk of the default size.
    uint8_t* Allocate(int32_t bytes);

    // The byte at this place of the stream, and how many lie in one piece from there on. Null, and
    // 0, outside the stream.
    const uint8_t* GetPointer(int32_t offset, int32_t* available) const;

    // The limit where there is one, else the bytes before the first empty chunk. GetPointer goes
    // beyond that chunk.
    int32_t GetSize() const;

    void SetDefaultChunkSize(int32_t bytes); // below 1 changes nothing
    void SetSize(int32_t limit);             // a negative one is none

private:
    struct Chunk {
        int32_t used = 0;
        Memory memory;
    };

    uint8_t* StartChunk(int32_t bytes);

    int32_t mDefaultChunkSize = 0;
    int32_t mCurrentChunk = -1; // that Allocate fills
    int32_t mSizeLimit = -1;
    std::vector<Chunk, quoncore::allocator::STLAllocator<Chunk>> mChunks;
};
