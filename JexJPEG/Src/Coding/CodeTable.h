// Huffman tables as an encoder needs them: how often each symbol comes, the lists of a DHT segment,
// and the codes that these lists stand for.
#pragma once

#include <array>
#include <cstdint>

namespace JexJPEG::Impl {

// A symbol is a run of zeros (0 to 15) and the size of the value behind it: up to 15 bits in a
// stream, 16 for what no stream can hold. By both, so that a size of 16 is nobody else's symbol.
inline constexpr uint32_t kSymbolSlots = 16 * 32;
constexpr uint32_t SymbolSlot(uint32_t run, uint32_t size) {
    return run * 32 + size;
}

struct SymbolCounts {
    std::array<uint64_t, kSymbolSlots> counts{};

    uint64_t& At(uint32_t run, uint32_t size) { return counts[SymbolSlot(run, size)]; }
    uint64_t At(uint32_t run, uint32_t size) const { return counts[SymbolSlot(run, size)]; }
};

// By table number, as scan headers name them.
struct SymbolStatistics {
    SymbolCounts dc[4];
    SymbolCounts ac[4];
};

enum class CodeClass : uint8_t { DC = 0, AC = 1 }; // as DHT segments number them

// What a DHT segment says: the number of codes of 1 to 16 bits, and their symbols (run * 16 + size)
// in the order of the codes.
struct CodeLists {
    std::array<uint8_t, 16> counts{};
    std::array<uint8_t, 256> symbols{};

    uint32_t SymbolCount() const;
    // At least one code, not more than there are symbols, and room for all of them without the one
    // of ones alone; no sizes that a stream can't have. Decoders refuse other lists.
    bool AreValid(CodeClass codeClass) const;
};

// Calls use(code, length, symbol) for each code, in their order.
template<class Use>
void ForEachCode(const CodeLists& lists, Use use) {
    uint32_t code = 0, index = 0;
    for (int length = 1; length <= 16; ++length, code <<= 1)
        for (int i = 0; i < lists.counts[length - 1]; ++i)
            use(code++, length, lists.symbols[index++]);
}

// The shortest codes for these counts, none above 16 bits and none of ones alone. Throws
// eJexJPEGErrorForeignException for a size that 8-bit samples can't have.
CodeLists BuildOptimalLists(const SymbolCounts& counts, CodeClass codeClass);

// The codes of all symbols, ready to be written.
class CodeTable {
public:
    // Up to 21 bits above their number, which is kMissing for a symbol without a code.
    using Code = uint32_t;
    static constexpr int32_t kMissing = 128;
    static constexpr uint32_t Bits(Code code) { return code >> 8; }
    static constexpr int32_t Length(Code code) { return uint8_t(code); }

    CodeTable();
    explicit CodeTable(const CodeLists& lists); // valid ones

    Code Find(uint32_t run, uint32_t size) const { return mCodes[SymbolSlot(run, size)]; }

    // Values of up to 5 bits have their symbol's code and their own bits in one. Most are so small.
    static constexpr bool IsSmall(int32_t value) { return uint32_t(value + 31) < 63; }
    Code FindSmall(uint32_t run, int32_t value) const {
        return mSmallValues[run * 64 + uint32_t(value + 31)];
    }

private:
    std::array<Code, kSymbolSlots> mCodes;
    std::array<Code, 16 * 64> mSmallValues;
};

struct CodeTables {
    CodeTable dc[4];
    CodeTable ac[4];
};

} // namespace JexJPEG::Impl
