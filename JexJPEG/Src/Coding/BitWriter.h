// Entropy-coded data on its way into a stream: bits become bytes, and each 0xFF gets a 0 behind it.
#pragma once

#include "Stream/OutputStream.h"
#include "Syntax/BigEndian.h"

#include <cstdint>

namespace JexJPEG::Impl {

// Stores each byte, with a 0 behind each 0xFF, and answers where the next one goes.
uint8_t* StoreStuffed(uint8_t* to, uint64_t word, int32_t byteCount);

// What the coders keep in registers: the bits that wait for a full word, and the stream's free
// memory. Nobody else may write to the stream while one is open.
struct BitCursor {
    uint64_t bits;
    int32_t free; // of the word's 64 bits; those that wait are the lowest
    bool hasRefused;
    uint8_t* next;
    uint8_t* end;

    // Up to 32 bits; the value has none above its count. A count above 64 is refused: so a symbol
    // without a code costs no test of its own.
    [[gnu::always_inline]] void Put(uint64_t value, int32_t count) {
        free -= count;
        if (free >= 0) [[likely]] {
            bits = bits << count | value;
            return;
        }
        if (count > 64) [[unlikely]] {
            free += count;
            hasRefused = true;
            return;
        }
        const uint64_t word = bits << (count + free) | value >> -free;
        if (!HasByteFF(word)) [[likely]] {
            StoreBigEndian(next, word);
            next += 8;
        } else {
            next = StoreStuffed(next, word, 8);
        }
        bits = value;
        free += 64;
    }
};

class BitWriter {
public:
    explicit BitWriter(JPEGOutputStream& stream) : mStream(stream) {}

    // Without memory yet.
    BitCursor Open() const { return {mBits, mFree, false, nullptr, nullptr}; }
    void Close(const BitCursor& cursor);
    // An open cursor goes on with at least so many free bytes.
    void MakeRoom(BitCursor& cursor, uint32_t size) {
        if (cursor.end - cursor.next < ptrdiff_t{size}) [[unlikely]]
            cursor = Reopen(cursor, size);
    }

    // Fills the last byte with ones and leaves all bytes to the stream: what comes behind the data
    // is a marker.
    void Align();

private:
    BitCursor Reopen(BitCursor cursor, uint32_t size); // by value: else it would leave registers

    JPEGOutputStream& mStream;
    uint64_t mBits = 0;
    int32_t mFree = 64;
    uint8_t* mFirst = nullptr; // of the memory that an open cursor has
};

} // namespace JexJPEG::Impl
