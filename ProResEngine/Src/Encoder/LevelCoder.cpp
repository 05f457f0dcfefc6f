#include "Encoder/LevelCoder.h"

#include "Encoder/CodeTables.h"
#include <Processor/InstructionSet.h>

#include <algorithm>
#include <bit>
#include <emmintrin.h>
#include <utility>

using namespace ProResCodec;
using ProResEncoder::NonzeroLevels;
using ProResEncoder::PlaneBlocks;

namespace {

// What one level adds to the statistics: its code length with the sign, then 1 for every 3^k, k
// from 1 to 7, at which it stays nonzero. One vector addition keeps all sums.
struct alignas(16) LevelCost {
    uint16_t bits;
    uint16_t survives[7];
};
using LevelCostTable = std::array<LevelCost, kCodeTableSize>;

constexpr LevelCost MakeLevelCost(CodebookIndex book, uint32_t magnitude) {
    LevelCost cost{uint16_t(EncodeValue(kCodebooks[book], magnitude - 1).length + 1), {}};
    for (int k = 0; k < 7; ++k)
        cost.survives[k] = magnitude > uint32_t(ProResEncoder::kSurvivalLimits[k]);
    return cost;
}

template<CodebookIndex Book>
constexpr LevelCostTable kLevelCostTable = [] {
    LevelCostTable table{};
    for (uint32_t magnitude = 1; magnitude < kCodeTableSize; ++magnitude)
        table[magnitude] = MakeLevelCost(Book, magnitude);
    return table;
}();

template<size_t... Previous>
constexpr std::array<const LevelCostTable*, 10> LevelCostTables(std::index_sequence<Previous...>) {
    return {&kLevelCostTable<kLevelBooks[Previous]>...};
}
constexpr auto kLevelCostTables = LevelCostTables(std::make_index_sequence<10>());

// What the codes of one level depend on.
struct CodedLevel {
    uint32_t run, magnitude, sign;
    uint32_t previousRun, previousMagnitude; // clamped to the ends of the book tables
};

CodedLevel GetLevel(const NonzeroLevels& levels, uint32_t index) {
    const uint16_t* value = levels.values + NonzeroLevels::kFirst + index;
    const uint16_t* position = levels.positions + NonzeroLevels::kFirst + index;
    return {uint16_t(position[0] - position[-1] - 1), uint32_t(value[0] >> 1), value[0] & 1u,
            std::min<uint32_t>(uint16_t(position[-1] - position[-2] - 1), 15),
            std::min<uint32_t>(value[-1] >> 1, 9)};
}

Codeword GetRunCode(const CodedLevel& level) {
    return LookUpCodeword(kRunBooks[level.previousRun], level.run);
}

// The sign included.
Codeword GetValueCode(const CodedLevel& level) {
    const Codeword code = LookUpCodeword(kLevelBooks[level.previousMagnitude], level.magnitude - 1);
    return {code.bits << 1 | level.sign, code.length + 1};
}

__m128i GetCost(const CodedLevel& level) {
    if (level.magnitude < kCodeTableSize) [[likely]]
        return _mm_load_si128(reinterpret_cast<const __m128i*>(
            &(*kLevelCostTables[level.previousMagnitude])[level.magnitude]));
    const LevelCost cost = MakeLevelCost(kLevelBooks[level.previousMagnitude], level.magnitude);
    return _mm_load_si128(reinterpret_cast<const __m128i*>(&cost));
}

void TransposeRows(const int16_t* first, uint32_t stride, __m128i (&rows)[8]) {
    __m128i a[8], b[8];
    for (int i = 0; i < 8; ++i)
        a[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(first + i * stride));
    for (int i = 0; i < 4; ++i) {
        b[2 * i] = _mm_unpacklo_epi16(a[i], a[i + 4]);
        b[2 * i + 1] = _mm_unpackhi_epi16(a[i], a[i + 4]);
    }
    for (int i = 0; i < 4; ++i) {
        a[2 * i] = _mm_unpacklo_epi16(b[i], b[i + 4]);
        a[2 * i + 1] = _mm_unpackhi_epi16(b[i], b[i + 4]);
    }
    for (int i = 0; i < 4; ++i) {
        rows[2 * i] = _mm_unpacklo_epi16(a[i], a[i + 4]);
        rows[2 * i + 1] = _mm_unpackhi_epi16(a[i], a[i + 4]);
    }
}

// Bit i stands for value i.
uint64_t FindNonzero(const uint16_t* values) {
    uint64_t zeros = 0;
    for (int i = 0; i < 4; ++i) {
        const __m128i* sixteen = reinterpret_cast<const __m128i*>(values + 16 * i);
        const __m128i bytes = _mm_packs_epi16(_mm_load_si128(sixteen), _mm_load_si128(sixteen + 1));
        const int mask = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128()));
        zeros |= uint64_t(uint32_t(mask)) << 16 * i;
    }
    return ~zeros;
}

