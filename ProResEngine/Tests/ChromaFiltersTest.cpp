/*
 * Compares the chroma filters for rows of four-component pixels with a plain scalar model. In even
 * columns Cb and Cr become the average of the pixel, counted twice, and its two neighbours; odd
 * columns and the other components stay as they are. Each filter runs from one picture into
 * another and then in place, over several widths and both ends of guarded memory. Fixed values and
 * a changed rounding mode complete the checks.
 */
#include "Sources/ChromaFilters.h"

#include "GuardedPicture.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <type_traits>
#include <vector>
#include <xmmintrin.h>

using namespace ProResEncoder;

namespace {

constexpr int32_t kRows = 3;

template<typename T>
T FilteredChroma(T left, T pixel, T right) {
    // Integers are summed in 32 bits, since four times 65535 doesn't fit in 16, and the added 2
    // rounds halves up. Floats are summed in double and rounded to float once, at the end.
    if constexpr (std::is_same_v<T, float>)
        return T(((2 * double(pixel) + double(left)) + double(right)) * 0.25);
    else
        return T((uint32_t(left) + 2 * uint32_t(pixel) + uint32_t(right) + 2) >> 2);
}

// Four components a pixel.
template<typename T>
std::vector<uint8_t> FilteredRow(const uint8_t* bytes, int32_t width, int32_t cb, int32_t cr) {
    std::vector<T> row(size_t(width) * 4);
    std::memcpy(row.data(), bytes, row.size() * sizeof(T));
    for (const int32_t component : {cb, cr})
        for (int32_t x = 0; x < width; x += 2) {
            const auto at = [&](int32_t column) -> T& {
                return row[size_t(column * 4 + component)];
            };
            // At either edge the pixel stands in for its missing neighbour. Writing into the row
            // that is being read does no harm: the neighbours of an even column are odd ones,
            // which the loop never changes.
            at(x) = FilteredChroma(at(std::max(x - 1, 0)), at(x), at(std::min(x + 1, width - 1)));
        }
    std::vector<uint8_t> result(row.size() * sizeof(T));
    std::memcpy(result.data(), row.data(), result.size());
    return result;
}

struct FilterCase {
    const char* name;
    RowConverter* filter;
    int32_t bytesPerPixel;
    std::vector<uint8_t> (*filteredRow)(const uint8_t* row, int32_t width);
};

// The last two numbers are the places of Cb and Cr within a pixel: 0 and 2 in v408, 2 and 3 in the
// others.
const FilterCase kFilters[] = {
    {"y408", FilterChroma8, 4,
     [](const uint8_t* row, int32_t width) { return FilteredRow<uint8_t>(row, width, 2, 3); }},
    {"v408", FilterChromaV408, 4,
     [](const uint8_t* row, int32_t width) { return FilteredRow<uint8_t>(row, width, 0, 2); }},
    {"y416", FilterChroma16, 8,
     [](const uint8_t* row, int32_t width) { return FilteredRow<uint16_t>(row, width, 2, 3); }},
    {"r4fl", FilterChromaFloat, 16,
     [](const uint8_t* row, int32_t width) { return FilteredRow<float>(row, width, 2, 3); }},
};

void FillWithFloats(GuardedPicture& picture, int32_t width, std::mt19937& random) {
    // Random bytes would also form NaNs and huge numbers. This range goes a little beyond 0 and 1,
    // so a filter that clamped its result would be noticed.
    std::uniform_real_distribution<float> value(-0.1f, 1.1f);
    for (int32_t row = 0; row < kRows; ++row)
        for (int32_t i = 0; i < width * 4; ++i) {
            const float sample = value(random);
            std::memcpy(picture.Row(row) + i * 4, &sample, 4);
        }
}

} // namespace

