#include "Entropy/SequentialBlocks.h"
#include "ByteSource.h"
#include "EntropyWriter.h"
#include "MallocHooks.h"
#include "Stream/RestartSplitter.h"
#include "Stream/StreamReaderCache.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

namespace JexJPEG::Impl {
namespace {

const HuffmanCodes kDC = HuffmanCodes::AllDC();
const HuffmanCodes kAC = HuffmanCodes::AllAC();

HuffmanTable BuildTable(const HuffmanCodes& codes) {
    HuffmanTable table;
    EXPECT_TRUE(table.Build(codes.counts, codes.symbols));
    return table;
}

// A three-component frame with sampling 2 x 2, 1 x 2 and 1 x 1, or a grey one.
struct Picture {
    FrameHeader frame;
    ScanHeader scan;
    HuffmanTables tables;

    Picture(uint16_t mcusPerRow, uint16_t mcuRows, uint8_t componentCount) {
        frame.type = FrameType::Baseline;
        frame.componentCount = componentCount;
        scan.componentCount = componentCount;
        constexpr uint8_t kFactors[3][2] = {{2, 2}, {1, 2}, {1, 1}};
        for (uint8_t c = 0; c < componentCount && componentCount > 1; ++c) {
            frame.components[c].horizontal = scan.components[c].horizontal = kFactors[c][0];
            frame.components[c].vertical = scan.components[c].vertical = kFactors[c][1];
            scan.components[c].component = c;
        }
        frame.maxHorizontal = frame.components[0].horizontal;
        frame.maxVertical = frame.components[0].vertical;
        frame.width = uint16_t(8 * frame.maxHorizontal * mcusPerRow);
        frame.height = uint16_t(8 * frame.maxVertical * mcuRows);
        tables.dc[0] = BuildTable(kDC);
        tables.ac[0] = BuildTable(kAC);
    }
    uint32_t BlocksPerMCU(uint32_t j) const {
        return scan.components[j].horizontal * scan.components[j].vertical;
    }
};

using Blocks = std::vector<std::array<int16_t, 64>>; // one component's, in coded order

struct Decoded {
    bool succeeded = true;
    int32_t error = 0;
    std::vector<Blocks> components;
    std::vector<std::vector<uint8_t>> endPositions;

