#pragma once

#include "Core/Allocation.h"

#include <array>
#include <cstdint>
#include <span>

namespace JexJPEG::Impl {

// The number that the top "size" bits stand for, size 1 to 15: with the first bit set they are its
// value, else they count up from the most negative one.
constexpr int32_t Extend(uint64_t bits, int size) {
    const int32_t value = int32_t(bits >> (64 - size));
    const int32_t isNegative = int32_t(bits >> 63) - 1; // all ones or zero
    return value - (((1 << size) - 1) & isNegative);
}

static_assert(Extend(0, 1) == -1 && Extend(uint64_t{1} << 63, 1) == 1);
static_assert(Extend(0, 3) == -7 && Extend(uint64_t{3} << 61, 3) == -4);

// A DHT segment's table, laid out for decoding. One that was never built turns every block into a
// flat one: it finds symbol 0 in no bits at all.
class HuffmanTable {
public:
    static constexpr int kLookaheadBits = 10;
    static constexpr uint8_t kLongCode = 255;

    // What the next bits stand for. A value other than 0 is a whole coefficient, Run() zeros before
    // it and Length() bits with its code. Otherwise Run() is the symbol and Length() its code's
    // length, or kLongCode. All in one word, with the length where a shift takes it from: the next
    // code waits for nothing else.
    class Lookahead {
    public:
        constexpr Lookahead() = default;
        constexpr Lookahead(int32_t value, uint32_t run, uint32_t length)
            : mWord(uint32_t(value) << 16 | run << 8 | length) {}

        int32_t Value() const { return int32_t(mWord) >> 16; }
        uint8_t Run() const { return uint8_t(mWord >> 8); }
        uint8_t Length() const { return uint8_t(mWord); }
        bool IsEndOfBlock() const { return mWord < kLongCode; } // symbol 0 of an AC table
        // Whether nothing but symbol 0 stands for the value 0. One comparison, for both signs.
        bool IsWhole() const { return mWord - kLongCode >= (1u << 16) - kLongCode; }

    private:
        uint32_t mWord = 0;
    };
    // One or two coefficients whose codes and values the lookahead holds whole. Distances count
    // from the position behind the last coefficient. Without a second one its value is 0 and
    // "toSecond" the next position; without any the first value is 0.
    struct Pair {
        uint8_t length; // bits of both
        uint8_t toFirst;
        uint8_t toSecond;
        uint8_t toNext;
        int16_t first;
        int16_t second;
    };
    struct Symbol {
        uint8_t symbol;
        uint8_t length; // kLongCode: the bits are no code
    };

    // Counts are the codes of 1 to 16 bits; symbols come in code order, as many as the counts say.
    // False, and no change, when there are more codes than their lengths have room for.
    [[nodiscard]] bool Build(std::span<const uint8_t, 16> counts, std::span<const uint8_t> symbols);

    const std::array<uint8_t, 16>& Counts() const { return mCounts; }
    const std::array<uint8_t, 256>& Symbols() const { return mSymbols; }

    // Both take the data's next bits at the top of the word.
    Lookahead Find(uint64_t bits) const { return mLookahead[bits >> (64 - kLookaheadBits)]; }
    // Any code, without its value bits.
    Symbol FindSymbol(uint64_t bits) const {
        const Symbol found = mShortCodes[bits >> (64 - kLookaheadBits)];
        return found.length == kLongCode ? FindLongCode(bits) : found;
    }
    // A code that the lookahead doesn't cover.
    Symbol FindLongCode(uint64_t bits) const;

    // Of an AC table, for images that are large enough to pay for it. Until the next Build.
    void PreparePairs();
    // By the data's next kLookaheadBits; null unless they were prepared.
    const Pair* Pairs() const { return mPairs.data(); }

private:
    void FillLookahead(uint32_t code, int length, uint8_t symbol);

    std::array<Lookahead, 1 << kLookaheadBits> mLookahead = {};
    DataArray<Pair> mPairs;
    std::array<Symbol, 1 << kLookaheadBits> mShortCodes = {};
    // By code length: what follows the last code, left-aligned in 16 bits; and what to add to a
    // right-aligned code for its symbol's index.
    std::array<uint32_t, 17> mLimits = {};
    std::array<int32_t, 17> mOffsets = {};
    std::array<uint8_t, 16> mCounts = {};
    std::array<uint8_t, 256> mSymbols = {};
};

struct HuffmanTables {
    HuffmanTable dc[4];
    HuffmanTable ac[4];
};

} // namespace JexJPEG::Impl
