// Reads the bits of one part of a slice, most significant first. Behind the part's end there are
// zeros, never the bytes of the next part.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace ProResDecoder {

class BitReader {
public:
    // After each refill at least so many bits are there, zeros behind the end included.
    static constexpr uint32_t kWindowBits = 56;

    BitReader() = default;
    BitReader(const uint8_t* data, size_t size) : mNext(data), mEnd(data + size) { Refill(); }

    uint32_t Next32() const { return uint32_t(mWindow >> 32); }

    // Takes 0 to 56 bits of what the last refill brought.
    void Drop(uint32_t bits) {
        mWindow <<= bits;
        mValid -= bits;
    }

    void Refill() {
        if (mEnd - mNext >= 8) [[likely]] {
            uint64_t bytes;
            std::memcpy(&bytes, mNext, sizeof(bytes));
            mWindow |= __builtin_bswap64(bytes) >> mValid;
            mNext += (63 - mValid) >> 3;
            mValid |= kWindowBits;
        } else {
            RefillFromLastBytes();
        }
    }

    // 1 to 32 bits.
    void Skip(uint32_t bits) {
        Drop(bits);
        Refill();
    }
    uint32_t Read(uint32_t bits) {
        const uint32_t value = Next32() >> (32 - bits);
        Skip(bits);
        return value;
    }

private:
    [[gnu::noinline, gnu::cold]] void RefillFromLastBytes() {
        uint64_t bytes = 0;
        const uint32_t wanted = (63 - mValid) >> 3, left = uint32_t(mEnd - mNext);
        for (uint32_t i = 0; i < left; ++i)
            bytes |= uint64_t{mNext[i]} << (56 - 8 * i);
        mWindow |= bytes >> mValid;
        mNext += std::min(wanted, left);
        mValid |= kWindowBits;
    }

    uint64_t mWindow = 0; // the next bits stand at the top
    uint32_t mValid = 0;  // bits of the window; those below them may be filled in advance
    const uint8_t* mNext = nullptr;
    const uint8_t* mEnd = nullptr;
};

} // namespace ProResDecoder
