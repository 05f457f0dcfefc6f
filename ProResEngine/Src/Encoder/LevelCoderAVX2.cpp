// The forms for processors with AVX2: sixteen levels at a time, their codes computed, not looked
// up.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Encoder/LevelCoder.h"

#include <immintrin.h>

using ProResEncoder::kSurvivalLimits;
using ProResEncoder::NonzeroLevels;
using ProResEncoder::PlaneBlocks;

namespace {

constexpr uint32_t kFirst = NonzeroLevels::kFirst;

// Byte shuffles that bring the words named by a mask to the front.
struct Compactions {
    alignas(16) uint8_t shuffles[256][16];
};
constexpr Compactions kCompactions = [] {
    Compactions compactions{};
    for (int mask = 0; mask < 256; ++mask) {
        int next = 0;
        for (int word = 0; word < 8; ++word)
            if (mask >> word & 1) {
                compactions.shuffles[mask][next++] = uint8_t(2 * word);
                compactions.shuffles[mask][next++] = uint8_t(2 * word + 1);
            }
    }
    return compactions;
}();

// The codebooks by the previous run or magnitude, in a form without cases: a code is x = value +
// offset in 2 * log2(x) + base bits. Only values below `unary` differ: they are Golomb-Rice codes
// in which the stop bit, whose weight is `stop`, comes first or has no bits behind it.
struct alignas(16) BookShapes {
    uint8_t offset[16]; // one more, so that it isn't negative
    uint8_t base[16];   // likewise
    uint8_t unary[16];
    uint8_t stop[16];
};

template<size_t Count>
constexpr BookShapes MakeShapes(const ProResCodec::CodebookIndex (&books)[Count]) {
    BookShapes shapes{};
    for (size_t previous = 0; previous < 16; ++previous) {
        const auto [rice, exponential, switchBits] =
            ProResCodec::kCodebooks[books[previous < Count ? previous : Count - 1]];
        const int limit = (switchBits + 1) << rice;
        shapes.offset[previous] = uint8_t(1 + (1 << exponential) - limit);
        shapes.base[previous] = uint8_t(1 + 2 + switchBits - exponential);
        // Where the orders follow each other, both kinds of code agree on the last Golomb-Rice
        // values.
        shapes.unary[previous] = uint8_t(exponential == rice + 1 ? switchBits << rice : limit);
        shapes.stop[previous] = uint8_t(1 << rice);
    }
    return shapes;
}
constexpr BookShapes kRunShapes = MakeShapes(ProResCodec::kRunBooks);
constexpr BookShapes kLevelShapes = MakeShapes(ProResCodec::kLevelBooks);

} // namespace

#include <Processor/BeginAVX2.h>

namespace {

__m256i Load(const uint16_t* source) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source));
}

// 32 levels.
bool AreZero(const uint16_t* levels) {
    const __m256i any = _mm256_or_si256(Load(levels), Load(levels + 16));
    return _mm256_testz_si256(any, any);
}

// Appends the nonzero ones of eight levels and returns their number.
inline uint32_t GatherEight(const uint16_t* ordered, uint32_t position, NonzeroLevels& levels,
                            uint32_t next) {
    const __m128i values = _mm_load_si128(reinterpret_cast<const __m128i*>(ordered + position));
    const __m128i zeros = _mm_cmpeq_epi16(values, _mm_setzero_si128());
    const uint32_t mask = ~uint32_t(_mm_movemask_epi8(_mm_packs_epi16(zeros, zeros))) & 255;
    const __m128i shuffle =
        _mm_load_si128(reinterpret_cast<const __m128i*>(kCompactions.shuffles[mask]));
    const __m128i positions =
        _mm_add_epi16(_mm_set1_epi16(int16_t(position)), _mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(levels.values + next),
                     _mm_shuffle_epi8(values, shuffle));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(levels.positions + next),
                     _mm_shuffle_epi8(positions, shuffle));
    return uint32_t(__builtin_popcount(mask));
}

