#include "Kernels/InverseDCT.h"
#include "Kernels/Transform8.h"
#include "Kernels/WrappingInt.h"
#include "Parsing/QuantTables.h"
#include "Syntax/Zigzag.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;
using Processor::InstructionSet;

namespace {

using Coefficients = std::array<int16_t, 64>;

// Output rows of a block between guards that no kernel may touch.
class GuardedBlock {
public:
    explicit GuardedBlock(int32_t step) : mStep(step), mMemory(2 * kMargin + 1, kGuard) {}

    int16_t* First() { return mMemory.data() + kMargin; }
    // Takes the samples out, size x size of them, and checks the rest.
    std::vector<int> Take(int size, int32_t rowStep) {
        std::vector<int> samples;
        for (int row = 0; row < size; ++row)
            for (int column = 0; column < size; ++column) {
                int16_t& sample = First()[row * rowStep + column];
                samples.push_back(std::exchange(sample, kGuard));
            }
        EXPECT_TRUE(std::ranges::all_of(mMemory, [](int16_t s) { return s == kGuard; }));
        return samples;
    }
    std::vector<int> Take() { return Take(8, mStep); }

private:
    static constexpr int kMargin = 400;
    static constexpr int16_t kGuard = 0x5a5a;
    int32_t mStep;
    std::vector<int16_t> mMemory;
};

std::vector<int> Transform(InverseDCT kernel, const Coefficients& coefficients,
                           const DequantTable& table, int32_t step = 8) {
    GuardedBlock block(step);
    kernel(block.First(), coefficients.data(), step, table);
    return block.Take();
}

QuantTableRecord RandomTable(std::mt19937& random, int largest) {
    std::array<uint16_t, 64> values;
    for (auto& value : values)
        value = uint16_t(1 + random() % largest);
    return BuildQuantTableRecord(values);
}

// Coefficients in the top-left corner, of every size up to the largest.
Coefficients RandomCoefficients(std::mt19937& random, int corner, int largest) {
    Coefficients coefficients{};
    const int bound = 1 + random() % largest;
    const int density = 1 + random() % 4;
    for (int k = 0; k < 64; ++k)
        if (k / 8 < corner && k % 8 < corner && random() % density == 0)
            coefficients[k] = int16_t(int(random() % (2 * bound)) - bound);
    return coefficients;
}

int LargestDifference(const std::vector<int>& a, const std::vector<int>& b) {
    int largest = 0;
    for (size_t i = 0; i < a.size(); ++i)
        largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

// The fast family's second stage in plain numbers, for one column.
void FastColumn(const int16_t (&x)[8], int corner, int16_t (&out)[8]) {
    const auto high = [](int a, int k) { return int16_t(a) * k >> 16; };
    int t6, t5, t4, t7, e[4];
    if (corner == 2) {
        for (int& even : e)
            even = x[0];
        t7 = x[1], t6 = high(x[1], -9977) + x[1], t5 = high(x[1], -28413) + x[1];
        t4 = high(x[1], 13036);
    } else {
        const int z13 = x[5] + x[3], z10 = x[5] - x[3], z11 = x[1] + x[7], z12 = x[1] - x[7];
        const int sum = z10 + z12, difference = z11 - z13, even = x[2] - x[6];
        const int z5 = high(sum, -9977) + 2 * sum;
        const int q = corner == 4 ? -(3 * x[3] - high(x[3], 25354)) : 3 * z10 - high(z10, 25354);
        t7 = z11 + z13;
        t6 = z5 - q - t7;
        t5 = high(difference, 27146) + difference - t6;
        t4 = z5 - (high(z12, 5400) + z12) - t5;
        const int t10 = x[0] + x[4], t11 = x[0] - x[4], t13 = x[2] + x[6];
        const int t12 = high(even, 27146) + even - t13;
        e[0] = t10 + t13, e[3] = t10 - t13, e[1] = t11 + t12, e[2] = t11 - t12;
    }
    const int odd[4] = {t7, t6, t5, t4};
    for (int i = 0; i < 4; ++i) {
        out[i] = std::clamp<int16_t>(int16_t(e[i] + odd[i]), -1024, 1016);
        out[7 - i] = std::clamp<int16_t>(int16_t(e[i] - odd[i]), -1024, 1016);
    }
}

// Samples less 128 of the first "corner" frequencies, in full precision.
std::array<double, 64> ExactSamples(const Coefficients& coefficients, const DequantTable& table,
                                    int corner, int size) {
    std::array<double, 64> samples{};
    const auto basis = [size](int u, int x) {
        return (u == 0 ? std::numbers::sqrt2 / 2 : 1.0) *
               std::cos((2 * x + 1) * u * std::numbers::pi / (2 * size));
    };
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x)
            for (int v = 0; v < corner; ++v)
                for (int u = 0; u < corner; ++u)
                    samples[8 * y + x] += coefficients[8 * v + u] *
                                          double(table.values[8 * v + u]) * basis(v, y) *
                                          basis(u, x) / 4;
    return samples;
}

double ClampedSample(double value) {
    return std::clamp(value, -128.0, 127.0);
}

} // namespace

