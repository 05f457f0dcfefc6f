/*
 * Tests the coding of quantised levels into slices by reading the result back with an independent
 * decoder. Random levels are made in raster order, brought into coding order by OrderSlice and
 * coded; PlaneReader then turns each plane back into signed levels, which are compared with
 * ExpectedPlane. Further tests pin down the slice header, the statistics, single codewords and the
 * cutting of planes to byte budgets. The last two compare the wide forms of the level coder with
 * the SSE2 form and check the limit of the bit writer.
 */
#include "Encoder/SliceCoder.h"

#include "CodingOrder.h"
#include "Encoder/BitWriter.h"
#include "KernelForms.h"
#include "Syntax/Macroblock.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

namespace {

using Levels = std::vector<int16_t>;

// A decoder for one plane, written from the format's rules alone.
class PlaneReader {
public:
    PlaneReader(const uint8_t* data, size_t bytes) : mData(data), mBits(bytes * 8) {}

    // The signed levels by block and raster position.
    std::vector<int32_t> Read(uint32_t blocks, const uint8_t* scan) {
        std::vector<int32_t> levels(blocks * 64);
        // A starting difference of 3 gives the second block the last of the four books. The first
        // block has a book of its own, 0xB8, and stores its value instead of a difference.
        int32_t difference = 3, value = 0;
        for (uint32_t block = 0; block < blocks; ++block) {
            static constexpr int kBooks[4] = {0x04, 0x28, 0x4D, 0x70};
            const uint32_t code =
                ReadCode(block ? kBooks[std::min(std::abs(difference), 3)] : 0xB8);
            // Signs are folded into the lowest bit: codes 0, 1, 2, 3, 4 stand for 0, -1, 1, -2, 2.
            const int32_t read = code & 1 ? -int32_t(code / 2) - 1 : int32_t(code / 2);
            if (block == 0) {
                value = read;
            } else {
                // The sign of a difference is relative to the one before. After a difference of
                // -1, a code read as 1 means -1 again, which keeps falling runs in the short
                // codes.
                difference = difference < 0 ? -read : read;
                value += difference;
            }
            levels[block * 64] = value;
        }
        // These are the states before the first AC level. From then on, the last run and the last
        // magnitude choose the book for the next ones.
        uint32_t run = 4, magnitude = 2;
        // The first `blocks` positions are the DC levels. No count of levels is stored: a code
        // contains at least one 1 bit, so when only zeros remain they are padding and the plane is
        // over.
        for (uint32_t position = blocks; !OnlyZerosLeft(); ++position) {
            run = ReadCode(run < 2    ? 0x06
                           : run < 4  ? 0x05
                           : run < 5  ? 0x04
                           : run < 9  ? 0x29
                           : run < 15 ? 0x28
                                      : 0x4C);
            // A stored level is never 0, so the code holds the magnitude less 1.
            magnitude = 1 + ReadCode(magnitude == 1   ? 0x0A
                                     : magnitude == 2 ? 0x05
                                     : magnitude == 3 ? 0x06
                                     : magnitude == 4 ? 0x04
                                     : magnitude < 9  ? 0x28
                                                      : 0x4C);
            position += run;
            if (position >= 64 * blocks) {
                ADD_FAILURE() << "level behind the last block";
                break;
            }
            // Coding order takes one frequency from each block in turn. With 4 blocks, position 4
            // is block 0 at scan[1], and position 7 is block 3 at the same frequency.
            levels[position % blocks * 64 + scan[position / blocks]] =
                ReadBit() ? -int32_t(magnitude) : int32_t(magnitude);
        }
        return levels;
    }

private:
    uint32_t ReadBit() {
        // Bits past the end read as 0, so a plane that ends early gives no access outside the
        // data.
        const uint32_t bit = mNext < mBits ? mData[mNext / 8] >> (7 - mNext % 8) & 1 : 0;
        ++mNext;
        return bit;
    }
    uint32_t ReadBits(uint32_t count) {
        uint32_t value = 0;
        while (count--)
            value = 2 * value + ReadBit();
        return value;
    }
    // A book packs three numbers: the Rice parameter in the bits from 5 up, the exponential order
    // in bits 2 to 4 and the last prefix length that is still Rice coded in bits 0 and 1. 0x4D,
    // for example, is Rice 2, order 3, switch 1.
    uint32_t ReadCode(int book) {
        const uint32_t rice = uint32_t(book) >> 5, exponential = uint32_t(book) >> 2 & 7;
        const uint32_t switchBits = uint32_t(book) & 3;
        uint32_t zeros = 0;
        // The cap of 32 ends the loop when no 1 bit follows, since reading past the end goes on
        // giving zeros.
        while (!ReadBit() && zeros < 32)
            ++zeros;
        if (zeros <= switchBits)
            return (zeros << rice) + ReadBits(rice);
        // Longer prefixes go on where the Rice codes stop. In book 0x28 (Rice 1, order 2, switch
        // 0) the Rice codes cover 0 and 1; "0100" has one zero, so rest is 2 and the value is 4 +
        // 0 - 4 + 2 = 2.
        const uint32_t rest = zeros - switchBits - 1 + exponential;
        return (1u << rest) + ReadBits(rest) - (1u << exponential) + ((switchBits + 1) << rice);
    }
    bool OnlyZerosLeft() const {
        for (size_t bit = mNext; bit < mBits; ++bit)
            if (mData[bit / 8] >> (7 - bit % 8) & 1)
                return false;
        return true;
    }

