#include "Sources/RowPreparation.h"

#include "GuardedPicture.h"
#include "ReferenceRgb.h"
#include "Syntax/PixelFormats.h"

#include <cstring>
#include <gtest/gtest.h>
#include <vector>
#include <xmmintrin.h>

using namespace ProResEncoder;

namespace {

constexpr int32_t kWidths[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 15, 16, 17, 18, 31, 48, 717};
constexpr int32_t kRows = 3;

std::vector<uint8_t> Bytes(GuardedPicture& picture, size_t rowBytes) {
    std::vector<uint8_t> bytes;
    for (int32_t row = 0; row < kRows; ++row)
        bytes.insert(bytes.end(), picture.Row(row), picture.Row(row) + rowBytes);
    return bytes;
}

template<typename T>
T FilteredChroma(T left, T pixel, T right) {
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
    std::uniform_real_distribution<float> value(-0.1f, 1.1f);
    for (int32_t row = 0; row < kRows; ++row)
        for (int32_t i = 0; i < width * 4; ++i) {
            const float sample = value(random);
            std::memcpy(picture.Row(row) + i * 4, &sample, 4);
        }
}

struct BandCase {
    RowConverter* convert;
    const ReferenceLayout& layout;
};

const BandCase kBands[] = {
    {ConvertArgb8BandToV216, kReferenceArgb8}, {ConvertR10kBandToV216, kReferenceR10k},
    {ConvertR210BandToV216, kReferenceR210},   {ConvertB64aBandToV216, kReferenceB64a},
    {ConvertB64vBandToV216, kReferenceB64v},
};

std::vector<uint8_t> V216Row(const BandCase& test, const uint8_t* row, int32_t width,
                             uint32_t matrix) {
    const ReferenceMatrix reference(matrix, test.layout, 256, 4);
    const auto at = [&](int32_t x) {
        return reference.Apply(test.layout.pixelAt(row, std::clamp(x, 0, width - 1)));
    };
    std::vector<uint16_t> pairs;
    for (int32_t x = 0; x < width; x += 2) {
        const ReferenceYCbCr left = at(x - 1), pixel = at(x), right = at(x + 1);
        const auto chroma = [](float before, float centre, float after) {
            return uint16_t(RoundAndSaturate(2 * centre + (after + before)) + 32768);
        };
        const auto luma = [](float y) { return uint16_t(RoundAndSaturate(y - 28672.0f) + 32768); };
        pairs.push_back(chroma(left.cb, pixel.cb, right.cb));
        pairs.push_back(luma(pixel.y));
        pairs.push_back(chroma(left.cr, pixel.cr, right.cr));
        pairs.push_back(luma(right.y));
    }
    std::vector<uint8_t> bytes(pairs.size() * 2);
    std::memcpy(bytes.data(), pairs.data(), bytes.size());
    return bytes;
}

uint32_t V210Sample(const uint8_t* row, int32_t index) {
    return LittleEndianWord(row + index / 3 * 4) >> (index % 3 * 10) & 1023;
}

std::vector<uint16_t> ConvertOneRow(RowConverter* convert, const std::vector<uint8_t>& row,
                                    int32_t width, uint32_t matrix = 1) {
    std::vector<uint16_t> pairs(size_t(width + 1) / 2 * 4);
    convert(row.data(), int32_t(row.size()), reinterpret_cast<uint8_t*>(pairs.data()),
            int32_t(pairs.size() * 2), width, 1, matrix);
    return pairs;
}

} // namespace

TEST(RowPreparation, FiltersChroma) {
    std::mt19937 random(5);
    for (const FilterCase& test : kFilters)
        for (const int32_t width : kWidths)
            for (const GuardedEnd end : {GuardedEnd::First, GuardedEnd::Last}) {
                SCOPED_TRACE(testing::Message() << test.name << " width " << width);
                const int32_t used = width * test.bytesPerPixel;
                GuardedPicture source(size_t(used), kRows, -used, end);
                GuardedPicture strip(size_t(used), kRows, used, end);
                if (test.bytesPerPixel == 16)
                    FillWithFloats(source, width, random);
                else
                    source.FillRandomly(random);
                std::vector<uint8_t> expected;
                for (int32_t row = 0; row < kRows; ++row)
                    for (const uint8_t byte : test.filteredRow(source.Row(row), width))
                        expected.push_back(byte);

                test.filter(source.Row(0), source.RowBytes(), strip.Row(0), strip.RowBytes(), width,
                            kRows, 1);
                ASSERT_EQ(Bytes(strip, size_t(used)), expected);
                test.filter(source.Row(0), source.RowBytes(), source.Row(0), source.RowBytes(),
                            width, kRows, 1);
                ASSERT_EQ(Bytes(source, size_t(used)), expected) << "in place";
            }
}

