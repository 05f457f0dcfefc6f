/*
 * Turns the quantised levels of a plane into variable-length codes, or just counts their bits. DC
 * levels are coded straight from the plane; nonzero AC levels are first gathered into a list with
 * their positions, from which measuring, writing and the fitting count all work. Each code depends
 * on the levels before it, so GetLevel reads that context from the neighbouring list entries, and
 * gathering has to come first.
 */
#include "Encoder/LevelCoder.h"

#include "Encoder/CodeTables.h"
#include <Processor/InstructionSet.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <emmintrin.h>
#include <utility>

using namespace ProResCodec;
using ProResEncoder::NonzeroLevels;
using ProResEncoder::PlaneLevels;

namespace {

// What one level adds to the statistics: its code length with the sign, then 1 for every 3^k, k
// from 1 to 7, at which it stays nonzero. One vector addition keeps all sums.
struct alignas(16) LevelCost {
    uint16_t bits;
    uint16_t survives[7];
};
using LevelCostTable = std::array<LevelCost, kCodeTableSize>;

// Codes hold magnitude - 1, since 0 is never coded here; the added bit is the sign. Magnitude 5 is
// above the limits 1 and 4 but not 13, so it survives factors of 3 and 9 and sets the first two
// counts.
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

// One pointer for each previous magnitude from 0 to 9. Those with the same book share one table,
// as the template is keyed by book.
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

// The context comes from the two entries before in the list. With positions 10, 13 and 14 the last
// has run 0 and previous run 2. The casts to 16 bits undo the wrap-around of the positions that
// Start sets for the first level, which can lie below 0.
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

int32_t SignedLevel(int16_t level) {
    const int32_t magnitude = uint16_t(level) >> 1;
    return level & 1 ? -magnitude : magnitude;
}

// Interleaves the signs: 0, -1, 1, -2, 2 become 0, 1, 2, 3, 4.
uint32_t MapSign(int32_t value) {
    return value < 0 ? uint32_t(-2 * value - 1) : uint32_t(2 * value);
}

void CodeDc(const PlaneLevels& plane, ProResPlaneStatistics& statistics, ProResBitWriter* writer) {
    statistics.dcBits = 0;
    const auto put = [&](Codeword code) {
        statistics.dcBits += code.length;
        if (writer)
            writer->PutWhole(code.bits, code.length);
    };
    int32_t previous = SignedLevel(plane.levels[0]);
    int32_t difference = int32_t(kInitialDcDifference);
    put(ProResEncoder::GetFirstDcCode(previous));
    statistics.nonzeroDc = previous != 0;
    for (uint32_t block = 1; block < plane.blocks; ++block) {
        const int32_t value = SignedLevel(plane.levels[block]);
        // The book and the turn depend on the difference before this one, so both are taken before
        // it is overwritten. Levels of 10, 7 and 5 give -3, then -2; as -3 was negative, -2 is
        // turned to 2 and coded as 4.
        const CodebookIndex book = kDcBooks[std::min(std::abs(difference), 3)];
        const bool turned = difference < 0;
        difference = value - previous;
        previous = value;
        statistics.nonzeroDc += difference != 0;
        put(LookUpCodeword(book, MapSign(turned ? -difference : difference)));
    }
}

// Bit i stands for value i.
uint64_t FindNonzero(const int16_t* values) {
    uint64_t zeros = 0;
    for (int i = 0; i < 4; ++i) {
        const __m128i* sixteen = reinterpret_cast<const __m128i*>(values + 16 * i);
        // Saturation keeps a nonzero value nonzero: 256 becomes 127, where cutting it to its low
        // byte would give 0.
        const __m128i bytes =
            _mm_packs_epi16(_mm_loadu_si128(sixteen), _mm_loadu_si128(sixteen + 1));
        const int mask = _mm_movemask_epi8(_mm_cmpeq_epi8(bytes, _mm_setzero_si128()));
        zeros |= uint64_t(uint32_t(mask)) << 16 * i;
    }
    return ~zeros;
}

void GatherLevels(const PlaneLevels& plane, NonzeroLevels& levels) {
    levels.Start(plane.blocks);
    uint16_t* values = levels.values + NonzeroLevels::kFirst;
    uint16_t* positions = levels.positions + NonzeroLevels::kFirst;
    // The first `blocks` values are the DC levels. There are at most 32, so they end within the
    // first group of 64 and later groups are taken whole.
    uint64_t wanted = ~uint64_t{0} << plane.blocks; // not the DC levels
    for (uint32_t start = 0; start < 64 * plane.blocks; start += 64, wanted = ~uint64_t{0})
        for (uint64_t mask = FindNonzero(plane.levels + start) & wanted; mask; mask &= mask - 1) {
            const uint32_t position = start + uint32_t(std::countr_zero(mask));
            *values++ = uint16_t(plane.levels[position]);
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
        // Adds in 16-bit lanes that wrap. A plane has at most 32 * 63 = 2016 AC levels, so the sum
        // of bits stays below 65536 while codes average 32 bits or fewer.
        costs = _mm_add_epi16(costs, GetCost(level));
    }
    alignas(16) LevelCost sums;
    _mm_store_si128(reinterpret_cast<__m128i*>(&sums), costs);
    statistics.levelCounts[0] = count;
    std::copy_n(sums.survives, 7, statistics.levelCounts + 1);
    statistics.runBits = runBits;
    statistics.acBits = runBits + sums.bits;
}

// Each level finds its context in the list, so writing can begin at any index without going
// through the levels before it.
void WriteLevels(const NonzeroLevels& levels, uint32_t begin, uint32_t end,
                 ProResBitWriter& writer) {
    ProResBitWriter local = writer; // stays in registers
    for (uint32_t i = begin; i < end; ++i) {
        const CodedLevel level = GetLevel(levels, i);
        const Codeword run = GetRunCode(level), value = GetValueCode(level);
        local.PutWhole(uint64_t(run.bits) << value.length | value.bits, run.length + value.length);
    }
    // Without this the caller's writer would stay where it was.
    writer = local;
}

} // namespace

const ProResEncoder::LevelCoder ProResEncoder::kLevelCoderSSE2 = {CodeDc, GatherLevels,
                                                                  MeasureLevels, WriteLevels};

const ProResEncoder::LevelCoder& ProResEncoder::GetLevelCoder() {
    static const LevelCoder& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::SSE2 ? kLevelCoderSSE2
        : Processor::HasFastAVX512()                                            ? kLevelCoderAVX512
                                                                                : kLevelCoderAVX2;
    return chosen;
}

Codeword ProResEncoder::GetFirstDcCode(int32_t value) {
    return LookUpCodeword(kFirstDcBook, MapSign(value));
}

// Counts from the front and stops at the first level that passes the limit; filling it exactly
// still fits. With codes of 4, 5 and 3 bits and room for 10, the answer is 2.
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
