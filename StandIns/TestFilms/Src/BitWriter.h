// Writes H.264 units, for streams that no encoder here makes.
#pragma once

#include <cstdint>
#include <vector>

namespace TestFilms {

class BitWriter {
public:
    BitWriter& Bits(uint32_t value, int count) {
        for (int bit = count - 1; bit >= 0; --bit) {
            if (mCount++ % 8 == 0)
                mBytes.push_back(0);
            mBytes.back() = uint8_t(mBytes.back() | (value >> bit & 1) << (7 - (mCount - 1) % 8));
        }
        return *this;
    }
    BitWriter& Code(uint32_t value) { // exponential Golomb
        int length = 1;
        while ((value + 1) >> length)
            ++length;
        return Bits(value + 1, 2 * length - 1);
    }
    BitWriter& Align() {
        while (mCount % 8)
            Bits(0, 1);
        return *this;
    }
    void End() { Bits(1, 1).Align(); }

    // With start code, header, and a 3 wherever the bytes would look like a start code.
    std::vector<uint8_t> Unit(uint8_t header) const {
        std::vector<uint8_t> unit{0, 0, 0, 1, header};
        int zeros = 0;
        for (const uint8_t byte : mBytes) {
            if (zeros >= 2 && byte <= 3) {
                unit.push_back(3);
                zeros = 0;
            }
            unit.push_back(byte);
            zeros = byte ? 0 : zeros + 1;
        }
        return unit;
    }

private:
    std::vector<uint8_t> mBytes;
    int mCount = 0;
};

} // namespace TestFilms
