#include "HEVCHeaders/BitstreamWriter.h"

#include <algorithm>
#include <bit>

namespace Wendrix::MfxHwH265Encode {

BitstreamWriter::BitstreamWriter(uint8_t* buffer, uint32_t size, uint8_t startBit)
    : start(buffer), end(buffer + size), current(buffer), initialBitOffset(startBit & 7),
      bitOffset(initialBitOffset) {
    if (size > 0)
        *buffer &= uint8_t(0xFF00 >> bitOffset);
    InitArithmeticEncoder();
}

void BitstreamWriter::Reset(uint8_t* buffer, uint32_t size, uint8_t startBit) {
    if (buffer) {
        start = buffer;
        end = buffer + size;
        initialBitOffset = startBit & 7;
    }
    current = start;
    bitOffset = initialBitOffset;
    overflow = false;
}

bool BitstreamWriter::HasRoom(uint64_t bits) {
    overflow = overflow || bitOffset + bits > 8 * uint64_t(end - current);
    return !overflow;
}

void BitstreamWriter::PutBits(uint32_t count, uint32_t value) {
    if (count == 0 || !HasRoom(count))
        return;
    uint64_t bits = uint64_t(value) << (64 - count) >> bitOffset;
    if (bitOffset > 0)
        bits |= uint64_t(*current) << 56;
    for (bitOffset += count; bitOffset >= 8; bitOffset -= 8, bits <<= 8)
        *current++ = uint8_t(bits >> 56);
    if (bitOffset > 0)
        *current = uint8_t(bits >> 56);
}

void BitstreamWriter::PutUE(uint32_t value) {
    const uint32_t length = std::bit_width(value + 1);
    PutBits(length - 1, 0);
    PutBits(length, value + 1);
}

void BitstreamWriter::PutSE(int32_t value) {
    PutUE(value > 0 ? 2 * uint32_t(value) - 1 : 2 * -uint32_t(value));
}

void BitstreamWriter::PutBitsFromBuffer(uint32_t count, const uint8_t* source,
                                        uint32_t sourceBitOffset) {
    if (!HasRoom(count))
        return;
    source += sourceBitOffset / 8;
    const uint32_t skipped = sourceBitOffset % 8;
    if (skipped > 0 && count > 0) {
        const uint32_t taken = std::min(count, 8 - skipped);
        PutBits(taken, *source++ >> (8 - skipped - taken));
        count -= taken;
    }
    if (bitOffset == 0) {
        current = std::copy_n(source, count / 8, current);
        source += count / 8;
        count %= 8;
    }
    for (; count >= 8; count -= 8)
        PutBits(8, *source++);
    if (count > 0)
        PutBits(count, *source >> (8 - count));
}

void BitstreamWriter::PutStopBitAndAlign(bool skipIfAligned) {
    if (skipIfAligned && bitOffset == 0)
        return;
    PutBit(1);
    if (bitOffset > 0)
        PutBits(8 - bitOffset, 0);
}

} // namespace Wendrix::MfxHwH265Encode
