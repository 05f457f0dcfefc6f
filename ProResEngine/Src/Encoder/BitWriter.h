#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

// Writes codes of 1 to 56 bits, most significant bit first, into at most `limitBytes` bytes. From
// the first code that doesn't fit, everything is dropped. All that was put is in memory at any
// time, the last byte completed with zero bits.
class ProResBitWriter {
public:
    static constexpr uint32_t kMaxCodeBits = 56;

    ProResBitWriter(uint8_t* output, int64_t limitBytes)
        : mStart(output), mOutput(output),
          mLimitBits(limitBytes > 0 ? uint64_t(limitBytes) * 8 : 0) {}

    // `code` is right-aligned, without other bits set. False: dropped. Touches no byte behind the
    // limit.
    bool Put(uint64_t code, uint32_t length) {
        if (length > Room()) {
            mLimitBits = 0;
            return false;
        }
        const uint64_t word = Append(code, length);
        if (mLimitBits / 8 - size_t(mOutput - mStart) >= 8) [[likely]]
            Store(word);
        else
            for (uint32_t i = 0; 8 * i < mUsed; ++i)
                mOutput[i] = uint8_t(word >> (56 - 8 * i));
        Advance();
        return true;
    }

    // For codes that the data can't do without, or that are known to fit: takes no notice of the
    // limit, and touches 8 bytes from the position it stands at.
    void PutWhole(uint64_t code, uint32_t length) {
        Store(Append(code, length));
        Advance();
    }

    uint64_t BitCount() const { return uint64_t(mOutput - mStart) * 8 + mUsed; }

    // The bits that still fit.
    uint64_t Room() const { return mLimitBits > BitCount() ? mLimitBits - BitCount() : 0; }

    // Drops everything from now on and returns the number of bytes written.
    size_t Close() {
        mLimitBits = 0;
        return size_t((BitCount() + 7) / 8);
    }

private:
    uint64_t Append(uint64_t code, uint32_t length) {
        mUsed += length;
        return mPending |= code << (64 - mUsed);
    }

    void Store(uint64_t word) {
        const uint64_t bigEndian = __builtin_bswap64(word);
        std::memcpy(mOutput, &bigEndian, 8);
    }

    // Without a branch: whether a code completes a byte can't be predicted.
    void Advance() {
        mOutput += mUsed / 8;
        mPending <<= mUsed & ~7u;
        mUsed &= 7;
    }

    uint8_t* mStart;
    uint8_t* mOutput;
    uint64_t mLimitBits;
    uint64_t mPending = 0; // left-aligned: the bits of a byte not yet complete
    uint32_t mUsed = 0;    // their number
};
