#include "Kernels/ForwardDCT.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;
using Processor::InstructionSet;

namespace {

using Block = std::array<int16_t, 64>;

struct Kernels {
    const char* name;
    const ForwardDCTTable& table;
    InstructionSet needs;
};
const Kernels kExact[] = {
    {"SSE2", kForwardDCTSSE2, InstructionSet::SSE2},
    {"AVX2", kForwardDCTAVX2, InstructionSet::AVX2},
};
const Kernels kFast16[] = {
    {"SSE2", kForwardDCTFast16SSE2, InstructionSet::SSE2},
    {"AVX2", kForwardDCTFast16AVX2, InstructionSet::AVX2},
};

bool IsAvailable(const Kernels& kernels) {
    return kernels.needs <= Processor::AvailableInstructionSet();
}

// Blocks between guards that no kernel may touch, at an odd address.
class GuardedBlocks {
public:
    explicit GuardedBlocks(std::vector<Block> blocks) : mCount(blocks.size()) {
        mMemory.assign(2 * kMargin + 64 * mCount, kGuard);
        for (size_t i = 0; i < mCount; ++i)
            std::ranges::copy(blocks[i], First() + 64 * i);
    }

    int16_t* First() { return mMemory.data() + kMargin; }
    std::vector<int16_t> Take() {
        const auto end = mMemory.end() - kMargin;
        EXPECT_TRUE(std::all_of(mMemory.begin(), mMemory.begin() + kMargin, IsGuard));
        EXPECT_TRUE(std::all_of(end, mMemory.end(), IsGuard));
        return {mMemory.begin() + kMargin, end};
    }

private:
    static constexpr int kMargin = 67;
    static constexpr int16_t kGuard = 0x5a5a;
    static bool IsGuard(int16_t value) { return value == kGuard; }

    size_t mCount;
    std::vector<int16_t> mMemory;
};

// Noise, steps and patterns that drive single frequencies to their ends.
Block RandomSamples(std::mt19937& random) {
    Block block;
    const int kind = int(random() % 4), low = kind == 0 ? -2048 : -int(random() % 2049);
    const int u = int(random() % 8), v = int(random() % 8), sign = random() % 2 ? 1 : -1;
    for (int i = 0; i < 64; ++i) {
        const double wave = std::cos((2 * (i / 8) + 1) * u * std::numbers::pi / 16) *
                            std::cos((2 * (i % 8) + 1) * v * std::numbers::pi / 16);
        if (kind < 2)
            block[i] = int16_t(low + int(random() % uint32_t(2041 - low)));
        else if (kind == 2)
            block[i] = sign * wave >= 0 ? 2040 : -2048;
        else
            block[i] = int16_t(sign * wave * -low * 0.99);
    }
    return block;
}

EncoderQuantTable RandomTable(std::mt19937& random, bool deadZone) {
    std::array<uint16_t, 64> values, thresholds;
    const uint32_t largest = random() % 3 == 0 ? 1 : 1 + random() % 255;
    for (int i = 0; i < 64; ++i) {
        values[i] = uint16_t(1 + random() % largest);
        thresholds[i] = uint16_t(random() % 94);
    }
    return deadZone ? BuildEncoderQuantTable(values, thresholds) : BuildEncoderQuantTable(values);
}

// The 16-bit transform's steps, one number at a time.
struct Fast16Reference {
    using Word = int16_t;
    static Word Multiply(Word x, int factor) { return Word((x * factor + 32768) >> 16); }
    static Word Quarter(int x) { return Word(Word(x + 2) >> 2); }

