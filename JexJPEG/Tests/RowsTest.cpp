#include "Decoding/RowConverters.h"
#include "Decoding/Upsampling.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;

namespace {

constexpr int kRows = 3, kSourceStep = 60;
constexpr uint8_t kUntouched = 0x77;

// Three rows of four components, and a destination with room on every side.
class Picture {
public:
    explicit Picture(std::mt19937& random, bool flatChroma = false) {
        for (auto& component : mComponents)
            for (int i = 0; i < kRows * kSourceStep; ++i)
                component.push_back(RandomSample(random, flatChroma && &component != mComponents));
    }

    RowConversion Rows(int32_t count, uint8_t componentCount) const {
        RowConversion rows;
        for (int i = 0; i < componentCount; ++i)
            rows.components[i] = mComponents[i].data();
        rows.step = kSourceStep;
        rows.count = count;
        rows.rows = kRows;
        rows.firstColumn = 2;
        rows.firstRow = 1;
        rows.componentCount = componentCount;
        return rows;
    }

private:
    // All that the transforms give, the ends more often than others.
    static int16_t RandomSample(std::mt19937& random, bool flat) {
        if (flat)
            return static_cast<int16_t>(static_cast<int>(random() % 9) - 4);
        if (random() % 8 == 0)
            return random() % 2 ? 1016 : -1027;
        return static_cast<int16_t>(static_cast<int>(random() % 2044) - 1027);
    }

    std::vector<int16_t> mComponents[4];
};

struct Layout {
    const char* name;
    uint32_t columnStep;
    int planeAt[4]; // distances of the planes
    int64_t rowStep;
};

constexpr int kPlane = 1000, kSize = 6000;
constexpr Layout kLayouts[] = {
    {"planar", 1, {0, kPlane, 2 * kPlane, 3 * kPlane}, 100},
    {"planar, bottom up", 1, {3 * kPlane, 2 * kPlane, 0, kPlane}, -100},
    {"four-byte pixels, bottom up", 4, {3, 2, 1, 0}, -300},
    {"four-byte pixels", 4, {2, 1, 0, 3}, 300},
    {"separate planes, every fourth byte", 4, {0, kPlane, 2 * kPlane, 3 * kPlane + 1}, 300},
    {"five-byte pixels", 5, {0, 2, 1, 4}, 350},
};

std::vector<uint8_t> Convert(RowConverter converter, RowConversion rows, const Layout& layout) {
    std::vector<uint8_t> memory(kSize, kUntouched);
    JexJPEGPlaneLayout planes{};
    for (int i = 0; i < 4; ++i)
        planes.planes[i] = memory.data() + 1200 + layout.planeAt[i];
    planes.columnStep = layout.columnStep;
    planes.rowStep = layout.rowStep;
    planes.planeCount = 4;
    rows.planes = &planes;
    converter(rows);
    return memory;
}

// One pixel through a converter; with the vector ones, the first of sixteen equal ones.
std::vector<int> ConvertPixel(RowConverter converter, std::vector<int16_t> pixel,
                              bool fill = false) {
    std::vector<std::vector<int16_t>> components;
    RowConversion rows;
    for (const int16_t sample : pixel)
        components.emplace_back(16, sample);
    for (size_t i = 0; i < pixel.size(); ++i)
        rows.components[i] = components[i].data();
    rows.count = 16;
    rows.rows = 1;
    rows.fillFirstPlane = fill;
    rows.componentCount = static_cast<uint8_t>(pixel.size());
    const auto memory = Convert(converter, rows, kLayouts[0]);
    std::vector<int> planes;
    for (int i = 0; i < 4; ++i)
        planes.push_back(memory[1200 + i * kPlane]);
    return planes;
}

} // namespace

