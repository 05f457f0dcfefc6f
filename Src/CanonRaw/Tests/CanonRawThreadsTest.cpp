#include "Recording.h"

#include <Calls/Calls.h>
#include <quoncore/debug.h>

#include <atomic>
#include <cstdlib>
#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace std::chrono_literals;

namespace {

class CanonRawThreads : public CanonRawTest {
protected:
    ~CanonRawThreads() override {
        quoncore::debug::DebugDatabase::Instance().ClearEntry(
            "CanonRaw.OutstandingDecodeRequestsAllowed");
    }

    static void SetLimit(const char* limit) {
        quoncore::debug::DebugDatabase::Instance().SetEntry(
            "CanonRaw.OutstandingDecodeRequestsAllowed", limit);
    }

    static void WaitFor(DecodeProcessRefPool& pool, int32_t waiting) {
        while (pool.GetCounts().waiting != waiting)
            std::this_thread::yield();
    }
};

using Counts = DecodeProcessRefPool::Counts;

} // namespace

TEST_F(CanonRawThreads, EightDecodesWhileTheLimitChanges) {
    const Recording recording(160, 120);
    for (const auto& renderer : {quoncore::utility::Guid(), kRenderer_CUDA}) {
        const Card card(renderer);
        SetLimit("2");
        ASSERT_EQ(Begin(renderer), CodecErrorType::None);
        const Picture right(kPixelFormat_Xrgb, 160, 120);
        ASSERT_EQ(Decode(recording, right), CodecErrorType::None);
        std::vector<std::jthread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&, i] {
                for (int round = 0; round < 8; ++round) {
                    SetLimit(std::array{"2", "0", "1", "5"}[(i + round) % 4]);
                    const Picture picture(kPixelFormat_Xrgb, 160, 120);
                    KPixHand pixels = picture.Handle();
                    EXPECT_EQ(mDecompressor->DecompressPixels(
                                  recording.frame.data(), recording.frame.size(), 160, 120,
                                  kPixelFormat_Xrgb, pixels, recording.FrameSettings()),
                              CodecErrorType::None);
                    EXPECT_EQ(picture.Contents(), right.Contents());
                }
            });
        threads.clear();
        Counts counts = mRuntime->Pool().GetCounts();
        EXPECT_GE(counts.freeReferences, 2);
        counts.freeReferences = 0;
        EXPECT_EQ(counts, Counts());
        End();
    }
}

TEST_F(CanonRawThreads, TheFirstToComeIsTheFirstToDecode) {
    ASSERT_EQ(Begin(), CodecErrorType::None);
    DecodeProcessRefPool pool;
    ASSERT_TRUE(pool.CreateProcessRefs());
    std::optional<DecodeSlot> first(pool), second(pool);
    EXPECT_NE(first->Reference(), second->Reference());
    std::mutex mutex;
    std::vector<int> order;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&, i] {
            const DecodeSlot slot(pool);
            EXPECT_TRUE(slot.IsAdmitted() && slot.Reference());
            const std::scoped_lock lock(mutex);
            order.push_back(i);
        });
        WaitFor(pool, i + 1);
    }
    EXPECT_EQ(pool.GetCounts(), (Counts{2, 0, 3, 0}));
    first.reset(); // one at a time from here on
    threads.clear();
    EXPECT_EQ(order, (std::vector{0, 1, 2}));
    second.reset();
    EXPECT_EQ(pool.GetCounts(), (Counts{0, 0, 0, 2}));
}

TEST_F(CanonRawThreads, AWaitInVainLeavesNothingBehind) {
    ASSERT_EQ(Begin(), CodecErrorType::None);
    DecodeProcessRefPool pool(20ms);
    ASSERT_TRUE(pool.CreateProcessRefs());
    {
        const DecodeSlot first(pool), second(pool), third(pool);
        EXPECT_FALSE(third.IsAdmitted());
        EXPECT_EQ(pool.GetCounts(), (Counts{2, 0, 0, 0}));
        SetLimit("0");
        const DecodeSlot ungated(pool);
        EXPECT_TRUE(ungated.IsAdmitted());
        EXPECT_NE(ungated.Reference(), nullptr) << "a new one";
        EXPECT_EQ(pool.GetCounts(), (Counts{2, 1, 0, 0}));
        SetLimit("2");
    }
    EXPECT_EQ(pool.GetCounts(), (Counts{0, 0, 0, 3}));
}

TEST_F(CanonRawThreads, AHostMayEndWhileTheyDecode) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [this] {
        static const auto& recording = *new Recording(640, 360);
        static std::atomic<int> frames{0};
        mDecompressor = std::make_shared<CanonRawDecompressor>(); // with the process's own runtime
        BeginAgain({});
        mDecompressor->SetSharedContext(recording.SharedContext());
        for (int i = 0; i < 2; ++i)
            std::thread([this] {
                const Picture picture(kPixelFormat_Xrgb, 640, 360);
                KPixHand pixels = picture.Handle();
                while (mDecompressor->DecompressPixels(
                           recording.frame.data(), recording.frame.size(), 640, 360,
                           kPixelFormat_Xrgb, pixels,
                           recording.FrameSettings()) == CodecErrorType::None)
                    ++frames;
            }).detach();
        while (frames < 10)
            std::this_thread::yield();
        std::exit(0);
    };
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}