TEST(ChromaFilters, AverageNeighbours) {
    std::mt19937 random(5);
    for (const FilterCase& test : kFilters)
        for (const int32_t width : kGuardedWidths)
            for (const GuardedEnd end : {GuardedEnd::First, GuardedEnd::Last}) {
                SCOPED_TRACE(testing::Message() << test.name << " width " << width);
                const int32_t used = width * test.bytesPerPixel;
                // The source's rows run upwards in memory and the strip's downwards, so the filter
                // must respect the sign of each row distance.
                GuardedPicture source(size_t(used), kRows, -used, end);
                GuardedPicture strip(size_t(used), kRows, used, end);
                if (test.bytesPerPixel == 16)
                    FillWithFloats(source, width, random);
                else
                    source.FillRandomly(random);
                // The expected rows have to be taken before the filter runs, because its second
                // call overwrites the source.
                std::vector<uint8_t> expected;
                for (int32_t row = 0; row < kRows; ++row)
                    for (const uint8_t byte : test.filteredRow(source.Row(row), width))
                        expected.push_back(byte);

                test.filter(source.Row(0), source.RowBytes(), strip.Row(0), strip.RowBytes(), width,
                            kRows, 1);
                ASSERT_EQ(strip.Bytes(), expected);
                test.filter(source.Row(0), source.RowBytes(), source.Row(0), source.RowBytes(),
                            width, kRows, 1);
                ASSERT_EQ(source.Bytes(), expected) << "in place";
            }
}

TEST(ChromaFilters, KnownValues) {
    const auto filterCb = [](std::vector<uint8_t> cb) {
        std::vector<uint8_t> row;
        for (const uint8_t value : cb)
            row.insert(row.end(), {value, 0, 0, 0});
        const int32_t rowBytes = int32_t(row.size());
        FilterChromaV408(row.data(), rowBytes, row.data(), rowBytes, int32_t(cb.size()), 1, 1);
        for (size_t i = 0; i < cb.size(); ++i)
            cb[i] = row[4 * i];
        return cb;
    };
    using Row = std::vector<uint8_t>;
    // A single pixel is its own neighbour on both sides. For {10, 20} the first becomes (10 + 2 *
    // 10 + 20 + 2) >> 2 = 13, and for {0, 0, 255} the last becomes (0 + 510 + 255 + 2) >> 2 = 191.
    EXPECT_EQ(filterCb({7}), Row({7}));
    EXPECT_EQ(filterCb({10, 20}), Row({13, 20}));
    EXPECT_EQ(filterCb({0, 0, 255}), Row({0, 0, 191}));
    EXPECT_EQ(filterCb({255, 255, 255, 255, 255}), Row({255, 255, 255, 255, 255}));

    float row[3][4] = {{0, 0, 0.0f, 0}, {0, 0, 1.0f, 0}, {0, 0, 0.5f, 0}};
    uint8_t* bytes = reinterpret_cast<uint8_t*>(row);
    FilterChromaFloat(bytes, 48, bytes, 48, 3, 1, 1);
    // The first is (0 + 0 + 1) / 4 and the last (1 + 2 * 0.5 + 0.5) / 4; the middle column is odd
    // and keeps its 1.
    EXPECT_EQ(row[0][2], 0.25f);
    EXPECT_EQ(row[1][2], 1.0f);
    EXPECT_EQ(row[2][2], 0.625f);
}

TEST(ChromaFilters, FloatsIgnoreTheCallersRounding) {
    std::mt19937 random(9);
    constexpr int32_t width = 64;
    GuardedPicture source(width * 16, kRows, width * 16, GuardedEnd::Last);
    FillWithFloats(source, width, random);
    const auto filtered = [&] {
        std::vector<uint8_t> rows(kRows * width * 16);
        FilterChromaFloat(source.Row(0), source.RowBytes(), rows.data(), width * 16, width, kRows,
                          1);
        return rows;
    };
    const std::vector<uint8_t> expected = filtered();
    // The rounding mode belongs to the thread, so it is put back before the comparison; otherwise
    // the tests that follow would run with it too.
    const unsigned saved = _MM_GET_ROUNDING_MODE();
    _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
    const std::vector<uint8_t> rows = filtered();
    _MM_SET_ROUNDING_MODE(saved);
    EXPECT_EQ(rows, expected);
}