TEST(RowPreparation, KnownFilterValues) {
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
    EXPECT_EQ(filterCb({7}), Row({7}));
    EXPECT_EQ(filterCb({10, 20}), Row({13, 20}));
    EXPECT_EQ(filterCb({0, 0, 255}), Row({0, 0, 191}));
    EXPECT_EQ(filterCb({255, 255, 255, 255, 255}), Row({255, 255, 255, 255, 255}));

    float row[3][4] = {{0, 0, 0.0f, 0}, {0, 0, 1.0f, 0}, {0, 0, 0.5f, 0}};
    uint8_t* bytes = reinterpret_cast<uint8_t*>(row);
    FilterChromaFloat(bytes, 48, bytes, 48, 3, 1, 1);
    EXPECT_EQ(row[0][2], 0.25f);
    EXPECT_EQ(row[1][2], 1.0f);
    EXPECT_EQ(row[2][2], 0.625f);
}

TEST(RowPreparation, ConvertsRgbBands) {
    std::mt19937 random(6);
    for (const BandCase& test : kBands)
        for (const uint32_t matrix : {1u, 6u, 9u})
            for (const int32_t width : kWidths) {
                SCOPED_TRACE(testing::Message()
                             << test.layout.name << " width " << width << " matrix " << matrix);
                const int32_t used = width * test.layout.bytesPerPixel;
                const int32_t pairBytes = (width + 1) / 2 * 8;
                const GuardedEnd end = matrix == 1 ? GuardedEnd::First : GuardedEnd::Last;
                GuardedPicture source(size_t(used), kRows, width % 2 ? used + 3 : -used, end);
                GuardedPicture strip(size_t(pairBytes), kRows, pairBytes, end);
                source.FillRandomly(random);
                std::vector<uint8_t> expected;
                for (int32_t row = 0; row < kRows; ++row)
                    for (const uint8_t byte : V216Row(test, source.Row(row), width, matrix))
                        expected.push_back(byte);
                source.MakeReadOnly();
                test.convert(source.Row(0), source.RowBytes(), strip.Row(0), strip.RowBytes(),
                             width, kRows, matrix);
                ASSERT_EQ(Bytes(strip, size_t(pairBytes)), expected);
            }
}

TEST(RowPreparation, KnownBandColours) {
    using Pair = std::vector<uint16_t>;
    const auto argb = [](uint8_t red, uint8_t green, uint8_t blue) {
        return ConvertOneRow(ConvertArgb8BandToV216, {9, red, green, blue}, 1);
    };
    EXPECT_EQ(argb(0, 0, 0), Pair({32768, 4096, 32768, 4096}));
    EXPECT_EQ(argb(255, 255, 255), Pair({32768, 60160, 32768, 60160}));
    EXPECT_EQ(argb(255, 0, 0), Pair({26198, 16015, 61440, 16015}));
    EXPECT_EQ(argb(0, 0, 255)[0], 61440);
    EXPECT_EQ(argb(0, 0, 255)[1], 8144);

    const auto b64v = [](uint8_t red, uint8_t green, uint8_t blue) {
        return ConvertOneRow(ConvertB64vBandToV216, {9, 9, red, red, green, green, blue, blue}, 1);
    };
    EXPECT_EQ(b64v(0, 0, 0)[1], 0);
    EXPECT_EQ(b64v(255, 255, 255)[1], 65535);
    EXPECT_EQ(b64v(0, 0, 255)[0], 65535);
}

