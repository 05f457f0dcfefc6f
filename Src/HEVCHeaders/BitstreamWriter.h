#pragma once

#include "HEVCHeaders/Status.h"

#include <cstdint>

namespace Wendrix::MfxHwH265Encode {

// Writes bits into the caller's buffer, the most significant first. What doesn't fit is left out,
// and so is everything after it: look at `overflow` when the unit is done.
struct BitstreamWriter {
    // Keeps the first bits of the first byte.
    BitstreamWriter(uint8_t* buffer, uint32_t size, uint8_t startBit = 0);
    // Starts over in this buffer or, without one, in the same. Leaves its bytes and the arithmetic
    // encoder as they are.
    void Reset(uint8_t* buffer = nullptr, uint32_t size = 0, uint8_t startBit = 0);

    void PutBit(uint8_t bit) { PutBits(1, bit); }
    void PutBits(uint32_t count, uint32_t value); // the lowest bits, 32 at the most
    // Exponential Golomb codes
    void PutUE(uint32_t value); // below 2^32 - 1
    void PutSE(int32_t value);
    void PutBitsFromBuffer(uint32_t count, const uint8_t* source, uint32_t sourceBitOffset);
    // A bit 1, then zeros to the end of the byte
    void PutStopBitAndAlign(bool skipIfAligned);

    // The arithmetic encoder. A context is one byte: the state's index and, in bit 6, the more
    // probable symbol.
    Status InitArithmeticEncoder(); // always Success
    void EncodeDecision(uint8_t* context, uint8_t bin);
    void EncodeBypass(uint8_t bin);
    // A terminating bin of 1. Its last bit is also the stop bit, and the byte is filled with zeros.
    void EncodeTerminateAndFlush();

    uint8_t* start;
    uint8_t* end;
    uint8_t* current;         // gets the next bit
    uint8_t initialBitOffset; // in the first byte
    uint8_t bitOffset;        // 0 is the most significant; the bits from here on are 0
    bool overflow = false;

    uint32_t low;
    uint32_t range;
    uint32_t bitsOutstanding;
    uint32_t binCount;
    bool firstBitFlag;

private:
    bool HasRoom(uint64_t bits);
    void RenormE();
    void PutBitOutstanding(uint8_t bit);
};

} // namespace Wendrix::MfxHwH265Encode