    const uint8_t* mData;
    size_t mBits, mNext = 0;
};

// The coder's levels have the magnitude from bit 1 up and the sign in bit 0: 3 becomes 6 and -3
// becomes 7. The extreme used here, -8192, becomes 16385 and still fits.
int16_t ToLevel(int32_t value) {
    return int16_t(2 * std::abs(value) + (value < 0));
}

// A macroblock has 4 luma blocks and, for each chroma plane, 2 blocks in 4:2:2 or 4 in 4:4:4. This
// makes 8 or 12, and in 4:4:4 a chroma plane is as wide as luma. With alpha the header grows by
// the two bytes of one more plane size.
ProResSliceRecord MakeSlice(uint32_t log2Width, bool is444 = false, bool alpha = false) {
    ProResSliceRecord slice;
    slice.log2Width = log2Width;
    slice.log2ChromaWidth = log2Width + is444;
    slice.blocksPerMacroblock = is444 ? 12 : 8;
    slice.headerBytes = alpha ? 8 : 6;
    return slice;
}

size_t LevelCount(const ProResSliceRecord& slice) {
    return size_t(slice.blocksPerMacroblock * 64) << slice.log2Width;
}

// The planes follow the header without gaps, so the sizes of those before have to be added up to
// find one.
std::vector<int32_t> ReadPlane(const ProResSliceRecord& slice, uint32_t plane) {
    const uint8_t* data = slice.codedData.Data() + slice.headerBytes;
    for (uint32_t before = 0; before < plane; ++before)
        data += slice.planeBytes[before];
    const uint32_t blocks = plane == kPlaneY ? 4u << slice.log2Width : 2u << slice.log2ChromaWidth;
    return PlaneReader(data, slice.planeBytes[plane]).Read(blocks, slice.scan);
}

// Works on the raster levels before OrderSlice, so it does not depend on the coding order. Luma
// comes first with 256 levels per macroblock; behind it Cb and Cr blocks alternate, which is why a
// chroma plane starts at its own block and steps by 128.
std::vector<int32_t> ExpectedPlane(const ProResSliceRecord& slice, const Levels& levels,
                                   uint32_t plane) {
    const size_t luma = size_t(256) << slice.log2Width;
    const size_t start = plane == kPlaneY ? 0 : luma + (plane - 1) * 64;
    const size_t end = plane == kPlaneY ? luma : levels.size();
    std::vector<int32_t> expected;
    for (size_t block = start; block < end; block += plane == kPlaneY ? 64 : 128)
        for (size_t i = block; i < block + 64; ++i)
            expected.push_back(levels[i] & 1 ? -(levels[i] >> 1) : levels[i] >> 1);
    return expected;
}

// From luma blocks, then chroma blocks with Cb and Cr alternating, each in raster order.
Levels OrderSlice(const ProResSliceRecord& slice, const Levels& levels) {
    Levels ordered;
    const int16_t* const chroma = levels.data() + (size_t(256) << slice.log2Width);
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        const Levels next = plane == kPlaneY ? InCodingOrder(levels.data(), 64,
                                                             BlockCount(slice, plane), slice.scan)
                                             : InCodingOrder(chroma + (plane - kPlaneCb) * 64, 128,
                                                             BlockCount(slice, plane), slice.scan);
        ordered.insert(ordered.end(), next.begin(), next.end());
    }
    return ordered;
}

