// A machine with a CUDA card, and groups of pictures to ask it for.
#pragma once

#include <Calls/Calls.h>
#include <DecodeTools.h>
#include <Dravik/SoftwareDevice.h>
#include <NvidiaVideoSDK/Machine.h>
#include <Samples/GroupDecoding.h>

#include <gmock/gmock.h>

#include <optional>

using Tarvel::VideoFrameRef;

// A part of a film, with what another program makes of the whole.
struct Group {
    FFmpegBridge::VideoSettings settings;
    std::vector<TestFilms::VideoSample> samples; // in decoding order
    std::vector<Bytes> pictures;                 // in display order, in planes
    int64_t first = 0;                           // its first picture's number in the film

    // Every picture, coded as it is now, in a video of this name.
    VideoFrameRef
    ToSource(const quoncore::utility::Guid& video = quoncore::utility::Guid::CreateUnique()) const;
};

// With a B-pyramid, and a key picture every 12 pictures.
FFmpegBridge::VideoSettings SmallFilm(int width = 162, int height = 90);

// `firstKey` and `keys` count key pictures.
Group MakeGroup(const FFmpegBridge::VideoSettings& settings, size_t firstKey = 0, size_t keys = 1);

// The frame's picture in planes, once it is there.
Bytes Read(const VideoFrameRef& frame);
bool IsBlue(const VideoFrameRef& frame); // all of its memory

class GroupTest : public testing::Test {
protected:
    GroupTest();
    // Nothing of the driver's stays alive.
    ~GroupTest() override;

    void EndMachine();

    static std::shared_ptr<Wendrix::Decoder> GetDecoder();
    // All pictures of the group, asked for at once.
    static std::vector<VideoFrameRef> AskForAll(Wendrix::Decoder& decoder, const Group& group,
                                                const VideoFrameRef& source);
    static void ExpectPictures(const std::vector<VideoFrameRef>& frames, const Group& group);

    std::optional<NvidiaVideoSDK::Machine> machine;
    std::shared_ptr<Dravik::SoftwareDevice> device;
};