void GatherLevels(const PlaneBlocks& blocks, const uint8_t* scan, NonzeroLevels& levels) {
    alignas(32) uint16_t ordered[NonzeroLevels::kMaxCount];
    ProResEncoder::OrderLevels(blocks, scan, ordered);
    levels.Start(blocks.count);

    uint32_t next = kFirst;
    for (uint32_t start = 0; start < 64 * blocks.count; start += 32)
        if (!AreZero(ordered + start))
            for (uint32_t i = start; i < start + 32; i += 8)
                next += GatherEight(ordered, i, levels, next);
    levels.count = next - kFirst;
}

// All ones in the lanes of levels that exist.
__m256i LanesBefore(uint32_t count) {
    const __m256i lanes = _mm256_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    return _mm256_cmpgt_epi16(_mm256_set1_epi16(int16_t(count)), lanes);
}

__m256i PickByLane(const uint8_t (&table)[16], __m256i index) {
    const __m128i bytes = _mm_load_si128(reinterpret_cast<const __m128i*>(table));
    return _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(bytes), index);
}

struct Codes {
    __m256i bits, lengths;
};

inline Codes Encode(const BookShapes& shapes, __m256i previous, __m256i value) {
    const __m256i one = _mm256_set1_epi16(1), zero = _mm256_setzero_si256();
    // The high bit keeps the upper byte of every lane 0.
    const __m256i index = _mm256_or_si256(_mm256_min_epu16(previous, _mm256_set1_epi16(15)),
                                          _mm256_set1_epi16(int16_t(0x8000)));
    const __m256i x =
        _mm256_sub_epi16(_mm256_add_epi16(value, PickByLane(shapes.offset, index)), one);

    // The logarithm is the exponent of the number as a float, less 127.
    const __m256i low = _mm256_castps_si256(_mm256_cvtepi32_ps(_mm256_unpacklo_epi16(x, zero)));
    const __m256i high = _mm256_castps_si256(_mm256_cvtepi32_ps(_mm256_unpackhi_epi16(x, zero)));
    const __m256i exponent =
        _mm256_packus_epi32(_mm256_srli_epi32(low, 23), _mm256_srli_epi32(high, 23));
    const __m256i length = _mm256_add_epi16(
        _mm256_add_epi16(exponent, exponent),
        _mm256_sub_epi16(PickByLane(shapes.base, index), _mm256_set1_epi16(2 * 127 + 1)));

    const __m256i isUnary = _mm256_cmpgt_epi16(PickByLane(shapes.unary, index), value);
    const __m256i stop = PickByLane(shapes.stop, index);
    const __m256i unaryBits =
        _mm256_add_epi16(stop, _mm256_and_si256(value, _mm256_sub_epi16(stop, one)));
    const __m256i unaryLength = _mm256_max_epi16(_mm256_add_epi16(value, one), stop);
    return {_mm256_blendv_epi8(x, unaryBits, isUnary),
            _mm256_blendv_epi8(length, unaryLength, isUnary)};
}

// A run or value and the one before it.
struct Pair {
    __m256i previous, current;
};

inline Pair GetRuns(const NonzeroLevels& levels, uint32_t index) {
    const uint16_t* positions = levels.positions + kFirst + index;
    const __m256i before = Load(positions - 1);
    const __m256i one = _mm256_set1_epi16(1);
    return {_mm256_sub_epi16(_mm256_sub_epi16(before, Load(positions - 2)), one),
            _mm256_sub_epi16(_mm256_sub_epi16(Load(positions), before), one)};
}

inline Pair GetMagnitudes(const NonzeroLevels& levels, uint32_t index) {
    const uint16_t* values = levels.values + kFirst + index;
    return {_mm256_srli_epi16(Load(values - 1), 1), _mm256_srli_epi16(Load(values), 1)};
}

