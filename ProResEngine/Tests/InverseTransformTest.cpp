/*
 * Checks the inverse transforms of full and reduced blocks in three ways. Vector forms must equal
 * the scalar form exactly, even on input that overflows; the selected forms must stay close to the
 * cosine formula in ExactSample; and the scalar forms must reproduce stored samples, which ties
 * down their rounding. kShapes drives most tests, and Select turns a shape into the reductions by
 * which the decoder asks for a transform. Coefficients are stored with the shape's own width, but
 * the matrix is always 8 by 8.
 */
#include "Decoder/InverseTransform.h"

#include "KernelForms.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>
#include <vector>

using namespace ProResDecoder;

namespace {

constexpr uint32_t kBlocks = 12; // of a 4:4:4 macroblock

struct Shape {
    int width;
    int height;
    // Null for shapes whose forms are not compared with each other; those are reached only through
    // Select.
    InverseTransform* InverseTransforms::*form;
};
constexpr Shape kShapes[] = {
    {8, 8, &InverseTransforms::inverseTransform8x8},
    {8, 4, &InverseTransforms::inverseTransform8x4},
    {4, 8, &InverseTransforms::inverseTransform4x8},
    {4, 4, &InverseTransforms::inverseTransform4x4},
    {4, 2, &InverseTransforms::inverseTransform4x2},
    {2, 4, &InverseTransforms::inverseTransform2x4},
    {2, 2, &InverseTransforms::inverseTransform2x2},
    {2, 1, nullptr},
    {1, 2, nullptr},
    {1, 1, nullptr},
};

// As the decoder selects it.
InverseTransform* Select(const Shape& shape) {
    // The reduction is the number of halvings from 8: bit_width(8) is 4, which gives 0, while
    // sizes 4, 2 and 1 give 1, 2 and 3.
    const auto reduction = [](int size) { return uint32_t(4 - std::bit_width(unsigned(size))); };
    return SelectInverseTransform(reduction(shape.width), reduction(shape.height));
}

struct Matrix {
    uint16_t values[64];
};

// Values run from 1 to `highest`, never 0, so no coefficient is dropped by its step.
Matrix RandomMatrix(std::mt19937& random, int highest) {
    Matrix matrix;
    for (uint16_t& value : matrix.values)
        value = uint16_t(1 + random() % highest);
    return matrix;
}

// The coefficients are a copy, so the caller can still compute the exact samples from its own
// blocks afterwards, whatever a transform does to its input.
std::vector<int16_t> Transform(InverseTransform* transform, std::vector<int16_t> coefficients,
                               uint32_t outputBits, const Matrix& matrix, uint32_t blocks) {
    std::vector<int16_t> samples(coefficients.size());
    transform(coefficients.data(), samples.data(), outputBits, matrix.values, blocks);
    return samples;
}

// Blocks as streams have them: some rows and columns empty, in some blocks all but the first.
std::vector<int16_t> RandomBlocks(std::mt19937& random, const Shape& shape, int highest) {
    std::vector<int16_t> blocks;
    for (uint32_t block = 0; block < kBlocks; ++block) {
        // These are the last used row and column, not counts: 0 still leaves the first one in use.
        // About a third of the blocks get 0 for each.
        const int rows = random() % 3 ? int(random() % shape.height) : 0;
        const int columns = random() % 3 ? int(random() % shape.width) : 0;
        for (int i = 0; i < shape.width * shape.height; ++i) {
            const bool isUsed = i / shape.width <= rows && i % shape.width <= columns;
            // A quarter of the values are extremes, `highest` or -highest - 1. With 32767 these
            // are the two ends of the 16-bit range.
            const int value = random() % 4   ? int(random() % (2 * highest + 1)) - highest
                              : random() % 2 ? highest
                                             : -highest - 1;
            blocks.push_back(isUsed ? int16_t(value) : int16_t(0));
        }
    }
    return blocks;
}

// The transform's definition, without its rounding.
double ExactSample(const int16_t* block, const Shape& shape, const Matrix& matrix,
                   uint32_t outputBits, int x, int y) {
    // One cosine wave at sample n of `size`. The wave for k = 0 is 1 and the others carry a factor
    // of the square root of 2, so the first coefficient sets the mean at the same scale in all
    // shapes.
    const auto wave = [](int n, int k, int size) {
        return k == 0 ? 1.0
                      : std::numbers::sqrt2 *
                            std::cos((2 * n + 1) * k * std::numbers::pi / (2 * size));
    };
    double sum = 0;
    for (int r = 0; r < shape.height; ++r)
        for (int c = 0; c < shape.width; ++c)
            sum += double(block[r * shape.width + c]) * matrix.values[8 * r + c] *
                   wave(x, c, shape.width) * wave(y, r, shape.height);
    // Scales by 2 to the power of outputBits - 15. A lone first coefficient of 256 with a step of
    // 4 gives 1024 / 32 = 32 for 10 bits.
    return std::ldexp(sum, int(outputBits) - 15);
}

class InverseTransformForms : public WideKernelForms {
protected:
    static const InverseTransforms& Forms() {
        // Only the 8x8 and 8x4 transforms are replaced by AVX512 forms; the others stay those of
        // AVX2. The table is static because a reference to it is returned.
        static const InverseTransforms widest = [] {
            InverseTransforms forms = kInverseTransformsAVX2;
            forms.inverseTransform8x8 = InverseTransform8x8AVX512;
            forms.inverseTransform8x4 = InverseTransform8x4AVX512;
            return forms;
        }();
        return Select(kInverseTransformsSSE2, kInverseTransformsAVX2, widest);
    }
};
INSTANTIATE_WIDE_KERNEL_FORMS(InverseTransformForms);

} // namespace

