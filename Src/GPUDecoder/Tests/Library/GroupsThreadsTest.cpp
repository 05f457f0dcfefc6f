#include "Groups.h"

#include <Dravik/Event.h>
#include <Dravik/ReleaseRequests.h>
#include <Tarvel/Interfaces.h>

#include <random>
#include <thread>

namespace {

constexpr int kSurfaces = 20;

// More pictures than the decoder has surfaces.
Group MakeLongGroup() {
    FFmpegBridge::VideoSettings film = SmallFilm(64, 48);
    film.keyDistance = 60;
    return MakeGroup(film);
}

// Until no surface is left, and a while longer, so that a decoder that doesn't wait shows itself.
void WaitUntilFull() {
    while (Calls::CallCount("cuvidDecodePicture") < kSurfaces)
        std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
}

} // namespace

TEST_F(GroupTest, NothingIsDecodedOverAPictureThatIsStillCopied) {
    const Group group = MakeLongGroup();
    const auto decoder = GetDecoder();
    const auto check = [&](const auto& hold) {
        Calls::Reset();
        std::vector<VideoFrameRef> frames;
        {
            const auto held = hold();
            frames = AskForAll(*decoder, group, group.ToSource());
            WaitUntilFull();
            EXPECT_EQ(Calls::CallCount("cuvidDecodePicture"), kSurfaces);
        }
        ExpectPictures(frames, group);
        EXPECT_EQ(Calls::CallCount("cuvidParseVideoData"), 1u);
    };
    check([&] { return std::make_unique<Dravik::ScopedExclusiveAccess>(device, "Host"); });
    check([&] { return std::make_unique<Dravik::ScopedHeldQueue>(device); });
}

// The thread that asks has the device, which decoding needs.
TEST_F(GroupTest, AReleaseRequestEndsALongGroup) {
    const Group group = MakeLongGroup();
    auto decoder = GetDecoder();
    device->AcquireExclusiveAccess("Host");
    device->AcquireExclusiveAccess("Host");
    const std::vector<VideoFrameRef> frames = AskForAll(*decoder, group, group.ToSource());
    WaitUntilFull();
    device->GetReleaseRequests()->Call(Dravik::ReleaseRequests::kEverything);
    for (const VideoFrameRef& frame : frames)
        EXPECT_TRUE(quoncore::classref::Query<Tarvel::ICompletionEventVideoFrame>(frame)
                        ->GetEvent()
                        ->IsComplete());
    for (int level = 0; level < 2; ++level) {
        EXPECT_EQ(device->GetExclusiveAccessName(), "Host+");
        device->ReleaseExclusiveAccess();
    }
    EXPECT_FALSE(device->CurrentThreadHasExclusiveAccess());
    for (size_t i = 0; i < frames.size(); ++i)
        EXPECT_TRUE(IsBlue(frames[i]) || Read(frames[i]) == group.pictures[i]) << i;
    VideoFrameRef refused;
    EXPECT_THROW(Samples::AskForPicture(*decoder, group.ToSource(), 0), std::runtime_error);

    const auto next = GetDecoder();
    EXPECT_NE(next, decoder);
    ExpectPictures(AskForAll(*next, group, group.ToSource()), group);
}

TEST_F(GroupTest, ADecoderThatWasStoppedIsMadeAnew) {
    const auto decoder = GetDecoder();
    EXPECT_EQ(GetDecoder(), decoder);
    decoder->TerminateAndFlush();
    const auto next = GetDecoder();
    EXPECT_NE(next, decoder);
    EXPECT_EQ(GetDecoder(), next);

    device->SetShuttingDown(true);
    EXPECT_EQ(GetDecoder(), nullptr);
}

TEST_F(GroupTest, ThreadsMayAskCreateAndRelease) {
    const Group group = MakeGroup(SmallFilm(64, 48));
    const VideoFrameRef source = group.ToSource();
    std::vector<std::jthread> threads;
    for (unsigned thread = 0; thread < 8; ++thread)
        threads.emplace_back([&, thread] {
            std::mt19937 random(thread);
            for (int round = 0; round < 20; ++round) {
                if (thread == 0) {
                    device->GetReleaseRequests()->Call(Dravik::ReleaseRequests::kEverything);
                    continue;
                }
                const size_t place = random() % group.pictures.size();
                VideoFrameRef frame;
                if (GetDecoder()->Decode(source, frame, {}, int64_t(place), 1, 64, 48, {1, 1},
                                         quonmediatypes::FieldType::Progressive, {}) == 0) {
                    EXPECT_TRUE(IsBlue(frame) || Read(frame) == group.pictures[place]);
                }
            }
        });
}
