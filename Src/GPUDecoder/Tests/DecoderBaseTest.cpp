#include "FailureTraces.h"
#include "GPUDecoding.h"

#include <quoncore/exceptions.h>
#include <Tarvel/FrameCache.h>

#include <boost/rational.hpp>

#include <gmock/gmock.h>

#include <stdexcept>
#include <thread>
#include <vector>

using namespace quonmediatypes;
using namespace Wendrix;
using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

namespace {

constexpr int32_t kFailed = int32_t(0xa00f0001), kNoMemory = int32_t(0xa00f0006),
                  kStopping = int32_t(0xa00f0007);
constexpr int64_t kGroup = 48;

TEST_F(GPUDecoding, SharesAFrameOnItsWayAndCachesItsNeighbours) {
    DecoderBaseTest decoder(device);
    ASSERT_EQ(decoder.Initialize(), 0);
    VideoFrameRef first;
    {
        const Dravik::ScopedExclusiveAccess access(device, "Test"); // nothing is decoded meanwhile
        first = Get(decoder, 7);
        EXPECT_EQ(Get(decoder, 7), first);
        EXPECT_FALSE(GetEvent(first)->IsComplete());
    }
    EXPECT_EQ(GetColor(first), kRed);

    decoder.TerminateAndFlush(); // all neighbours are there
    DecoderBaseTest other(device);
    ASSERT_EQ(other.Initialize(), 0);
    const VideoFrameRef next = Get(other, 8);
    EXPECT_EQ(GetColor(next), kGreen);
    EXPECT_EQ(Get(other, 8), next);
    EXPECT_EQ(GetColor(Get(other, 10)), kGreen);
    EXPECT_EQ(decoder.CountDecodes(), 1);
    EXPECT_EQ(other.CountDecodes(), 0);
    EXPECT_EQ(GetColor(Get(other, 11)), kRed);
    EXPECT_EQ(other.CountDecodes(), 1);
}

// Who has scrubbed on doesn't wait for the groups in between. Who asks ahead for later finds the
// others of the group.
TEST_F(GPUDecoding, DecodesLastWhatNobodyWaitsFor) {
    std::vector<int64_t> order;
    ScriptedDecoder decoder(device, [&](ScriptedDecoder& self, const auto& request) {
        order.push_back(request->frameNumber);
        for (const int64_t number : {request->frameNumber, request->frameNumber + 1})
            self.Deliver(request, number, GetNumberedColor(number));
    });
    ASSERT_EQ(decoder.Initialize(), 0);
    VideoFrameRef first, again, kept;
    std::shared_ptr<Dravik::Event> event;
    {
        const Dravik::ScopedExclusiveAccess access(device, "Test"); // the first one takes its time
        first = Get(decoder, 0);
        for (int64_t i = 1; i < 7; ++i)
            Get(decoder, 10 * i);
        kept = Get(decoder, 70);
        again = Get(decoder, 50);
        event = GetEvent(Get(decoder, 80));
    }
    event->Wait();
    EXPECT_EQ(GetColor(kept), GetNumberedColor(70));
    EXPECT_EQ(GetColor(again), GetNumberedColor(50));
    while (decoder.CountDecodes() < 8)
        std::this_thread::yield();
    EXPECT_EQ(GetColor(Get(decoder, 61)), GetNumberedColor(61));
    EXPECT_EQ(order, (std::vector<int64_t>{0, 50, 70, 80, 20, 30, 40, 60})); // 10 is too old
    EXPECT_EQ(GetColor(Get(decoder, 10)), GetNumberedColor(10));
}

TEST_F(GPUDecoding, RoundsThePosition) {
    DecoderBaseTest decoder(device);
    ASSERT_EQ(decoder.Initialize(), 0);
    const Dravik::ScopedExclusiveAccess access(device, "Test");
    struct Case {
        int64_t numerator, denominator, number;
    };
    for (const Case& c : {Case{5, 2, 3}, Case{4, 3, 1}, Case{-5, 2, -2}, Case{5, -2, -2},
                          Case{10, 4, 3}, Case{INT64_MAX, 2, INT64_MAX / 2 + 1},
                          Case{INT64_MIN, -1, INT64_MAX}, Case{5, INT64_MIN, 0}})
        EXPECT_EQ(Get(decoder, {c.numerator, c.denominator}), Get(decoder, c.number))
            << c.numerator << '/' << c.denominator;
    VideoFrameRef frame;
    EXPECT_THROW(Decode(decoder, source, frame, {1, 0}), boost::bad_rational);
}

TEST_F(GPUDecoding, FramesOfAnotherFormAreOthers) {
    DecoderBaseTest decoder(device);
    ASSERT_EQ(decoder.Initialize(), 0);
    std::vector<VideoFrameRef> frames;
    for (const Wanted& wanted :
         {Wanted{}, Wanted{.width = 2}, Wanted{.height = 2}, Wanted{.ratio = {4, 3}},
          Wanted{.fieldType = FieldType::UpperFirst}, Wanted{.origin = {1, 0}}}) {
        const VideoFrameRef frame = Get(decoder, wanted);
        EXPECT_EQ(frame->GetBounds(), (Rect{0, 0, wanted.width, wanted.height}));
        EXPECT_EQ(frame->GetPixelAspectRatio(), wanted.ratio);
        EXPECT_EQ(frame->GetFieldType(), wanted.fieldType);
        EXPECT_EQ(frame->GetOrigin(), wanted.origin);
        EXPECT_EQ(std::count(frames.begin(), frames.end(), frame), 0);
        frames.push_back(frame);
    }
}

// No neighbour's picture from before the change.
TEST_F(GPUDecoding, GroupsReadInAnotherWayAreOthers) {
    DecoderBaseTest decoder(device);
    ASSERT_EQ(decoder.Initialize(), 0);
    constexpr size_t kSize = sizeof(DecodeSourceHeader) + 8;
    const DecodeSourceHeader header{.source = Guid::CreateUnique(), .payloadSize = 8};
    const auto ask = [&](const auto& change) {
        DecodeSourceHeader changed = header;
        change(changed);
        source = MakeSource(changed, kSize);
        return GetColor(Get(decoder, 1));
    };
    source = MakeSource(header, kSize);
    EXPECT_EQ(GetColor(Get(decoder, 0)), kRed);
    decoder.FinishGroup();
    EXPECT_EQ(ask([](auto&) {}), kGreen);
    EXPECT_EQ(ask([](auto& other) { other.unused[0] = 1; }), kGreen);
    EXPECT_EQ(ask([](auto& other) { other.isVideoRange = other.isBT709 = 2; }), kGreen);

    EXPECT_EQ(ask([](auto& other) { other.firstFrameNumber = 1; }), kRed);
    EXPECT_EQ(ask([](auto& other) { other.isVideoRange = 1; }), kRed);
    EXPECT_EQ(ask([](auto& other) { other.isBT709 = 1; }), kRed);
    EXPECT_EQ(ask([](auto& other) { other.source = Guid::CreateUnique(); }), kRed);
    EXPECT_EQ(ask([](auto& other) { other.payloadSize = 7; }), kRed);
    source = MakeSource(header, kSize, {.primaries = 9});
    EXPECT_EQ(GetColor(Get(decoder, 1)), kRed);
}

// Without a picture a frame is blue to its last byte, whatever went wrong.
TEST_F(GPUDecoding, FillsFramesWithoutAPicture) {
    const ScriptedDecoder::Process kEnds[] = {
        [](auto&, auto&) {},
        [](auto&, auto&) { throw std::runtime_error("damaged"); },
        [](auto& decoder, auto& request) { decoder.Deliver(request, 1, kRed); },
        [](auto& decoder, auto& request) { decoder.FailCopy(request, 0); },
    };
    for (const auto& end : kEnds)
        for (const PixelFormat& format : {kPixelFormat_nv12, kPixelFormat_nvi1, kPixelFormat_BGra})
            for (const Point& size : {Point{854, 480}, Point{47, 5}}) {
                ScriptedDecoder decoder(device, end, format);
                ASSERT_EQ(decoder.Initialize(), 0);
                VideoFrameRef frame;
                {
                    const Dravik::ScopedExclusiveAccess access(device, "Test");
                    frame = Get(decoder, Wanted{.width = size.x, .height = size.y});
                    std::ranges::fill(GetMemory(frame), uint8_t(0xEE));
                }
                if (format == kPixelFormat_BGra) {
                    EXPECT_EQ(GetColor(frame), kBlue);
                    continue;
                }
                GetEvent(frame)->Wait();
                const auto memory = GetMemory(frame);
                const size_t lumaSize = memory.size() / 3 * 2;
                for (size_t i = 0; i < memory.size(); ++i)
                    ASSERT_EQ(memory[i], i < lumaSize ? 32
                                         : i % 2 == 0 ? 240
                                                      : 118)
                        << format << ' ' << i;
            }
}

TEST_F(GPUDecoding, CompletesFramesThatCannotBeFilled) {
    ScriptedDecoder decoder(device);
    ASSERT_EQ(decoder.Initialize(), 0);
    device->Fail(Dravik::DeviceCall::Launch);
    GetEvent(Get(decoder, 0))->Wait();
    EXPECT_EQ(GetColor(Get(decoder, 0)), kBlue); // the former one answers nobody any more
}

TEST_F(GPUDecoding, RefusesWithoutAnOutput) {
    const VideoFrameRef before = MakeSource();
    VideoFrameRef output = before;
    DecoderBaseTest decoder(device);
    FailureTraces traces{"GPU264Decode"};
    const auto refuse = [&](const VideoFrameRef& group, const Wanted& wanted = {}) {
        traces.Take();
        const int32_t answer = Decode(decoder, group, output, wanted);
        EXPECT_THAT(traces.Take(), testing::SizeIs(1));
        EXPECT_EQ(output, before);
        return answer;
    };
    EXPECT_EQ(refuse(source), kFailed); // not initialized
    ASSERT_EQ(decoder.Initialize(), 0);

    constexpr size_t kHeader = sizeof(DecodeSourceHeader);
    EXPECT_EQ(refuse(MakeSource({}, kHeader - 1)), kFailed);
    EXPECT_EQ(refuse(MakeSource({.payloadSize = 9}, kHeader + 8)), kFailed);
    EXPECT_EQ(refuse(MakeSource({.payloadSize = ~uint64_t(0)})), kFailed);
    EXPECT_EQ(refuse(source, {.width = 0}), kNoMemory);
    device->Fail(Dravik::DeviceCall::Allocate);
    EXPECT_EQ(refuse(source), kNoMemory);
    EXPECT_THROW(Decode(decoder, {}, output, {}), quoncore::config::NullPtrException);
    EXPECT_THROW(Decode(decoder, Get(decoder, 0), output, {}), quoncore::config::NullPtrException);
    EXPECT_EQ(output, before);
    EXPECT_EQ(Decode(decoder, MakeSource({.payloadSize = 8}, kHeader + 8), output, {}), 0);

    decoder.TerminateAndFlush();
    EXPECT_EQ(decoder.Initialize(), 0); // it has ended for good
    output = before;
    EXPECT_EQ(refuse(source), kStopping);
    device->Unregister();
    device.reset();
    EXPECT_EQ(refuse(source), kFailed);
}

TEST_F(GPUDecoding, DecodesAGroupOnce) {
    for (const bool isForwards : {true, false}) {
        source = MakeSource({.firstFrameNumber = 100, .source = Guid::CreateUnique()});
        GroupDecoder decoder(device, 100, kGroup);
        std::vector<VideoFrameRef> frames(kGroup);
        {
            const Dravik::ScopedExclusiveAccess access(device, "Test"); // copies wait
            for (int64_t i = 0; i < kGroup; ++i) {
                const int64_t index = isForwards ? i : kGroup - 1 - i;
                frames[size_t(index)] = Get(decoder, 100 + index);
            }
        }
        for (int64_t i = 0; i < kGroup; ++i)
            EXPECT_EQ(GetColor(frames[size_t(i)]), GetNumberedColor(100 + i));
        EXPECT_EQ(decoder.CountDecodes(), 1);
    }
}

// The next picture may be in the cache, or its copy still under way, or wait for its turn.
TEST_F(GPUDecoding, PlaysOnWithoutDecoding) {
    GroupDecoder decoder(device, 0, kGroup);
    for (int64_t i = 0; i < kGroup; ++i)
        EXPECT_EQ(GetColor(Get(decoder, i)), GetNumberedColor(i));
    EXPECT_EQ(decoder.CountDecodes(), 1);
}

TEST_F(GPUDecoding, DecodesALargeGroupAFewTimes) {
    constexpr int64_t kCount = 250;
    struct Case {
        uint64_t room;
        bool isForwards;
        int decodes;
    };
    for (const Case& c : {Case{85, true, 4}, Case{85, false, 9}, Case{kCount, true, 1},
                          Case{kCount, false, 1}, Case{0, true, kCount}}) {
        source = MakeSource({.source = Guid::CreateUnique()});
        const auto cache = Tarvel::GetDeviceFrameCache(device);
        cache->Clear();
        cache->SetLimit(c.room * 4 * 4 * sizeof(Color));
        GroupDecoder decoder(device, 0, kCount);
        for (int64_t i = 0; i < kCount; ++i) {
            const int64_t number = c.isForwards ? i : kCount - 1 - i;
            EXPECT_EQ(GetColor(Get(decoder, number)), GetNumberedColor(number));
            decoder.FinishGroup(); // who is faster finds pictures that soon go
        }
        EXPECT_EQ(decoder.CountDecodes(), c.decodes) << c.room << ' ' << c.isForwards;
    }
}

} // namespace