// The pairs are the highest coefficient and the highest step. 2000 * 4 stays within 16 bits, while
// 32767 times a step of up to 65535 goes far beyond, so the forms have to agree on overflow as
// well as on ordinary blocks.
TEST_P(InverseTransformForms, EqualTheScalarForm) {
    std::mt19937 random(1);
    for (const Shape& shape : kShapes)
        if (shape.form)
            for (const uint32_t outputBits : {8u, 10u, 13u})
                for (const auto& [highest, step] :
                     {std::pair(20, 8), {300, 40}, {2000, 4}, {32767, 1}, {32767, 65535}})
                    for (int i = 0; i < 50; ++i) {
                        const Matrix matrix = RandomMatrix(random, step);
                        const std::vector<int16_t> blocks = RandomBlocks(random, shape, highest);
                        ASSERT_EQ(
                            Transform(Forms().*shape.form, blocks, outputBits, matrix, kBlocks),
                            Transform(kInverseTransformsScalar.*shape.form, blocks, outputBits,
                                      matrix, kBlocks))
                            << shape.width << " x " << shape.height << ", " << outputBits
                            << " bits";
                    }
}

TEST(InverseTransform, StaysCloseToTheExactSamples) {
    std::mt19937 random(2);
    for (const Shape& shape : kShapes)
        for (const uint32_t outputBits : {8u, 10u, 13u}) {
            SCOPED_TRACE(testing::Message()
                         << shape.width << " x " << shape.height << ", " << outputBits << " bits");
            double worst = 0;
            for (int i = 0; i < 50; ++i) {
                // Coefficients of at most 101 in magnitude and steps up to 8 give products of at
                // most 808, so nothing wraps and the exact formula applies.
                const Matrix matrix = RandomMatrix(random, 8);
                const std::vector<int16_t> blocks = RandomBlocks(random, shape, 100);
                const auto samples = Transform(Select(shape), blocks, outputBits, matrix, kBlocks);
                const int size = shape.width * shape.height;
                for (int s = 0; s < int(samples.size()); ++s) {
                    // Finds the block and the place within it from the running index. For 4 x 2
                    // blocks, sample 13 belongs to the block that starts at 8, with x = 13 % 4 = 1
                    // and y = 13 % 8 / 4 = 1.
                    const double exact =
                        ExactSample(&blocks[s / size * size], shape, matrix, outputBits,
                                    s % shape.width, s % size / shape.width);
                    worst = std::max(worst, std::abs(samples[s] - exact));
                }
            }
            // The column pass works on 14 bits.
            EXPECT_LT(worst, outputBits == 13 ? 8 : outputBits == 10 ? 1.5 : 0.7);
        }
}

