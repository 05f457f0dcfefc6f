/*
 * Checks reading and allocating in a buffer of several chunks. What GetPointer answers is compared
 * with addresses inside the chunks' own memory, so the bytes have to be found in place, not in a
 * copy. The size limit is tried on appended chunks, from none at all down to 0.
 */
#include "Vintrel/SegmentedMemoryBuffer.h"

#include <gtest/gtest.h>

namespace {

using quoncore::allocator::RecycledMemory;

struct Place {
    const uint8_t* data;
    int32_t available;
};

Place At(const SegmentedMemoryBuffer& buffer, int32_t offset) {
    Place place{};
    place.data = buffer.GetPointer(offset, &place.available);
    return place;
}

const uint8_t* DataOf(const SegmentedMemoryBuffer::Memory& memory) {
    return reinterpret_cast<const uint8_t*>(memory->Data());
}

} // namespace

TEST(SegmentedMemoryBufferTest, ReadsChunksAsOneStream) {
    SegmentedMemoryBuffer buffer(0);
    EXPECT_EQ(buffer.GetSize(), 0);
    EXPECT_EQ(At(buffer, 0).data, nullptr);
    // Two empty chunks lie between the full ones. GetSize stops there, but offset 100 is still
    // found, as the first byte of the last chunk.
    const std::vector chunks{RecycledMemory::Create(100), RecycledMemory::Create(0),
                             SegmentedMemoryBuffer::Memory(), RecycledMemory::Create(50)};
    buffer.AppendChunks(chunks);
    EXPECT_EQ(buffer.GetSize(), 100) << "as far as the first empty chunk";

    const struct {
        int32_t limit, offset, available;
        const uint8_t* data;
    } cases[] = {
        {-1, 0, 100, DataOf(chunks[0])},
        {-1, 99, 1, DataOf(chunks[0]) + 99},
        {-1, 100, 50, DataOf(chunks[3])},
        {-1, 120, 30, DataOf(chunks[3]) + 20},
        {-1, 150, 0, nullptr},
        {-1, -1, 0, nullptr},
        {130, 120, 10, DataOf(chunks[3]) + 20},
        {130, 130, 0, nullptr},
        {30, 10, 20, DataOf(chunks[0]) + 10},
        {0, 0, 0, nullptr},
    };
    for (const auto& [limit, offset, available, data] : cases) {
        // The cases share one buffer, so each sets its limit anew; -1 stands for none.
        buffer.SetSize(limit);
        EXPECT_EQ(buffer.GetSize(), limit < 0 ? 100 : limit);
        EXPECT_EQ(At(buffer, offset).data, data) << limit << ", " << offset;
        EXPECT_EQ(At(buffer, offset).available, available) << limit << ", " << offset;
    }
}

TEST(SegmentedMemoryBufferTest, SmallPiecesShareAChunk) {
    SegmentedMemoryBuffer buffer(64);
    uint8_t* const first = buffer.Allocate(10);
    ASSERT_TRUE(first);
    EXPECT_EQ(buffer.Allocate(20), first + 10);
    // 40 bytes don't fit in the 34 left of 64, so they start a second chunk. In the stream they
    // follow at 30, right behind the bytes in use.
    uint8_t* const second = buffer.Allocate(40);
    ASSERT_TRUE(second);
    EXPECT_EQ(At(buffer, 30).data, second);
    EXPECT_EQ(At(buffer, 30).available, 40);
    // More than the default of 64, so the chunk gets the size asked for. The sum is 10 + 20 + 40 +
    // 100 = 170.
    ASSERT_TRUE(buffer.Allocate(100));
    EXPECT_EQ(buffer.GetSize(), 170);
    EXPECT_EQ(buffer.Allocate(-1), nullptr);
}

TEST(SegmentedMemoryBufferTest, AllocatingReplacesWhatWasAppended) {
    SegmentedMemoryBuffer buffer;
    buffer.AppendChunks({RecycledMemory::Create(100), RecycledMemory::Create(50)});
    buffer.SetDefaultChunkSize(0);
    // Takes the place of the first appended chunk and drops the second, so the size falls from 150
    // to 5.
    ASSERT_TRUE(buffer.Allocate(5));
    EXPECT_EQ(buffer.GetSize(), 5);
}
