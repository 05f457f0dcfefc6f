#include "Decoding/RowConverters.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;
using Processor::InstructionSet;

namespace {

constexpr int kRows = 3, kSourceStep = 150;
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
            return int16_t(int(random() % 9) - 4);
        if (random() % 8 == 0)
            return random() % 2 ? 1016 : -1027;
        return int16_t(int(random() % 2044) - 1027);
    }

    std::vector<int16_t> mComponents[4];
};

struct Layout {
    const char* name;
    uint32_t columnStep;
    int planeAt[4]; // distances of the planes
    int64_t rowStep;
};

constexpr int kFirst = 2600, kPlane = 2500, kSize = 16000;
constexpr Layout kLayouts[] = {
    {"planar", 1, {0, kPlane, 2 * kPlane, 3 * kPlane}, 160},
    {"planar, bottom up", 1, {3 * kPlane, 2 * kPlane, 0, kPlane}, -160},
    {"four-byte pixels, bottom up", 4, {3, 2, 1, 0}, -620},
    {"four-byte pixels", 4, {2, 1, 0, 3}, 620},
    {"separate planes, every fourth byte", 4, {0, kPlane, 2 * kPlane, 3 * kPlane + 1}, 620},
    {"five-byte pixels", 5, {0, 2, 1, 4}, 780},
};

std::vector<uint8_t> Convert(RowConverter converter, RowConversion rows, const Layout& layout) {
    std::vector<uint8_t> memory(kSize, kUntouched);
    JexJPEGPlaneLayout planes{};
    for (int i = 0; i < 4; ++i)
        planes.planes[i] = memory.data() + kFirst + layout.planeAt[i];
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
    rows.componentCount = uint8_t(pixel.size());
    const auto memory = Convert(converter, rows, kLayouts[0]);
    std::vector<int> planes;
    for (int i = 0; i < 4; ++i)
        planes.push_back(memory[size_t(kFirst + i * kPlane)]);
    return planes;
}

// An eight-bit sample in centred eighths.
int16_t Coded(int sample) {
    return int16_t((sample - 128) * 8);
}

using Entry = RowConverter RowConverterTable::*;
constexpr struct {
    const char* name;
    Entry entry;
    uint8_t componentCount;
    bool hasFill; // there is a plane left
    int tolerance;
} kEntries[] = {
    {"native 1", &RowConverterTable::native, 1, true, 0},
    {"native 3", &RowConverterTable::native, 3, true, 0},
    {"native 4", &RowConverterTable::native, 4, false, 0},
    {"first component", &RowConverterTable::firstComponent, 3, true, 0},
    {"grey to RGB", &RowConverterTable::greyToRGB, 1, true, 0},
    {"Y'CbCr to RGB", &RowConverterTable::yCbCrToRGB, 3, true, 1},
    {"CMYK to RGB", &RowConverterTable::cmykToRGB, 4, true, 0},
    {"YCCK to RGB", &RowConverterTable::ycckToRGB, 4, true, 0},
    {"YCCK to CMYK", &RowConverterTable::ycckToCMYK, 4, false, 1},
    {"grey to Y'CbCr", &RowConverterTable::greyToYCbCr, 1, true, 0},
    {"RGB to Y'CbCr", &RowConverterTable::rgbToYCbCr, 3, true, 0},
    {"CMYK to Y'CbCr", &RowConverterTable::cmykToYCbCr, 4, true, 0},
    {"YCCK to Y'CbCr", &RowConverterTable::ycckToYCbCr, 4, true, 0},
};

// Runs every entry of both tables on the same random rows.
void CompareTables(const RowConverterTable& table, const RowConverterTable& reference,
                   bool areEqual) {
    std::mt19937 random(1);
    for (const auto& test : kEntries)
        for (const auto& layout : kLayouts)
            for (const int32_t count : {-1, 0, 1, 15, 16, 17, 32, 47, 64, 127, 131})
                for (const bool fill : {false, true}) {
                    SCOPED_TRACE(testing::Message()
                                 << test.name << ", " << layout.name << ", " << count);
                    const Picture picture(random);
                    RowConversion rows = picture.Rows(count, test.componentCount);
                    rows.fillFirstPlane = fill && test.hasFill;
                    rows.fillByte = 200;
                    const auto expected = Convert(reference.*test.entry, rows, layout);
                    const auto actual = Convert(table.*test.entry, rows, layout);
                    int touched = 0;
                    for (size_t i = 0; i < expected.size(); ++i) {
                        ASSERT_LE(std::abs(expected[i] - actual[i]), areEqual ? 0 : test.tolerance)
                            << i;
                        touched += expected[i] != kUntouched;
                    }
                    ASSERT_EQ(touched > 0, count > 0);
                }
}

