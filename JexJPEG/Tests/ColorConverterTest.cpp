#include "Color/ColorConverter.h"

#include "Syntax/BlockOrder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

using namespace JexJPEG::Impl;

namespace {

struct Sampling {
    const char* name;
    std::vector<std::array<uint8_t, 2>> factors; // across and down, by component
};
const Sampling kSamplings[] = {
    {"1x1", {{1, 1}, {1, 1}, {1, 1}, {1, 1}}},         {"2x1", {{2, 1}, {1, 1}, {1, 1}, {2, 1}}},
    {"1x2", {{1, 2}, {1, 1}, {1, 1}, {1, 2}}},         {"2x2", {{2, 2}, {1, 1}, {1, 1}, {2, 2}}},
    {"4x1", {{4, 1}, {1, 1}, {1, 1}, {4, 1}}},         {"4x2", {{4, 2}, {2, 1}, {1, 1}, {1, 1}}},
    {"3x1", {{3, 1}, {1, 1}, {1, 1}, {3, 1}}},         {"mixed", {{1, 2}, {2, 1}, {1, 1}, {2, 2}}},
    {"fine chroma", {{1, 1}, {2, 2}, {2, 1}, {1, 1}}},
};

FrameHeader MakeFrame(uint32_t width, uint32_t height, uint8_t componentCount,
                      const Sampling& sampling) {
    FrameHeader frame;
    frame.width = uint16_t(width);
    frame.height = uint16_t(height);
    frame.componentCount = componentCount;
    for (uint8_t i = 0; i < componentCount; ++i) {
        const auto [horizontal, vertical] = sampling.factors[i];
        frame.components[i] = {i, horizontal, vertical, 0};
        frame.maxHorizontal = std::max(frame.maxHorizontal, horizontal);
        frame.maxVertical = std::max(frame.maxVertical, vertical);
    }
    return frame;
}

// The caller's memory in one of its layouts.
class Source {
public:
    Source(std::mt19937& random, uint32_t width, uint32_t height, uint32_t channels)
        : mWidth(width), mHeight(height) {
        const bool isPlanar = random() % 3 == 0, isBottomUp = random() % 2;
        const uint32_t pixel = isPlanar ? 1 : channels + random() % 2;
        const uint32_t row = width * (isPlanar ? channels : pixel) + random() % 3;
        mMemory.resize(size_t{row} * height);
        std::ranges::generate(mMemory, [&random] { return uint8_t(random()); });
        uint8_t* const first = mMemory.data() + (isBottomUp ? size_t{row} * (height - 1) : 0);
        for (uint32_t i = 0; i < channels; ++i)
            mLayout.planes[i] = first + (isPlanar ? i * width : i);
        mLayout.columnStep = pixel;
        mLayout.rowStep = isBottomUp ? -int64_t{row} : int64_t{row};
        mLayout.planeCount = uint8_t(channels);
    }

    JexJPEGPlaneLayout FromRow(uint32_t row) const {
        JexJPEGPlaneLayout layout = mLayout;
        for (int i = 0; i < layout.planeCount; ++i)
            layout.planes[i] += int64_t{row} * layout.rowStep;
        return layout;
    }
    // The average of an area that may reach beyond the edges.
    int Average(int channel, uint32_t x, uint32_t y, uint32_t columns, uint32_t rows,
                bool round) const {
        int sum = round ? int(columns * rows / 2) : 0;
        for (uint32_t j = y; j < y + rows; ++j)
            for (uint32_t i = x; i < x + columns; ++i)
                sum += mLayout.planes[channel][std::min(j, mHeight - 1) * mLayout.rowStep +
                                               std::min(i, mWidth - 1) * mLayout.columnStep];
        return sum / int(columns * rows);
    }

private:
    uint32_t mWidth, mHeight;
    std::vector<uint8_t> mMemory;
    JexJPEGPlaneLayout mLayout{};
};

int Round(double value) {
    return int(std::floor(value + 0.5));
}

int Convert(int component, const std::array<int, 4>& channels, uint32_t colorType) {
    const auto [c0, c1, c2, c3] = channels;
    const bool hasInks = colorType == eJexJPEGColorFourComponents;
    const int red = hasInks ? 255 - c0 : c0, green = hasInks ? 255 - c1 : c1;
    const int blue = hasInks ? 255 - c2 : c2;
    const bool isNative = colorType == eJexJPEGColorGrey || colorType == eJexJPEGColorNative;
    if (isNative)
        return 16 * (channels[size_t(component)] - 128);
    switch (component) {
    case 0:
        return Round(9.392 * green) + Round(1.824 * blue) - Round(2048 - 4.784 * red);
    case 1:
        return 8 * blue - Round(2.6992 * red) - Round(5.3008 * green);
    case 2:
        return 8 * red - Round(6.6992 * green) - Round(1.3008 * blue);
    }
    return 16 * ((hasInks ? c3 : 255 - c3) - 128);
}

int ExpectedSample(const Source& source, const FrameHeader& frame, int component, uint32_t x,
                   uint32_t y, uint32_t colorType) {
    const uint32_t columns = frame.maxHorizontal / frame.components[component].horizontal;
    const uint32_t rows = frame.maxVertical / frame.components[component].vertical;
    const bool round =
        colorType != eJexJPEGColorFourComponents && colorType != eJexJPEGColorInvertedCMYK;
    std::array<int, 4> channels{};
    for (int i = 0; i < frame.componentCount; ++i)
        channels[size_t(i)] = source.Average(i, x * columns, y * rows, columns, rows, round);
    return Convert(component, channels, colorType);
}

using Planes = std::array<std::vector<int16_t>, 4>;

// One MCU row.
Planes ConvertRow(const ColorConverter& converter, const FrameHeader& frame, const Source& source,
                  uint32_t mcuRow, const McuRange& mcus) {
    Planes planes;
    int16_t* blocks[4] = {};
    for (int i = 0; i < frame.componentCount; ++i) {
        const FrameComponent& component = frame.components[i];
        planes[size_t(i)].resize(64u * mcus.count * component.horizontal * component.vertical);
        blocks[i] = planes[size_t(i)].data();
    }
    const uint32_t firstRow = 8 * mcuRow * frame.maxVertical;
    converter.ConvertRows(source.FromRow(firstRow), firstRow, mcus, blocks);
    return planes;
}

constexpr struct {
    uint32_t colorType;
    uint8_t componentCount;
} kColors[] = {
    {eJexJPEGColorRGB, 3},    {eJexJPEGColorGrey, 1},         {eJexJPEGColorFourComponents, 4},
    {eJexJPEGColorNative, 1}, {eJexJPEGColorNative, 2},       {eJexJPEGColorNative, 3},
    {eJexJPEGColorNative, 4}, {eJexJPEGColorInvertedCMYK, 4},
};

} // namespace

