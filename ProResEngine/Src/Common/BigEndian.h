#pragma once

#include <cstdint>

inline void WriteBigEndian16(uint8_t* destination, uint32_t value) {
    destination[0] = uint8_t(value >> 8);
    destination[1] = uint8_t(value);
}

inline void WriteBigEndian32(uint8_t* destination, uint32_t value) {
    WriteBigEndian16(destination, value >> 16);
    WriteBigEndian16(destination + 2, value);
}
