#include "Coding/CodeTable.h"

#include "Coding/PresetCodes.h"
#include "Core/Exceptions.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>

using namespace JexJPEG::Impl;

namespace {

std::map<uint8_t, int> LengthsBySymbol(const CodeLists& lists) {
    std::map<uint8_t, int> lengths;
    ForEachCode(lists, [&lengths](uint32_t, int length, uint8_t symbol) {
        EXPECT_TRUE(lengths.emplace(symbol, length).second);
    });
    return lengths;
}

// Room for at least one more code of 16 bits: the one of ones alone isn't used.
bool LeavesOutOnes(const CodeLists& lists) {
    uint32_t last = 0;
    ForEachCode(
        lists, [&last](uint32_t code, int length, uint8_t) { last = (code + 1) << (16 - length); });
    return lists.SymbolCount() > 0 && last < 1 << 16;
}

CodeLists MakeLists(std::initializer_list<uint8_t> counts) {
    CodeLists lists;
    std::copy(counts.begin(), counts.end(), lists.counts.begin());
    return lists;
}

} // namespace

TEST(CodeTable, FewSymbolsHaveShortCodes) {
    SymbolCounts counts;
    counts.At(0, 3) = 7;
    EXPECT_EQ(LengthsBySymbol(BuildOptimalLists(counts, CodeClass::AC)),
              (std::map<uint8_t, int>{{3, 1}}));
    counts.At(0, 3) = counts.At(2, 1) = 5;
    EXPECT_EQ(LengthsBySymbol(BuildOptimalLists(counts, CodeClass::AC)),
              (std::map<uint8_t, int>{{3, 1}, {0x21, 2}}));
}

// Such counts ask for the longest codes of all.
TEST(CodeTable, NoCodeIsLongerThan16Bits) {
    for (int symbols = 2; symbols <= 85; ++symbols) {
        SymbolCounts counts;
        uint64_t count = 1, before = 1;
        for (int i = 0; i < symbols; ++i) {
            counts.At(uint32_t(i / 10), uint32_t(1 + i % 10)) = count;
            before = std::exchange(count, count + before);
        }
        const CodeLists lists = BuildOptimalLists(counts, CodeClass::AC);
        ASSERT_TRUE(LeavesOutOnes(lists)) << symbols;
        ASSERT_EQ(LengthsBySymbol(lists).size(), size_t(symbols));
    }
}

TEST(CodeTable, CodesAreNearTheirEntropy) {
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        SymbolCounts counts;
        double total = 0, entropy = 0, bits = 0;
        const uint32_t density = 1 + random() % 8;
        for (uint32_t run = 0; run < 16; ++run)
            for (uint32_t size = 0; size <= 10; ++size)
                if (random() % density == 0)
                    total += double(counts.At(run, size) = 1 + random() % (1u << random() % 20));
        if (total == 0)
            continue;
        const CodeLists lists = BuildOptimalLists(counts, CodeClass::AC);
        ASSERT_TRUE(LeavesOutOnes(lists));
        for (const auto& [symbol, length] : LengthsBySymbol(lists)) {
            const double count = double(counts.At(symbol / 16, symbol % 16));
            ASSERT_GT(count, 0);
            bits += count * length;
            entropy += count * std::log2(total / count);
        }
        ASSERT_LE(bits, entropy + total);
    }
}

TEST(CodeTable, SizesThatSamplesCannotHaveAreRefused) {
    for (const auto& [codeClass, largest] :
         {std::pair(CodeClass::DC, 11u), std::pair(CodeClass::AC, 10u)})
        for (uint32_t size = 1; size <= 16; ++size) {
            SymbolCounts counts;
            counts.At(0, size) = 1;
            if (size <= largest)
                EXPECT_NO_THROW(BuildOptimalLists(counts, codeClass)) << size;
            else
                EXPECT_THROW(BuildOptimalLists(counts, codeClass), Exception) << size;
        }
}

// What other programs read, too: no code consists of ones alone.
TEST(CodeTable, ListsAreValidWithRoomForTheirCodes) {
    const auto areValid = [](std::initializer_list<uint8_t> counts) {
        return MakeLists(counts).AreValid(CodeClass::DC);
    };
    EXPECT_TRUE(areValid({0, 3, 1}));
    EXPECT_TRUE(areValid({1}));
    EXPECT_FALSE(areValid({}));
    EXPECT_FALSE(areValid({2}));
    EXPECT_FALSE(areValid({3}));
    EXPECT_TRUE(areValid({1, 1, 1, 1}));
    EXPECT_FALSE(areValid({1, 1, 1, 2}));
    EXPECT_FALSE(areValid({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 2}));
}

TEST(PresetCodes, EveryBaselineSymbolHasACode) {
    for (uint32_t quality = 0; quality <= 14; ++quality)
        for (const bool forChroma : {false, true}) {
            const CodeLists ac = PresetLists(CodeClass::AC, quality, forChroma);
            const CodeLists dc = PresetLists(CodeClass::DC, quality, forChroma);
            EXPECT_TRUE(LeavesOutOnes(ac) && LeavesOutOnes(dc)) << quality;
            const CodeTable acTable(ac), dcTable(dc);
            const auto isMissing = [](CodeTable::Code code) {
                return CodeTable::Length(code) == CodeTable::kMissing;
            };
            for (uint32_t run = 0; run < 16; ++run)
                for (uint32_t size = 0; size <= 16; ++size)
                    EXPECT_EQ(isMissing(acTable.Find(run, size)),
                              size == 0 ? run % 15 != 0 : size > 10)
                        << quality << ": " << run << ", " << size;
            for (uint32_t size = 0; size <= 16; ++size)
                EXPECT_EQ(isMissing(dcTable.Find(0, size)), size > 11);
        }
}

TEST(PresetCodes, QualitiesHaveTheirOwnTables) {
    constexpr struct {
        CodeClass codeClass;
        uint32_t quality;
        bool forChroma;
        size_t length;
        int codes; // of this length
    } kTables[] = {
        {CodeClass::DC, 0, false, 2, 3},     {CodeClass::DC, 2, true, 1, 1},
        {CodeClass::DC, 5, false, 3, 5},     {CodeClass::DC, 8, true, 2, 2},
        {CodeClass::DC, 11, false, 3, 6},    {CodeClass::DC, 12, true, 4, 3},
        {CodeClass::AC, 6, false, 16, 115},  {CodeClass::AC, 10, true, 16, 109},
        {CodeClass::AC, 11, true, 16, 105},  {CodeClass::AC, 12, false, 16, 117},
        {CodeClass::AC, 40, false, 16, 115},
    };
    for (const auto& [codeClass, quality, forChroma, length, codes] : kTables)
        EXPECT_EQ(PresetLists(codeClass, quality, forChroma).counts[length - 1], codes)
            << int(codeClass) << ", quality " << quality;
}
