/*
 * Pins down two pieces of syntax shared by index: the mapping between quantiser indices and
 * scales, and the scan tables for reduced block sizes. Both are compared with values written out
 * here.
 */
#include "Syntax/Codebooks.h"
#include "Syntax/Quantisation.h"
#include "Syntax/ScanTables.h"

#include <gtest/gtest.h>

using namespace ProResCodec;

TEST(Syntax, QuantiserIndexStandsForTheNearestScale) {
    struct {
        // Up to 128 index and scale are equal, then each index adds 4: 224 stands for 128 + 96 * 4
        // = 512.
        int32_t index, scale;
    } const cases[] = {{1, 1}, {128, 128}, {129, 132}, {224, 512}};
    for (const auto& c : cases) {
        EXPECT_EQ(ScaleFromQuantiser(c.index), c.scale);
        EXPECT_EQ(QuantiserFromScale(c.scale), c.index);
    }
    // 130 lies halfway between the scales 128 and 132, and the tie goes to the higher index.
    EXPECT_EQ(QuantiserFromScale(130), 129);
}

TEST(Syntax, ReducedScansAreRenumberedStartsOfTheFullScan) {
    const uint8_t progressive4x4[] = {0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15};
    // Positions count along rows of 4, not 8: the second entry, 4, is row 1, column 0, which a
    // block 8 wide would number 8.
    const uint8_t interlaced4x8[] = {0,  4,  1,  5,  8,  12, 9,  13, 2,  6,  3,
                                     7,  10, 14, 11, 15, 16, 20, 17, 18, 21, 24,
                                     28, 25, 22, 19, 23, 26, 29, 30, 27, 31};
    const ScanTable progressive = SelectScanTable(0, 1), interlaced = SelectScanTable(2, 1);
    EXPECT_TRUE(std::equal(progressive4x4, progressive4x4 + 16, progressive.positions));
    EXPECT_TRUE(std::equal(interlaced4x8, interlaced4x8 + 32, interlaced.positions));
    EXPECT_EQ(SelectScanTable(3, 0).positions, nullptr);
}
