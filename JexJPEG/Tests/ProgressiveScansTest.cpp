#include "Entropy/ProgressiveScans.h"
#include "ByteSource.h"
#include "Entropy/NonZeroCoefficients.h"
#include "EntropyWriter.h"
#include "MallocHooks.h"
#include "Stream/StreamReaderCache.h"
#include "Syntax/BlockOrder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

namespace JexJPEG::Impl {
namespace {

const HuffmanCodes kDC = HuffmanCodes::AllDC();
const HuffmanCodes kAC = HuffmanCodes::AllAC();

using Block = std::array<int16_t, 64>;

ScanHeader MakeScan(uint8_t first, uint8_t last, uint8_t high, uint8_t low) {
    ScanHeader scan;
    scan.componentCount = 1;
    scan.spectralStart = first;
    scan.spectralEnd = last;
    scan.approximationHigh = high;
    scan.approximationLow = low;
    return scan;
}

// Encodes the scans of a grey image, with runs of empty bands over as many blocks as possible.
class ScanWriter {
public:
    explicit ScanWriter(const ScanHeader& scan) : mScan(scan) {}

    void PutDC(const Block& block) {
        const int value = block[0] >> mScan.approximationLow;
        if (mScan.approximationHigh > 0) {
            mWriter.Put(value & 1, 1);
        } else {
            mWriter.PutValue(kDC, 0, value - mPrediction);
            mPrediction = value;
        }
    }

    void PutAC(const Block& block) {
        const bool refines = mScan.approximationHigh > 0;
        const auto magnitude = [&](int k) {
            return std::abs(block[kZigzagToNatural[k]]) >> mScan.approximationLow;
        };
        int lastNew = mScan.spectralEnd;
        while (lastNew >= mScan.spectralStart &&
               (magnitude(lastNew) == 0 || (refines && magnitude(lastNew) > 1)))
            --lastNew;
        int zeros = 0;
        std::vector<bool> corrections;
        for (int k = mScan.spectralStart; k <= mScan.spectralEnd; ++k) {
            if (magnitude(k) == 0) {
                ++zeros;
                continue;
            }
            for (; zeros > 15 && k <= lastNew; zeros -= 16) {
                EndRun();
                mWriter.PutSymbol(kAC, 0xF0);
                PutBits(corrections);
            }
            if (refines && magnitude(k) > 1) {
                corrections.push_back(magnitude(k) & 1);
                continue;
            }
            EndRun();
            const bool isNegative = block[kZigzagToNatural[k]] < 0;
            mWriter.PutValue(kAC, zeros, isNegative ? -magnitude(k) : magnitude(k));
            PutBits(corrections);
            zeros = 0;
        }
        if (zeros > 0 || !corrections.empty()) {
            ++mRun;
            mRunCorrections.insert(mRunCorrections.end(), corrections.begin(), corrections.end());
        }
    }

    void PutRestart(int number) {
        EndRun();
        mWriter.PutMarker(uint8_t(0xD0 + number % 8));
        mPrediction = 0;
    }

    std::vector<uint8_t> Take() {
        EndRun();
        mWriter.PutMarker(0xD9);
        return mWriter.Take();
    }

private:
    void PutBits(std::vector<bool>& bits) {
        for (const bool bit : bits)
            mWriter.Put(bit, 1);
        bits.clear();
    }
    void EndRun() {
        if (mRun > 0) {
            const int size = std::bit_width(mRun) - 1;
            mWriter.PutSymbol(kAC, uint8_t(size << 4));
            mWriter.Put(mRun - (1u << size), size);
            PutBits(mRunCorrections);
            mRun = 0;
        }
    }

    ScanHeader mScan;
    EntropyWriter mWriter;
    int mPrediction = 0;
    uint32_t mRun = 0;
    std::vector<bool> mRunCorrections;
};

class ProgressiveScans : public testing::Test {
protected:
    ProgressiveScans() {
        mFrame.type = FrameType::Progressive;
        mFrame.componentCount = 1;
        mFrame.width = 160;
        mFrame.height = 80;
        EXPECT_TRUE(mTables.dc[0].Build(kDC.counts, kDC.symbols));
        EXPECT_TRUE(mTables.ac[0].Build(kAC.counts, kAC.symbols));
    }

    std::vector<uint8_t> Encode(const ScanHeader& scan, const std::vector<Block>& blocks,
                                uint32_t interval) {
        ScanWriter writer(scan);
        for (uint32_t i = 0; i < blocks.size(); ++i) {
            if (interval > 0 && i > 0 && i % interval == 0)
                writer.PutRestart(int(i / interval - 1));
            scan.spectralStart == 0 ? writer.PutDC(blocks[i]) : writer.PutAC(blocks[i]);
        }
        return writer.Take();
    }

