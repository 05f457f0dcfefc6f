// Bits of an H.264 or HEVC unit.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace FFmpegBridge {

// Leaves out the byte 3 that follows two zeros and belongs to no syntax element. Behind the end all
// bits are 0, and IsPastEnd tells.
class BitReader {
public:
    explicit BitReader(std::span<const uint8_t> bytes) : mBytes(bytes) {}

    uint32_t Bit() {
        if (mBitsLeft == 0)
            NextByte();
        --mBitsLeft;
        return mByte >> mBitsLeft & 1;
    }

    uint32_t Bits(int count) {
        uint32_t value = 0;
        for (int bit = 0; bit < count; ++bit)
            value = value << 1 | Bit();
        return value;
    }

    void Skip(int count) {
        for (int bit = 0; bit < count; ++bit)
            Bit();
    }

    // Exponential Golomb codes
    uint32_t Unsigned() {
        int zeros = 0;
        while (Bit() == 0)
            if (++zeros == 32 || mIsPastEnd)
                return 0;
        return (uint32_t(1) << zeros) - 1 + Bits(zeros);
    }

    int32_t Signed() {
        const uint32_t code = Unsigned();
        return code % 2 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
    }

    bool IsPastEnd() const { return mIsPastEnd; }

private:
    void NextByte() {
        if (mZeros >= 2 && mAt < mBytes.size() && mBytes[mAt] == 3) {
            ++mAt;
            mZeros = 0;
        }
        mIsPastEnd = mAt >= mBytes.size();
        mByte = mIsPastEnd ? 0 : mBytes[mAt++];
        mZeros = mByte == 0 ? mZeros + 1 : 0;
        mBitsLeft = 8;
    }

    std::span<const uint8_t> mBytes;
    size_t mAt = 0;
    uint32_t mByte = 0;
    int mBitsLeft = 0;
    int mZeros = 0;
    bool mIsPastEnd = false;
};

} // namespace FFmpegBridge