void CodeSlice(ProResSliceRecord& slice, const Levels& levels, uint32_t quantiser,
               const int32_t* budgets = nullptr) {
    ProResEncoder::CodeSliceBudgeted(slice, OrderSlice(slice, levels).data(), quantiser, budgets);
}

// Noise that thins out towards high frequencies, with a few extreme levels.
Levels RandomLevels(const ProResSliceRecord& slice, int density, int amplitude, uint32_t seed) {
    std::mt19937 random(seed);
    Levels levels(LevelCount(slice));
    for (size_t i = 0; i < levels.size(); ++i) {
        // Column plus row gives 0 to 14, and each step takes 4 from the percentage. A density of
        // 40 leaves nothing from 10 on, while 160 still fills the highest frequency. DC levels are
        // drawn regardless of density.
        const int frequency = int(i % 8 + i / 8 % 8);
        if (int(random() % 100) < density - 4 * frequency || i % 64 == 0)
            levels[i] = ToLevel(int(random() % uint32_t(2 * amplitude + 1)) - amplitude);
    }
    return levels;
}

// What writing tells of a slice as well as measuring.
void ExpectSameSizes(const ProResSliceRecord& a, const ProResSliceRecord& b) {
    for (uint32_t plane = 0; plane < kPlaneCount; ++plane) {
        EXPECT_EQ(a.statistics[plane].nonzeroDc, b.statistics[plane].nonzeroDc);
        EXPECT_EQ(a.statistics[plane].dcBits, b.statistics[plane].dcBits);
        EXPECT_EQ(a.planeBytes[plane], b.planeBytes[plane]);
    }
    EXPECT_EQ(a.codedBytes, b.codedBytes);
    EXPECT_EQ(a.minBytes, b.minBytes);
}

TEST(SliceCoder, EverySliceShapeReadsBack) {
    uint32_t seed = 0;
    for (uint32_t log2Width = 0; log2Width <= 3; ++log2Width)
        for (const bool is444 : {false, true})
            for (const auto& [density, amplitude] : {std::pair{0, 0},
                                                     {5, 2},
                                                     {40, 9},
                                                     {100, 60},
                                                     {100, 1500},
                                                     {160, 8192},
                                                     {10, 8192}}) {
                SCOPED_TRACE(testing::Message()
                             << log2Width << is444 << ' ' << density << ' ' << amplitude);
                ProResSliceRecord slice = MakeSlice(log2Width, is444, is444);
                // The list has seven kinds of noise, an odd number, so each kind meets the other
                // scan when is444 changes.
                if (seed % 2)
                    slice.scan = ProResCodec::kInterlacedScan;
                const Levels levels = RandomLevels(slice, density, amplitude, seed++);
                CodeSlice(slice, levels, 7);
                for (uint32_t plane = 0; plane < kPlaneCount; ++plane)
                    ASSERT_EQ(ReadPlane(slice, plane), ExpectedPlane(slice, levels, plane))
                        << plane;

                ProResSliceRecord measured = MakeSlice(log2Width, is444, is444);
                // The scan has to be the same, because the levels are ordered by it before they
                // are measured.
                measured.scan = slice.scan;
                ProResEncoder::MeasureSlice(measured, OrderSlice(measured, levels).data(), 7);
                ExpectSameSizes(measured, slice);
                // Measuring must not allocate room for coded data.
                EXPECT_EQ(measured.codedData.Capacity(), 0u);
            }
}