uint32_t Sum(__m256i words) {
    const __m256i pairs = _mm256_madd_epi16(words, _mm256_set1_epi16(1));
    __m128i sum = _mm_add_epi32(_mm256_castsi256_si128(pairs), _mm256_extracti128_si256(pairs, 1));
    sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, _MM_SHUFFLE(1, 0, 3, 2)));
    sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, _MM_SHUFFLE(2, 3, 0, 1)));
    return uint32_t(_mm_cvtsi128_si32(sum));
}

void MeasureLevels(const NonzeroLevels& levels, uint32_t count, ProResPlaneStatistics& statistics) {
    constexpr int kCommon = 4; // larger levels are rare enough for a branch
    __m256i runBits = _mm256_setzero_si256(), levelBits = runBits, survivors[7] = {};
    for (uint32_t i = 0; i < count; i += 16) {
        const __m256i exists = LanesBefore(count - i);
        const Pair runs = GetRuns(levels, i);
        const __m256i runLengths = Encode(kRunShapes, runs.previous, runs.current).lengths;
        runBits = _mm256_add_epi16(runBits, _mm256_and_si256(runLengths, exists));

        Pair magnitudes = GetMagnitudes(levels, i);
        magnitudes.current = _mm256_and_si256(magnitudes.current, exists);
        const __m256i values = _mm256_sub_epi16(magnitudes.current, _mm256_set1_epi16(1));
        const __m256i levelLengths = Encode(kLevelShapes, magnitudes.previous, values).lengths;
        levelBits = _mm256_add_epi16(levelBits, _mm256_and_si256(levelLengths, exists));

        for (int k = 0; k < kCommon; ++k)
            survivors[k] = _mm256_sub_epi16(
                survivors[k],
                _mm256_cmpgt_epi16(magnitudes.current, _mm256_set1_epi16(kSurvivalLimits[k])));
        const __m256i large =
            _mm256_cmpgt_epi16(magnitudes.current, _mm256_set1_epi16(kSurvivalLimits[kCommon]));
        if (!_mm256_testz_si256(large, large))
            for (int k = kCommon; k < 7; ++k)
                survivors[k] = _mm256_sub_epi16(
                    survivors[k],
                    _mm256_cmpgt_epi16(magnitudes.current, _mm256_set1_epi16(kSurvivalLimits[k])));
    }
    statistics.levelCounts[0] = count;
    for (int k = 0; k < 7; ++k)
        statistics.levelCounts[k + 1] = Sum(survivors[k]);
    statistics.runBits = Sum(runBits);
    statistics.acBits = statistics.runBits + Sum(levelBits) + count; // with the signs
}

// Run and level codes of sixteen levels; nothing in the lanes of levels that don't exist.
struct LevelCodes {
    __m256i runBits;
    __m256i levelBits; // with the sign
    __m256i levelLength;
    __m256i length; // of both
};

inline LevelCodes GetCodes(const NonzeroLevels& levels, uint32_t index, __m256i exists) {
    const __m256i one = _mm256_set1_epi16(1);
    const Pair runs = GetRuns(levels, index), magnitudes = GetMagnitudes(levels, index);
    const Codes run = Encode(kRunShapes, runs.previous, runs.current);
    const Codes level =
        Encode(kLevelShapes, magnitudes.previous, _mm256_sub_epi16(magnitudes.current, one));
    const __m256i sign = _mm256_and_si256(Load(levels.values + kFirst + index), one);
    const __m256i levelLength = _mm256_add_epi16(level.lengths, one);
    return {_mm256_and_si256(run.bits, exists),
            _mm256_and_si256(_mm256_or_si256(_mm256_slli_epi16(level.bits, 1), sign), exists),
            _mm256_and_si256(levelLength, exists),
            _mm256_and_si256(_mm256_add_epi16(run.lengths, levelLength), exists)};
}

