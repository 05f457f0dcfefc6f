/*
 * Checks the forward transform, the slice transform and the quantiser against scalar models and
 * known numbers. ReferenceTransform and ReferenceLevel go through the same 16-bit saturating and
 * wrapping steps that the kernels are held to, so results must agree to the last bit. Transform
 * and Quantise lay out the interleaved buffers that the kernels take and pick the results out
 * again. Tests of BlockKernelForms run on the kernel set that Select gives them, the plain ones
 * mostly on the set from GetBlockKernels. The random generators have fixed seeds, so a failure
 * repeats.
 */
#include "Encoder/ForwardTransform.h"

#include "Encoder/SliceTransform.h"
#include "KernelForms.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <numeric>
#include <random>
#include <vector>

namespace {

using namespace ProResEncoder;

using Block = std::array<int16_t, 64>;

// Clamps where a plain cast would wrap: 40000 becomes 32767, not -25536.
int16_t Saturate(int32_t value) {
    return int16_t(std::clamp(value, -32768, 32767));
}
int16_t Add(int16_t a, int16_t b) {
    return Saturate(a + b);
}
int16_t Sub(int16_t a, int16_t b) {
    return Saturate(a - b);
}
// Wraps instead of saturating, unlike Add and Sub: 20000 becomes -25536.
int16_t Twice(int16_t a) {
    return int16_t(uint16_t(a) << 1);
}
// Keeps the upper half of the 32-bit product, so b acts as the fraction b / 65536. The shift
// rounds downwards: -1 times 1 gives -1, not 0.
int16_t MulHigh(int16_t a, int16_t b) {
    return int16_t((int32_t(a) * b) >> 16);
}

// One column of an 8-point DCT, in place. Sums of mirrored rows lead to the even outputs, their
// differences to the odd ones. Add and Sub saturate at each step, so regrouping the terms can
// change results for large input.
void ReferenceColumn(int16_t* x) { // stride 8
    const int16_t s07 = Add(x[0], x[56]), d07 = Sub(x[0], x[56]);
    const int16_t s16 = Add(x[8], x[48]), d16 = Sub(x[8], x[48]);
    const int16_t s25 = Add(x[16], x[40]), d25 = Sub(x[16], x[40]);
    const int16_t s34 = Add(x[24], x[32]), d34 = Sub(x[24], x[32]);
    const int16_t e0 = Add(s34, s07), e1 = Add(s25, s16), e2 = Sub(s07, s34), e3 = Sub(s16, s25);
    // Doubling before the multiplication makes the factor 2 * 23170 / 65536, about 0.707, and
    // keeps a bit that doubling the product afterwards would have lost.
    const int16_t p = MulHigh(Add(Twice(d25), Twice(d16)), 23170);
    const int16_t m = MulHigh(Sub(Twice(d16), Twice(d25)), 23170);
    const int16_t a = Add(p, d07), b = Sub(d07, p), c = Add(m, d34), d = Sub(d34, m);
    // The cap keeps ReferenceRow within 32 bits. With all eight inputs at 16382 its first sum is 4
    // * 16384 * 32764, and with the rounding added 2147352576; inputs of 16383 would reach
    // 2147483648, one too many.
    x[0] = std::min<int16_t>(Add(e1, e0), 16382);
    x[32] = Sub(e0, e1);
    x[16] = Add(MulHigh(e3, 27146), e2);
    x[48] = Sub(MulHigh(e2, 27146), e3);
    x[8] = Add(MulHigh(c, 13036), a);
    x[56] = Sub(MulHigh(a, 13036), c);
    // The factor wanted is 43790 / 65536, but 43790 does not fit in a signed 16-bit number. So
    // 43790 - 65536 = -21746 is used and d is added back; the next line does the same with b.
    x[24] = Sub(b, Add(MulHigh(d, -21746), d));
    x[40] = Add(Add(MulHigh(b, -21746), b), d);
}

// One row, in place; v is its place in the block. The column pass leaves its outputs on different
// scales, so the weights depend on v: those of class 1 are about 1.387 times those of class 0, as
// in 22725 to 16384.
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
    // In class 0 the second and fourth sums weigh 16385 and 16383 instead of 16384 each. The
    // difference cancels when s[1] equals s[3] and otherwise shows only in the low bits.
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
    // 131072 is half of 1 << 18, so the shift rounds to the nearest. Only the first output of a
    // row takes the rounding that belongs to the row.
    for (int u = 0; u < 8; ++u)
        x[u] = Saturate((sums[u] + (u == 0 ? kRounding[v] : 131072)) >> 18);
}

// A flat block skips both passes, and this is more than a shortcut: a sample of 2095 gives 4 *
// 2095 = 8380 here, while the cap in ReferenceColumn would hold it at 8191. Otherwise the columns
// must come first, since the weights of the rows make up for what the column pass leaves.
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

