#include "HEVCHeaders/BitstreamReader.h"

#include <algorithm>

namespace Wendrix::MfxHwH265Encode {

BitstreamReader::BitstreamReader(const uint8_t* buffer, uint32_t size, uint8_t startBit)
    : start(buffer), end(buffer + size), current(buffer), initialBitOffset(startBit & 7),
      bitOffset(initialBitOffset) {}

void BitstreamReader::Reset(const uint8_t* buffer, uint32_t size, uint8_t startBit) {
    if (buffer) {
        start = buffer;
        end = buffer + size;
        initialBitOffset = startBit & 7;
    }
    current = start;
    bitOffset = initialBitOffset;
}

uint32_t BitstreamReader::GetBits(uint32_t count) {
    uint32_t value = 0;
    while (count > 0) {
        if (current >= end)
            throw EndOfBuffer();
        const uint32_t taken = std::min<uint32_t>(count, 8 - bitOffset);
        count -= taken;
        bitOffset += taken;
        value = value << taken | (*current >> (8 - bitOffset) & ((1 << taken) - 1));
        if (bitOffset == 8)
            LeaveByte();
    }
    return value;
}

void BitstreamReader::LeaveByte() {
    const uint8_t* const done = current++;
    bitOffset = 0;
    // Before 4 and above a 3 is data: nothing there could be taken for a start code.
    if (emulationPrevention && done > start && end - done > 1 && done[-1] == 0 && done[0] == 0 &&
        done[1] == 3 && (end - done == 2 || done[2] <= 3))
        ++current;
}

uint32_t BitstreamReader::GetUE() {
    uint32_t zeros = 0;
    while (GetBit() == 0)
        if (++zeros == 32)
            throw InvalidSyntax();
    return (uint32_t(1) << zeros) - 1 + GetBits(zeros);
}

int32_t BitstreamReader::GetSE() {
    const uint32_t code = GetUE();
    return code % 2 ? int32_t(code / 2 + 1) : -int32_t(code / 2);
}

} // namespace Wendrix::MfxHwH265Encode
