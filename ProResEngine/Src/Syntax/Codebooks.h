// The codebooks of the slice data and the rules that choose them. Encoder and decoder derive their
// look-up tables from these at compile time.
#pragma once

#include <bit>
#include <cstdint>

namespace ProResCodec {

// Values below (switchBits + 1) << riceOrder are coded Golomb-Rice, larger ones exponential-Golomb.
struct Codebook {
    uint8_t riceOrder;
    uint8_t expOrder;
    uint8_t switchBits;
};

enum CodebookIndex : uint8_t {
    kBook04,
    kBook28,
    kBook4C,
    kBook70,
    kBookB8,
    kBook05,
    kBook29,
    kBook4D,
    kBook06,
    kBook0A,
    kCodebookCount
};

inline constexpr Codebook kCodebooks[kCodebookCount] = {
    {0, 1, 0}, {1, 2, 0}, {2, 3, 0}, {3, 4, 0}, {5, 6, 0},
    {0, 1, 1}, {1, 2, 1}, {2, 3, 1}, {0, 1, 2}, {0, 2, 2},
};

inline constexpr CodebookIndex kFirstDcBook = kBookB8;

// By the magnitude of the previous DC difference, clamped to 3.
inline constexpr CodebookIndex kDcBooks[4] = {kBook04, kBook28, kBook4D, kBook70};
inline constexpr uint32_t kInitialDcDifference = 3;

// By the previous run, clamped to 15.
inline constexpr CodebookIndex kRunBooks[16] = {
    kBook06, kBook06, kBook05, kBook05, kBook04, kBook29, kBook29, kBook29,
    kBook29, kBook28, kBook28, kBook28, kBook28, kBook28, kBook28, kBook4C,
};
inline constexpr uint32_t kInitialRun = 4;

// By the previous magnitude, clamped to 9; a magnitude is never 0.
inline constexpr CodebookIndex kLevelBooks[10] = {
    kBook0A, kBook0A, kBook05, kBook06, kBook04, kBook28, kBook28, kBook28, kBook28, kBook4C,
};
inline constexpr uint32_t kInitialMagnitude = 2;

// What a run and a level are at most.
inline constexpr uint32_t kMaxRun = 2015;
inline constexpr int32_t kMaxLevel = 16383;

struct Codeword {
    uint32_t bits; // right-aligned
    uint32_t length;
};

constexpr Codeword EncodeValue(const Codebook& book, uint32_t value) {
    const uint32_t riceLimit = (book.switchBits + 1u) << book.riceOrder;
    if (value < riceLimit) {
        const uint32_t stop = 1u << book.riceOrder;
        return {stop | (value & (stop - 1)), (value >> book.riceOrder) + 1 + book.riceOrder};
    }
    const uint32_t bits = value - riceLimit + (1u << book.expOrder);
    const uint32_t log2 = uint32_t(std::bit_width(bits)) - 1;
    return {bits, 2 * log2 - book.expOrder + 1 + book.switchBits + 1};
}

inline constexpr uint32_t kMaxCodeLength = 32;

struct DecodedValue {
    uint32_t value;
    uint32_t length; // above kMaxCodeLength: no such code, and the value means nothing
};

// `bits` are the next 32, not all of them 0.
constexpr DecodedValue DecodeValue(const Codebook& book, uint32_t bits) {
    const uint32_t zeros = uint32_t(std::countl_zero(bits));
    if (zeros <= book.switchBits) {
        const uint32_t length = zeros + 1 + book.riceOrder;
        const uint32_t low = (bits >> (32 - length)) & ((1u << book.riceOrder) - 1);
        return {(zeros << book.riceOrder) + low, length};
    }
    const uint32_t length = book.expOrder + 2 * zeros - book.switchBits;
    if (length > kMaxCodeLength)
        return {0, length};
    return {(bits >> (32 - length)) - (1u << book.expOrder) +
                ((book.switchBits + 1u) << book.riceOrder),
            length};
}

} // namespace ProResCodec