// Returns twice the level with the sign in the lowest bit, and 0 for a level of 0 whatever the
// sign. The magnitude is carried as a negative number, so the first shift rounds it up and the
// second down. For -10 by 8192: -40 * 16384 >> 16 is -10, (-10 + 1) >> 1 is -5, and the result 10
// + 1 = 11.
int16_t ReferenceLevel(int16_t coefficient, int16_t reciprocal) {
    const int32_t magnitude = std::min(std::abs(int32_t(coefficient)), 8192);
    // 16384 doubles to 32768, which 16 bits cannot hold, so it stops at 32767. A coefficient of 1
    // still reaches level 1, because -4 * 32767 >> 16 rounds down to -2.
    const int32_t doubled = std::min(2 * int32_t(reciprocal), 32767);
    const int32_t level = (((-4 * magnitude * doubled) >> 16) + 1) >> 1;
    return int16_t(level == 0 ? 0 : -2 * level + (coefficient < 0));
}

// Any order will do.
constexpr uint8_t PositionOf(uint32_t i) {
    // 37 is odd, so the 64 values of i give 64 different positions and no coefficient overwrites
    // another.
    return uint8_t((37 * i + 11) % 64);
}

// Runs one batch of blockCount blocks; `blocks` must hold at least that many. Coefficient j of a
// block is written at positions[j] * step from the block's own start, so the blocks of a plane
// interleave and a step must be at least the number of blocks in the plane.
std::vector<Block> Transform(const BlockKernels& kernels, const std::vector<Block>& blocks) {
    // The halves go to planes of different widths.
    const uint32_t half = kernels.blockCount / 2;
    std::vector<int16_t> planes[2] = {std::vector<int16_t>(64 * half),
                                      std::vector<int16_t>(64 * 3 * half)};
    std::vector<TransformedBlock> transformed;
    for (uint32_t i = 0; i < kernels.blockCount; ++i)
        transformed.push_back(
            {blocks[i].data(), planes[i / half].data() + i % half, i < half ? half : 3 * half});
    uint8_t positions[64];
    for (uint32_t i = 0; i < 64; ++i)
        positions[i] = PositionOf(i);
    kernels.transform(transformed.data(), positions);

    std::vector<Block> result(kernels.blockCount);
    for (uint32_t i = 0; i < kernels.blockCount; ++i)
        for (uint32_t j = 0; j < 64; ++j)
            result[i][j] = transformed[i].coefficients[PositionOf(j) * transformed[i].step];
    return result;
}

// The kernel takes a whole batch, so the block is repeated to fill one. The last result comes from
// the wider plane.
Block Transform(const Block& block) {
    const BlockKernels& kernels = GetBlockKernels();
    return Transform(kernels, std::vector<Block>(kernels.blockCount, block)).back();
}

// Quantises two interleaved blocks of zeros with one coefficient among them. Index 37 is 18 * 2 +
// 1, so it is position 18 of the second block; its reciprocal is the same as all the others.
int16_t Quantise(int16_t coefficient, int16_t reciprocal) {
    std::array<int16_t, 128> coefficients{}, levels;
    coefficients[37] = coefficient;
    Block reciprocals;
    reciprocals.fill(reciprocal);
    GetBlockKernels().quantise(coefficients.data(), 2, reciprocals.data(), levels.data());
    return levels[37];
}

class BlockKernelForms : public WideKernelForms {
protected:
    static const BlockKernels& Kernels() {
        return Select(kBlockKernelsSSE2, kBlockKernelsAVX2, kBlockKernelsAVX512);
    }
};
INSTANTIATE_WIDE_KERNEL_FORMS(BlockKernelForms);

TEST(ForwardTransform, FlatBlocksHaveOnlyTheirMean) {
    // 2095 must give 8380, which the two passes cannot reach, so it shows that flat blocks take
    // their own path.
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
    // The mean of the ramp is -128, hence the first value of -512. The 1 opens the second row,
    // whose inputs are all 0: its rounding alone gives 330955 >> 18 = 1, while the other rows'
    // rounding is less than 1 << 18.
    const Block rampResult = {-512, -2332, 0, -244, 0, -73, 0, -18, 1};
    EXPECT_EQ(Transform(ramp), rampResult);

    Block almostFlat;
    almostFlat.fill(-1792);
    // One different sample is enough to send the block through both passes. Their rounding then
    // shows as a 1 at index 8, where the flat path would leave 0.
    almostFlat[1] = -1791;
    EXPECT_EQ(Transform(almostFlat)[0], -7168);
    EXPECT_EQ(Transform(almostFlat)[8], 1);

    almostFlat.fill(2095); // chroma of a red above white
    almostFlat[1] = 2094;
    // Each column adds up to 16760 or 16759 and is capped at 16382, so the row pass gives
    // 2147352576 >> 18 = 8191 instead of 8380.
    EXPECT_EQ(Transform(almostFlat)[0], 8191);
}

