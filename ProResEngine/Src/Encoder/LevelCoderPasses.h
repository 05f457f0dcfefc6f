// How the AVX2 and AVX-512 forms code levels: as many at a time as a vector has words,
// their codes computed, not looked up. `Words` has the instructions of one width.
#pragma once

#include "Encoder/BookShapes.h"
#include "Encoder/LevelCoder.h"

#include <cstdint>

namespace ProResEncoder {

template<typename Words>
struct LevelCoderForm {
    using Vector = typename Words::Vector;
    static constexpr uint32_t kFirst = NonzeroLevels::kFirst;
    static constexpr uint32_t kMaxPlaneBlocks = NonzeroLevels::kMaxCount / 64;
    // Two codes have to fit one put of the writer.
    static constexpr int kMaxLength = ProResBitWriter::kMaxCodeBits / 2;
    // What is coded for it has at most 14 bits, and the code no more than kMaxLength.
    static constexpr int kMaxDcDifference = 8180;

    static uint32_t CountOfVector(uint32_t left) {
        return left < Words::kCount ? left : Words::kCount;
    }

    // ---- The codes of a vector of values ----

    struct Codes {
        Vector bits, lengths;
    };

    [[gnu::always_inline]] static Codes Encode(const BookShapes& shapes, Vector previous,
                                               Vector value) {
        const Vector one = Words::Spread(1);
        // The high bit keeps the upper byte of every word 0.
        const Vector index = Words::Or(Words::MinUnsigned(previous, Words::Spread(15)),
                                       Words::Spread(int16_t(0x8000)));
        const Vector x =
            Words::Subtract(Words::Add(value, Words::PickBytes(shapes.offset, index)), one);
        const Vector length =
            Words::Add(Words::TwiceLog2(x), Words::Subtract(Words::PickBytes(shapes.base, index),
                                                            Words::Spread(2 + Words::kLog2Excess)));

        const Vector unary = Words::PickBytes(shapes.unary, index);
        const Vector stop = Words::PickBytes(shapes.stop, index);
        const Vector unaryBits = Words::Add(stop, Words::And(value, Words::Subtract(stop, one)));
        const Vector unaryLength = shapes.unaryLength ? Words::Spread(shapes.unaryLength)
                                                      : Words::Max(Words::Add(value, one), stop);
        const auto isUnary = Words::IsGreater(unary, value);
        return {Words::Select(isUnary, unaryBits, x), Words::Select(isUnary, unaryLength, length)};
    }

    // A run or value and the one before it.
    struct Pair {
        Vector previous, current;
    };

    static Pair GetRuns(const NonzeroLevels& levels, uint32_t index) {
        const uint16_t* positions = levels.positions + kFirst + index;
        const Vector before = Words::Load(positions - 1), one = Words::Spread(1);
        return {Words::Subtract(Words::Subtract(before, Words::Load(positions - 2)), one),
                Words::Subtract(Words::Subtract(Words::Load(positions), before), one)};
    }

    static Pair GetMagnitudes(const NonzeroLevels& levels, uint32_t index) {
        const uint16_t* values = levels.values + kFirst + index;
        return {Words::ShiftRightUnsigned(Words::Load(values - 1), 1),
                Words::ShiftRightUnsigned(Words::Load(values), 1)};
    }

    // ---- Measuring ----

    static void Measure(const NonzeroLevels& levels, uint32_t count,
                        ProResPlaneStatistics& statistics) {
        constexpr int kCommon = 4; // larger levels are rare enough for a branch
        const Vector one = Words::Spread(1);
        Vector runBits = Words::Spread(0), levelBits = runBits, survivors[7];
        for (Vector& survivor : survivors)
            survivor = runBits;
        for (uint32_t i = 0; i < count; i += Words::kCount) {
            const Vector exists = Words::Before(count - i);
            const Pair runs = GetRuns(levels, i);
            const Vector runLengths = Encode(kRunShapes, runs.previous, runs.current).lengths;
            runBits = Words::Add(runBits, Words::And(runLengths, exists));

            Pair magnitudes = GetMagnitudes(levels, i);
            magnitudes.current = Words::And(magnitudes.current, exists);
            const Vector levelLengths =
                Encode(kLevelShapes, magnitudes.previous, Words::Subtract(magnitudes.current, one))
                    .lengths;
            levelBits = Words::Add(levelBits, Words::And(levelLengths, exists));

            const auto countSurvivors = [&](int k) {
                survivors[k] = Words::CountGreater(survivors[k], magnitudes.current,
                                                   Words::Spread(kSurvivalLimits[k]));
            };
            for (int k = 0; k < kCommon; ++k)
                countSurvivors(k);
            if (Words::IsAnyGreater(magnitudes.current, Words::Spread(kSurvivalLimits[kCommon])))
                for (int k = kCommon; k < 7; ++k)
                    countSurvivors(k);
        }
        statistics.levelCounts[0] = count;
        for (int k = 0; k < 7; ++k)
            statistics.levelCounts[k + 1] = Words::Sum(survivors[k]);
        statistics.runBits = Words::Sum(runBits);
        statistics.acBits = statistics.runBits + Words::Sum(levelBits) + count; // with the signs
    }