TEST(ColorConverter, SamplesAreAveragesOfTheirPixels) {
    std::mt19937 random(1);
    for (const Sampling& sampling : kSamplings)
        for (const auto& [colorType, componentCount] : kColors)
            for (const uint32_t width : {1u, 17u, 200u, 411u}) {
                const uint32_t height = 1 + random() % 40;
                FrameHeader frame = MakeFrame(width, height, componentCount, sampling);
                if (frame.maxHorizontal % frame.components[0].horizontal != 0)
                    continue;
                const Source source(random, width, height, componentCount);
                const ColorConverter converter(frame, colorType, random() % 4 > 0);
                for (uint32_t mcuRow = 0; mcuRow < frame.McuRows(); ++mcuRow) {
                    const Planes planes =
                        ConvertRow(converter, frame, source, mcuRow, {0, frame.McusPerRow(), 1});
                    for (int i = 0; i < componentCount; ++i) {
                        const FrameComponent& component = frame.components[i];
                        const uint32_t columns = 8 * frame.McusPerRow() * component.horizontal;
                        for (uint32_t y = 0; y < 8u * component.vertical; ++y)
                            for (uint32_t x = 0; x < columns; ++x)
                                ASSERT_EQ(planes[size_t(i)]
                                                [64 * BlockIndex(frame, component, y / 8, x / 8) +
                                                 y % 8 * 8 + x % 8],
                                          ExpectedSample(source, frame, i, x,
                                                         8 * mcuRow * component.vertical + y,
                                                         colorType))
                                    << sampling.name << " type " << colorType << " component " << i
                                    << " at " << x << ", " << y;
                    }
                }
            }
}

// What the whole row has in these places, packed.
TEST(ColorConverter, AnyMcusCanBeTakenAlone) {
    std::mt19937 random(2);
    for (const Sampling& sampling : kSamplings) {
        const FrameHeader frame = MakeFrame(777, 30, 3, sampling);
        const Source source(random, frame.width, frame.height, 3);
        const ColorConverter converter(frame, eJexJPEGColorRGB, true);
        const Planes whole = ConvertRow(converter, frame, source, 0, {0, frame.McusPerRow(), 1});
        for (const McuRange mcus : {McuRange{3, 5, 1}, McuRange{0, frame.McusPerRow() / 10 + 1, 10},
                                    McuRange{frame.McusPerRow() - 1, 1, 1}, McuRange{1, 3, 4}}) {
            if (mcus.first + (mcus.count - 1) * mcus.step >= frame.McusPerRow())
                continue;
            const Planes some = ConvertRow(converter, frame, source, 0, mcus);
            for (int i = 0; i < 3; ++i) {
                const FrameComponent& component = frame.components[i];
                const size_t size = 64u * component.horizontal * component.vertical;
                for (size_t mcu = 0; mcu < mcus.count; ++mcu)
                    ASSERT_TRUE(std::equal(some[size_t(i)].begin() + ptrdiff_t(size * mcu),
                                           some[size_t(i)].begin() + ptrdiff_t(size * (mcu + 1)),
                                           whole[size_t(i)].begin() +
                                               ptrdiff_t(size * (mcus.first + mcu * mcus.step))));
            }
        }
    }
}