void GatherLevels(const PlaneBlocks& blocks, const uint8_t* scan, NonzeroLevels& levels) {
    alignas(32) uint16_t ordered[NonzeroLevels::kMaxCount];
    ProResEncoder::OrderLevels(blocks, scan, ordered);
    levels.Start(blocks.count);
    uint16_t* values = levels.values + NonzeroLevels::kFirst;
    uint16_t* positions = levels.positions + NonzeroLevels::kFirst;
    for (uint32_t start = 0; start < 64 * blocks.count; start += 64)
        for (uint64_t mask = FindNonzero(ordered + start); mask; mask &= mask - 1) {
            const uint32_t position = start + uint32_t(std::countr_zero(mask));
            *values++ = ordered[position];
            *positions++ = uint16_t(position);
        }
    levels.count = uint32_t(values - levels.values) - NonzeroLevels::kFirst;
}

void MeasureLevels(const NonzeroLevels& levels, uint32_t count, ProResPlaneStatistics& statistics) {
    uint32_t runBits = 0;
    __m128i costs = _mm_setzero_si128();
    for (uint32_t i = 0; i < count; ++i) {
        const CodedLevel level = GetLevel(levels, i);
        runBits += GetRunCode(level).length;
        costs = _mm_add_epi16(costs, GetCost(level));
    }
    alignas(16) LevelCost sums;
    _mm_store_si128(reinterpret_cast<__m128i*>(&sums), costs);
    statistics.levelCounts[0] = count;
    std::copy_n(sums.survives, 7, statistics.levelCounts + 1);
    statistics.runBits = runBits;
    statistics.acBits = runBits + sums.bits;
}

void WriteLevels(const NonzeroLevels& levels, uint32_t begin, uint32_t end,
                 ProResBitWriter& writer) {
    ProResBitWriter local = writer; // stays in registers
    for (uint32_t i = begin; i < end; ++i) {
        const CodedLevel level = GetLevel(levels, i);
        const Codeword run = GetRunCode(level), value = GetValueCode(level);
        local.PutWhole(uint64_t(run.bits) << value.length | value.bits, run.length + value.length);
    }
    writer = local;
}

} // namespace

const ProResEncoder::LevelCoder ProResEncoder::kLevelCoderSSE2 = {GatherLevels, MeasureLevels,
                                                                  WriteLevels};

const ProResEncoder::LevelCoder& ProResEncoder::GetLevelCoder() {
    static const LevelCoder& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2 ? kLevelCoderAVX2
                                                                                : kLevelCoderSSE2;
    return chosen;
}

uint32_t ProResEncoder::CountFittingLevels(const NonzeroLevels& levels, uint64_t bits) {
    uint64_t used = 0;
    for (uint32_t i = 0; i < levels.count; ++i) {
        const CodedLevel level = GetLevel(levels, i);
        used += GetRunCode(level).length + GetValueCode(level).length;
        if (used > bits)
            return i;
    }
    return levels.count;
}

void ProResEncoder::OrderLevels(const PlaneBlocks& blocks, const uint8_t* scan, uint16_t* ordered) {
    const uint32_t count = blocks.count;
    if (count < 8) {
        uint16_t* next = ordered;
        for (uint32_t i = 0; i < 64; ++i)
            for (uint32_t block = 0; block < count; ++block)
                *next++ = uint16_t(blocks.first[block * blocks.stride + scan[i]]);
    } else {
        uint16_t* destinations[64];
        for (uint32_t i = 0; i < 64; ++i)
            destinations[scan[i]] = ordered + i * count;
        for (uint32_t block = 0; block < count; block += 8)
            for (uint32_t row = 0; row < 8; ++row) {
                __m128i columns[8];
                TransposeRows(blocks.first + block * blocks.stride + 8 * row, blocks.stride,
                              columns);
                for (int i = 0; i < 8; ++i)
                    _mm_store_si128(reinterpret_cast<__m128i*>(destinations[8 * row + i] + block),
                                    columns[i]);
            }
    }
    std::fill_n(ordered, count, uint16_t(0));
}