    // Filled with what decoding must overwrite.
    Decoded(const Picture& picture, uint32_t mcuCount) {
        for (uint32_t j = 0; j < picture.scan.componentCount; ++j) {
            const uint32_t count = mcuCount * picture.BlocksPerMCU(j);
            components.emplace_back(count).front().fill(99);
            endPositions.emplace_back(count, uint8_t{99});
        }
    }
    void Decode(uint32_t firstMCU, uint32_t count, const ScanContext& context,
                EntropyState& state) {
        BlockRun runs[kMaxComponents];
        for (uint32_t j = 0; j < components.size(); ++j) {
            const size_t first = firstMCU * components[j].size() /
                                 (context.frame.McusPerRow() * context.frame.McuRows());
            runs[j] = {components[j][first].data(), endPositions[j].data() + first};
        }
        succeeded = succeeded && DecodeMCUs({runs, components.size()}, count, context, state);
        error = state.error;
    }
};

std::vector<Blocks> RandomBlocks(const Picture& picture, uint32_t mcuCount) {
    std::mt19937 random(mcuCount);
    std::vector<Blocks> components;
    for (uint32_t j = 0; j < picture.scan.componentCount; ++j) {
        Blocks& blocks = components.emplace_back(mcuCount * picture.BlocksPerMCU(j));
        for (auto& block : blocks) {
            block[0] = int16_t(random() % 2047 - 1023);
            // From empty blocks to full ones, from small values to the largest.
            const uint32_t density = random() % 101;
            const int limit = 1 << random() % 11;
            for (int k = 1; k < 64; ++k) {
                const int value = int(random() % (2 * limit)) - limit;
                block[k] = random() % 100 < density ? int16_t(value) : int16_t{0};
            }
        }
    }
    return components;
}

std::vector<uint8_t> Encode(const Picture& picture, const std::vector<Blocks>& components,
                            uint32_t mcuCount, uint32_t interval) {
    EntropyWriter writer;
    int predictions[3] = {};
    for (uint32_t mcu = 0; mcu < mcuCount; ++mcu) {
        if (interval > 0 && mcu > 0 && mcu % interval == 0) {
            writer.PutMarker(uint8_t(0xD0 + (mcu / interval - 1) % 8));
            std::fill(std::begin(predictions), std::end(predictions), 0);
        }
        for (uint32_t j = 0; j < components.size(); ++j) {
            const uint32_t count = picture.BlocksPerMCU(j);
            for (uint32_t i = 0; i < count; ++i)
                writer.PutBlock(components[j][mcu * count + i], predictions[j], kDC, kAC);
        }
    }
    writer.PutMarker(0xD9);
    return writer.Take();
}

uint8_t EndPosition(const std::array<int16_t, 64>& block) {
    uint8_t end = 64;
    while (end > 1 && block[kZigzagToNatural[end - 1]] == 0)
        --end;
    return end;
}

enum class Road { Buffered, Unbuffered, Bands };

class SequentialBlocks : public testing::TestWithParam<std::tuple<Road, uint32_t, uint8_t, bool>> {
};

TEST_P(SequentialBlocks, ComeBackAsTheyWereCoded) {
    const auto [road, interval, componentCount, hasPairs] = GetParam();
    constexpr uint32_t kPerRow = 12, kRows = 10;
    Picture picture(kPerRow, kRows, componentCount);
    if (hasPairs)
        picture.tables.ac[0].PreparePairs();
    const std::vector<Blocks> original = RandomBlocks(picture, kPerRow * kRows);

    ByteSource source = {Encode(picture, original, kPerRow * kRows, interval)};
    const JexJPEGReader record = source.Reader();
    JPEGStreamReader unbuffered(record);
    JPEGStreamReaderCache buffered(record, 64);
    JPEGStreamReader& reader = road == Road::Unbuffered ? unbuffered : buffered;
    Recovery recovery(true, nullptr);
    const ScanContext context = {picture.frame, picture.scan, picture.tables, interval, recovery};

    Decoded decoded(picture, kPerRow * kRows);
    EntropyState state;
    StartScan(context, reader, state);
    RestartSplitter splitter(reader, recovery);
    InputBuffer band;
    for (uint32_t row = 0; row < kRows; ++row) {
        if (road == Road::Bands) {
            ASSERT_EQ(splitter.CopyRestartIntervals(band, kPerRow / interval), 0);
            StartBand(band, kPerRow, state);
        }
        decoded.Decode(row * kPerRow, 5, context, state);
        decoded.Decode(row * kPerRow + 5, kPerRow - 5, context, state);
    }
    ASSERT_TRUE(decoded.succeeded);
    EXPECT_EQ(decoded.components, original);
    for (uint32_t j = 0; j < componentCount; ++j)
        for (size_t i = 0; i < original[j].size(); ++i)
            ASSERT_EQ(decoded.endPositions[j][i], EndPosition(original[j][i])) << i;
    EXPECT_EQ(reader.PeekSecondByte(), 0xD9); // what follows the scan is untouched
}

INSTANTIATE_TEST_SUITE_P(Streams, SequentialBlocks,
                         testing::Combine(testing::Values(Road::Buffered, Road::Unbuffered),
                                          testing::Values(0u, 1u, 7u, 12u),
                                          testing::Values(uint8_t{1}, uint8_t{3}),
                                          testing::Bool()));
INSTANTIATE_TEST_SUITE_P(Bands, SequentialBlocks,
                         testing::Combine(testing::Values(Road::Bands),
                                          testing::Values(1u, 4u, 12u),
                                          testing::Values(uint8_t{1}, uint8_t{3}),
                                          testing::Bool()));

// A grey picture of 4 x 3 blocks. With the tables of this test a byte 0x20 is a whole block: a DC
// difference of 8 and the end of the block. Other codes: 0x21 announces 8 bits of a coefficient,
// 0x23 ends in an invalid AC code, 0xC0 begins with an invalid DC code.
struct DamageCase {
    const char* name;
    uint32_t interval;
    std::vector<uint8_t> data;
    int32_t strictError;
    int32_t tolerantError;
    std::vector<int> dcValues; // 0 where data is missing

    friend std::ostream& operator<<(std::ostream& out, const DamageCase& test) {
        return out << test.name;
    }
};

class DamagedBlocks : public testing::TestWithParam<DamageCase> {
protected:
    DamagedBlocks() : mPicture(4, 3, 1) {
        const HuffmanCodes dc({0, 1}, {4});
        const HuffmanCodes ac({0, 2}, {0x00, 0x08});
        mPicture.tables.dc[0] = BuildTable(dc);
        mPicture.tables.ac[0] = BuildTable(ac);
        mPicture.tables.ac[0].PreparePairs();
    }

