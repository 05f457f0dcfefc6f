#include "GPUDecoding.h"

#include <Tarvel/FrameCache.h>

#include <latch>
#include <thread>
#include <vector>

using namespace quonmediatypes;
using namespace Wendrix;
using Tarvel::VideoFrameRef;

namespace {

constexpr int64_t kGroup = 48;
constexpr int32_t kStopping = int32_t(0xa00f0007);

TEST_F(GPUDecoding, ServesEightThreadsWithOneDecode) {
    constexpr int kThreads = 8;
    GroupDecoder decoder(device, 0, kGroup);
    std::latch start(kThreads);
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&, thread] {
            start.arrive_and_wait();
            for (int64_t number = thread; number < kGroup; number += kThreads)
                EXPECT_EQ(GetColor(Get(decoder, number)), GetNumberedColor(number));
        });
    threads.clear();
    EXPECT_EQ(decoder.CountDecodes(), 1);
}

// Nothing is cached, so that requests wait for each other, more than are kept for nobody, and often
// for the same picture.
TEST_F(GPUDecoding, DroppedFramesAreMissedByNobody) {
    Tarvel::GetDeviceFrameCache(device)->SetLimit(0);
    ScriptedDecoder decoder(device, [](ScriptedDecoder& self, const auto& request) {
        self.Deliver(request, request->frameNumber, GetNumberedColor(request->frameNumber));
    });
    ASSERT_EQ(decoder.Initialize(), 0);
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int64_t i = 0; i < 2000; ++i) {
                const int64_t number = i % 16;
                const VideoFrameRef frame = Get(decoder, number);
                if (i / 16 % 4 == thread) {
                    EXPECT_EQ(GetColor(frame), GetNumberedColor(number));
                }
            }
        });
}

// The first request is under way, and the others wait behind it.
TEST_F(GPUDecoding, CompletesAllFramesWhenItEnds) {
    DecoderBaseTest decoder(device);
    ASSERT_EQ(decoder.Initialize(), 0);
    std::vector<VideoFrameRef> frames;
    std::jthread ending;
    {
        const Dravik::ScopedExclusiveAccess access(device, "Test");
        for (int64_t i = 0; i < 6; ++i)
            frames.push_back(Get(decoder, 10 * i));
        while (decoder.CountDecodes() == 0)
            std::this_thread::yield();
        ending = std::jthread([&] { decoder.TerminateAndFlush(); });
        while (!decoder.IsExecutorStopping())
            std::this_thread::yield();
    }
    ending.join();
    for (const VideoFrameRef& frame : frames) {
        ASSERT_TRUE(GetEvent(frame)->IsComplete());
        EXPECT_EQ(GetColor(frame), frame == frames[0] ? kRed : kBlue);
    }
}

TEST_F(GPUDecoding, CompletesAllFramesWhenItIsDropped) {
    std::vector<VideoFrameRef> frames;
    {
        GroupDecoder decoder(device, 0, kGroup);
        for (int64_t i = 0; i < kGroup; ++i)
            frames.push_back(Get(decoder, i));
    }
    for (const VideoFrameRef& frame : frames)
        EXPECT_TRUE(GetEvent(frame)->IsComplete());
}

// Every frame that a thread got has its picture or is blue, whenever the end comes.
TEST_F(GPUDecoding, EndsWhileThreadsAsk) {
    for (int turn = 0; turn < 20; ++turn) {
        source = MakeSource({.source = quoncore::utility::Guid::CreateUnique()});
        GroupDecoder decoder(device, 0, kGroup);
        std::vector<std::jthread> threads;
        std::latch started(4);
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&] {
                VideoFrameRef frame;
                int32_t answer = 0;
                for (int64_t i = 0; answer == 0; ++i) {
                    const int64_t number = i % (kGroup + 1); // the last one isn't in the group
                    answer = Decode(decoder, source, frame, {number});
                    if (answer != 0) {
                        EXPECT_EQ(answer, kStopping);
                    } else if (const Color color = GetColor(frame); color != kBlue) {
                        EXPECT_EQ(color, GetNumberedColor(number));
                    }
                    if (i == 0)
                        started.count_down();
                }
            });
        started.wait();
        decoder.TerminateAndFlush();
    }
}

} // namespace