    // ---- Writing ----

    // Run and level codes; nothing in the words of levels that don't exist.
    struct LevelCodes {
        Vector runBits;
        Vector levelBits; // with the sign
        Vector levelLength;
        Vector length; // of both
    };

    static LevelCodes GetCodes(const NonzeroLevels& levels, uint32_t index, Vector exists) {
        const Vector one = Words::Spread(1);
        const Pair runs = GetRuns(levels, index), magnitudes = GetMagnitudes(levels, index);
        const Codes run = Encode(kRunShapes, runs.previous, runs.current);
        const Codes level =
            Encode(kLevelShapes, magnitudes.previous, Words::Subtract(magnitudes.current, one));
        const Vector sign = Words::And(Words::Load(levels.values + kFirst + index), one);
        const Vector levelLength = Words::Add(level.lengths, one);
        return {Words::And(run.bits, exists),
                Words::And(Words::Or(Words::Add(level.bits, level.bits), sign), exists),
                Words::And(levelLength, exists),
                Words::And(Words::Add(run.lengths, levelLength), exists)};
    }

    // From 32-bit lanes to 64-bit ones: run in front of level, then the first level in front of the
    // second.
    static Codes JoinLevels(Vector runBits, Vector levelBits, Vector levelLength, Vector length) {
        const Vector lowHalf = Words::Spread64(0xFFFFFFFF);
        const Vector codes = Words::Or(Words::ShiftLeft32(runBits, levelLength), levelBits);
        const Vector secondLength = Words::ShiftRightUnsigned64(length, 32);
        const Vector first = Words::ShiftLeft64(Words::And(codes, lowHalf), secondLength);
        return {Words::Or(first, Words::ShiftRightUnsigned64(codes, 32)),
                Words::And(Words::Add(length, secondLength), lowHalf)};
    }

    [[gnu::always_inline]] static void Put(const LevelCodes& codes, uint32_t count,
                                           ProResBitWriter& writer) {
        constexpr uint32_t kFours = Words::kCount / 4;
        const Vector zero = Words::Spread(0);
        // Words are interleaved within 16 bytes: the pairs of `low` and `high` take turns.
        const Codes low = JoinLevels(Words::InterleaveLower(codes.runBits, zero),
                                     Words::InterleaveLower(codes.levelBits, zero),
                                     Words::InterleaveLower(codes.levelLength, zero),
                                     Words::InterleaveLower(codes.length, zero));
        const Codes high = JoinLevels(Words::InterleaveUpper(codes.runBits, zero),
                                      Words::InterleaveUpper(codes.levelBits, zero),
                                      Words::InterleaveUpper(codes.levelLength, zero),
                                      Words::InterleaveUpper(codes.length, zero));
        const Codes first = {Words::JoinLower(low.bits, high.bits),
                             Words::JoinLower(low.lengths, high.lengths)};
        const Codes second = {Words::JoinUpper(low.bits, high.bits),
                              Words::JoinUpper(low.lengths, high.lengths)};
        const Vector both = Words::Or(Words::ShiftLeft64(first.bits, second.lengths), second.bits);

        alignas(64) uint64_t fours[kFours], firsts[kFours], seconds[kFours];
        alignas(64) uint64_t firstLengths[kFours], secondLengths[kFours];
        Words::Store(fours, both);
        Words::Store(firsts, first.bits);
        Words::Store(seconds, second.bits);
        Words::Store(firstLengths, first.lengths);
        Words::Store(secondLengths, second.lengths);
        // Four levels mostly fit one put as well. Behind the last one stand codes of no length.
        for (uint32_t four = 0; four < (count + 3) / 4; ++four) {
            const uint32_t firstLength = uint32_t(firstLengths[four]);
            const uint32_t secondLength = uint32_t(secondLengths[four]);
            if (firstLength + secondLength <= ProResBitWriter::kMaxCodeBits) [[likely]] {
                writer.PutWhole(fours[four], firstLength + secondLength);
            } else {
                writer.PutWhole(firsts[four], firstLength);
                writer.PutWhole(seconds[four], secondLength);
            }
        }
    }

