#include "Parsing/HuffmanTable.h"

#include <algorithm>

namespace JexJPEG::Impl {

namespace {

constexpr uint32_t kCodeSpace = 1 << 16; // codes are kept left-aligned in 16 bits

bool FitCodeSpace(std::span<const uint8_t, 16> counts) {
    uint32_t used = 0;
    for (int length = 1; length <= 16; ++length)
        used += counts[length - 1] * (kCodeSpace >> length);
    return used <= kCodeSpace;
}

} // namespace

bool HuffmanTable::Build(std::span<const uint8_t, 16> counts, std::span<const uint8_t> symbols) {
    if (!FitCodeSpace(counts))
        return false;
    std::copy(counts.begin(), counts.end(), mCounts.begin());
    std::copy(symbols.begin(), symbols.end(), mSymbols.begin());
    std::fill(symbols.size() + mSymbols.begin(), mSymbols.end(), uint8_t{0});
    mLookahead.fill({0, 0, kLongCode});
    mShortCodes.fill({0, kLongCode});

    uint32_t code = 0;
    int32_t index = 0;
    for (int length = 1; length <= 16; ++length) {
        mOffsets[length] = index - int32_t(code >> (16 - length));
        for (int i = 0; i < counts[length - 1]; ++i) {
            if (length <= kLookaheadBits)
                FillLookahead(code, length, mSymbols[index]);
            code += kCodeSpace >> length;
            ++index;
        }
        mLimits[length] = code;
    }
    mPairs = {};
    return true;
}

void HuffmanTable::PreparePairs() {
    if (mPairs)
        return;
    mPairs = DataArray<Pair>(mLookahead.size());
    for (size_t bits = 0; bits < mLookahead.size(); ++bits) {
        const Lookahead first = mLookahead[bits];
        if (first.Value() == 0)
            continue;
        const uint8_t behindFirst = first.Run() + 1;
        Pair& pair = mPairs[bits];
        pair = {first.Length(), first.Run(), behindFirst, behindFirst, int16_t(first.Value()), 0};
        // Zeros stand for the bits that the lookahead doesn't hold.
        const Lookahead second = mLookahead[bits << first.Length() & (mLookahead.size() - 1)];
        if (second.Value() != 0 && first.Length() + second.Length() <= kLookaheadBits) {
            pair.length += second.Length();
            pair.toSecond += second.Run();
            pair.toNext = pair.toSecond + 1;
            pair.second = int16_t(second.Value());
        }
    }
}

// Every continuation of the code gets an entry.
void HuffmanTable::FillLookahead(uint32_t code, int length, uint8_t symbol) {
    const uint32_t first = code >> (16 - kLookaheadBits);
    const int freeBits = kLookaheadBits - length;
    const int size = symbol & 15;
    const bool holdsValue = size > 0 && size <= freeBits;
    for (uint32_t rest = 0; rest < 1u << freeBits; ++rest) {
        mShortCodes[first + rest] = {symbol, uint8_t(length)};
        if (holdsValue) {
            const uint64_t value = uint64_t{rest} << (64 - freeBits);
            mLookahead[first + rest] = {Extend(value, size), uint32_t(symbol >> 4),
                                        uint32_t(length + size)};
        } else {
            mLookahead[first + rest] = {0, symbol, uint32_t(length)};
        }
    }
}

HuffmanTable::Symbol HuffmanTable::FindLongCode(uint64_t bits) const {
    const uint32_t next = uint32_t(bits >> 48);
    for (int length = kLookaheadBits + 1; length <= 16; ++length) {
        if (next < mLimits[length]) {
            const int32_t index = int32_t(next >> (16 - length)) + mOffsets[length];
            return {mSymbols[index], uint8_t(length)};
        }
    }
    return {0, kLongCode};
}

} // namespace JexJPEG::Impl
