// Look-up tables for the codebooks, made at compile time.
#pragma once

#include "Syntax/Codebooks.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

namespace ProResDecoder {

// ---- A run and the level behind it, by the next bits ----

// Of 10 x 10 pairs of codebooks only these can occur.
inline constexpr uint32_t kBooksInUse = 6;
inline constexpr ProResCodec::CodebookIndex kRunBooksInUse[kBooksInUse] = {
    ProResCodec::kBook04, ProResCodec::kBook05, ProResCodec::kBook06,
    ProResCodec::kBook28, ProResCodec::kBook29, ProResCodec::kBook4C};
inline constexpr ProResCodec::CodebookIndex kLevelBooksInUse[kBooksInUse] = {
    ProResCodec::kBook04, ProResCodec::kBook05, ProResCodec::kBook06,
    ProResCodec::kBook0A, ProResCodec::kBook28, ProResCodec::kBook4C};

// Clean pictures have many levels of 11 bits; a wider index would push the tables out of the
// caches.
inline constexpr uint32_t kPairIndexBits = 11;

// A run and a level that the index holds take one step. Otherwise the run comes first and its place
// gets a 0, then a table for the level alone puts the level there.
struct PairEntry {
    uint8_t length; // of the codes and the sign; 0 when a code is longer than the index
    uint8_t step;   // run + 1; for a level alone 0
    uint8_t level;
    uint8_t next; // the table for what follows
};
using PairTable = std::array<PairEntry, 1 << kPairIndexBits>;

// Tables for pairs come first, then as many for levels alone. These know the codebook of the next
// run already: it has been chosen with the run.
inline constexpr uint32_t kPairTableCount = kBooksInUse * kBooksInUse;

// A table's number has one summand for each of its two codebooks.
struct TableSummands {
    uint8_t byRun[16];
    uint8_t byLevel[10];

    constexpr uint8_t ByRun(uint32_t run) const { return byRun[std::min(run, 15u)]; }
    constexpr uint8_t ByLevel(uint32_t level) const { return byLevel[std::min(level, 9u)]; }
};
inline constexpr TableSummands kTableSummands = [] {
    using namespace ProResCodec;
    const auto indexOf = [](const CodebookIndex(&books)[kBooksInUse], CodebookIndex book) {
        return uint32_t(std::find(books, books + kBooksInUse, book) - books);
    };
    TableSummands summands{};
    for (uint32_t run = 0; run < 16; ++run)
        summands.byRun[run] = uint8_t(indexOf(kRunBooksInUse, kRunBooks[run]) * kBooksInUse);
    for (uint32_t level = 0; level < 10; ++level)
        summands.byLevel[level] = uint8_t(indexOf(kLevelBooksInUse, kLevelBooks[level]));
    return summands;
}();

constexpr uint8_t SelectPairTable(uint32_t run, uint32_t level) {
    return uint8_t(kTableSummands.ByRun(run) + kTableSummands.ByLevel(level));
}

constexpr uint8_t SelectLevelTable(uint32_t run, uint32_t levelBook) {
    return uint8_t(kPairTableCount + kTableSummands.ByRun(run) + levelBook);
}

template<uint32_t Index>
inline constexpr PairTable kPairTable = [] {
    using namespace ProResCodec;
    constexpr uint32_t levelIndex = Index % kBooksInUse;
    const Codebook& runBook = kCodebooks[kRunBooksInUse[Index / kBooksInUse]];
    const Codebook& levelBook = kCodebooks[kLevelBooksInUse[levelIndex]];
    PairTable table{};
    for (uint32_t i = 1; i < table.size(); ++i) {
        const uint32_t bits = i << (32 - kPairIndexBits);
        const DecodedValue run = DecodeValue(runBook, bits);
        if (run.length > kPairIndexBits)
            continue;
        const uint8_t step = uint8_t(run.value + 1);
        table[i] = {uint8_t(run.length), step, 0, SelectLevelTable(run.value, levelIndex)};
        const uint32_t rest = bits << run.length;
        if (rest == 0)
            continue;
        const DecodedValue level = DecodeValue(levelBook, rest);
        if (run.length + level.length <= kPairIndexBits)
            table[i] = {uint8_t(run.length + level.length + 1), step, uint8_t(level.value + 1),
                        SelectPairTable(run.value, level.value + 1)};
    }
    return table;
}();

template<uint32_t Index>
inline constexpr PairTable kLevelTable = [] {
    using namespace ProResCodec;
    constexpr uint8_t runSummand = Index / kBooksInUse * kBooksInUse;
    constexpr uint8_t levelIndex = Index % kBooksInUse;
    PairTable table{};
    table.fill({0, 1, runSummand, levelIndex}); // all that a long level takes
    for (uint32_t i = 1; i < table.size(); ++i) {
        const DecodedValue level =
            DecodeValue(kCodebooks[kLevelBooksInUse[levelIndex]], i << (32 - kPairIndexBits));
        if (level.length <= kPairIndexBits)
            table[i] = {uint8_t(level.length + 1), 0, uint8_t(level.value + 1),
                        uint8_t(runSummand + kTableSummands.ByLevel(level.value + 1))};
    }
    return table;
}();

// One after the other, so that `next` is all it takes to find a table.
inline constexpr auto kPairTables =
    []<uint32_t... Index>(std::integer_sequence<uint32_t, Index...>) {
    return std::array<PairTable, 2 * kPairTableCount>{kPairTable<Index>..., kLevelTable<Index>...};
}
(std::make_integer_sequence<uint32_t, kPairTableCount>());

// ---- One code, by the number of zeros that it starts with ----

// A code's value is its bits plus `addend`, whatever its length.
struct CodeEntry {
    uint32_t length;
    uint32_t addend;
};
using CodeTable = std::array<CodeEntry, 32>;

// The length of codes that can't be.
inline constexpr uint32_t kNoCode = 64;

constexpr CodeTable MakeCodeTable(ProResCodec::CodebookIndex book) {
    using namespace ProResCodec;
    CodeTable table{};
    for (uint32_t zeros = 0; zeros < table.size(); ++zeros) {
        const uint32_t first = 0x80000000u >> zeros;
        const DecodedValue code = DecodeValue(kCodebooks[book], first);
        table[zeros] = {kNoCode, 0};
        if (code.length <= kMaxCodeLength)
            table[zeros] = {code.length, code.value - (first >> (32 - code.length))};
    }
    return table;
}

inline constexpr CodeTable kCodeTables[ProResCodec::kCodebookCount] = {
    MakeCodeTable(ProResCodec::kBook04), MakeCodeTable(ProResCodec::kBook28),
    MakeCodeTable(ProResCodec::kBook4C), MakeCodeTable(ProResCodec::kBook70),
    MakeCodeTable(ProResCodec::kBookB8), MakeCodeTable(ProResCodec::kBook05),
    MakeCodeTable(ProResCodec::kBook29), MakeCodeTable(ProResCodec::kBook4D),
    MakeCodeTable(ProResCodec::kBook06), MakeCodeTable(ProResCodec::kBook0A)};

// For DC levels, by the magnitude of the last difference.
inline constexpr CodeTable kDcTables[4] = {
    kCodeTables[ProResCodec::kDcBooks[0]], kCodeTables[ProResCodec::kDcBooks[1]],
    kCodeTables[ProResCodec::kDcBooks[2]], kCodeTables[ProResCodec::kDcBooks[3]]};

} // namespace ProResDecoder