TEST(Rows, VectorConvertersWriteWhatTheScalarOnesDo) {
    struct {
        const char* name;
        RowConverter vector, vectorPlanar, scalar;
        uint8_t componentCount;
        bool fill;
        int tolerance;
    } const cases[] = {
        {"native 1", ConvertRowsNativeVector, ConvertRowsNativeVector, ConvertRowsNative, 1, 0, 0},
        {"native 3", ConvertRowsNativeVector, ConvertRowsNativeVector, ConvertRowsNative, 3, 0, 0},
        {"native 4", ConvertRowsNativeVector, ConvertRowsNativeVector, ConvertRowsNative, 4, 0, 0},
        {"fill, native 3", ConvertRowsNativeVector, ConvertRowsNativeVector, ConvertRowsNative, 3,
         1, 0},
        {"grey", nullptr, ConvertRowsGreyToRGBVectorPlanar, ConvertRowsGreyToRGB, 1, 0, 0},
        {"fill, grey", nullptr, ConvertRowsGreyToRGBVectorPlanar, ConvertRowsGreyToRGB, 1, 1, 0},
        {"Y'CbCr", ConvertRowsYCbCrToRGBVector, ConvertRowsYCbCrToRGBVectorPlanar,
         ConvertRowsYCbCrToRGB, 3, 0, 1},
        {"fill, Y'CbCr", ConvertRowsYCbCrToRGBVector, ConvertRowsYCbCrToRGBVectorPlanar,
         ConvertRowsYCbCrToRGB, 3, 1, 1},
        {"AVX2, Y'CbCr", ConvertRowsYCbCrToRGBVectorAVX2, ConvertRowsYCbCrToRGBVectorPlanarAVX2,
         nullptr, 3, 0, 0},
        {"AVX2, fill, Y'CbCr", ConvertRowsYCbCrToRGBVectorAVX2,
         ConvertRowsYCbCrToRGBVectorPlanarAVX2, nullptr, 3, 1, 0},
        {"YCCK", ConvertRowsYCCKToCMYKVector, ConvertRowsYCCKToCMYKVectorPlanar,
         ConvertRowsYCCKToCMYK, 4, 0, 1},
    };
    std::mt19937 random(1);
    for (const auto& test : cases) {
        if (!test.scalar && AvailableInstructionSet() != InstructionSet::AVX2)
            continue;
        for (const auto& layout : kLayouts)
            for (const int32_t count : {-1, 0, 1, 15, 16, 17, 31, 32, 47, 50}) {
                SCOPED_TRACE(testing::Message()
                             << test.name << ", " << layout.name << ", " << count);
                const RowConverter vector =
                    layout.columnStep == 1 ? test.vectorPlanar : test.vector;
                if (!vector)
                    continue;
                const Picture picture(random);
                RowConversion rows = picture.Rows(count, test.componentCount);
                rows.fillFirstPlane = test.fill;
                rows.fillByte = 200;
                // The wider code has to equal the SSE2 code.
                const RowConverter sse2 = layout.columnStep == 1 ? ConvertRowsYCbCrToRGBVectorPlanar
                                                                 : ConvertRowsYCbCrToRGBVector;
                const auto expected = Convert(test.scalar ? test.scalar : sse2, rows, layout);
                const auto actual = Convert(vector, rows, layout);
                size_t touched = 0;
                for (size_t i = 0; i < expected.size(); ++i) {
                    ASSERT_LE(std::abs(expected[i] - actual[i]), test.tolerance) << i;
                    touched += expected[i] != kUntouched;
                }
                ASSERT_EQ(touched > 0, count > 0);
            }
    }
}

TEST(Rows, ColoursAreThoseOfTheConversion) {
    const auto clamp = [](double value) { return std::clamp(value, 0.0, 255.0); };
    std::mt19937 random(2);
    for (const RowConverter converter :
         {ConvertRowsYCbCrToRGB, ConvertRowsYCbCrToRGBVectorPlanar}) {
        const Picture picture(random);
        const RowConversion rows = picture.Rows(48, 3);
        const auto memory = Convert(converter, rows, kLayouts[0]);
        for (int row = 0; row < kRows; ++row)
            for (int i = 0; i < 48; ++i) {
                const int at = row * kSourceStep + i;
                const double y = 128 + rows.components[0][at] / 8.0;
                const double cb = rows.components[1][at] / 8.0, cr = rows.components[2][at] / 8.0;
                const double rgb[3] = {y + 1.402 * cr, y - 0.34414 * cb - 0.71414 * cr,
                                       y + 1.772 * cb};
                for (int plane = 0; plane < 3; ++plane)
                    ASSERT_NEAR(memory[1200 + plane * kPlane + (row + 1) * 100 + 2 + i],
                                clamp(rgb[plane]), 1.4)
                        << plane;
            }
    }
}

TEST(Rows, NeutralColoursStayNeutral) {
    std::mt19937 random(3);
    const Picture picture(random, true);
    for (const RowConverter converter :
         {ConvertRowsYCbCrToRGB, ConvertRowsYCbCrToRGBVectorPlanar}) {
        const auto memory = Convert(converter, picture.Rows(50, 3), kLayouts[0]);
        for (int i = 1200; i < 1200 + kPlane; ++i) {
            ASSERT_EQ(memory[i], memory[i + kPlane]);
            ASSERT_EQ(memory[i], memory[i + 2 * kPlane]);
        }
    }
}

