#include "FFmpegBridge/DisplaySequence.h"

#include <TestFilms/VideoSamples.h>

#include <gtest/gtest.h>

#include <map>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

TEST(DisplaySequenceTest, TellsTheOrderWithoutAnySample) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const bool openGroups : {false, true}) {
            VideoSettings settings{.codec = codec, .width = 64, .height = 64};
            settings.keyDistance = 8;
            settings.bPictures = 3;
            settings.bPyramid = true;
            settings.openGroups = openGroups;
            VideoSamples film = MakeVideoSamples(settings, 24);
            for (VideoSample sample : std::vector(film.samples)) { // joined with itself
                sample.displayNumber += 24;
                film.samples.push_back(sample);
            }
            for (size_t lost = 0; lost < film.samples.size(); ++lost) {
                const auto reader = StreamHeader::Open(CodecName(codec));
                reader->Read(film.parameterSets);
                DisplaySequence sequence;
                std::map<std::pair<int, int>, int64_t> shown;
                for (size_t at = 0; at < film.samples.size(); ++at) {
                    if (at == lost)
                        continue;
                    const std::optional<SampleHeader> header = reader->Read(film.samples[at].data);
                    ASSERT_TRUE(header);
                    shown[{sequence.Next(*header), header->displayNumber}] =
                        film.samples[at].displayNumber;
                }
                EXPECT_EQ(shown.size(), film.samples.size() - 1);
                int64_t last = -1;
                for (const auto& [place, number] : shown) {
                    EXPECT_LT(last, number)
                        << CodecName(codec) << openGroups << " without sample " << lost;
                    last = number;
                }
            }
        }
}

// As in films that are refreshed gradually.
TEST(DisplaySequenceTest, LongGroupsAreOneSequence) {
    DisplaySequence sequence;
    const int first = sequence.Next({.isKeyFrame = true, .restartsNumbers = true});
    for (int group = 0; group < 1000; ++group)
        for (const int shown : {4, 2, 1, 3})
            ASSERT_EQ(sequence.Next({.displayNumber = 4 * group + shown}), first) << group;
    EXPECT_EQ(sequence.Next({.displayNumber = 4}), first + 1); // the next one's key picture is lost
    EXPECT_EQ(sequence.Next({.displayNumber = 2}), first + 1);
}

// One request may have groups of a film from last to first, and nothing need mark where they begin.
TEST(DisplaySequenceTest, EarlierGroupsAreSequencesOfTheirOwn) {
    using enum PictureType;
    DisplaySequence sequence;
    for (const int group : {2, 1, 0})
        for (const auto& [type, shown] : {std::pair{I, 4}, {B, 2}, {P, 8}, {B, 6}})
            EXPECT_EQ(sequence.Next({.type = type, .displayNumber = 8 * group + shown}), 2 - group)
                << group << " at " << shown;
}

} // namespace
