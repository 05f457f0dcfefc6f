// The row driver believes nothing that may come from a stream.
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"
#include "Syntax/Quantisation.h"
#include "Syntax/ScanTables.h"

#include <gtest/gtest.h>
#include <vector>

using namespace ProResDecoder;
using namespace ProResPixelFormat;

namespace {

// All coefficients of an empty part are 0. Luma and Cb are empty here, Cr has two DC codes for 0.
constexpr uint8_t kGreySlice[] = {6 << 3, 1, 0, 0, 0, 0, 0b1000'0010, 0};

// The row has two slices with one macroblock each and is 24 pixels wide, so the second macroblock
// reaches 8 pixels past the right edge. The constructor sets up a row that decodes without error;
// a test then changes a value or two and calls Decode. Both slices point to the fixture's own
// picture, so a change there reaches both of them.
class RowDecoder : public testing::Test {
public:
    RowDecoder() {
        InitializeContext(&mContext);
        Choose(kV216);
        picture.dstStride = 4 * kWidth;
        picture.width = kWidth;
        picture.blocksPerMacroblock = 8;
        picture.scan = ProResCodec::kProgressiveScan;
        picture.scanLength = 64;
        picture.inverseTransform = SelectInverseTransform(0, 0);
        picture.outputBits = 13;
        picture.matrix = 1;
        picture.lumaMatrix = picture.chromaMatrix = ProResCodec::kDefaultMatrix;
        for (SliceJob& slice : slices)
            slice = {.data = kGreySlice,
                     .available = sizeof(kGreySlice),
                     .sliceSize = sizeof(kGreySlice),
                     .macroblockCount = 1,
                     .rows = 16,
                     .picture = &picture};
        // The last value, 9, is neither 0 nor 1, so a test can tell whether Decode has written
        // allOpaque.
        row = {slices, 2, 2, pixels.data(), 9};
    }
    ~RowDecoder() override { ReleaseContext(&mContext); }

    // The row leads to the picture but not to output, so a new format reaches Decode only by way
    // of picture.pixelStore.
    void Choose(uint32_t pixelFormat) {
        output.pixelFormat = pixelFormat;
        SelectPixelStore(&picture.pixelStore, &output, ProResCodec::kChroma422, 0, 0, 0);
    }
    Result Decode() { return DecodeMacroblockRow(&mContext, &row); }

    static constexpr int32_t kWidth = 24;
    OutputDescription output = {};
    PictureContext picture = {};
    SliceJob slices[2];
    // This is twice the 96 * 16 bytes that the kV216 rows take, filled with a value that shows
    // whether the first pixel was written.
    std::vector<uint8_t> pixels = std::vector<uint8_t>(8 * kWidth * 16, 0x5A);
    MacroblockRow row;

private:
    DecoderContext mContext;
};

TEST_F(RowDecoder, DecodesWhatItIsGiven) {
    EXPECT_EQ(Decode(), kSuccess);
    EXPECT_EQ(row.allOpaque, 1);
    // Coefficients of 0 give mid grey: chroma and luma are both 0x8000, stored low byte first as
    // 0, 128.
    EXPECT_EQ(std::vector<uint8_t>(&pixels[0], &pixels[4]), (std::vector<uint8_t>{0, 128, 0, 128}));
}

TEST_F(RowDecoder, LeavesAllAsItIsForNoRows) {
    slices[0].rows = slices[1].rows = 0;
    EXPECT_EQ(Decode(), kSuccess);
    EXPECT_EQ(row.allOpaque, 9);
    EXPECT_EQ(pixels[0], 0x5A);
}

TEST_F(RowDecoder, RefusesNumbersThatCanNotBe) {
    const struct {
        const char* name;
        void (*change)(RowDecoder& test);
    } cases[] = {
        {"no slices", [](RowDecoder& t) { t.row.sliceCount = 0; }},
        {"three macroblocks", [](RowDecoder& t) { t.slices[0].macroblockCount = 3; }},
        {"no macroblocks", [](RowDecoder& t) { t.slices[1].macroblockCount = 0; }},
        {"sixteen macroblocks", [](RowDecoder& t) { t.slices[0].macroblockCount = 16; }},
        {"more than the row", [](RowDecoder& t) { t.slices[1].macroblockCount = 2; }},
        {"wider than the row", [](RowDecoder& t) { t.picture.width = 33; }},
        {"17 rows", [](RowDecoder& t) { t.slices[0].rows = t.slices[1].rows = 17; }},
        {"negative rows", [](RowDecoder& t) { t.slices[0].rows = t.slices[1].rows = -1; }},
        {"different rows", [](RowDecoder& t) { t.slices[1].rows = 15; }},
        {"too many rows for the size", [](RowDecoder& t) { t.picture.vReduction = 1; }},
        {"no store", [](RowDecoder& t) { t.Choose(kL302); }},
        {"no scan", [](RowDecoder& t) { t.picture.scan = nullptr; }},
        {"no transform", [](RowDecoder& t) { t.picture.inverseTransform = nullptr; }},
        {"nine blocks", [](RowDecoder& t) { t.picture.blocksPerMacroblock = 9; }},
        {"blocks of another chroma format",
         [](RowDecoder& t) { t.picture.blocksPerMacroblock = 12; }},
        {"part of a row that is converted whole",
         [](RowDecoder& t) {
             // One slice of one macroblock covers just half of the row's two macroblocks.
             t.Choose(kArgb8);
             t.row.sliceCount = 1;
         }},
        {"alpha without a decoder", [](RowDecoder& t) { t.picture.pixelStore.alpha = 1; }},
        {"v210 from the bottom",
         [](RowDecoder& t) {
             // 24 pixels of v210 are 4 groups of 16 bytes, so 64 is long enough and only the sign
             // is left to refuse.
             t.Choose(kV210);
             t.picture.dstStride = -64;
         }},
        {"v210 into short rows",
         [](RowDecoder& t) {
             t.Choose(kV210);
             t.picture.dstStride = 63;
         }},
    };
    // The good state is put back after each case, so the changes do not add up. The slices'
    // pointer stays valid because the picture is assigned to, not replaced.
    const PictureContext goodPicture = picture;
    const std::vector<SliceJob> goodSlices(slices, slices + 2);
    const MacroblockRow goodRow = row;
    for (const auto& c : cases) {
        c.change(*this);
        EXPECT_EQ(Decode(), kBadArgument) << c.name;
        // A refusal has to come before the first pixel is stored.
        EXPECT_EQ(pixels[0], 0x5A) << c.name;
        picture = goodPicture;
        std::copy(goodSlices.begin(), goodSlices.end(), slices);
        row = goodRow;
        // No new call of Choose is needed, since the matching store came back with the picture.
        output.pixelFormat = kV216;
    }
    EXPECT_EQ(Decode(), kSuccess);
}

TEST_F(RowDecoder, ReportsDataThatEndEarly) {
    // Five bytes do not even hold the 6 bytes of the slice header, although sliceSize still says
    // 8.
    slices[1].available = 5;
    EXPECT_EQ(Decode(), kDamagedData);
}

} // namespace