TEST(SliceCoder, HeaderHoldsSizesAndQuantiser) {
    for (const bool alpha : {false, true}) {
        ProResSliceRecord slice = MakeSlice(3, true, alpha);
        const Levels levels = RandomLevels(slice, 100, 100, 1);
        CodeSlice(slice, levels, 200);
        const uint8_t* header = slice.codedData.Data();
        // The first byte is the header size times 8: 8 gives 0x40 and 6 gives 0x30.
        EXPECT_EQ(header[0], alpha ? 0x40 : 0x30);
        EXPECT_EQ(header[1], 200);
        // The size of Cr is written only when alpha follows it; otherwise Cr takes the rest of the
        // slice.
        for (uint32_t plane = 0; plane < (alpha ? 3u : 2u); ++plane)
            EXPECT_EQ(header[2 + 2 * plane] << 8 | header[3 + 2 * plane],
                      int(slice.planeBytes[plane]));
        // Only a size above 255 shows that the high byte is written too.
        EXPECT_GT(slice.planeBytes[kPlaneY], 255u);
        EXPECT_EQ(slice.codedBytes, slice.headerBytes + slice.planeBytes[0] + slice.planeBytes[1] +
                                        slice.planeBytes[2]);
    }
}

TEST(SliceCoder, StatisticsCountWhatWasCoded) {
    ProResSliceRecord slice = MakeSlice(0);
    Levels levels(LevelCount(slice));
    levels[64] = levels[128] = levels[192] = ToLevel(-3); // DC 0, -3, -3, -3
    for (const auto& [position, value] :
         {std::pair{1, 1}, {9, -2}, {64 + 8, 5}, {63, -1094}, {62, 41}})
        levels[position] = ToLevel(value);
    ProResEncoder::MeasureSlice(slice, OrderSlice(slice, levels).data(), 1);
    const ProResPlaneStatistics& luma = slice.statistics[kPlaneY];
    // Three DC levels are not 0, but only one difference is, the step from 0 to -3.
    EXPECT_EQ(luma.nonzeroDc, 1u);
    // The AC levels have the magnitudes 1, 2, 5, 41 and 1094; the counts start with all five and
    // fall to one.
    EXPECT_EQ(std::vector<uint32_t>(luma.levelCounts, luma.levelCounts + 8),
              (std::vector<uint32_t>{5, 4, 3, 2, 2, 1, 1, 1}));
    EXPECT_EQ(slice.planeBytes[kPlaneY], (luma.dcBits + luma.acBits + 7) / 8);
    EXPECT_LT(luma.runBits, luma.acBits);
    EXPECT_EQ(slice.statistics[kPlaneCb].acBits, 0u);
}

// Bits as text; the blocks of a plane, by hand.
std::string CodePlane(const Levels& levels) {
    uint8_t data[64] = {};
    ProResPlaneStatistics statistics;
    ProResBitWriter writer(data, sizeof data);
    const uint32_t blocks = uint32_t(levels.size() / 64);
    const Levels ordered = InCodingOrder(levels.data(), 64, blocks, ProResCodec::kProgressiveScan);
    ProResEncoder::CodeCoefficientsBudgeted(statistics, {ordered.data(), blocks}, writer);
    const uint64_t bits = writer.BitCount();
    EXPECT_EQ(writer.Close(), (bits + 7) / 8);
    std::string text;
    for (uint64_t bit = 0; bit < bits; ++bit)
        text += data[bit / 8] >> (7 - bit % 8) & 1 ? '1' : '0';
    return text;
}

