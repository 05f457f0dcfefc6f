#pragma once

#include <cstdint>
#include <exception>

namespace Wendrix::MfxHwH265Encode {

class EndOfBuffer : public std::exception {};

// A code or a value that no valid header has
class InvalidSyntax : public std::exception {};

// Reads bits from the caller's buffer, the most significant first. Every read throws EndOfBuffer
// there, and Reset starts again.
struct BitstreamReader {
    BitstreamReader(const uint8_t* buffer, uint32_t size, uint8_t startBit = 0);
    // Reads this buffer or, without one, the same again.
    void Reset(const uint8_t* buffer = nullptr, uint32_t size = 0, uint8_t startBit = 0);

    uint32_t GetBit() { return GetBits(1); }
    uint32_t GetBits(uint32_t count); // 32 at the most
    // Exponential Golomb codes; InvalidSyntax when 32 bits don't hold the value
    uint32_t GetUE();
    int32_t GetSE();

    const uint8_t* start;
    const uint8_t* end;
    const uint8_t* current;          // has the next bit
    uint8_t initialBitOffset;        // in the first byte
    uint8_t bitOffset;               // 0 is the most significant
    bool emulationPrevention = true; // leave out the bytes that keep start codes out of the data

private:
    void LeaveByte();
};

} // namespace Wendrix::MfxHwH265Encode