namespace {

void CompareTables(const InverseDCTTable& table, const InverseDCTTable& reference,
                   int corner4Tolerance) {
    const struct {
        InverseDCT InverseDCTTable::*entry;
        int corner, tolerance;
    } cases[] = {{&InverseDCTTable::full, 8, 0},
                 {&InverseDCTTable::corner4, 4, corner4Tolerance},
                 {&InverseDCTTable::corner2, 2, 0}};
    for (const auto& test : cases) {
        std::mt19937 random(1);
        for (int round = 0; round < 4000; ++round) {
            // Half of the blocks overflow everywhere; then only equal arithmetic gives equal
            // results, and rounding differences grow without bound.
            const bool extreme = test.tolerance == 0 && round % 2 != 0;
            const QuantTableRecord record = RandomTable(random, extreme ? 65535 : 255);
            const auto coefficients =
                RandomCoefficients(random, test.corner, extreme ? 32768 : 2048 / 16);
            const int32_t step = round % 3 == 0 ? -17 : 8 + round % 9;
            const auto expected = Transform(reference.*test.entry, coefficients, record.dequant);
            const auto actual = Transform(table.*test.entry, coefficients, record.dequant, step);
            ASSERT_LE(LargestDifference(expected, actual), test.tolerance)
                << "corner " << test.corner << ", round " << round;
        }
    }
}

// The tables that may run here.
std::vector<const InverseDCTTable*> Tables() {
    std::vector<const InverseDCTTable*> tables = {&kInverseDCTScalar, &kInverseDCTSSE2,
                                                  &kInverseDCTFast16};
    if (Processor::AvailableInstructionSet() == InstructionSet::AVX2)
        tables.push_back(&kInverseDCTAVX2);
    return tables;
}

} // namespace

TEST(InverseDCT, SSE2EqualsTheScalarForm) {
    CompareTables(kInverseDCTSSE2, kInverseDCTScalar, 1);
}

TEST(InverseDCT, AVX2EqualsSSE2) {
    if (Processor::AvailableInstructionSet() != InstructionSet::AVX2)
        GTEST_SKIP() << "no AVX2 here";
    CompareTables(kInverseDCTAVX2, kInverseDCTSSE2, 0);
}

