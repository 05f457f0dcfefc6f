#include "Encoder/ForwardTransform.h"

#include "KernelForms.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <random>

namespace {

using Block = std::array<int16_t, 64>;

int16_t Saturate(int32_t value) {
    return int16_t(std::clamp(value, -32768, 32767));
}
int16_t Add(int16_t a, int16_t b) {
    return Saturate(a + b);
}
int16_t Sub(int16_t a, int16_t b) {
    return Saturate(a - b);
}
int16_t Twice(int16_t a) {
    return int16_t(uint16_t(a) << 1);
}
int16_t MulHigh(int16_t a, int16_t b) {
    return int16_t((int32_t(a) * b) >> 16);
}

void ReferenceColumn(int16_t* x) { // stride 8
    const int16_t s07 = Add(x[0], x[56]), d07 = Sub(x[0], x[56]);
    const int16_t s16 = Add(x[8], x[48]), d16 = Sub(x[8], x[48]);
    const int16_t s25 = Add(x[16], x[40]), d25 = Sub(x[16], x[40]);
    const int16_t s34 = Add(x[24], x[32]), d34 = Sub(x[24], x[32]);
    const int16_t e0 = Add(s34, s07), e1 = Add(s25, s16), e2 = Sub(s07, s34), e3 = Sub(s16, s25);
    const int16_t p = MulHigh(Add(Twice(d25), Twice(d16)), 23170);
    const int16_t m = MulHigh(Sub(Twice(d16), Twice(d25)), 23170);
    const int16_t a = Add(p, d07), b = Sub(d07, p), c = Add(m, d34), d = Sub(d34, m);
    x[0] = Add(e1, e0);
    x[32] = Sub(e0, e1);
    x[16] = Add(MulHigh(e3, 27146), e2);
    x[48] = Sub(MulHigh(e2, 27146), e3);
    x[8] = Add(MulHigh(c, 13036), a);
    x[56] = Sub(MulHigh(a, 13036), c);
    x[24] = Sub(b, Add(MulHigh(d, -21746), d));
    x[40] = Add(Add(MulHigh(b, -21746), b), d);
}

void ReferenceRow(int16_t* x, int v) {
    struct Weights {
        int32_t w0, w1, w2, w3, w5, w6, w7;
    };
    static constexpr Weights kClasses[4] = {{16384, 22725, 21407, 19266, 12873, 8867, 4520},
                                            {22725, 31521, 29692, 26722, 17855, 12299, 6270},
                                            {21407, 29692, 27969, 25172, 16819, 11585, 5906},
                                            {19266, 26722, 25172, 22654, 15137, 10426, 5315}};
    static constexpr int kClassOfRow[8] = {0, 1, 2, 3, 0, 3, 2, 1};
    static constexpr int32_t kRounding[8] = {131072, 330955, 216699, 28439,
                                             131072, 79581,  216699, 149153};
    const auto [w0, w1, w2, w3, w5, w6, w7] = kClasses[kClassOfRow[v]];
    const int32_t odd = kClassOfRow[v] == 0;
    int32_t s[4], d[4];
    for (int i = 0; i < 4; ++i) {
        s[i] = Add(x[i], x[7 - i]);
        d[i] = Sub(x[i], x[7 - i]);
    }
    const int32_t sums[8] = {
        w0 * s[0] + (w0 + odd) * s[1] + w0 * s[2] + (w0 - odd) * s[3],
        w1 * d[0] + w3 * d[1] + w5 * d[2] + w7 * d[3],
        w2 * s[0] + w6 * s[1] - w6 * s[2] - w2 * s[3],
        w3 * d[0] - w7 * d[1] - w1 * d[2] - w5 * d[3],
        w0 * s[0] - (w0 + odd) * s[1] - w0 * s[2] + (w0 - odd) * s[3],
        w5 * d[0] - w1 * d[1] + w7 * d[2] + w3 * d[3],
        w6 * s[0] - w2 * s[1] + w2 * s[2] - w6 * s[3],
        w7 * d[0] - w5 * d[1] + w3 * d[2] - w1 * d[3],
    };
    for (int u = 0; u < 8; ++u)
        x[u] = Saturate((sums[u] + (u == 0 ? kRounding[v] : 131072)) >> 18);
}

Block ReferenceTransform(Block block) {
    if (std::all_of(block.begin(), block.end(), [&](int16_t x) { return x == block[0]; })) {
        const int16_t sample = block[0];
        block.fill(0);
        block[0] = int16_t(4 * sample);
        return block;
    }
    for (int u = 0; u < 8; ++u)
        ReferenceColumn(&block[u]);
    for (int v = 0; v < 8; ++v)
        ReferenceRow(&block[8 * v], v);
    return block;
}

int16_t ReferenceLevel(int16_t coefficient, int16_t reciprocal) {
    const int32_t magnitude = std::min(std::abs(int32_t(coefficient)), 8192);
    const int32_t doubled = std::min(2 * int32_t(reciprocal), 32767);
    const int32_t level = (((-4 * magnitude * doubled) >> 16) + 1) >> 1;
    return int16_t(level == 0 ? 0 : -2 * level + (coefficient < 0));
}

Block Transform(const Block& block) {
    Block result;
    ProResEncoder::ForwardDct8x8(block.data(), result.data());
    return result;
}

int16_t Quantise(int16_t coefficient, int16_t reciprocal) {
    Block block{}, levels, reciprocals;
    block[37] = coefficient;
    reciprocals.fill(reciprocal);
    ProResEncoder::QuantiseBlock(block.data(), levels.data(), reciprocals.data());
    return levels[37];
}

class BlockKernelForms : public KernelForms {
protected:
    static const ProResEncoder::BlockKernels& Kernels() {
        return Select(ProResEncoder::kBlockKernelsSSE2, ProResEncoder::kBlockKernelsAVX2);
    }
};
INSTANTIATE_KERNEL_FORMS(BlockKernelForms);

TEST(ForwardTransform, FlatBlocksHaveOnlyTheirMean) {
    for (const int16_t sample : {100, 1712, -2048, 0, 2095}) {
        Block flat, expected{};
        flat.fill(sample);
        expected[0] = int16_t(4 * sample);
        EXPECT_EQ(Transform(flat), expected);
    }
}

TEST(ForwardTransform, KnownBlocks) {
    const Block impulse = {64};
    const Block impulseResult = {4, 6, 5, 5, 4, 3, 2, 1, 6, 8, 7, 7, 6, 4, 3, 2, 6, 7, 7, 6, 5, 4,
                                 3, 1, 4, 7, 6, 6, 5, 4, 3, 1, 4, 6, 5, 5, 4, 3, 2, 1, 3, 4, 4, 4,
                                 3, 2, 2, 1, 2, 3, 3, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 0};
    EXPECT_EQ(Transform(impulse), impulseResult);

    Block ramp;
    for (int i = 0; i < 64; ++i)
        ramp[i] = int16_t(-1024 + 256 * (i % 8));
    const Block rampResult = {-512, -2332, 0, -244, 0, -73, 0, -18, 1};
    EXPECT_EQ(Transform(ramp), rampResult);

    Block almostFlat;
    almostFlat.fill(-1792);
    almostFlat[1] = -1791;
    EXPECT_EQ(Transform(almostFlat)[0], -7168);
    EXPECT_EQ(Transform(almostFlat)[8], 1);
}

TEST_P(BlockKernelForms, TransformMatchesItsFormulaInPlace) {
    std::mt19937 random(1);
    for (const int amplitude : {3, 200, 2047, 2095}) {
        std::uniform_int_distribution<int> sample(-amplitude, amplitude), corner(0, 1);
        for (int i = 0; i < 5000; ++i) {
            Block block;
            for (int16_t& value : block)
                value = int16_t(i % 4 ? sample(random) : corner(random) ? amplitude : -amplitude);
            const Block expected = ReferenceTransform(block);
            Kernels().transform(block.data(), block.data());
            ASSERT_EQ(block, expected);
        }
    }
}

TEST(Quantiser, KnownLevels) {
    struct Case {
        int16_t reciprocal, coefficient, level;
    };
    for (const auto& [reciprocal, coefficient, level] : {Case{8192, 1, 0},
                                                         {8192, 2, 2},
                                                         {8192, 3, 2},
                                                         {8192, 5, 4},
                                                         {8192, 100, 100},
                                                         Case{8192, -2, 3},
                                                         {8192, -10, 11},
                                                         {8192, 8192, 8192},
                                                         {8192, -8192, 8193},
                                                         Case{10922, 100, 134},
                                                         {16384, 1, 2},
                                                         {16384, -1, 3},
                                                         {0, 8192, 0},
                                                         {0, -5, 0}})
        EXPECT_EQ(Quantise(coefficient, reciprocal), level) << coefficient << " by " << reciprocal;
}

TEST(Quantiser, KeepsTheSignOfExtremeCoefficients) {
    EXPECT_EQ(Quantise(8380, 8192), Quantise(8192, 8192));
    EXPECT_EQ(Quantise(-8380, 8192), Quantise(-8192, 8192));
    EXPECT_EQ(Quantise(-32768, 8192), Quantise(-8192, 8192));
}

TEST_P(BlockKernelForms, QuantiserMatchesItsFormula) {
    for (const int step : {2, 3, 4, 21, 164, 20992}) {
        const int16_t reciprocal = int16_t(32768 / step);
        for (int32_t coefficient = -32768; coefficient < 32768; coefficient += 64) {
            Block block, levels, reciprocals;
            reciprocals.fill(reciprocal);
            for (int i = 0; i < 64; ++i)
                block[i] = int16_t(coefficient + i);
            Kernels().quantise(block.data(), levels.data(), reciprocals.data());
            for (int i = 0; i < 64; ++i)
                ASSERT_EQ(levels[i], ReferenceLevel(block[i], reciprocal)) << block[i];
        }
    }
}

} // namespace