TEST(InverseTransform, BlocksOfOneValue) {
    // The last but one wraps: 40000 becomes -25536.
    const struct {
        int16_t coefficient;
        uint16_t step;
        uint32_t outputBits;
        int16_t sample;
    } cases[] = {{32, 4, 8, 1},
                 {256, 4, 10, 32},
                 {1024, 4, 13, 1024},
                 {1000, 40, 13, -6384},
                 {-1000, 4, 8, -31}};
    // A lone first coefficient makes a flat block, so one expected sample serves all shapes: the
    // product, wrapped to 16 bits, over 2 to the power of 15 - outputBits. -1000 * 4 / 128 is
    // -31.25, rounded to -31, and -25536 / 4 is -6384.
    for (const Shape& shape : kShapes)
        for (const auto& [coefficient, step, outputBits, sample] : cases) {
            SCOPED_TRACE(testing::Message()
                         << shape.width << " x " << shape.height << ": " << coefficient);
            const size_t size = size_t(shape.width * shape.height);
            std::vector<int16_t> blocks(4 * size);
            for (size_t block = 0; block < 4; ++block)
                blocks[block * size] = coefficient;
            Matrix matrix;
            std::fill_n(matrix.values, 64, step);
            const auto samples = Transform(Select(shape), blocks, outputBits, matrix, 4);
            // Columns of reduced blocks may be uneven by a step.
            const int uneven = size < 64 && std::max(shape.width, shape.height) >= 4;
            EXPECT_THAT(samples, testing::Each(testing::AllOf(testing::Ge(sample - uneven),
                                                              testing::Le(sample + uneven))));
        }
}

// To the last bit, rounding included.
TEST(InverseTransform, KnownBlocks) {
    const struct {
        Shape shape;
        std::vector<int16_t> samples;
    } cases[] = {
        {kShapes[0],
         {1064, 72,   321,  113,  290,  94,    70,    51,   -48,  193,  84,   123,   128,
          123,  -25,  -20,  94,   51,   97,    58,    224,  -81,  -197, -153, -103,  4,
          9,    -4,   109,  31,   -315, -239,  -31,   -93,  53,   -102, 446,  -1112, -965,
          -566, -406, -302, -495, -259, -1148, -1735, -30,  -244, -314, -295, -415,  -352,
          -906, 202,  409,  167,  -252, -238,  -276,  -272, -366, 158,  203,  118}},
        {kShapes[3],
         {420, 102, 155, 34, -53, 151, 86, -306, -218, -164, -833, -462, -280, -426, -241, 235}},
        {kShapes[4], {218, 131, 45, -170, -284, -300, -462, -80}},
        {kShapes[5], {297, 59, 61, -122, -249, -589, -371, 15}},
        {kShapes[6], {195, -82, -326, -237}},
    };
    // All 64 steps differ, so a transform that reads the matrix with the wrong stride or
    // transposed gives other samples.
    Matrix matrix;
    for (int i = 0; i < 64; ++i)
        matrix.values[i] = uint16_t(4 + i);
    for (const auto& [shape, samples] : cases) {
        std::vector<int16_t> block;
        // The division is done in integers, and the sign is negative where r + c is a multiple of
        // 3. The first row thus begins with -900, 300 and 180, followed in wider shapes by 900 / 7
        // = 128 as -128.
        for (int r = 0; r < shape.height; ++r)
            for (int c = 0; c < shape.width; ++c)
                block.push_back(int16_t(900 / (1 + r * r + 2 * c) * ((r + c) % 3 ? 1 : -1)));
        // Only the scalar forms are compared with stored samples; the vector forms are tied to
        // them by EqualTheScalarForm.
        EXPECT_EQ(Transform(kInverseTransformsScalar.*shape.form, block, 10, matrix, 1), samples)
            << shape.width << " x " << shape.height;
    }
}

TEST(InverseTransform, KnowsTheReductionsOfTheStores) {
    int known = 0;
    // A reduction of 3 already brings 8 down to 1, so 4 and 5 ask for sizes that do not exist. Of
    // the 36 pairs only as many as kShapes has entries may be known; the others must give null.
    for (uint32_t h = 0; h < 6; ++h)
        for (uint32_t v = 0; v < 6; ++v)
            known += SelectInverseTransform(h, v) != nullptr;
    EXPECT_EQ(known, 10);
}
