#include "Coding/CodeTable.h"

#include "Core/Exceptions.h"
#include "Syntax/Headers.h"

#include <algorithm>
#include <numeric>
#include <span>

namespace JexJPEG::Impl {

namespace {

constexpr int kLongestCode = 16;
constexpr int kSymbols = 256;
// Takes part as a symbol that comes once, and its code is dropped: it would be the one of ones
// alone, which the padding at the end of the data could be mistaken for.
constexpr int kReserved = 256;

using CodeSizes = std::array<uint8_t, kSymbols + 1>; // 0 for a symbol without a code
// Counts that fall off like Fibonacci numbers make codes far longer than any table may have.
using LengthCounts = std::array<int32_t, kSymbols + 2>;

struct CountedSymbol {
    uint64_t count;
    int symbol;
};

// By their counts from the smallest on. Among equals the reserved symbol comes first.
std::span<const CountedSymbol> SortSymbols(const SymbolCounts& counts,
                                           std::array<CountedSymbol, kSymbols + 1>& symbols) {
    size_t found = 0;
    symbols[found++] = {1, kReserved};
    for (int symbol = 0; symbol < kSymbols; ++symbol)
        if (const uint64_t count = counts.At(uint32_t(symbol) / 16, uint32_t(symbol) % 16))
            symbols[found++] = {count, symbol};
    const auto end = symbols.begin() + found;
    std::sort(symbols.begin(), end, [](const CountedSymbol& a, const CountedSymbol& b) {
        return a.count != b.count ? a.count < b.count : a.symbol > b.symbol;
    });
    return {symbols.begin(), end};
}

// The two smallest nodes of a tree become one until a single one is left. New nodes come in the
// order of their counts, too, so that the smallest are always in front of either row.
CodeSizes ComputeCodeSizes(const SymbolCounts& counts) {
    std::array<CountedSymbol, kSymbols + 1> memory;
    const std::span<const CountedSymbol> symbols = SortSymbols(counts, memory);
    const size_t nodeCount = 2 * symbols.size() - 1;
    std::array<uint64_t, 2 * kSymbols + 1> nodes; // symbols first
    std::array<uint16_t, 2 * kSymbols + 1> parents;
    for (size_t i = 0; i < symbols.size(); ++i)
        nodes[i] = symbols[i].count;
    size_t nextSymbol = 0, nextInner = symbols.size(), made = symbols.size();
    const auto takeSmallest = [&] {
        const bool isSymbol = nextSymbol < symbols.size() &&
                              (nextInner == made || nodes[nextSymbol] <= nodes[nextInner]);
        const size_t smallest = isSymbol ? nextSymbol++ : nextInner++;
        parents[smallest] = uint16_t(made);
        return nodes[smallest];
    };
    for (; made < nodeCount; ++made) {
        const uint64_t first = takeSmallest();
        nodes[made] = first + takeSmallest();
    }

    std::array<uint8_t, 2 * kSymbols + 1> depths;
    depths[nodeCount - 1] = 0;
    for (size_t i = nodeCount - 1; i-- > 0;)
        depths[i] = uint8_t(depths[parents[i]] + 1);
    CodeSizes sizes{};
    for (size_t i = 0; i < symbols.size(); ++i)
        sizes[size_t(symbols[i].symbol)] = depths[i];
    return sizes;
}

// Takes pairs of codes that are too long apart: one moves up by a bit, the other shares the place
// of a shorter code. Then the reserved symbol's code goes, which is one of the longest.
void LimitCodeLengths(LengthCounts& lengths) {
    for (int length = int(lengths.size()) - 1; length > kLongestCode; --length)
        while (lengths[length] > 0) {
            int shorter = length - 2;
            while (lengths[shorter] == 0)
                --shorter;
            lengths[length] -= 2;
            lengths[length - 1] += 1;
            lengths[shorter + 1] += 2;
            lengths[shorter] -= 1;
        }
    int longest = kLongestCode;
    while (longest > 0 && lengths[longest] == 0)
        --longest;
    --lengths[longest];
}

void CheckSizes(const SymbolCounts& counts, CodeClass codeClass) {
    const uint32_t largest = codeClass == CodeClass::DC ? 11 : 10;
    for (uint32_t run = 0; run < 16; ++run)
        for (uint32_t size = largest + 1; size <= 16; ++size)
            if (counts.At(run, size) != 0)
                ThrowError(eJexJPEGErrorForeignException);
}

} // namespace

uint32_t CodeLists::SymbolCount() const {
    return std::accumulate(counts.begin(), counts.end(), 0u);
}

bool CodeLists::AreValid(CodeClass codeClass) const {
    uint32_t used = 0;
    for (int length = 1; length <= kLongestCode; ++length)
        used += uint32_t{counts[length - 1]} << (kLongestCode - length);
    if (SymbolCount() == 0 || SymbolCount() > symbols.size() || used >= 1u << kLongestCode)
        return false;
    return std::all_of(symbols.begin(), symbols.begin() + SymbolCount(), [=](uint8_t symbol) {
        return (codeClass == CodeClass::AC ? symbol % 16 : symbol) <= kMaxCoefficientSize;
    });
}

CodeLists BuildOptimalLists(const SymbolCounts& counts, CodeClass codeClass) {
    CheckSizes(counts, codeClass);
    const CodeSizes sizes = ComputeCodeSizes(counts);
    LengthCounts lengths{};
    for (const uint8_t size : sizes)
        lengths[size] += size > 0;

    // The shorter a symbol's code was to be, the earlier it comes.
    CodeLists lists;
    LengthCounts places{};
    std::partial_sum(lengths.begin(), lengths.end() - 1, places.begin() + 1);
    for (int symbol = 0; symbol < kSymbols; ++symbol)
        if (sizes[size_t(symbol)] > 0)
            lists.symbols[size_t(places[sizes[size_t(symbol)]]++)] = uint8_t(symbol);

    LimitCodeLengths(lengths);
    for (int length = 1; length <= kLongestCode; ++length)
        lists.counts[length - 1] = uint8_t(lengths[length]);
    return lists;
}

CodeTable::CodeTable() {
    mCodes.fill(kMissing);
    mSmallValues.fill(kMissing);
}

CodeTable::CodeTable(const CodeLists& lists) : CodeTable() {
    ForEachCode(lists, [this](uint32_t code, int length, uint8_t symbol) {
        const uint32_t run = symbol / 16, size = symbol % 16;
        mCodes[SymbolSlot(run, size)] = code << 8 | uint32_t(length);
        if (size > 5)
            return;
        for (uint32_t bits = 0; bits < 1u << size; ++bits) {
            const bool isNegative = bits < (1u << size) / 2;
            const int32_t value = int32_t(bits) - (isNegative ? (1 << size) - 1 : 0);
            mSmallValues[run * 64 + uint32_t(value + 31)] =
                (code << size | bits) << 8 | (uint32_t(length) + size);
        }
    });
}

} // namespace JexJPEG::Impl