// Codes of two levels each.
struct PairedCodes {
    __m256i bits, lengths; // 64-bit lanes
};

// From 32-bit lanes: run in front of level, then the first level in front of the second.
inline PairedCodes JoinCodes(__m256i runBits, __m256i levelBits, __m256i levelLength,
                             __m256i length) {
    const __m256i lowHalf = _mm256_set1_epi64x(0xFFFFFFFF);
    const __m256i codes = _mm256_or_si256(_mm256_sllv_epi32(runBits, levelLength), levelBits);
    const __m256i secondLength = _mm256_srli_epi64(length, 32);
    const __m256i first = _mm256_sllv_epi64(_mm256_and_si256(codes, lowHalf), secondLength);
    return {_mm256_or_si256(first, _mm256_srli_epi64(codes, 32)),
            _mm256_and_si256(_mm256_add_epi64(length, secondLength), lowHalf)};
}

// Unpacking works within the halves of a register, so the middle quarters of eight pairs come
// swapped.
inline void StoreInOrder(uint64_t (&to)[8], __m256i low, __m256i high) {
    _mm256_store_si256(reinterpret_cast<__m256i*>(to), _mm256_permute2x128_si256(low, high, 0x20));
    _mm256_store_si256(reinterpret_cast<__m256i*>(to + 4),
                       _mm256_permute2x128_si256(low, high, 0x31));
}

void WriteLevels(const NonzeroLevels& levels, uint32_t begin, uint32_t end,
                 ProResBitWriter& writer) {
    const __m256i zero = _mm256_setzero_si256();
    ProResBitWriter local = writer; // stays in registers
    for (uint32_t i = begin; i < end; i += 16) {
        const uint32_t count = end - i < 16 ? end - i : 16;
        const LevelCodes codes = GetCodes(levels, i, LanesBefore(count));

        // Two levels have to fit one put.
        const __m256i isLong =
            _mm256_cmpgt_epi16(codes.length, _mm256_set1_epi16(ProResBitWriter::kMaxCodeBits / 2));
        if (!_mm256_testz_si256(isLong, isLong)) {
            writer = local;
            ProResEncoder::kLevelCoderSSE2.write(levels, i, i + count, writer);
            local = writer;
            continue;
        }

        const PairedCodes low = JoinCodes(_mm256_unpacklo_epi16(codes.runBits, zero),
                                          _mm256_unpacklo_epi16(codes.levelBits, zero),
                                          _mm256_unpacklo_epi16(codes.levelLength, zero),
                                          _mm256_unpacklo_epi16(codes.length, zero));
        const PairedCodes high = JoinCodes(_mm256_unpackhi_epi16(codes.runBits, zero),
                                           _mm256_unpackhi_epi16(codes.levelBits, zero),
                                           _mm256_unpackhi_epi16(codes.levelLength, zero),
                                           _mm256_unpackhi_epi16(codes.length, zero));
        alignas(32) uint64_t bits[8], lengths[8];
        StoreInOrder(bits, low.bits, high.bits);
        StoreInOrder(lengths, low.lengths, high.lengths);
        // Four levels mostly fit one put as well. Behind the last one stand codes of no length.
        for (uint32_t pair = 0; pair < (count + 1) / 2; pair += 2) {
            const uint32_t first = uint32_t(lengths[pair]), second = uint32_t(lengths[pair + 1]);
            if (first + second <= ProResBitWriter::kMaxCodeBits) [[likely]] {
                local.PutWhole(bits[pair] << second | bits[pair + 1], first + second);
            } else {
                local.PutWhole(bits[pair], first);
                local.PutWhole(bits[pair + 1], second);
            }
        }
    }
    writer = local;
}

} // namespace

#include <Processor/EndAVX2.h>

const ProResEncoder::LevelCoder ProResEncoder::kLevelCoderAVX2 = {GatherLevels, MeasureLevels,
                                                                  WriteLevels};