TEST(SliceCoder, CodewordsByHand) {
    Levels levels(4 * 64);
    // The first 0 takes the 6 bits of book 0xB8 and the second the 4 bits of 0x70. After that the
    // difference is 0, which selects a book where another 0 is a single bit.
    EXPECT_EQ(CodePlane(levels), "100000"
                                 "1000"
                                 "1"
                                 "1");
    // This is the first AC position, so the run is 0 and the magnitude less 1 is 0, one bit each,
    // followed by a sign bit of 1.
    levels[1] = ToLevel(-1);
    EXPECT_EQ(CodePlane(levels), "100000"
                                 "1000"
                                 "1"
                                 "1"
                                 "1"
                                 "1"
                                 "1");

    // The differences are 2, -1 and -1. Folded, 10 is 20 ("1" and 10100), 2 is 4 ("1" and 100) and
    // the first -1 is 1 ("1" and 01).
    Levels dc(4 * 64);
    dc[0] = ToLevel(10);
    dc[64] = ToLevel(12);
    dc[128] = ToLevel(11);
    dc[192] = ToLevel(10); // after a negative difference the sign turns: -1 is coded as 1
    EXPECT_EQ(CodePlane(dc), "110100"
                             "1100"
                             "101"
                             "0100");
}

TEST(SliceCoder, BudgetsCutOnlyWholeAcCodes) {
    ProResSliceRecord whole = MakeSlice(2);
    const Levels levels = RandomLevels(whole, 100, 50, 3);
    CodeSlice(whole, levels, 1);
    const std::vector<int32_t> complete = ReadPlane(whole, kPlaneY);

    for (int32_t budget = 0; budget <= int32_t(whole.planeBytes[kPlaneY]); budget += 13) {
        ProResSliceRecord slice = MakeSlice(2);
        // Cb gets 9 bytes more than it needs and Cr 9 less, so Cr is complete only if the unused
        // bytes are passed on.
        const int32_t budgets[3] = {budget, int32_t(whole.planeBytes[kPlaneCb]) + 9,
                                    int32_t(whole.planeBytes[kPlaneCr]) - 9};
        CodeSlice(slice, levels, 1, budgets);
        const uint32_t dcBytes = (whole.statistics[kPlaneY].dcBits + 7) / 8;
        ASSERT_LE(slice.planeBytes[kPlaneY], std::max(uint32_t(budget), dcBytes));
        // DC levels are written even when the budget is too small for them, so a plane never gets
        // shorter than this.
        ASSERT_GE(slice.planeBytes[kPlaneY], dcBytes);

        // What was written is the start of the whole plane, and nothing else.
        const std::vector<int32_t> read = ReadPlane(slice, kPlaneY);
        bool cut = false;
        for (uint32_t position = 0; position < 64 * 16; ++position) {
            const uint32_t index = position % 16 * 64 + slice.scan[position / 16];
            // The loop follows the coding order. From the first level that differs, the rest has
            // to be 0; a level that came back later would mean that a code was split or skipped.
            cut |= read[index] != complete[index];
            ASSERT_EQ(read[index], cut ? 0 : complete[index]) << position;
        }
        if (uint32_t(budget) >= dcBytes) { // Cr takes what Cb leaves
            ASSERT_EQ(ReadPlane(slice, kPlaneCr), ReadPlane(whole, kPlaneCr));
        }
    }
}

// The largest level behind the longest run is the longest code there is.
TEST(SliceCoder, BudgetsHoldForTheLongestCode) {
    Levels levels(LevelCount(MakeSlice(3)));
    // It is the last position of 32 blocks, behind 2015 zeros. The run takes 21 bits, the
    // magnitude 26 and the sign 1, so this one level needs 6 bytes.
    levels[31 * 64 + 63] = ToLevel(-8192);
    ProResSliceRecord whole = MakeSlice(3);
    CodeSlice(whole, levels, 1);
    const uint32_t dcBytes = (whole.statistics[kPlaneY].dcBits + 7) / 8;
    ASSERT_GE(whole.planeBytes[kPlaneY], dcBytes + 5);
    for (uint32_t budget = dcBytes; budget <= whole.planeBytes[kPlaneY]; ++budget) {
        ProResSliceRecord slice = MakeSlice(3);
        const int32_t budgets[3] = {int32_t(budget), 99, 99};
        CodeSlice(slice, levels, 1, budgets);
        // With a single AC level there is nothing between the DC levels alone and the whole plane.
        EXPECT_EQ(slice.planeBytes[kPlaneY],
                  budget < whole.planeBytes[kPlaneY] ? dcBytes : whole.planeBytes[kPlaneY]);
    }
}

class LevelCoderForms : public WideKernelForms {};
INSTANTIATE_WIDE_KERNEL_FORMS(LevelCoderForms);

