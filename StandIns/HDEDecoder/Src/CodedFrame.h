// A frame: its mark, then type, width, height and where the upper half's data end, as 32-bit words
// with the lowest byte first; then the data of both halves.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace HDEDecoder {

struct CodedFrame {
    uint32_t type = 0;
    int32_t width = 0, height = 0;
    std::span<const uint8_t> halves[2];

    int32_t UpperRows() const { return height / 2; }
};

// Empty when the data are no frame, or fewer than the size that it claims can take.
std::optional<CodedFrame> ReadFrame(std::span<const uint8_t> data);

// Whether both halves can be decoded.
bool IsWhole(const CodedFrame& frame);

// Fills rows without gaps; false for damaged data.
bool DecodeHalf(const CodedFrame& frame, int half, uint16_t* picture);

int32_t GetBits(uint32_t type);

} // namespace HDEDecoder
