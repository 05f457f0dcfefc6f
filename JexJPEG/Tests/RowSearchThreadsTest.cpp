// Scans without restart markers that several threads decode at once.
#include "ByteSource.h"
#include "DecoderHarness.h"
#include "Pictures.h"
#include "StreamEditing.h"

#include "Decoding/RowSearch.h"
#include "Entropy/SequentialBlocks.h"
#include "Parsing/MarkerParser.h"
#include "Stream/RestartSplitter.h"
#include "Stream/StreamReaderCache.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

using namespace JexJPEG::Impl;

namespace {

constexpr uint32_t kWidth = 1000, kHeight = 700; // large enough to be searched

Bytes MakeJPEG(const std::string& arguments) {
    return MakeStream("cjpeg " + arguments + " -outfile out.jpg in.ppm", kWidth, kHeight);
}

class RowSearchThreadsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!HasTool("cjpeg"))
            GTEST_SKIP() << "cjpeg is not installed";
    }
};

// A stream's only scan, ready to be searched.
struct OpenScan {
    explicit OpenScan(Bytes bytes) : source{std::move(bytes)} {
        MarkerParser(reader, recovery, stream).ReadMarkers();
        EXPECT_EQ(RestartSplitter(reader, recovery).CopyRestartIntervals(data, 1), 0);
        data.OpenNextInterval();
    }

    std::vector<McuStart> FindRows(uint32_t schedulerKind) {
        JexJPEGTaskScheduler functions;
        JexJPEG::MakeTaskScheduler(&functions, schedulerKind);
        TaskScheduler scheduler(functions);
        if (!CanSearchRows(context))
            return {};
        return FindRowStarts(context, data, 4, scheduler);
    }

    ByteSource source;
    JexJPEGReader record = source.Reader();
    JPEGStreamReaderCache reader{record};
    Recovery recovery{true, nullptr};
    ParsedStream stream;
    ScanContext context{stream.frame, stream.scan, stream.huffmanTables, 0, recovery};
    InputBuffer data;
};

// Each row that the block decoder reads from its beginning ends where the next one begins.
TEST_F(RowSearchThreadsTest, RowsFollowEachOther) {
    const CountingMemory memory;
    for (const char* arguments :
         {"", "-sample 1x1 -quality 95", "-sample 2x1 -optimize", "-sample 4x2 -quality 90",
          "-grayscale -quality 90", "-quality 100"}) {
        SCOPED_TRACE(arguments);
        OpenScan scan(MakeJPEG(arguments));
        const std::vector<McuStart> rows = scan.FindRows(0);
        ASSERT_EQ(rows.size(), scan.context.McuRows());
        EXPECT_EQ(rows[0].bit, 0u);
        const uint32_t mcusPerRow = scan.context.McusPerRow();
        std::vector<int16_t> blocks(size_t{mcusPerRow} * 16 * 64);
        const BlockRun run = {blocks.data(), nullptr};
        const BlockRun runs[] = {run, run, run, run};
        InputBuffer view;
        EntropyState state;
        for (size_t row = 0; row + 1 < rows.size(); ++row) {
            StartAt(rows[row], 2 * mcusPerRow, scan.data, view, state);
            ASSERT_TRUE(DecodeMCUs({runs, scan.stream.scan.componentCount}, mcusPerRow,
                                   scan.context, state));
            const auto bytes = view.Window().data() - scan.data.Window().data();
            EXPECT_EQ(uint64_t(8 * bytes - state.bitsHeld), rows[row + 1].bit);
            EXPECT_TRUE(std::ranges::equal(state.predictions, rows[row + 1].predictions));
        }
    }
}

TEST_F(RowSearchThreadsTest, GivesUpWhereNothingIsGained) {
    const CountingMemory memory;
    const Bytes stream = MakeJPEG("-quality 95");
    EXPECT_FALSE(OpenScan(stream).FindRows(0).empty());
    EXPECT_TRUE(OpenScan(stream).FindRows(3).empty()); // there are no threads
    EXPECT_TRUE(OpenScan(Bytes(stream.begin(), stream.end() - 20000)).FindRows(0).empty());
    EXPECT_TRUE(OpenScan(MakeJPEG("-quality 1")).FindRows(0).empty()); // short
    // Its components share their tables, so that a shifted MCU looks like any other.
    EXPECT_TRUE(OpenScan(MakeJPEG("-rgb -quality 95")).FindRows(0).empty());

    Bytes grey = MakeJPEG("-grayscale -quality 95");
    OpenScan scan(grey);
    CountingMemory::FailFrom(1);
    EXPECT_TRUE(scan.FindRows(0).empty());
    CountingMemory::FailFrom(0);
    EXPECT_FALSE(scan.FindRows(0).empty());
    Bytes longer = grey; // by far more MCUs than the image has
    Insert(longer, FindMarker(longer, kEOI), Bytes(1 << 20));
    EXPECT_TRUE(OpenScan(longer).FindRows(0).empty());
    grey[FindMarker(grey, kSOS) + 6] = 0x33; // tables that nobody defined
    EXPECT_TRUE(OpenScan(grey).FindRows(0).empty());
}

TEST_F(RowSearchThreadsTest, DataThatNoPixelNeedsTakesNoMemory) {
    for (const auto& [arguments, marker] : {std::pair("", kEOI), std::pair("-restart 1", kRST0)}) {
        SCOPED_TRACE(arguments);
        Bytes stream = MakeJPEG(arguments);
        const DecodedImage expected = Decode(stream);
        Insert(stream, FindMarker(stream, marker), Bytes(32 << 20));
        CountingMemory::LimitTo(16 << 20);
        EXPECT_EQ(Decode(stream), expected);
        CountingMemory::LimitTo(0);
    }
}

class WarningCounter {
public:
    const JexJPEGWarningHandler* Get() const { return &mHandler; }
    std::vector<int32_t> codes;

private:
    JexJPEGWarningHandler mHandler = {this, [](void* context, int32_t code) {
                                          static_cast<WarningCounter*>(context)->codes.push_back(
                                              code);
                                          return true;
                                      }};
};

TEST_F(RowSearchThreadsTest, DamageCostsTheSameWithAnyNumberOfThreads) {
    std::minstd_rand random(1);
    const Bytes whole = MakeJPEG("-quality 92");
    for (int round = 0; round < 12; ++round) {
        SCOPED_TRACE(round);
        Bytes stream = whole;
        if (round % 3 == 1)
            stream.resize(stream.size() - random() % (round * 1000));
        for (int i = 0; i < round % 3; ++i)
            stream[1000 + random() % (stream.size() - 1000)] = uint8_t(random());
        WarningCounter heard[2];
        DecodeSettings settings = {.colorType = eJexJPEGColorARGB};
        settings.tolerant = round % 4 != 0;
        settings.upsampling = round % 5 == 0 ? 211 : 0;
        settings.warningHandler = heard[0].Get();
        const DecodedImage image = Decode(stream, settings);
        settings.schedulerKind = 3;
        settings.warningHandler = heard[1].Get();
        const DecodedImage expected = Decode(stream, settings);
        EXPECT_EQ(image.result, expected.result);
        if (expected.result == 0) {
            EXPECT_EQ(image, expected);
        }
        EXPECT_EQ(heard[0].codes, heard[1].codes);
    }
}

} // namespace