bool HasAVX512() {
    return Processor::AvailableInstructionSet() == InstructionSet::AVX2 &&
           Processor::HasFastAVX512();
}

// The tables that may run here.
std::vector<const RowConverterTable*> Tables() {
    std::vector<const RowConverterTable*> tables = {&kRowConvertersScalar, &kRowConvertersSSE2};
    if (Processor::AvailableInstructionSet() == InstructionSet::AVX2)
        tables.push_back(&kRowConvertersAVX2);
    if (HasAVX512())
        tables.push_back(&kRowConvertersAVX512);
    return tables;
}

} // namespace

TEST(RowConversion, SSE2WritesWhatTheScalarFormsDo) {
    CompareTables(kRowConvertersSSE2, kRowConvertersScalar, false);
}

TEST(RowConversion, AVX2WritesWhatSSE2Does) {
    if (Processor::AvailableInstructionSet() != InstructionSet::AVX2)
        GTEST_SKIP() << "no AVX2 here";
    CompareTables(kRowConvertersAVX2, kRowConvertersSSE2, true);
}

TEST(RowConversion, AVX512WritesWhatSSE2Does) {
    if (!HasAVX512())
        GTEST_SKIP() << "no AVX-512 here";
    CompareTables(kRowConvertersAVX512, kRowConvertersSSE2, true);
}

TEST(RowConversion, SmallerChromaIsRepeated) {
    std::mt19937 random(5);
    constexpr int kCount = 131;
    for (const RowConverterTable* table : Tables())
        for (const auto& test : kEntries) {
            const Picture picture(random);
            RowConversion rows = picture.Rows(kCount, test.componentCount);
            rows.chromaColumns = rows.chromaRows = 2;
            RowConversion wide = picture.Rows(kCount, test.componentCount);
            std::vector<int16_t> widened[3];
            for (int c = 1; c < std::min<int>(test.componentCount, 3); ++c) {
                for (int i = 0; i < kRows * kSourceStep; ++i) {
                    const int row = i / kSourceStep / 2, column = i % kSourceStep / 2;
                    widened[c].push_back(rows.components[c][row * kSourceStep / 2 + column]);
                }
                wide.components[c] = widened[c].data();
            }
            for (const auto& layout : kLayouts)
                ASSERT_EQ(Convert(table->*test.entry, rows, layout),
                          Convert(table->*test.entry, wide, layout))
                    << test.name << ", " << layout.name;
        }
}

TEST(RowConversion, EveryInkIsDarkenedByEveryBlack) {
    std::vector<int16_t> inks, blacks(256);
    for (int ink = 0; ink < 256; ++ink)
        inks.push_back(Coded(ink));
    for (const RowConverterTable* table : Tables())
        for (int black = 0; black < 256; ++black) {
            std::ranges::fill(blacks, Coded(black));
            uint8_t colors[3][256];
            const JexJPEGPlaneLayout planes = {{colors[0], colors[1], colors[2]}, 1, 0, 3};
            RowConversion rows = {
                .components = {inks.data(), inks.data(), inks.data(), blacks.data()},
                .count = 256,
                .rows = 1,
                .planes = &planes};
            table->cmykToRGB(rows);
            for (int ink = 0; ink < 256; ++ink)
                ASSERT_EQ(colors[2][ink], ink * black / 255);
        }
}

