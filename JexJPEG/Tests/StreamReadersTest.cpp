/*
 * Runs the same expectations against the unbuffered and the buffering JPEG reader, over a source
 * in memory that delivers its bytes in portions. Open builds source and reader from the test
 * parameter, and Ramp supplies bytes whose value tells their position. The tests cover mixed ways
 * of reading, the end of the source, a source that fails midway, and requests larger than the
 * buffer. The last suite uses the same fixture under another name, to run with one buffer size
 * only.
 */
#include "ByteSource.h"
#include "Core/Exceptions.h"
#include "MallocHooks.h"
#include "Stream/StreamReaderCache.h"

#include <gtest/gtest.h>
#include <numeric>

namespace JexJPEG::Impl {
namespace {

// The byte at index i is uint8_t(i + 1), so values wrap to 0 behind 255 and repeat every 256
// bytes.
std::vector<uint8_t> Ramp(size_t count) {
    std::vector<uint8_t> bytes(count);
    std::iota(bytes.begin(), bytes.end(), uint8_t{1});
    return bytes;
}

// Catches the library's own Exception only; anything else escapes and fails the test.
template<class Action>
int32_t CodeOf(Action action) {
    try {
        action();
        return eJexJPEGErrorNone;
    } catch (const Exception& exception) {
        return exception.Code();
    }
}

// Buffer size 0 stands for the unbuffered reader.
class StreamReaders : public testing::TestWithParam<std::tuple<uint32_t, uint32_t>> {
protected:
    JPEGStreamReader& Open(std::vector<uint8_t> bytes) {
        const auto [bufferSize, portion] = GetParam();
        mSource.bytes = std::move(bytes);
        mSource.portion = portion;
        mRecord = mSource.Reader();
        if (bufferSize == 0)
            mReader = std::make_unique<JPEGStreamReader>(mRecord);
        else
            mReader = std::make_unique<JPEGStreamReaderCache>(mRecord, bufferSize);
        return *mReader;
    }

    ByteSource mSource;

private:
    JexJPEGReader mRecord;
    // Declared last, so that it is destroyed before the record and the source that it was made
    // from.
    std::unique_ptr<JPEGStreamReader> mReader;
};

TEST_P(StreamReaders, KeepTheOrderAcrossAllWaysOfReading) {
    JPEGStreamReader& reader = Open(Ramp(40));
    EXPECT_EQ(reader.PeekSecondByte(), 2);
    EXPECT_EQ(reader.ReadByte(), 1);
    uint8_t bytes[9];
    reader.Read(bytes, 9); // begins with what was looked at already
    EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + 9),
              (std::vector<uint8_t>{2, 3, 4, 5, 6, 7, 8, 9, 10}));
    reader.Skip(4);
    // The bytes 11 to 14 were skipped; 15 and 16 follow, high byte first: 0x0F10.
    EXPECT_EQ(reader.ReadU16(), 0x0F10);
    EXPECT_EQ(reader.ReadByte(), 17);
    reader.DropTwoBytes();
    reader.DropByte();
    EXPECT_EQ(reader.ReadByte(), 21);
    EXPECT_TRUE(reader.Ensure(2));
}

TEST_P(StreamReaders, EndWhereTheSourceEnds) {
    for (const bool saysEndWithSuccess : {false, true}) {
        JPEGStreamReader& reader = Open(Ramp(3));
        mSource.saysEndWithSuccess = saysEndWithSuccess;
        // Open replaces the bytes but leaves the position where the pass before ended.
        mSource.position = 0;
        reader.DropTwoBytes();
        EXPECT_TRUE(reader.Ensure(1));
        EXPECT_FALSE(reader.Ensure(2));
        EXPECT_EQ(reader.BytesAvailable(), 1u);
        EXPECT_EQ(CodeOf([&] { reader.ReadU16(); }), eJexJPEGErrorReadFailed);
        // The failed ReadU16 must not have consumed the one byte that was left.
        EXPECT_EQ(reader.ReadByte(), 3);
        EXPECT_EQ(reader.BytesAvailable(), 0u);
        uint8_t byte;
        EXPECT_EQ(CodeOf([&] { reader.Read(&byte, 1); }), eJexJPEGErrorReadFailed);
        EXPECT_EQ(CodeOf([&] { reader.Skip(1); }), eJexJPEGErrorSkipFailed);
    }
}

TEST_P(StreamReaders, StopAskingAFailedSource) {
    mSource.failAt = 1;
    JPEGStreamReader& reader = Open(Ramp(6000));
    uint32_t count = 0;
    while (reader.Ensure(1)) {
        reader.DropByte();
        ++count;
    }
    // Whatever arrived before the failure can still be read. The largest portion, 1000 bytes, is
    // far below 6000, so the second read, the one that fails, is always needed.
    EXPECT_EQ(count, mSource.position);
    EXPECT_LT(count, 6000u);
    EXPECT_EQ(mSource.reads, 2u);
}

INSTANTIATE_TEST_SUITE_P(BufferAndPortion, StreamReaders,
                         testing::Combine(testing::Values(0u, 1u, 16u, 4096u),
                                          testing::Values(1u, 3u, 1000u)));

using StreamReaderCache = StreamReaders;

TEST_P(StreamReaderCache, GrowsToWhatIsAskedFor) {
    JPEGStreamReader& reader = Open(Ramp(7000));
    reader.Skip(10);
    ASSERT_TRUE(reader.Ensure(5000));
    EXPECT_GE(reader.BytesAvailable(), 5000u);
    // Ten bytes were skipped, so this is index 5009 of the ramp: 5010 modulo 256, or 146.
    EXPECT_EQ(reader.Window()[4999], uint8_t(5010));
    // Only 6990 bytes are left behind the ten skipped ones. The failed request must keep them
    // readable, as the last line checks.
    EXPECT_FALSE(reader.Ensure(7000));
    const uint32_t reads = mSource.reads;
    EXPECT_FALSE(reader.Ensure(7000)); // without asking again
    EXPECT_EQ(mSource.reads, reads);
    EXPECT_EQ(reader.ReadByte(), 11);
}

TEST_P(StreamReaderCache, RefusesASizeThatNoBufferCanHave) {
    JPEGStreamReader& reader = Open(Ramp(100));
    EXPECT_EQ(CodeOf([&] { reader.Ensure(UINT32_MAX); }), eJexJPEGErrorForeignException);
    EXPECT_EQ(reader.ReadByte(), 1);
}

INSTANTIATE_TEST_SUITE_P(BufferAndPortion, StreamReaderCache,
                         testing::Values(std::tuple(4096u, 1000u)));

} // namespace
} // namespace JexJPEG::Impl