TEST(InverseDCT, PairsEqualSingleBlocks) {
    if (Processor::AvailableInstructionSet() != InstructionSet::AVX2 || !Processor::HasFastAVX512())
        GTEST_SKIP() << "no AVX-512 here";
    constexpr int kCounts[] = {0, 1, 2, 3, 4, 10, 11, 40, 64};
    constexpr int kSize = 600, kFirst = 250;
    std::mt19937 random(6);
    for (int round = 0; round < 20000; ++round) {
        const bool extreme = round % 2 != 0;
        const QuantTableRecord record = RandomTable(random, extreme ? 65535 : 255);
        const int32_t step = round % 3 == 0 ? -17 : 16 + round % 9;
        std::vector<int16_t> expected(kSize), actual(kSize);
        Coefficients blocks[2];
        BlockPair pair;
        for (int i = 0; i < 2; ++i) {
            pair.counts[i] = kCounts[random() % std::size(kCounts)];
            blocks[i] = RandomCoefficients(random, 8, extreme ? 32768 : 128);
            for (int k = pair.counts[i]; k < 64; ++k)
                blocks[i][kZigzagToNatural[k]] = 0;
            pair.coefficients[i] = blocks[i].data();
            TransformBlock(kInverseDCTAVX2, 8, expected.data() + kFirst + 8 * i, blocks[i].data(),
                           step, record.dequant, pair.counts[i]);
        }
        IDCTPairAVX512(actual.data() + kFirst, step, pair, record.dequant);
        ASSERT_EQ(actual, expected) << pair.counts[0] << " and " << pair.counts[1];
    }
}

TEST(InverseDCT, ACornerIsTheFullTransformOfABlockWithoutTheRest) {
    const InverseDCTTable cornersFull = {kInverseDCTScalar.full, kInverseDCTScalar.full,
                                         kInverseDCTScalar.full};
    CompareTables(kInverseDCTScalar, cornersFull, 0);
}

TEST(InverseDCT, TheFastFamilyFollowsItsOwnRounding) {
    struct {
        InverseDCT kernel;
        int corner;
    } const cases[] = {{kInverseDCTFast16.full, 8},
                       {kInverseDCTFast16.corner4, 4},
                       {kInverseDCTFast16.corner2, 2}};
    for (const auto& test : cases) {
        std::mt19937 random(2);
        for (int round = 0; round < 2000; ++round) {
            const QuantTableRecord record = RandomTable(random, 255);
            const auto coefficients =
                RandomCoefficients(random, test.corner, round % 2 ? 100 : 1000);
            int16_t rows[8][8] = {};
            for (int row = 0; row < test.corner; ++row) {
                WrappingInt words[8];
                for (int k = 8 * row; k < 8 * row + test.corner; ++k)
                    words[k % 8] = WrappingInt(coefficients[k]) * record.dequant.scaled[k];
                test.corner == 4 ? Transform8<4, true>(words) : Transform8<8>(words);
                for (int column = 0; column < 8; ++column)
                    rows[row][column] = int16_t((words[column] >> 16).value);
            }
            std::vector<int> expected(64);
            for (int column = 0; column < 8; ++column) {
                int16_t in[8], out[8];
                for (int row = 0; row < 8; ++row)
                    in[row] = rows[row][column];
                FastColumn(in, test.corner, out);
                for (int row = 0; row < 8; ++row)
                    expected[8 * row + column] = out[row];
            }
            ASSERT_EQ(Transform(test.kernel, coefficients, record.dequant, round % 2 ? 9 : -8),
                      expected)
                << test.corner << " " << round;
        }
    }
}

TEST(InverseDCT, EveryTableIsCloseToTheExactTransform) {
    // Zigzag counts at, and one beyond, the ends of the corners.
    const struct { int count, corner; } ranges[] = {{1, 1}, {3, 2}, {10, 4}, {63, 8}};
    std::mt19937 random(3);
    for (int round = 0; round < 2000; ++round) {
        const auto [count, corner] = ranges[round % 4];
        const QuantTableRecord record = RandomTable(random, 40);
        auto coefficients = RandomCoefficients(random, corner, 12);
        coefficients[0] = int16_t(random() % 40 - 20);
        const auto exact = ExactSamples(coefficients, record.dequant, corner, 8);
        for (const InverseDCTTable* transforms : Tables()) {
            GuardedBlock block(8);
            TransformBlock(*transforms, 8, block.First(), coefficients.data(), 8, record.dequant,
                           count);
            const auto samples = block.Take();
            const double tolerance = transforms == &kInverseDCTFast16 ? 1.0 : 0.15; // in samples
            for (int i = 0; i < 64; ++i)
                ASSERT_NEAR(samples[i] / 8.0, ClampedSample(exact[i]), tolerance)
                    << "corner " << corner;
        }
    }
}

