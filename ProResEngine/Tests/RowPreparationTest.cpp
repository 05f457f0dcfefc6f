/*
 * Checks which source rows go through a strip before they are fetched and which are used in place,
 * for 4:2:2 (2) and 4:4:4 (3). PrepareRows does the work on a small picture, and
 * PreparedPixelFormat has to foretell the format of its result.
 */
#include "Sources/RowPreparation.h"

#include "GuardedPicture.h"
#include "Syntax/PixelFormats.h"

#include <gtest/gtest.h>

using namespace ProResEncoder;

TEST(RowPreparation, PreparesWhatCannotBeFetchedAsItIs) {
    using namespace ProResPixelFormat;
    // The strip has a flag of its own because the format does not tell: for 4:2:2, kY408 keeps its
    // format and still moves to the strip.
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
        // The width is odd, and 320 is the 304 bytes of 19 kR4fl pixels rounded up to a multiple
        // of 16.
        constexpr int32_t width = 19, rowBytes = 320;
        GuardedPicture source(rowBytes, 3, rowBytes, GuardedEnd::Last);
        source.MakeReadOnly();
        const ProResSourceFrame rows = {source.Row(0), rowBytes, test.format, width, 3};
        const ProResSourceFrame prepared = PrepareRows(rows, test.chromaFormat, 1, strip);
        EXPECT_EQ(PreparedPixelFormat(test.format, test.chromaFormat), test.prepared);
        EXPECT_EQ(prepared.pixelFormat, test.prepared);
        EXPECT_EQ(prepared.width, rows.width);
        EXPECT_EQ(prepared.height, rows.height);
        EXPECT_EQ(prepared.pixels, test.usesStrip ? strip.Data() : rows.pixels);
        EXPECT_EQ(prepared.rowBytes % 16, 0);
    }
}