    static void Pass(const Word (&x)[8], Word (&y)[8], bool isFirst) {
        const auto keep = [=](int sum) { return Word(isFirst ? Word(sum) : Word(sum) >> 1); };
        const auto scale = [=](int sum) { return isFirst ? Quarter(sum) : Word(sum); };
        const Word t0 = keep(x[0] + x[7]), t1 = keep(x[1] + x[6]);
        const Word t2 = keep(x[2] + x[5]), t3 = keep(x[3] + x[4]);
        const Word e12 = Word(t1 - t2), e13 = Word(t0 - t3), sum = Word(e12 + e13);
        const Word z1 = Word(sum - Multiply(sum, 19195));
        y[0] = scale(t0 + t3 + t1 + t2), y[4] = scale(t0 + t3 - t1 - t2);
        y[2] = scale(e13 + z1), y[6] = scale(e13 - z1);
        const Word o10 = keep(x[3] - x[4] + x[2] - x[5]), o11 = keep(x[2] - x[5] + x[1] - x[6]);
        const Word o12 = keep(x[1] - x[6] + x[0] - x[7]), t7 = scale(keep(x[0] - x[7]));
        const Word z5 = Multiply(Word(o10 - o12), 25080);
        const Word z2 = scale(o10 - Multiply(o10, 30068) + z5);
        const Word z4 = scale(o12 + Multiply(o12, 20091) + z5);
        const Word z3 = scale(o11 - Multiply(o11, 19195));
        y[1] = Word(t7 + z3 + z4), y[7] = Word(t7 + z3 - z4);
        y[5] = Word(t7 - z3 + z2), y[3] = Word(t7 - z3 - z2);
    }

    static Block Transform(Block block) {
        for (const int step : {8, 1})
            for (int line = 0; line < 8; ++line) {
                int16_t* const first = &block[size_t(line * (9 - step))];
                Word x[8], y[8];
                for (int i = 0; i < 8; ++i)
                    x[i] = first[i * step];
                Pass(x, y, step == 8);
                for (int i = 0; i < 8; ++i)
                    first[i * step] = y[i];
            }
        return block;
    }
};

std::vector<Block> RandomBlocks(std::mt19937& random, int count) {
    std::vector<Block> blocks(size_t(count), Block{});
    std::ranges::generate(blocks, [&] { return RandomSamples(random); });
    return blocks;
}

// Coefficients of ITU-T T.81 A.3.3, in units of the samples.
double Coefficient(const Block& samples, int u, int v) {
    double sum = 0;
    for (int i = 0; i < 64; ++i)
        sum += samples[size_t(i)] / 16.0 * std::cos((2 * (i / 8) + 1) * u * std::numbers::pi / 16) *
               std::cos((2 * (i % 8) + 1) * v * std::numbers::pi / 16);
    return sum / 4 / (u == 0 ? std::numbers::sqrt2 : 1) / (v == 0 ? std::numbers::sqrt2 : 1);
}

} // namespace

TEST(ForwardDCT, ExactFormsAreEqual) {
    std::mt19937 random(1);
    for (int round = 0; round < 3000; ++round) {
        const std::vector<Block> blocks = RandomBlocks(random, 1 + round % 5);
        const EncoderQuantTable table = RandomTable(random, round % 2);
        GuardedBlocks fused(blocks), transformed(blocks);
        kForwardDCTScalar.transformAndQuantize(fused.First(), blocks.size(), table);
        kForwardDCTScalar.transform(transformed.First(), blocks.size());
        const std::vector<int16_t> levels = fused.Take(), frequencies = transformed.Take();
        for (const Kernels& kernels : kExact) {
            if (!IsAvailable(kernels))
                continue;
            GuardedBlocks vector(blocks);
            kernels.table.transformAndQuantize(vector.First(), blocks.size(), table);
            ASSERT_EQ(vector.Take(), levels) << kernels.name;
            GuardedBlocks steps(blocks);
            kernels.table.transform(steps.First(), blocks.size());
            ASSERT_EQ(steps.Take(), frequencies) << kernels.name;
            kernels.table.quantize(steps.First(), blocks.size(), table);
            ASSERT_EQ(steps.Take(), levels) << kernels.name;
        }
    }
}