TEST(RowPreparation, IgnoresTheCallersRounding) {
    std::mt19937 random(9);
    constexpr int32_t width = 64;
    GuardedPicture source(width * 16, kRows, width * 16, GuardedEnd::Last);
    FillWithFloats(source, width, random);
    for (RowConverter* const convert :
         {FilterChromaFloat, ConvertArgb8BandToV216, ConvertR10kBandToV216, ConvertR210BandToV216,
          ConvertB64aBandToV216, ConvertB64vBandToV216}) {
        const auto converted = [&] {
            std::vector<uint8_t> rows(kRows * width * 16);
            convert(source.Row(0), source.RowBytes(), rows.data(), width * 16, width, kRows, 1);
            return rows;
        };
        const std::vector<uint8_t> expected = converted();
        const unsigned saved = _MM_GET_ROUNDING_MODE();
        _MM_SET_ROUNDING_MODE(_MM_ROUND_DOWN);
        const std::vector<uint8_t> rows = converted();
        _MM_SET_ROUNDING_MODE(saved);
        EXPECT_EQ(rows, expected);
    }
}

TEST(RowPreparation, UnpacksV210) {
    std::mt19937 random(7);
    for (const int32_t width : kWidths)
        for (const bool bottomUp : {false, true}) {
            SCOPED_TRACE(testing::Message() << "width " << width << " bottom up " << bottomUp);
            const int32_t used = (width + 5) / 6 * 16;
            const int32_t pairBytes = (width + 1) / 2 * 8;
            GuardedPicture source(size_t(used), kRows, bottomUp ? -used : used + 4,
                                  GuardedEnd::Last);
            GuardedPicture strip(size_t(pairBytes), kRows, pairBytes, GuardedEnd::Last);
            source.FillRandomly(random);
            source.MakeReadOnly();
            UnpackV210Rows(source.Row(0), source.RowBytes(), strip.Row(0), strip.RowBytes(), width,
                           kRows, 1);
            for (int32_t row = 0; row < kRows; ++row)
                for (int32_t i = 0; i < pairBytes / 2; ++i) {
                    const uint8_t* sample = strip.Row(row) + 2 * i;
                    ASSERT_EQ(sample[0] + 256 * sample[1], V210Sample(source.Row(row), i) << 6);
                }
        }
}

TEST(RowPreparation, PreparesWhatCannotBeFetchedAsItIs) {
    using namespace ProResPixelFormat;
    struct {
        uint32_t format;
        uint32_t chromaFormat;
        uint32_t prepared;
        bool usesStrip;
    } const cases[] = {
        {k2vuy, 2, k2vuy, false}, {kYuvs, 2, kYuvs, false}, {kV216, 2, kV216, false},
        {kV210, 2, kV216, true},  {kArgb8, 2, kV216, true}, {kR10k, 2, kV216, true},
        {kR210, 2, kV216, true},  {kB64a, 2, kV216, true},  {kB64v, 2, kV216, true},
        {kY408, 2, kY408, true},  {kR408, 2, kR408, true},  {kV408, 2, kV408, true},
        {kY416, 2, kY416, true},  {kR4fl, 2, kR4fl, true},  {kArgb8, 3, kArgb8, false},
        {kB64a, 3, kB64a, false}, {kY416, 3, kY416, false}, {kR4fl, 3, kR4fl, false},
        {kN302, 3, kN302, false}, {kBGRA, 3, kBGRA, false},
    };
    AlignedBuffer<uint8_t> strip;
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << test.format << ' ' << test.chromaFormat);
        constexpr int32_t width = 19, rowBytes = 320;
        GuardedPicture source(rowBytes, kRows, rowBytes, GuardedEnd::Last);
        source.MakeReadOnly();
        const ProResSourceFrame rows = {source.Row(0), rowBytes, test.format, width, kRows};
        const ProResSourceFrame prepared = PrepareRows(rows, test.chromaFormat, 1, strip);
        EXPECT_EQ(PreparedPixelFormat(test.format, test.chromaFormat), test.prepared);
        EXPECT_EQ(prepared.pixelFormat, test.prepared);
        EXPECT_EQ(prepared.width, rows.width);
        EXPECT_EQ(prepared.height, rows.height);
        EXPECT_EQ(prepared.pixels, test.usesStrip ? strip.Data() : rows.pixels);
        EXPECT_EQ(prepared.rowBytes % 16, 0);
    }
}