    int32_t Decode(const ScanHeader& scan, std::vector<uint8_t> data, uint32_t interval,
                   Recovery& recovery, CoefficientArea area) {
        ByteSource source = {std::move(data)};
        const JexJPEGReader record = source.Reader();
        JPEGStreamReaderCache reader(record, 64);
        const ScanContext context = {mFrame, scan, mTables, interval, recovery};
        EntropyState state;
        StartScan(context, reader, state);
        const bool succeeded = DecodeProgressiveScan({&area, 1}, context, state);
        EXPECT_EQ(succeeded, state.error == 0);
        return state.error;
    }

    FrameHeader mFrame;
    HuffmanTables mTables;
    Recovery mStrict{true, nullptr};
    Recovery mTolerant{false, nullptr};
};

std::vector<Block> RandomBlocks(size_t count) {
    std::mt19937 random(7);
    std::vector<Block> blocks(count);
    for (Block& block : blocks) {
        const uint32_t density = random() % 3 == 0 ? random() % 101 : random() % 3;
        const int limit = 1 << random() % 10;
        for (int16_t& value : block) {
            const int drawn = int(random() % (2 * limit)) - limit;
            value = random() % 100 < density ? int16_t(drawn) : int16_t{0};
        }
    }
    return blocks;
}

TEST_F(ProgressiveScans, BuildUpTheCoefficients) {
    const ScanHeader scans[] = {
        MakeScan(0, 0, 0, 1), MakeScan(1, 5, 0, 2),  MakeScan(6, 6, 0, 2),  MakeScan(7, 63, 0, 2),
        MakeScan(0, 0, 1, 0), MakeScan(1, 63, 2, 1), MakeScan(1, 63, 1, 0),
    };
    const std::vector<Block> original = RandomBlocks(200);
    for (const uint32_t interval : {0u, 7u}) {
        for (const uint32_t step : {1u, 3u}) {
            std::vector<int16_t> area(200 * 64 * step);
            for (const ScanHeader& scan : scans) {
                ASSERT_EQ(Decode(scan, Encode(scan, original, interval), interval, mStrict,
                                 {area.data(), step}),
                          0);
            }
            for (size_t i = 0; i < area.size(); ++i) {
                const int expected = i % step == 0 ? original[i / step / 64][i / step % 64] : 0;
                ASSERT_EQ(area[i], expected) << i;
            }
        }
    }
}

TEST_F(ProgressiveScans, StopWhereTheDataDoes) {
    const std::vector<Block> original = RandomBlocks(200);
    for (const ScanHeader& scan : {MakeScan(0, 0, 0, 0), MakeScan(1, 63, 0, 0)}) {
        std::vector<uint8_t> data = Encode(scan, original, 0);
        data.resize(data.size() / 2);
        for (const bool markerFollows : {false, true}) {
            if (markerFollows)
                data.insert(data.end(), {0x00, 0xFF, 0xD9});
            std::vector<Block> area(200);
            EXPECT_EQ(Decode(scan, data, 0, mStrict, {area[0].data()}), eJexJPEGErrorDataEndsEarly);

            area.assign(200, {});
            EXPECT_EQ(Decode(scan, data, 0, mTolerant, {area[0].data()}), 0);
            // Right up to one block, and nothing from there on.
            const auto matches = [&](size_t i) {
                Block expected = original[i];
                for (size_t k = 0; k < 64; ++k)
                    expected[k] = (k == 0) == (scan.spectralStart == 0) ? expected[k] : int16_t{0};
                return area[i] == expected;
            };
            size_t end = 0;
            while (matches(end))
                ++end;
            EXPECT_GT(end, 50u);
            EXPECT_LT(end, 150u);
            for (size_t i = end + 2; i < 200; ++i)
                ASSERT_EQ(area[i], Block{}) << i;
        }
    }
}

// Bits that are no code end a block's band, in a first scan as in a refinement.
TEST_F(ProgressiveScans, TakeUnknownCodesForTheEndOfTheBand) {
    const HuffmanCodes oneCode({1}, {0x01}); // a single 0; a 1 begins no code
    ASSERT_TRUE(mTables.ac[0].Build(oneCode.counts, oneCode.symbols));
    for (const uint8_t high : {0, 1}) {
        std::vector<Block> area(200);
        EXPECT_EQ(Decode(MakeScan(1, 63, high, 0), {0x3F, 0, 0, 0xFE, 0xFE, 0xFE, 0xFF, 0xD9}, 0,
                         mStrict, {area[0].data()}),
                  0);
        EXPECT_EQ(area[0][1], -1); // 0 and the value's bit 0
        EXPECT_EQ(area[0][8], 0);
    }
}

// Row by row, as an image that keeps only rows with coefficients asks for them.
TEST_F(ProgressiveScans, PassRowsWithoutCoefficients) {
    constexpr uint32_t kColumns = 20, kRows = 10;
    std::vector<Block> original = RandomBlocks(kRows * kColumns);
    for (size_t i = 0; i < original.size(); ++i) {
        original[i][0] = 0;
        if (i / kColumns % 4 != 1)
            original[i] = {};
    }
    FrameHeader row = mFrame;
    row.height = 8;
    for (const uint32_t interval : {0u, 70u}) {
        std::vector<Block> area(original.size());
        for (const ScanHeader& scan : {MakeScan(1, 63, 0, 1), MakeScan(1, 63, 1, 0)}) {
            ByteSource source = {Encode(scan, original, interval)};
            const JexJPEGReader record = source.Reader();
            JPEGStreamReaderCache reader(record, 64);
            EntropyState state;
            StartScan({mFrame, scan, mTables, interval, mStrict}, reader, state);
            const ScanContext context = {row, scan, mTables, interval, mStrict};
            int passed = 0;
            for (size_t first = 0; first < area.size(); first += kColumns) {
                const bool areZero = first / kColumns % 4 != 1;
                if (PassBlocks(context, areZero, state)) {
                    ++passed;
                } else {
                    const CoefficientArea blocks = {area[first].data()};
                    ASSERT_TRUE(DecodeProgressiveScan({&blocks, 1}, context, state));
                }
            }
            EXPECT_GE(passed, interval == 0 ? 4 : 1);
            EXPECT_EQ(state.mcusToGo, 0u);
        }
        EXPECT_EQ(area, original);
    }
}

TEST_F(ProgressiveScans, LeaveOutLostIntervals) {
    const std::vector<Block> original = RandomBlocks(200);
    const ScanHeader scan = MakeScan(0, 0, 0, 0);
    const std::vector<uint8_t> data = Encode(scan, original, 50);
    const auto marker = [&](uint8_t code) {
        const uint8_t bytes[] = {0xFF, code};
        return std::search(data.begin(), data.end(), std::begin(bytes), std::end(bytes));
    };
    std::vector<uint8_t> damaged(data.begin(), marker(0xD0));
    damaged.insert(damaged.end(), marker(0xD1), data.end());

    std::vector<Block> area(200);
    EXPECT_EQ(Decode(scan, damaged, 50, mStrict, {area[0].data()}), eJexJPEGErrorNoScanData);
    area.assign(200, {});
    EXPECT_EQ(Decode(scan, damaged, 50, mTolerant, {area[0].data()}), 0);
    for (size_t i = 0; i < 200; ++i)
        ASSERT_EQ(area[i][0], i / 50 == 1 ? 0 : original[i][0]) << i;
}

TEST(FindMagnitudes, FindsThemOnBothSidesOfZero) {
    std::array<int16_t, 64> block{};
    constexpr int16_t kValues[] = {-32768, -5, -4, -3, -1, 0, 1, 3, 4, 5, 32767};
    std::copy(std::begin(kValues), std::end(kValues), block.begin() + 20);
    for (const int smallest : {1, 2, 4, 8}) {
        uint64_t expected = 0;
        for (int k = 0; k < 64; ++k)
            expected |= uint64_t{std::abs(int{block[kZigzagToNatural[k]]}) >= smallest} << k;
        EXPECT_EQ(FindMagnitudesSSE2(block.data(), int16_t(smallest)), expected) << smallest;
    }
}

TEST(FindNonZero, VectorFormEqualsScalar) {
    for (const Block& block : RandomBlocks(500))
        ASSERT_EQ(FindNonZeroSSE2(block.data()), FindNonZeroScalar(block.data(), 1));
    Block extreme = {};
    extreme[kZigzagToNatural[40]] = INT16_MIN;
    extreme[kZigzagToNatural[63]] = 256; // its low byte is 0
    EXPECT_EQ(FindNonZeroSSE2(extreme.data()), uint64_t{1} << 40 | uint64_t{1} << 63);
}

} // namespace
} // namespace JexJPEG::Impl
