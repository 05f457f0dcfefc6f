/*
 * Hands out memory piece by piece and reads it back as one stream of bytes, though it lies in
 * separate chunks. Allocate fills the current chunk and has StartChunk go on to the next, while
 * AppendChunks adds memories that count as full. GetPointer and GetSize add up what is used of
 * each chunk, so room left over at a chunk's end is no part of the stream. A size limit of 0 or
 * more replaces that sum and cuts the reading short.
 */
#include "Vintrel/SegmentedMemoryBuffer.h"

#include <algorithm>
#include <limits>

using quoncore::allocator::RecycledMemory;

namespace {

constexpr int32_t kMoreChunks = 10; // to make room for at a time

int32_t SizeOf(const SegmentedMemoryBuffer::Memory& memory) {
    constexpr size_t kMost = std::numeric_limits<int32_t>::max();
    return memory && memory->Data() ? int32_t(std::min(memory->Size(), kMost)) : 0;
}

uint8_t* DataOf(const SegmentedMemoryBuffer::Memory& memory) {
    return memory ? reinterpret_cast<uint8_t*>(memory->Data()) : nullptr;
}

} // namespace

SegmentedMemoryBuffer::SegmentedMemoryBuffer(int32_t defaultChunkSize) {
    SetDefaultChunkSize(defaultChunkSize);
}

void SegmentedMemoryBuffer::SetDefaultChunkSize(int32_t bytes) {
    if (bytes < 1)
        return;
    if (mChunks.empty())
        mChunks.reserve(kMoreChunks);
    mDefaultChunkSize = bytes;
}

void SegmentedMemoryBuffer::SetSize(int32_t limit) {
    mSizeLimit = limit;
}

void SegmentedMemoryBuffer::AppendChunks(const std::vector<Memory>& memories) {
    for (const Memory& memory : memories)
        mChunks.push_back({SizeOf(memory), memory});
}

uint8_t* SegmentedMemoryBuffer::Allocate(int32_t bytes) {
    if (bytes < 0)
        return nullptr;
    if (mCurrentChunk >= 0 && size_t(mCurrentChunk) < mChunks.size()) {
        Chunk& chunk = mChunks[size_t(mCurrentChunk)];
        const int32_t size = SizeOf(chunk.memory);
        if (size == 0)
            return nullptr;
        // Subtracts rather than adds, since used + bytes could overflow. With 30 of 64 bytes used,
        // 40 more don't fit in the 34 left and go to a new chunk.
        if (bytes <= size - chunk.used) {
            uint8_t* const free = DataOf(chunk.memory) + chunk.used;
            chunk.used += bytes;
            return free;
        }
    }
    return StartChunk(bytes);
}

uint8_t* SegmentedMemoryBuffer::StartChunk(int32_t bytes) {
    const size_t index = size_t(++mCurrentChunk);
    if (index >= mChunks.capacity())
        mChunks.reserve(mChunks.capacity() + kMoreChunks);
    // Drops the chunks behind the new one too, so appended memory gives way to allocated.
    mChunks.resize(index + 1);
    Memory memory = RecycledMemory::Create(size_t(std::max(bytes, mDefaultChunkSize)));
    if (!DataOf(memory))
        return nullptr;
    mChunks[index] = {bytes, std::move(memory)};
    return DataOf(mChunks[index].memory);
}

const uint8_t* SegmentedMemoryBuffer::GetPointer(int32_t offset, int32_t* available) const {
    *available = 0;
    if (offset < 0 || (mSizeLimit >= 0 && offset >= mSizeLimit))
        return nullptr;
    int32_t start = 0; // of the chunk, in the stream
    for (const Chunk& chunk : mChunks) {
        const int32_t place = offset - start;
        // With chunks of 100 and 50 bytes, offset 120 is place 20 in the second, with 30
        // available, or 10 under a limit of 130. Empty chunks are passed over.
        if (place >= chunk.used) {
            start += chunk.used;
            continue;
        }
        if (!chunk.memory)
            return nullptr;
        *available = chunk.used - place;
        if (mSizeLimit >= 0)
            *available = std::min(*available, mSizeLimit - offset);
        return DataOf(chunk.memory) + place;
    }
    return nullptr;
}

int32_t SegmentedMemoryBuffer::GetSize() const {
    if (mSizeLimit >= 0)
        return mSizeLimit;
    int64_t size = 0;
    for (const Chunk& chunk : mChunks) {
        // Ends the sum at the first empty chunk, though GetPointer reads on behind it.
        if (chunk.used <= 0)
            break;
        size += chunk.used;
    }
    return int32_t(std::min<int64_t>(size, std::numeric_limits<int32_t>::max()));
}