TEST(RowConversion, ColorsAreThoseOfTheConversion) {
    // RGB may be off by half a sample of chroma, and by one where a colour is nearly none.
    std::mt19937 random(2);
    for (const RowConverterTable* table : Tables()) {
        const Picture picture(random);
        const RowConversion rows = picture.Rows(48, 3);
        const auto toRGB = Convert(table->yCbCrToRGB, rows, kLayouts[0]);
        const auto toYCbCr = Convert(table->rgbToYCbCr, rows, kLayouts[0]);
        for (int row = 0; row < kRows; ++row)
            for (int i = 0; i < 48; ++i) {
                const int at = row * kSourceStep + i;
                double c[3];
                for (int plane = 0; plane < 3; ++plane)
                    c[plane] = std::clamp(128 + rows.components[plane][at] / 8.0, 0.0, 255.0);
                const double cb = c[1] - 128, cr = c[2] - 128;
                const double expected[2][3] = {
                    {c[0] + 1.402 * cr, c[0] - 0.34414 * cb - 0.71414 * cr, c[0] + 1.772 * cb},
                    {0.299 * c[0] + 0.587 * c[1] + 0.114 * c[2],
                     128 - 0.168736 * c[0] - 0.331264 * c[1] + 0.5 * c[2],
                     128 + 0.5 * c[0] - 0.418688 * c[1] - 0.081312 * c[2]}};
                const size_t target = size_t(kFirst + (row + 1) * 160 + 2 + i);
                for (size_t plane = 0; plane < 3; ++plane) {
                    ASSERT_NEAR(toRGB[target + plane * kPlane],
                                std::clamp(expected[0][plane], 0.0, 255.0), 1.9);
                    ASSERT_NEAR(toYCbCr[target + plane * kPlane],
                                std::clamp(expected[1][plane], 0.0, 255.0), 1.05);
                }
            }
    }
}

TEST(RowConversion, NeutralColorsStayNeutral) {
    std::mt19937 random(3);
    const Picture picture(random, true);
    for (const RowConverterTable* table : Tables()) {
        const auto memory = Convert(table->yCbCrToRGB, picture.Rows(50, 3), kLayouts[0]);
        for (size_t i = kFirst; i < kFirst + kPlane; ++i) {
            ASSERT_EQ(memory[i], memory[i + kPlane]);
            ASSERT_EQ(memory[i], memory[i + 2 * kPlane]);
        }
    }
}

TEST(RowConversion, KnownPixels) {
    constexpr int kNone = kUntouched;
    using Planes = std::vector<int>;
    // Halves: down in the scalar form; up in the vector form, which gives 0 below one whole sample.
    const RowConverter scalar = kRowConvertersScalar.yCbCrToRGB;
    const RowConverter vector = kRowConvertersSSE2.yCbCrToRGB;
    EXPECT_EQ(ConvertPixel(scalar, {-1012, 0, 0}), (Planes{1, 1, 1, kNone}));
    EXPECT_EQ(ConvertPixel(vector, {-1012, 0, 0}), (Planes{2, 2, 2, kNone}));
    EXPECT_EQ(ConvertPixel(scalar, {-1018, 0, 0}), (Planes{1, 1, 1, kNone}));
    EXPECT_EQ(ConvertPixel(vector, {-1018, 0, 0}), (Planes{0, 0, 0, kNone}));
    for (const RowConverterTable* table : Tables()) {
        const std::vector<int16_t> inks = {Coded(255), Coded(155), Coded(55), Coded(100)};
        EXPECT_EQ(ConvertPixel(table->cmykToRGB, inks), (Planes{100, 60, 21, kNone}));
        EXPECT_EQ(ConvertPixel(table->cmykToRGB, inks, true), (Planes{255, 100, 60, 21}));
        EXPECT_EQ(ConvertPixel(table->native, inks), (Planes{255, 155, 55, 100}));
        // Luma 200 without chroma leaves 55 of each ink.
        const std::vector<int16_t> converted = {Coded(200), 0, 0, Coded(100)};
        EXPECT_EQ(ConvertPixel(table->ycckToRGB, converted), (Planes{21, 21, 21, kNone}));
        EXPECT_EQ(ConvertPixel(table->ycckToRGB, converted, true), (Planes{255, 21, 21, 21}));
        EXPECT_EQ(ConvertPixel(table->ycckToCMYK, converted), (Planes{55, 55, 55, 100}));
        EXPECT_EQ(ConvertPixel(table->ycckToYCbCr, converted), (Planes{21, 128, 128, kNone}));
        // Beyond 254 whole steps an ink is full; below one it is none.
        EXPECT_EQ(ConvertPixel(table->ycckToRGB, {1009, 0, 0, 1016}), (Planes{0, 0, 0, kNone}));
        EXPECT_EQ(ConvertPixel(table->ycckToRGB, {1008, 0, 0, 1016}), (Planes{1, 1, 1, kNone}));
        EXPECT_EQ(ConvertPixel(table->ycckToRGB, {-1017, 0, 0, 1016}),
                  (Planes{255, 255, 255, kNone}));
        EXPECT_EQ(ConvertPixel(table->native, {Coded(55), Coded(155), 1016}, true),
                  (Planes{255, 55, 155, 255}));
        // Pure red, as colours and as what white light and full black leave.
        const std::vector<int16_t> red = {Coded(255), Coded(0), Coded(0)};
        EXPECT_EQ(ConvertPixel(table->rgbToYCbCr, red), (Planes{76, 85, 255, kNone}));
        EXPECT_EQ(ConvertPixel(table->cmykToYCbCr, {red[0], red[1], red[2], 1016}),
                  (Planes{76, 85, 255, kNone}));
        EXPECT_EQ(ConvertPixel(table->greyToYCbCr, {Coded(55)}), (Planes{55, 128, 128, kNone}));
    }
}