TEST(ForwardDCT, Fast16FormsAreEqual) {
    std::mt19937 random(2);
    for (int round = 0; round < 3000; ++round) {
        const std::vector<Block> blocks = RandomBlocks(random, 1 + round % 5);
        const EncoderQuantTable table = RandomTable(random, round % 2);
        std::vector<int16_t> frequencies;
        for (const Block& block : blocks)
            std::ranges::copy(Fast16Reference::Transform(block), std::back_inserter(frequencies));
        GuardedBlocks fused(blocks);
        kForwardDCTFast16SSE2.transformAndQuantize(fused.First(), blocks.size(), table);
        const std::vector<int16_t> levels = fused.Take();
        for (const Kernels& kernels : kFast16) {
            if (!IsAvailable(kernels))
                continue;
            GuardedBlocks steps(blocks);
            kernels.table.transform(steps.First(), blocks.size());
            ASSERT_EQ(steps.Take(), frequencies) << kernels.name;
            kernels.table.quantize(steps.First(), blocks.size(), table);
            ASSERT_EQ(steps.Take(), levels) << kernels.name;
        }
    }
}

// Quantiser 1 has reciprocals that 16 bits don't hold.
TEST(ForwardDCT, LevelsAreRoundedCoefficients) {
    std::mt19937 random(3);
    for (const uint16_t quantizer : {1, 2, 3, 17, 255}) {
        std::array<uint16_t, 64> values;
        values.fill(quantizer);
        const EncoderQuantTable table = BuildEncoderQuantTable(values);
        for (int round = 0; round < 100; ++round) {
            const Block samples = RandomSamples(random);
            Block exact = samples, fast = samples;
            kForwardDCTScalar.transformAndQuantize(exact.data(), 1, table);
            kForwardDCTFast16SSE2.transformAndQuantize(fast.data(), 1, table);
            for (int i = 0; i < 64; ++i) {
                const double level = Coefficient(samples, i / 8, i % 8) / quantizer;
                // Coarse tables have short reciprocals.
                const double limit = 0.5 + std::abs(level) * quantizer / 8192;
                ASSERT_NEAR(exact[size_t(i)], level, limit + 1.0 / quantizer) << i;
                ASSERT_NEAR(fast[size_t(i)], level, limit + 4.0 / quantizer) << i;
            }
        }
    }
}

TEST(ForwardDCT, DeadZoneKeepsFirstAndLastCoefficient) {
    std::array<uint16_t, 64> values, thresholds;
    values.fill(1);
    thresholds.fill(93); // 46.5 units
    const EncoderQuantTable table = BuildEncoderQuantTable(values, thresholds);
    for (const ForwardDCTTable* kernels : {&kForwardDCTScalar, &kForwardDCTFast16SSE2}) {
        Block levels;
        for (int i = 0; i < 64; ++i) // 40 units, but 50 in one place
            levels[size_t(i)] =
                int16_t(kernels->scale * (i == 20 ? 50 : 40) * 65536.0 / table.Reciprocal(i));
        kernels->quantize(levels.data(), 1, table);
        for (int i = 0; i < 64; ++i)
            EXPECT_NEAR(levels[size_t(i)],
                        i == 20             ? 50
                        : i == 0 || i == 63 ? 40
                                            : 0,
                        i == 63 ? 2 : 1)
                << i;
    }
}

TEST(ForwardDCT, ParametersChooseTheKernels) {
    EXPECT_EQ(&ChooseForwardDCT(false, true), &kForwardDCTScalar);
    EXPECT_EQ(&ChooseForwardDCT(true, false, InstructionSet::SSE2), &kForwardDCTSSE2);
    EXPECT_EQ(&ChooseForwardDCT(true, false, InstructionSet::AVX2), &kForwardDCTAVX2);
    EXPECT_EQ(&ChooseForwardDCT(true, true, InstructionSet::SSE2), &kForwardDCTFast16SSE2);
    EXPECT_EQ(&ChooseForwardDCT(true, true, InstructionSet::AVX2), &kForwardDCTFast16AVX2);
}