TEST(Rows, KnownPixels) {
    constexpr int kNone = kUntouched;
    using Planes = std::vector<int>;
    // Halves: down in the scalar form; up in the vector form, which gives 0 below one whole sample.
    EXPECT_EQ(ConvertPixel(ConvertRowsYCbCrToRGB, {-1012, 0, 0}), (Planes{1, 1, 1, kNone}));
    EXPECT_EQ(ConvertPixel(ConvertRowsYCbCrToRGBVectorPlanar, {-1012, 0, 0}),
              (Planes{2, 2, 2, kNone}));
    EXPECT_EQ(ConvertPixel(ConvertRowsYCbCrToRGB, {-1018, 0, 0}), (Planes{1, 1, 1, kNone}));
    EXPECT_EQ(ConvertPixel(ConvertRowsYCbCrToRGBVectorPlanar, {-1018, 0, 0}),
              (Planes{0, 0, 0, kNone}));
    // 255, 155, 55 and black 100.
    const std::vector<int16_t> inks = {1016, 216, -584, -224};
    EXPECT_EQ(ConvertPixel(ConvertRowsCMYKToRGB, inks), (Planes{100, 60, 21, kNone}));
    EXPECT_EQ(ConvertPixel(ConvertRowsCMYKToFillRGB, inks), (Planes{255, 100, 60, 21}));
    EXPECT_EQ(ConvertPixel(ConvertRowsCMYKToCMYK, inks), (Planes{255, 155, 55, 100}));
    // Luma 200 without chroma leaves 55 of each ink.
    const std::vector<int16_t> converted = {576, 0, 0, -224};
    EXPECT_EQ(ConvertPixel(ConvertRowsYCCKToRGB, converted), (Planes{21, 21, 21, kNone}));
    EXPECT_EQ(ConvertPixel(ConvertRowsYCCKToFillRGB, converted), (Planes{255, 21, 21, 21}));
    EXPECT_EQ(ConvertPixel(ConvertRowsYCCKToCMYK, converted), (Planes{55, 55, 55, 100}));
    EXPECT_EQ(ConvertPixel(ConvertRowsYCCKToRGB, {1011, 0, 0, 1016}), (Planes{0, 0, 0, kNone}));
    EXPECT_EQ(ConvertPixel(ConvertRowsNative, {-584, 216, 1016}, true),
              (Planes{255, 55, 155, 255}));
}

TEST(RowConverters, EveryImageAndColourTypeHasItsConverterOrNone) {
    constexpr auto kRGB = ColorTransform::NotConverted, kNoSegment = ColorTransform::Unknown;
    constexpr auto kConverted = ColorTransform::Converted;
    const struct {
        ConverterRequest request;
        RowConverter scalar, planar, interleaved;
    } cases[] = {
        {{3, 1, kRGB}, ConvertRowsNative, ConvertRowsNativeVector, ConvertRowsNativeVector},
        {{3, 6, kRGB}, ConvertRowsNative, ConvertRowsNativeVector, ConvertRowsNativeVector},
        {{2, 7, kNoSegment}, ConvertRowsNative, ConvertRowsNativeVector, ConvertRowsNativeVector},
        {{1, 2, kNoSegment},
         ConvertRowsFirstComponent,
         ConvertRowsFirstComponent,
         ConvertRowsFirstComponent},
        {{1, 6, kRGB},
         ConvertRowsGreyToRGB,
         ConvertRowsGreyToRGBVectorPlanar,
         ConvertRowsGreyToRGB},
        {{3, 5, kConverted}, ConvertRowsCopy3, ConvertRowsCopy3, ConvertRowsCopy3},
        {{3, 1, kNoSegment},
         ConvertRowsYCbCrToRGB,
         ConvertRowsYCbCrToRGBVectorPlanar,
         ConvertRowsYCbCrToRGBVector},
        {{3, 6, kConverted},
         ConvertRowsYCbCrToRGB,
         ConvertRowsYCbCrToRGBVectorPlanar,
         ConvertRowsYCbCrToRGBVector},
        {{4, 1, kNoSegment}, ConvertRowsCMYKToRGB, ConvertRowsCMYKToRGB, ConvertRowsCMYKToRGB},
        {{4, 4, kRGB}, ConvertRowsCMYKToCMYK, ConvertRowsCMYKToCMYK, ConvertRowsCMYKToCMYK},
        {{4, 6, kConverted},
         ConvertRowsYCCKToFillRGB,
         ConvertRowsYCCKToFillRGB,
         ConvertRowsYCCKToFillRGB},
        {{4, 4, kConverted},
         ConvertRowsYCCKToCMYK,
         ConvertRowsYCCKToCMYKVectorPlanar,
         ConvertRowsYCCKToCMYKVector},
        {{2, 6, kNoSegment}, nullptr, nullptr, nullptr},
        {{1, 4, kNoSegment}, nullptr, nullptr, nullptr},
        {{3, 4, kNoSegment}, nullptr, nullptr, nullptr},
        {{4, 2, kNoSegment}, nullptr, nullptr, nullptr},
    };
    for (const auto& test : cases) {
        ConverterRequest request = test.request;
        SCOPED_TRACE(testing::Message()
                     << int{request.componentCount} << " as " << request.colorType);
        EXPECT_EQ(ChooseRowConverter(request, InstructionSet::SSE2), test.planar);
        request.columnStep = 4;
        EXPECT_EQ(ChooseRowConverter(request, InstructionSet::SSE2), test.interleaved);
        request.vectorKernels = false;
        EXPECT_EQ(ChooseRowConverter(request, InstructionSet::SSE2), test.scalar);
    }
}