TEST(RowConverters, EveryImageAndColorTypeHasItsConverterOrNone) {
    constexpr auto kAsStored = ColorTransform::NotConverted, kNoSegment = ColorTransform::Unknown;
    constexpr auto kConverted = ColorTransform::Converted;
    using Table = RowConverterTable;
    const struct {
        uint8_t componentCount;
        uint32_t colorType;
        ColorTransform transform;
        Entry expected; // null: refused
    } cases[] = {
        {2, eJexJPEGColorNative, kNoSegment, &Table::native},
        {1, eJexJPEGColorGrey, kNoSegment, &Table::firstComponent},
        {1, eJexJPEGColorARGB, kAsStored, &Table::greyToRGB},
        {1, eJexJPEGColorYCbCr, kNoSegment, &Table::greyToYCbCr},
        {3, eJexJPEGColorGrey, kNoSegment, &Table::firstComponent},
        {3, eJexJPEGColorRGB, kAsStored, &Table::native},
        {3, eJexJPEGColorARGB, kAsStored, &Table::native},
        {3, eJexJPEGColorYCbCr, kAsStored, &Table::rgbToYCbCr},
        {3, eJexJPEGColorThreeComponents, kConverted, &Table::native},
        {3, eJexJPEGColorRGB, kNoSegment, &Table::yCbCrToRGB},
        {3, eJexJPEGColorARGB, kConverted, &Table::yCbCrToRGB},
        {3, eJexJPEGColorYCbCr, kConverted, &Table::native},
        {3, eJexJPEGColorYCbCr, kNoSegment, &Table::native},
        {4, eJexJPEGColorRGB, kNoSegment, &Table::cmykToRGB},
        {4, eJexJPEGColorFourComponents, kAsStored, &Table::native},
        {4, eJexJPEGColorYCbCr, kNoSegment, &Table::cmykToYCbCr},
        {4, eJexJPEGColorARGB, kConverted, &Table::ycckToRGB},
        {4, eJexJPEGColorFourComponents, kConverted, &Table::ycckToCMYK},
        {4, eJexJPEGColorYCbCr, kConverted, &Table::ycckToYCbCr},
        {2, eJexJPEGColorARGB, kNoSegment, nullptr},
        {2, eJexJPEGColorYCbCr, kNoSegment, nullptr},
        {1, eJexJPEGColorFourComponents, kNoSegment, nullptr},
        {3, eJexJPEGColorFourComponents, kNoSegment, nullptr},
        {4, eJexJPEGColorGrey, kNoSegment, nullptr},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << int(test.componentCount) << " as " << test.colorType);
        const auto expect = [&test](bool vectorKernels, InstructionSet set, const Table& table) {
            const ConverterRequest request = {test.componentCount, test.colorType, test.transform,
                                              vectorKernels};
            EXPECT_EQ(ChooseRowConverter(request, set),
                      test.expected ? table.*test.expected : nullptr);
        };
        expect(false, InstructionSet::AVX2, kRowConvertersScalar);
        expect(true, InstructionSet::SSE2, kRowConvertersSSE2);
        expect(true, InstructionSet::AVX2,
               Processor::HasFastAVX512() ? kRowConvertersAVX512 : kRowConvertersAVX2);
    }
}
