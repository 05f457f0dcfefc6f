/*
 * Reads and writes numbers with the most significant byte first, one byte at a time, so neither
 * alignment nor the processor's byte order matters.
 */
#pragma once

#include <cstdint>

inline uint32_t ReadBigEndian16(const uint8_t* source) {
    return uint32_t(source[0]) << 8 | source[1];
}

inline uint32_t ReadBigEndian32(const uint8_t* source) {
    return ReadBigEndian16(source) << 16 | ReadBigEndian16(source + 2);
}

/* Bits above the lowest 16 are dropped; WriteBigEndian32 relies on it. */
inline void WriteBigEndian16(uint8_t* destination, uint32_t value) {
    destination[0] = uint8_t(value >> 8);
    destination[1] = uint8_t(value);
}

inline void WriteBigEndian32(uint8_t* destination, uint32_t value) {
    WriteBigEndian16(destination, value >> 16);
    WriteBigEndian16(destination + 2, value);
}
