// Codewords of small values, made at compile time; larger ones are rare and computed.
#pragma once

#include "Syntax/Codebooks.h"

#include <array>

namespace ProResCodec {

inline constexpr uint32_t kCodeTableSize = 1024;

struct PackedCodeword {
    uint16_t bits;
    uint16_t length;
};
using CodeTable = std::array<PackedCodeword, kCodeTableSize>;

// Filled by EncodeValue itself, so looked-up and computed codes agree. The casts cut without
// notice: a larger table needs every code's bits to still fit 16.
template<CodebookIndex Book>
inline constexpr CodeTable kCodeTable = [] {
    CodeTable table{};
    for (uint32_t value = 0; value < kCodeTableSize; ++value) {
        const Codeword code = EncodeValue(kCodebooks[Book], value);
        table[value] = {uint16_t(code.bits), uint16_t(code.length)};
    }
    return table;
}();

// LookUpCodeword indexes this by book, so the order has to be that of CodebookIndex.
inline constexpr const CodeTable* kCodeTables[kCodebookCount] = {
    &kCodeTable<kBook04>, &kCodeTable<kBook28>, &kCodeTable<kBook4C>, &kCodeTable<kBook70>,
    &kCodeTable<kBookB8>, &kCodeTable<kBook05>, &kCodeTable<kBook29>, &kCodeTable<kBook4D>,
    &kCodeTable<kBook06>, &kCodeTable<kBook0A>,
};

inline Codeword LookUpCodeword(CodebookIndex book, uint32_t value) {
    if (value < kCodeTableSize) [[likely]] {
        const PackedCodeword code = (*kCodeTables[book])[value];
        return {code.bits, code.length};
    }
    // From 1024 up the code is computed at each call, and isn't cut to the 16 bits of a table
    // entry.
    return EncodeValue(kCodebooks[book], value);
}

} // namespace ProResCodec