TEST_P(BlockKernelForms, TransformMatchesItsFormula) {
    std::mt19937 random(1);
    // 2095 lies beyond the 12-bit range of -2048 to 2047 and brings the cap on the first output
    // into play.
    for (const int amplitude : {3, 200, 2047, 2095}) {
        std::uniform_int_distribution<int> sample(-amplitude, amplitude), corner(0, 1);
        for (int round = 0; round < 400; ++round) {
            std::vector<Block> blocks(Kernels().blockCount);
            for (Block& block : blocks) {
                // Kind 1 stays flat, kind 2 has only the two extremes, and 3 to 7 are noise. Kinds
                // are drawn per block, so flat blocks share a batch with others and the kernel has
                // to choose a path for each block.
                const uint32_t kind = random() % 8;
                block.fill(int16_t(sample(random)));
                if (kind == 0) // flat but for one sample
                    block[random() % 64] = int16_t(sample(random));
                if (kind > 1)
                    for (int16_t& value : block)
                        value = int16_t(kind > 2         ? sample(random)
                                        : corner(random) ? amplitude
                                                         : -amplitude);
            }
            const std::vector<Block> transformed = Transform(Kernels(), blocks);
            for (size_t i = 0; i < blocks.size(); ++i)
                ASSERT_EQ(transformed[i], ReferenceTransform(blocks[i])) << i;
        }
    }
}

// The order expected is plane by plane, then by place in the scan, then by block, so equal
// frequencies of neighbouring blocks lie side by side. Both chroma layouts are tried at each slice
// width from 1 to 8 macroblocks.
TEST_P(BlockKernelForms, SlicesBecomePlanesInCodingOrder) {
    std::mt19937 random(2);
    for (uint32_t log2Width = 0; log2Width <= 3; ++log2Width)
        for (const uint32_t chromaBlocks : {2, 4}) {
            SCOPED_TRACE(testing::Message() << log2Width << ' ' << chromaBlocks);
            ProResSliceRecord slice;
            slice.log2Width = log2Width;
            // Four chroma blocks in a macroblock are two for each chroma plane, twice as many as
            // with chromaBlocks at 2, so the chroma width doubles.
            slice.log2ChromaWidth = log2Width + (chromaBlocks == 4);
            slice.blocksPerMacroblock = 4 + 2 * chromaBlocks;
            std::vector<Block> samples(slice.blocksPerMacroblock << log2Width);
            for (Block& block : samples)
                for (int16_t& value : block)
                    value = int16_t(random() % 4096 - 2048);
            std::vector<int16_t> coefficients(64 * samples.size()), expected;
            slice.coefficients = coefficients.data();
            TransformSlice(Kernels(), slice, samples[0].data());

            for (uint32_t plane = 0; plane < kPlaneCount; ++plane)
                for (uint32_t i = 0; i < 64; ++i)
                    for (size_t block = 0; block < samples.size(); ++block) {
                        const size_t inMacroblock = block % slice.blocksPerMacroblock;
                        // The first four blocks of a macroblock are luma. The rest alternate
                        // between the chroma planes: 4 and 6 go to plane 1, 5 and 7 to plane 2.
                        if (plane == (inMacroblock < 4 ? 0 : 1 + inMacroblock % 2))
                            expected.push_back(ReferenceTransform(samples[block])[slice.scan[i]]);
                    }
            ASSERT_EQ(coefficients, expected);
        }
}

// Levels are doubled with the sign in the lowest bit, so 3 means -1. For 100 by 10922: 400 * 21844
// / 65536 is 133.3, rounded up to 134, and halving rounds down to level 67, stored as 134.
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
    // -32768 has no positive counterpart in 16 bits: negating it there gives -32768 again. It must
    // still count as a magnitude of 8192.
    EXPECT_EQ(Quantise(-32768, 8192), Quantise(-8192, 8192));
}

TEST_P(BlockKernelForms, QuantiserMatchesItsFormula) {
    std::mt19937 random(3);
    for (const uint32_t blocks : {2, 4, 8, 16, 32})
        for (int32_t start = -32768; start < 32768; start += int32_t(64 * blocks)) {
            Block reciprocals;
            for (int16_t& reciprocal : reciprocals) {
                // The steps range from 2, whose reciprocal of 16384 reaches the limit in
                // ReferenceLevel, to 20992, whose reciprocal is only 1.
                static constexpr int kSteps[] = {2, 3, 4, 21, 164, 20992};
                reciprocal = int16_t(32768 / kSteps[random() % std::size(kSteps)]);
            }
            std::vector<int16_t> coefficients(64 * blocks), levels(64 * blocks);
            std::iota(coefficients.begin(), coefficients.end(), int16_t(start));
            std::ranges::shuffle(coefficients, random);
            Kernels().quantise(coefficients.data(), blocks, reciprocals.data(), levels.data());
            // Blocks interleave, so coefficients i to i + blocks - 1 share a position when i is a
            // multiple of blocks, and i / blocks is the index of their reciprocal.
            for (uint32_t i = 0; i < 64 * blocks; ++i)
                ASSERT_EQ(levels[i], ReferenceLevel(coefficients[i], reciprocals[i / blocks]))
                    << coefficients[i];
        }
}

} // namespace
