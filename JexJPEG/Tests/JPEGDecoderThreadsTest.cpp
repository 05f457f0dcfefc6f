// Decoders on several threads at once, each with work on the pool.
#include "ByteSource.h"
#include "DecoderHarness.h"
#include "Pictures.h"
#include "StreamEditing.h"

#include "Decoding/JPEGDecoder.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <iterator>
#include <thread>
#include <vector>

namespace {

class JPEGDecoderThreadsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!HasTool("cjpeg"))
            GTEST_SKIP() << "cjpeg is not installed";
    }
    static Bytes MakeJPEG(const std::string& arguments) {
        return MakeStream("cjpeg " + arguments + " -outfile out.jpg in.ppm", 400, 300);
    }
};

// A host initialises and terminates the library around every frame.
TEST_F(JPEGDecoderThreadsTest, DecodersDoNotDisturbEachOther) {
    constexpr const char* kArguments[] = {"", "-restart 1", "-progressive"};
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < 6; ++i) {
        threads.emplace_back([stream = MakeJPEG(kArguments[i % 3]), i] {
            DecodeSettings settings;
            settings.colorType = eJexJPEGColorARGB;
            if (i >= 3)
                settings.options = {2, 2, 0, 0, nullptr};
            const DecodedImage expected = Decode(stream, settings);
            EXPECT_EQ(expected.result, 0);
            for (int turn = 0; turn < 5; ++turn)
                EXPECT_EQ(Decode(stream, settings), expected);
        });
    }
    for (std::thread& thread : threads)
        thread.join();
}

// Of several bands that fail, the answer names the topmost one's fault; nothing is still at work
// when it comes.
TEST_F(JPEGDecoderThreadsTest, ADamagedBandAlwaysGivesTheSameAnswer) {
    Bytes stream = MakeJPEG("-restart 1 -sample 1x1 -quality 95");
    for (size_t i = stream.size() / 3; i < stream.size(); i += 997)
        stream[i] = 0xA9;
    const int32_t expected = Decode(stream, {.schedulerKind = 3}).result;
    ASSERT_LT(expected, 0);
    for (int turn = 0; turn < 20; ++turn)
        EXPECT_EQ(Decode(stream, {}).result, expected);
}

// Bands are larger with fewer threads, and may hold several faults.
TEST_F(JPEGDecoderThreadsTest, TheFirstFaultIsTheAnswerWithAnyNumberOfThreads) {
    Bytes stream = MakeJPEG("-restart 1 -sample 1x1 -quality 95");
    stream[FindMarker(stream, 0xD2) + 1] = 0xD5;
    Erase(stream, FindMarker(stream, 0xD0) + 12, FindMarker(stream, 0xD1));
    for (const uint32_t threadCount : {1, 2, 8}) {
        EXPECT_EQ(Decode(stream, {.threadCount = threadCount}).result, eJexJPEGErrorDataEndsEarly);
    }
}

ptrdiff_t CountThreads() {
    return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

// Threads that were joined may be listed a moment longer.
bool ThreadsGoBackTo(ptrdiff_t count) {
    for (int turn = 0; turn < 1000 && CountThreads() > count; ++turn)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return CountThreads() <= count;
}

// Nothing of the library may still run when a host unloads it.
TEST_F(JPEGDecoderThreadsTest, ThreadsEndWithTheSessionAndComeBack) {
    const Bytes stream = MakeJPEG("");
    const DecodedImage expected = Decode(stream, {});
    JexThreading::DestroyThreadPool();
    const ptrdiff_t before = CountThreads(); // with those that a sanitizer starts beside the first
    for (int session = 0; session < 2; ++session) {
        EXPECT_EQ(Decode(stream, {}), expected);
        EXPECT_GT(CountThreads(), before);
        JexThreading::DestroyThreadPool();
        EXPECT_TRUE(ThreadsGoBackTo(before));
    }
}

class BlockCounter final : public JexJPEG::Impl::DecodeContentHandler {
public:
    void OnBlockDecoded(const int16_t*, uint8_t component) override { ++mBlocks[component]; }
    uint32_t Blocks(uint32_t component) const { return mBlocks[component]; }

private:
    uint32_t mBlocks[4] = {}; // without a lock: calls come one at a time
};

TEST_F(JPEGDecoderThreadsTest, TheContentHandlerHearsOneBlockAtATime) {
    const CountingMemory memory;
    ByteSource source = {MakeJPEG("-restart 1")};
    BlockCounter counter;
    {
        JexJPEG::Impl::JPEGDecoder decoder(source.Reader(), {1, 1, 0, 0, nullptr}, true, nullptr,
                                           true);
        JexJPEGDecodeOptions options = decoder.GetOptions();
        JexJPEG::MakeTaskScheduler(&options.taskScheduler, 0);
        decoder.SetOptions(options);
        decoder.SetContentHandler(&counter);
        decoder.DecodeWithoutOutput();
    }
    EXPECT_EQ(counter.Blocks(0), 50u * 38);
    EXPECT_EQ(counter.Blocks(1), 25u * 19);
    EXPECT_EQ(counter.Blocks(2), 25u * 19);
}

} // namespace
