// Eight bytes of a stream as one word, the first byte on top.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

namespace JexJPEG::Impl {

constexpr uint64_t ToBigEndian(uint64_t word) {
    return std::endian::native == std::endian::little ? __builtin_bswap64(word) : word;
}

inline uint64_t LoadBigEndian(const uint8_t* bytes) {
    uint64_t word;
    std::memcpy(&word, bytes, sizeof(word));
    return ToBigEndian(word);
}

inline void StoreBigEndian(uint8_t* bytes, uint64_t word) {
    word = ToBigEndian(word);
    std::memcpy(bytes, &word, sizeof(word));
}

// In entropy-coded data such a byte has a 0 behind it, or begins a marker.
constexpr bool HasByteFF(uint64_t word) {
    return ((~word - 0x0101010101010101) & word & 0x8080808080808080) != 0;
}

} // namespace JexJPEG::Impl
