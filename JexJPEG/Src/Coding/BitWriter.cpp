/*
 * Keeps a coder's cursor and the output stream in step: Reopen reserves memory, the coder fills it
 * through the cursor, and Close hands over as many bytes as next has moved past mFirst.
 */
#include "Coding/BitWriter.h"

#include <algorithm>

namespace JexJPEG::Impl {

uint8_t* StoreStuffed(uint8_t* to, uint64_t word, int32_t byteCount) {
    for (int32_t shift = 8 * (byteCount - 1); shift >= 0; shift -= 8) {
        *to++ = uint8_t(word >> shift);
        if (to[-1] == 0xFF)
            *to++ = 0;
    }
    return to;
}

void BitWriter::Close(const BitCursor& cursor) {
    mBits = cursor.bits;
    mFree = cursor.free;
    mStream.Advance(uint32_t(cursor.next - mFirst));
    mFirst = nullptr;
}

BitCursor BitWriter::Reopen(BitCursor cursor, uint32_t size) {
    constexpr uint32_t kPortion = 4096;
    Close(cursor);
    const uint32_t room = std::max(size, kPortion);
    mFirst = mStream.Reserve(room);
    return {mBits, mFree, cursor.hasRefused, mFirst, mFirst + room};
}

void BitWriter::Align() {
    constexpr uint32_t kStuffedWord = 16;
    BitCursor cursor = Open();
    MakeRoom(cursor, kStuffedWord);
    // With 3 bits waiting, free is 61, so 5 ones are added and one byte goes out; with none
    // waiting, padding and byte count are both 0.
    const int32_t padding = cursor.free % 8;
    const uint64_t word = cursor.bits << padding | ((1u << padding) - 1);
    cursor.next = StoreStuffed(cursor.next, word, (64 - cursor.free + padding) / 8);
    cursor.bits = 0;
    cursor.free = 64;
    Close(cursor);
}

} // namespace JexJPEG::Impl