    static void Write(const NonzeroLevels& levels, uint32_t begin, uint32_t end,
                      ProResBitWriter& writer) {
        ProResBitWriter local = writer; // stays in registers
        for (uint32_t i = begin; i < end; i += Words::kCount) {
            const uint32_t count = CountOfVector(end - i);
            const LevelCodes codes = GetCodes(levels, i, Words::Before(count));
            if (Words::IsAnyGreater(codes.length, Words::Spread(kMaxLength))) {
                writer = local;
                kLevelCoderSSE2.write(levels, i, i + count, writer);
                local = writer;
            } else {
                Put(codes, count, local);
            }
        }
        writer = local;
    }

    // ---- DC ----

    static Vector GetSignedLevels(const int16_t* levels) {
        const Vector all = Words::Load(levels);
        const Vector sign = Words::Subtract(Words::Spread(0), Words::And(all, Words::Spread(1)));
        return Words::Subtract(Words::Xor(Words::ShiftRightUnsigned(all, 1), sign), sign);
    }

    static LevelCodes GetDcCodes(Vector previousDifference, Vector difference, Vector exists) {
        const Vector turned = Words::Signs(previousDifference);
        const Vector value = Words::Subtract(Words::Xor(difference, turned), turned);
        const Vector mapped = Words::Xor(Words::Add(value, value), Words::Signs(value));
        const Codes codes = Encode(kDcShapes, Words::Abs(previousDifference), mapped);
        const Vector lengths = Words::And(codes.lengths, exists);
        return {Words::Spread(0), Words::And(codes.bits, exists), lengths, lengths};
    }

    static void CodeDc(const PlaneLevels& plane, ProResPlaneStatistics& statistics,
                       ProResBitWriter* writer) {
        // In front of the first value stands one that gives it its previous difference.
        alignas(64) int16_t values[1 + kMaxPlaneBlocks + 2 * Words::kCount] = {};
        int16_t* const first = values + 1;
        for (uint32_t i = 0; i < plane.blocks; i += Words::kCount)
            Words::StoreAnywhere(first + i, GetSignedLevels(plane.levels + i));
        first[-1] = int16_t(first[0] - int32_t(ProResCodec::kInitialDcDifference));

        LevelCodes codes[kMaxPlaneBlocks / Words::kCount];
        Vector nonzero = Words::Spread(0), bits = nonzero;
        for (uint32_t i = 1; i < plane.blocks; i += Words::kCount) {
            const Vector exists = Words::Before(plane.blocks - i);
            const Vector before = Words::Load(first + i - 1);
            const Vector difference =
                Words::And(Words::Subtract(Words::Load(first + i), before), exists);
            const Vector distance = Words::Abs(difference);
            if (Words::IsAnyGreater(distance, Words::Spread(kMaxDcDifference)))
                return kLevelCoderSSE2.codeDc(plane, statistics, writer);
            nonzero = Words::CountGreater(nonzero, distance, Words::Spread(0));
            const Vector previousDifference = Words::Subtract(before, Words::Load(first + i - 2));
            codes[i / Words::kCount] = GetDcCodes(previousDifference, difference, exists);
            bits = Words::Add(bits, codes[i / Words::kCount].length);
        }
        const ProResCodec::Codeword firstCode = GetFirstDcCode(first[0]);
        statistics.nonzeroDc = (first[0] != 0) + Words::Sum(nonzero);
        statistics.dcBits = firstCode.length + Words::Sum(bits);
        if (!writer)
            return;
        writer->PutWhole(firstCode.bits, firstCode.length);
        for (uint32_t i = 1; i < plane.blocks; i += Words::kCount)
            Put(codes[i / Words::kCount], CountOfVector(plane.blocks - i), *writer);
    }
};

} // namespace ProResEncoder
