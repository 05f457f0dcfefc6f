#include "Stream/RestartSplitter.h"
#include "ByteSource.h"
#include "MallocHooks.h"
#include "Stream/StreamReaderCache.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <ostream>
#include <string>

namespace JexJPEG::Impl {
namespace {

// Two bands of two intervals each, as text: "-" where data is missing, "!" behind data cut short.
struct SplitterCase {
    const char* name;
    std::vector<uint8_t> stream;
    int32_t strictCode;
    std::string intervals;
    int rest; // the second byte before the reader, -1 for none

    friend std::ostream& operator<<(std::ostream& out, const SplitterCase& test) {
        return out << test.name;
    }
};

class RestartSplitterTest
    : public testing::TestWithParam<std::tuple<SplitterCase, uint32_t, uint32_t>> {};

int32_t CopyTwoBands(JPEGStreamReader& reader, Recovery& recovery, std::string& text) {
    RestartSplitter splitter(reader, recovery);
    InputBuffer band;
    for (int i = 0; i < 2; ++i) {
        if (const int32_t code = splitter.CopyRestartIntervals(band, 2))
            return code;
        EXPECT_EQ(band.IntervalCount(), 2u);
        for (int j = 0; j < 2; ++j) {
            const InputBuffer::Interval interval = band.OpenNextInterval();
            for (const uint8_t byte : band.Window())
                text += byte == 0xFF ? 'F' : char(byte);
            text += interval == InputBuffer::Interval::Missing     ? "-"
                    : interval == InputBuffer::Interval::Truncated ? "!"
                                                                   : "";
            text += ' ';
        }
    }
    return eJexJPEGErrorNone;
}

TEST_P(RestartSplitterTest, CutsBandsAtTheMarkers) {
    const auto& [test, bufferSize, portion] = GetParam();
    for (const bool strict : {false, true}) {
        ByteSource source = {.bytes = test.stream, .portion = portion};
        const JexJPEGReader record = source.Reader();
        JPEGStreamReaderCache reader(record, bufferSize);
        Recovery recovery(strict, nullptr);
        std::string text;
        const int32_t code = CopyTwoBands(reader, recovery, text);
        EXPECT_EQ(code, strict ? test.strictCode : eJexJPEGErrorNone);
        if (!strict) {
            EXPECT_EQ(text, test.intervals);
            EXPECT_EQ(reader.Ensure(2) ? reader.PeekSecondByte() : -1, test.rest);
        }
    }
}

const SplitterCase kCases[] = {
    {"Plain",
     {'a', 'b', 0xFF, 0xD0, 'c', 0xFF, 0xD1, 'd', 'e', 'f', 0xFF, 0xD2, 'g', 0xFF, 0xD9},
     0,
     "ab c def g ",
     0xD9},
    {"StuffingAndFillBytes",
     {0xFF, 0x00, 'b', 0xFF, 0x00, 0xFF, 0xFF, 0xFF, 0xD0, 'c', 0xFF, 0xD1, 'd', 0xFF, 0xD2, 'g',
      0xFF, 0xD9},
     0,
     "FbF c d g ",
     0xD9},
    {"ForeignMarkerBehindTheLast",
     {'a', 0xFF, 0xD0, 'c', 0xFF, 0xD1, 'd', 0xFF, 0xD2, 'g', 0xFF, 0xD5, 'x'},
     0,
     "a c d g ",
     0xD5},
    {"MarkerOutOfOrder",
     {'a', 0xFF, 0xD0, 'c', 0xFF, 0xD2, 'g', 0xFF, 0xD9},
     eJexJPEGErrorNoScanData,
     "a c - g ",
     0xD9},
    {"MarkerFarAhead",
     {'a', 0xFF, 0xD5, 'c', 0xFF, 0xD9},
     eJexJPEGErrorNoScanData,
     "a - - - ",
     0xFF},
    {"EndMarkerTooEarly",
     {'a', 0xFF, 0xD0, 'c', 0xFF, 0xD9, 'x', 0xFF, 0xD1, 'y'},
     eJexJPEGErrorDataEndsEarly,
     "a c - - ",
     0xD9},
    {"DataEnds", {'a', 0xFF, 0xD0, 'c', 0xFF}, eJexJPEGErrorDataEndsEarly, "a c! - - ", -1},
    {"NoData", {}, eJexJPEGErrorDataEndsEarly, "! - - - ", -1},
};

INSTANTIATE_TEST_SUITE_P(Streams, RestartSplitterTest,
                         testing::Combine(testing::ValuesIn(kCases), testing::Values(2u, 4096u),
                                          testing::Values(1u, 1000u)));

TEST(InputBuffer, KeepsNothingOfAnEarlierBand) {
    InputBuffer band;
    const std::vector<uint8_t> large(10000, 0x55);
    band.Append(large);
    band.EndInterval(InputBuffer::Interval::Complete);
    band.Clear();
    band.Append({{7}});
    band.EndInterval(InputBuffer::Interval::Complete);
    EXPECT_EQ(band.OpenNextInterval(), InputBuffer::Interval::Complete);
    EXPECT_THAT(band.Window(), testing::ElementsAre(7));
    EXPECT_FALSE(band.Ensure(2));
    EXPECT_EQ(band.OpenNextInterval(), InputBuffer::Interval::Missing);
    EXPECT_TRUE(band.Window().empty());
}

} // namespace
} // namespace JexJPEG::Impl