    Decoded Decode(const DamageCase& test, Recovery& recovery, bool inBands) {
        ByteSource source = {test.data};
        const JexJPEGReader record = source.Reader();
        JPEGStreamReaderCache reader(record, 4);
        const ScanContext context = {mPicture.frame, mPicture.scan, mPicture.tables, test.interval,
                                     recovery};
        Decoded decoded(mPicture, 12);
        EntropyState state;
        StartScan(context, reader, state);
        RestartSplitter splitter(reader, recovery);
        InputBuffer band;
        for (uint32_t row = 0; row < 3 && decoded.succeeded; ++row) {
            if (inBands) {
                decoded.error = splitter.CopyRestartIntervals(band, 4 / test.interval);
                if (decoded.error != 0) {
                    decoded.succeeded = false;
                    break;
                }
                StartBand(band, 4, state);
            }
            decoded.Decode(row * 4, 4, context, state);
        }
        return decoded;
    }

    Picture mPicture;
};

TEST_P(DamagedBlocks, CostOnlyWhatIsLost) {
    const DamageCase& test = GetParam();
    for (const bool inBands : {false, true}) {
        if (inBands && test.interval == 0)
            continue;
        SCOPED_TRACE(inBands ? "in bands" : "in the stream");
        Recovery strict(true, nullptr);
        EXPECT_EQ(Decode(test, strict, inBands).error, test.strictError);

        Recovery tolerant(false, nullptr);
        const Decoded decoded = Decode(test, tolerant, inBands);
        EXPECT_EQ(decoded.error, test.tolerantError);
        EXPECT_EQ(decoded.succeeded, test.tolerantError == 0);
        if (decoded.succeeded) {
            std::vector<int> dcValues;
            for (size_t i = 0; i < 12; ++i) {
                dcValues.push_back(decoded.components[0][i][0]);
                EXPECT_EQ(decoded.endPositions[0][i], dcValues.back() != 0 ? 1 : 0) << i;
            }
            EXPECT_EQ(dcValues, test.dcValues);
        }
    }
}

constexpr uint8_t B = 0x20, M = 0xFF;

const DamageCase kDamageCases[] = {
    {"None",
     0,
     {B, B, B, B, B, B, B, B, B, B, B, B, M, 0xD9},
     0,
     0,
     {8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96}},
    {"EndMarkerTooEarly",
     0,
     {B, B, B, M, 0xD9, B, B, B, B, B, B, B, B, B},
     -301,
     0,
     {8, 16, 24, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
    {"DataEnds", 0, {B, B, B, B, B}, -301, 0, {8, 16, 24, 32, 40, 0, 0, 0, 0, 0, 0, 0}},
    {"LastBitsDroppedBeforeMarker",
     0,
     {B, B, B, B, B, B, B, B, B, B, B, 0x21, M, 0xD9},
     0,
     0,
     {8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96}},
    {"LastBitsCutOff",
     0,
     {B, B, B, B, B, B, B, B, B, B, B, 0x21},
     -301,
     0,
     {8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96}},
    {"InvalidDCCode", 0, {B, B, B, 0xC0, B, B, B, B, B, B, B, B, M, 0xD9}, -3, -3, {}},
    {"InvalidDCCodeInAnInterval",
     4,
     {B, B, B, B, M, 0xD0, B, 0xC0, B, B, M, 0xD1, B, B, B, B, M, 0xD9},
     -3,
     0,
     {8, 16, 24, 32, 8, 0, 0, 0, 8, 16, 24, 32}},
    {"InvalidACCodeInAnInterval",
     4,
     {B, B, B, B, M, 0xD0, B, 0x23, B, B, M, 0xD1, B, B, B, B, M, 0xD9},
     -300,
     0,
     {8, 16, 24, 32, 8, 16, 0, 0, 8, 16, 24, 32}},
    {"IntervalTooShort",
     2,
     {B, B, M, 0xD0, B, M, 0xD1, B, B, M, 0xD2, B, B, M, 0xD3, B, B, M, 0xD4, B, B, M, 0xD9},
     -301,
     0,
     {8, 16, 8, 0, 8, 16, 8, 16, 8, 16, 8, 16}},
    {"IntervalTooLong",
     4,
     {B, B, B, B, B, B, M, 0x00, M, 0xD0, B, B, B, B, M, 0xD1, B, B, B, B, M, 0xD9},
     0,
     0,
     {8, 16, 24, 32, 8, 16, 24, 32, 8, 16, 24, 32}},
    {"IntervalMissing",
     2,
     {B, B, M, 0xD0, B, B, M, 0xD2, B, B, M, 0xD3, B, B, M, 0xD4, B, B, M, 0xD9},
     -7,
     0,
     {8, 16, 8, 16, 0, 0, 8, 16, 8, 16, 8, 16}},
    {"EndMarkerInsteadOfRestart",
     2,
     {B, B, M, 0xD0, B, B, M, 0xD1, B, B, M, 0xD9, B, B, M, 0xD2},
     -301,
     0,
     {8, 16, 8, 16, 8, 16, 0, 0, 0, 0, 0, 0}},
    {"DataEndsBehindMarker",
     4,
     {B, B, B, B, M, 0xD0},
     -301,
     0,
     {8, 16, 24, 32, 0, 0, 0, 0, 0, 0, 0, 0}},
};

INSTANTIATE_TEST_SUITE_P(Cases, DamagedBlocks, testing::ValuesIn(kDamageCases),
                         [](const auto& test) { return test.param.name; });

TEST_F(DamagedBlocks, AskTheWarningHandler) {
    struct Asked {
        std::vector<int32_t> codes;
        bool answer;
    };
    const DamageCase test = {"", 0, {B, B, B, M, 0xD9}, 0, 0, {}};
    for (const bool answer : {false, true}) {
        Asked asked = {{}, answer};
        const JexJPEGWarningHandler handler = {&asked, [](void* context, int32_t code) {
                                                   Asked& self = *static_cast<Asked*>(context);
                                                   self.codes.push_back(code);
                                                   return self.answer;
                                               }};
        Recovery recovery(false, &handler);
        EXPECT_EQ(Decode(test, recovery, false).error, answer ? 0 : -301);
        EXPECT_THAT(asked.codes, testing::ElementsAre(-301));
    }
}

TEST(HuffmanTable, UndefinedOneMakesFlatBlocks) {
    Picture picture(2, 1, 1);
    picture.tables = {};
    ByteSource source = {{0xAB, 0xCD}};
    const JexJPEGReader record = source.Reader();
    JPEGStreamReaderCache reader(record);
    Recovery recovery(true, nullptr);
    const ScanContext context = {picture.frame, picture.scan, picture.tables, 0, recovery};
    EntropyState state;
    StartScan(context, reader, state);
    Decoded decoded(picture, 2);
    decoded.Decode(0, 2, context, state);
    EXPECT_TRUE(decoded.succeeded);
    EXPECT_EQ(decoded.components[0], Blocks(2));
}

TEST(HuffmanTable, RefusesMoreCodesThanTheirLengthsHold) {
    HuffmanTable table;
    const std::vector<uint8_t> symbols = {1, 2, 3};
    EXPECT_FALSE(table.Build(std::array<uint8_t, 16>{1, 0, 5}, std::vector<uint8_t>(6)));
    EXPECT_FALSE(table.Build(std::array<uint8_t, 16>{3}, symbols));
    EXPECT_EQ(table.Counts()[0], 0);
    EXPECT_TRUE(table.Build(std::array<uint8_t, 16>{1, 2}, symbols)); // every code used
    EXPECT_EQ(table.FindSymbol(UINT64_MAX).symbol, 3);
}

// T.81 codes a component that stands alone row by row of its own blocks, without the padding.
TEST(DecodeSequentialScan, PutsAComponentsOwnRowsInMCUOrder) {
    Picture picture(2, 2, 3);
    picture.frame.width = 17; // 3 of 4 luma blocks, in both directions
    picture.frame.height = 17;
    ScanHeader scan;
    scan.componentCount = 1;
    scan.components[0].component = 0;

    EntropyWriter writer;
    int prediction = 0;
    for (int16_t value = 1; value <= 9; ++value) {
        const std::array<int16_t, 64> block = {value};
        writer.PutBlock(block, prediction, kDC, kAC);
    }
    ByteSource source = {writer.Take()};
    const JexJPEGReader record = source.Reader();
    JPEGStreamReaderCache reader(record);
    Recovery recovery(true, nullptr);
    const ScanContext context = {picture.frame, scan, picture.tables, 0, recovery};
    EntropyState state;
    StartScan(context, reader, state);

    Blocks area(16);
    int16_t* const areas[] = {area[0].data(), nullptr, nullptr};
    EXPECT_TRUE(DecodeSequentialScan(areas, context, state));
    std::vector<int> dcValues;
    for (const auto& block : area)
        dcValues.push_back(block[0]);
    EXPECT_THAT(dcValues, testing::ElementsAre(1, 2, 4, 5, 3, 0, 6, 0, 7, 8, 0, 0, 9, 0, 0, 0));
}

} // namespace
} // namespace JexJPEG::Impl