TEST(InverseDCT, ReducedBlocksAreMeansOfTheFullOnes) {
    const struct {
        int size, corner, step;
    } cases[] = {{4, 4, 10}, {2, 2, 5}, {6, 6, 15}, {4, 4, -10}};
    std::mt19937 random(4);
    for (int round = 0; round < 2000; ++round) {
        const QuantTableRecord record = RandomTable(random, 40);
        // The high frequencies must not matter.
        const auto coefficients = RandomCoefficients(random, 8, 12);
        for (const auto& test : cases) {
            GuardedBlock block(test.step);
            TransformBlock(kInverseDCTSSE2, test.size, block.First(), coefficients.data(),
                           test.step, record.dequant, 1);
            const auto samples = block.Take(test.size, test.step);
            const int group = test.size == 6 ? 1 : 8 / test.size;
            const auto exact =
                ExactSamples(coefficients, record.dequant, test.corner, test.size == 6 ? 6 : 8);
            for (int y = 0; y < test.size; ++y)
                for (int x = 0; x < test.size; ++x) {
                    double mean = 0;
                    for (int i = 0; i < group * group; ++i)
                        mean += exact[8 * (y * group + i / group) + x * group + i % group];
                    mean /= group * group;
                    // The row conversion adds 3 and divides by 8.
                    const int sample = (samples[y * test.size + x] + 3) / 8;
                    EXPECT_EQ((samples[y * test.size + x] + 3) % 8, 0);
                    ASSERT_NEAR(sample, ClampedSample(mean), 0.6) << test.size;
                }
        }
    }
}

TEST(InverseDCT, DCOnlyBlocksRoundHalvesDownAndClamp) {
    DequantTable table{};
    const struct {
        int scaled;
        int16_t dc, sample;
    } cases[] = {{32768, 1, 0},       {32769, 1, 1},         {-32768, 1, -1},   {-32767, 1, 0},
                 {65536, 1017, 1016}, {65536, -1025, -1024}, {65536, 900, 900}, {65536, 0, 0}};
    for (const auto& test : cases) {
        table.scaled[0] = test.scaled;
        const Coefficients coefficients{test.dc};
        for (const int size : {1, 8}) {
            GuardedBlock block(-11);
            TransformBlock(kInverseDCTScalar, size, block.First(), coefficients.data(), -11, table,
                           0);
            EXPECT_EQ(block.Take(size, -11), std::vector<int>(size_t(size * size), test.sample));
        }
    }
}

TEST(InverseDCT, TheOptionsChooseTheTable) {
    for (const auto set : {InstructionSet::SSE2, InstructionSet::AVX2}) {
        EXPECT_EQ(&ChooseInverseDCT(false, false, set), &kInverseDCTScalar);
        EXPECT_EQ(&ChooseInverseDCT(false, true, set), &kInverseDCTScalar);
        EXPECT_EQ(&ChooseInverseDCT(true, true, set), &kInverseDCTFast16);
    }
    EXPECT_EQ(&ChooseInverseDCT(true, false, InstructionSet::SSE2), &kInverseDCTSSE2);
    EXPECT_EQ(&ChooseInverseDCT(true, false, InstructionSet::AVX2), &kInverseDCTAVX2);
}

TEST(QuantTables, LargeValuesSaturate) {
    std::array<uint16_t, 64> values;
    for (int k = 0; k < 64; ++k)
        values[k] = uint16_t(k + 1);
    values[1] = 65535;
    const QuantTableRecord record = BuildQuantTableRecord(values);
    EXPECT_TRUE(record.defined);
    EXPECT_EQ(record.dequant.scaled[0], 65536);
    EXPECT_EQ(record.dequant.scaled[1], INT32_MAX);
    for (int k = 0; k < 64; ++k)
        EXPECT_EQ(uint32_t(record.dequant.scaledHigh[k]) * 65536u +
                      uint32_t(record.dequant.scaledLow[k]),
                  uint32_t(record.dequant.scaled[k]));
}