TEST_P(LevelCoderForms, MatchSSE2) {
    // The SSE2 form is the reference; the test parameter decides which wide form stands beside it.
    const ProResEncoder::LevelCoder* const forms[2] = {&ProResEncoder::kLevelCoderSSE2,
                                                       &Select(ProResEncoder::kLevelCoderSSE2,
                                                               ProResEncoder::kLevelCoderAVX2,
                                                               ProResEncoder::kLevelCoderAVX512)};
    std::mt19937 random(5);
    for (int i = 0; i < 1000; ++i) {
        const ProResSliceRecord slice = MakeSlice(random() % 4);
        const Levels levels = OrderSlice(
            slice, RandomLevels(slice, int(random() % 170), 1 << random() % 14, random()));
        // Leaving out up to two levels at the end imitates a plane that was cut to a budget.
        const uint32_t plane = random() % 2, dropped = random() % 3;
        const ProResEncoder::PlaneLevels planeLevels = {
            levels.data() + (plane == kPlaneY ? 0 : 256 << slice.log2Width),
            BlockCount(slice, plane)};

        ProResPlaneStatistics statistics[2] = {};
        std::vector<uint8_t> data[2];
        for (int form = 0; form < 2; ++form) {
            ProResEncoder::NonzeroLevels nonzero;
            forms[form]->gather(planeLevels, nonzero);
            // The count is unsigned, so no more may be dropped than there are.
            const uint32_t count = nonzero.count - std::min(dropped, nonzero.count);
            forms[form]->measure(nonzero, count, statistics[form]);
            data[form].resize(10000);
            ProResBitWriter writer(data[form].data(), 10000);
            // The order matters: codeDc writes the start of the plane and sets dcBits, and write
            // appends the AC codes, whose length measure has already put into acBits.
            forms[form]->codeDc(planeLevels, statistics[form], &writer);
            ASSERT_EQ(writer.BitCount(), statistics[form].dcBits);
            forms[form]->write(nonzero, 0, count, writer);
            ASSERT_EQ(writer.BitCount(), statistics[form].dcBits + statistics[form].acBits);

            ProResPlaneStatistics measured = statistics[form];
            // Without a writer codeDc only measures, and it has to arrive at the same statistics.
            forms[form]->codeDc(planeLevels, measured, nullptr);
            ASSERT_EQ(std::memcmp(&measured, &statistics[form], sizeof measured), 0);
        }
        ASSERT_EQ(std::memcmp(&statistics[0], &statistics[1], sizeof statistics[0]), 0);
        ASSERT_EQ(data[0], data[1]);
    }
}

TEST(BitWriter, KeepsItsLimitAndWhatStandsBehindIt) {
    // A limit of -1 has to act like 0, and the 40 bytes leave room behind the largest limit, 29.
    for (int64_t limit = -1; limit < 30; ++limit) {
        std::vector<uint8_t> data(40, 0xAA);
        ProResBitWriter writer(data.data(), limit);
        int64_t accepted = 0;
        while (writer.Put(0x1FFF, 13))
            ++accepted;
        // A refusal is final. With a limit of 1 the 13 bits do not fit, and a single bit is then
        // refused as well, although there would be room for it.
        EXPECT_FALSE(writer.Put(1, 1));
        // A limit of 5 has 40 bits, which take three codes; their 39 bits close as 5 bytes.
        EXPECT_EQ(accepted, std::max<int64_t>(limit, 0) * 8 / 13);
        const size_t bytes = writer.Close();
        EXPECT_EQ(bytes, size_t(accepted * 13 + 7) / 8);
        // Behind the last code, the rest of its byte is filled with zeros.
        for (size_t bit = 0; bit < bytes * 8; ++bit)
            ASSERT_EQ(data[bit / 8] >> (7 - bit % 8) & 1, int64_t(bit) < accepted * 13);
        ASSERT_TRUE(std::all_of(data.begin() + std::max<int64_t>(limit, 0), data.end(),
                                [](uint8_t byte) { return byte == 0xAA; }));
    }
}

} // namespace