TEST(RowConverters, WiderVectorsServeWhereTheyAre) {
    const ConverterRequest planar = {3, eJexJPEGColorRGB};
    EXPECT_EQ(ChooseRowConverter(planar, InstructionSet::AVX2),
              ConvertRowsYCbCrToRGBVectorPlanarAVX2);
    ConverterRequest interleaved = planar;
    interleaved.columnStep = 4;
    EXPECT_EQ(ChooseRowConverter(interleaved, InstructionSet::AVX2),
              ConvertRowsYCbCrToRGBVectorAVX2);
}

TEST(Upsampling, FiltersGiveTheKnownRows) {
    struct {
        std::vector<int16_t> samples;
        uint32_t ratio;
        int mode;
        std::vector<int16_t> expected;
    } const cases[] = {
        {{10, 20}, 2, 211, {10, 15, 20, 20}},
        {{10, 20, 40}, 2, 212, {10, 10, 15, 25, 40, 40}},
        {{40, 20, 10}, 2, 212, {40, 40, 25, 15, 10, 10}},
        {{10, 20}, 2, 0, {10, 10, 20, 20}},
        {{10, 20}, 3, 212, {10, 10, 10, 20, 20, 20}},
        {{10, 20}, 4, 211, {10, 10, 10, 10, 20, 20, 20, 20}},
        {{10, 20}, 1, 211, {10, 20}},
    };
    for (const auto& test : cases) {
        std::vector<int16_t> out(test.expected.size());
        UpsampleRow(out.data(), test.samples.data(), static_cast<uint32_t>(test.samples.size()),
                    test.ratio, UpsamplingMode(test.mode), test.samples.front(),
                    test.samples.back());
        EXPECT_EQ(out, test.expected) << test.ratio << " " << test.mode;
    }
}

TEST(Upsampling, ARowInPiecesEqualsTheWholeRow) {
    std::mt19937 random(4);
    for (const auto mode : {UpsamplingMode::Repeat, UpsamplingMode::Average, UpsamplingMode::Slope})
        for (uint32_t count = 1; count < 60; ++count) {
            std::vector<int16_t> row(count);
            for (auto& sample : row)
                sample = static_cast<int16_t>(static_cast<int>(random() % 2044) - 1027);
            constexpr int16_t kGuard = 0x5a5a;
            const auto expand = [&](uint32_t piece) {
                std::vector<int16_t> out(2 * count + 16, kGuard);
                for (uint32_t at = 0; at < count; at += piece) {
                    const uint32_t length = std::min(piece, count - at);
                    UpsampleRow(out.data() + 2 * at, row.data() + at, length, 2, mode,
                                row[at == 0 ? 0 : at - 1], row[std::min(at + length, count - 1)]);
                }
                EXPECT_EQ(std::count(out.begin() + 2 * count, out.end(), kGuard), 16);
                return out;
            };
            // Pieces of one sample never reach the vector code.
            const auto expected = expand(1);
            ASSERT_EQ(expand(count), expected) << count;
            ASSERT_EQ(expand(11), expected) << count;
        }
}
