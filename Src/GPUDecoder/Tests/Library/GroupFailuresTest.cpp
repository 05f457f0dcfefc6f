#include "Groups.h"

#include <algorithm>
#include <random>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

bool IsReference(const VideoSample& sample) {
    // The first slice's unit begins behind headers; none of those is of type 1.
    for (size_t i = 0; i + 3 < sample.data.size(); ++i)
        if (sample.data[i] == 0 && sample.data[i + 1] == 0 && sample.data[i + 2] == 1 &&
            (sample.data[i + 3] & 0x1F) == 1)
            return sample.data[i + 3] & 0x60;
    return true;
}

} // namespace

// The pictures after it keep their numbers.
TEST_F(GroupTest, ACutPictureIsBlueAndAllOthersAreThere) {
    Group group = MakeGroup(SmallFilm());
    const auto cut = std::ranges::find_if_not(group.samples, IsReference);
    ASSERT_NE(cut, group.samples.end());
    cut->data.resize(cut->data.size() / 2);
    const auto decoder = GetDecoder();
    const VideoFrameRef source = group.ToSource();

    const auto isCut = [&](size_t place) { return int64_t(place) == cut->displayNumber; };
    std::vector<VideoFrameRef> frames = AskForAll(*decoder, group, source);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (isCut(i))
            EXPECT_TRUE(IsBlue(frames[i]));
        else
            EXPECT_EQ(Read(frames[i]), group.pictures[i]) << i;
    }
    // Nobody gets it from the cache.
    const VideoFrameRef again = Samples::AskForPicture(*decoder, source, cut->displayNumber);
    EXPECT_NE(again, frames[size_t(cut->displayNumber)]);
    EXPECT_TRUE(IsBlue(again));
}

// A file that was cut short: the group isn't decoded for each picture that it lacks.
TEST_F(GroupTest, LostPicturesAreBlueAtOnce) {
    const Group whole = MakeGroup(SmallFilm());
    Group rest = whole;
    rest.samples.resize(1);
    const auto decoder = GetDecoder();
    const std::vector<VideoFrameRef> frames = AskForAll(*decoder, rest, rest.ToSource());
    EXPECT_EQ(Read(frames[0]), whole.pictures[0]);
    EXPECT_TRUE(std::all_of(frames.begin() + 1, frames.end(), IsBlue));
    EXPECT_EQ(Calls::CallCount("cuvidParseVideoData"), 2u);
    ExpectPictures(AskForAll(*decoder, whole, whole.ToSource()), whole);
}

// While a file is being written, its last group lacks pictures, and others may be wrong.
TEST_F(GroupTest, AGroupThatHasGrownIsDecodedAnew) {
    const Group whole = MakeGroup(SmallFilm());
    Group rest = whole;
    rest.samples.resize(2);
    ASSERT_GT(rest.samples[1].displayNumber, 1);
    const auto decoder = GetDecoder();
    const auto video = quoncore::utility::Guid::CreateUnique();
    Read(Samples::AskForPicture(*decoder, rest.ToSource(video), whole.first));
    decoder->TerminateAndFlush(); // the other picture is in the cache
    ExpectPictures(AskForAll(*GetDecoder(), whole, whole.ToSource(video)), whole);
}

TEST_F(GroupTest, StreamsThatDontFitTheFramesGiveBlueOnes) {
    VideoSettings deep = SmallFilm(), wide = SmallFilm();
    deep.bits = 10;
    wide.chroma = ChromaSampling::Half422;
    wide.bits = 10;
    Group groups[] = {MakeGroup(deep), MakeGroup(wide), MakeGroup(SmallFilm()),
                      MakeGroup(SmallFilm())};
    groups[2].samples.erase(groups[2].samples.begin()); // the parameter sets, too
    groups[3].samples.clear();
    const auto decoder = GetDecoder();
    for (const Group& group : groups)
        EXPECT_TRUE(IsBlue(Samples::AskForPicture(*decoder, group.ToSource(), group.first + 2)));

    const Group good = MakeGroup(SmallFilm());
    ExpectPictures(AskForAll(*decoder, good, good.ToSource()), good);
}

TEST_F(GroupTest, DamagedStreamsEndInFrames) {
    const Group good = MakeGroup(SmallFilm(64, 48));
    const auto decoder = GetDecoder();
    std::mt19937 random(5);
    for (int round = 0; round < 60; ++round) {
        Group group = good;
        for (int change = 0; change < 1 + round % 8; ++change) {
            Bytes& data = group.samples[random() % group.samples.size()].data;
            if (round % 3 == 0)
                data.resize(1 + random() % data.size());
            else
                data[random() % data.size()] = uint8_t(random());
        }
        for (const VideoFrameRef& frame : AskForAll(*decoder, group, group.ToSource()))
            Samples::WaitForPicture(frame);
    }
    ExpectPictures(AskForAll(*decoder, good, good.ToSource()), good);
}

// Whatever the driver refuses once, every frame is completed, nothing stays alive, and the next
// group is whole.
TEST_F(GroupTest, EachEntryMayFailOnce) {
    const Group group = MakeGroup(SmallFilm(64, 48));
    const auto decode = [&] {
        const auto decoder = GetDecoder();
        int blue = 0;
        const std::vector<VideoFrameRef> frames = AskForAll(*decoder, group, group.ToSource());
        for (size_t i = 0; i < frames.size(); ++i) {
            if (IsBlue(frames[i]))
                ++blue;
            else
                EXPECT_EQ(Read(frames[i]), group.pictures[i]) << i;
        }
        return blue;
    };
    EXPECT_EQ(decode(), 0);
    EndMachine();
    const auto counts = Calls::CallCounts();
    EXPECT_GE(counts.size(), 11u);
    for (const auto& [entry, count] : counts) {
        SCOPED_TRACE(entry);
        machine.emplace();
        Calls::Reset();
        Calls::Fail(entry);
        EXPECT_LE(decode(), 1);
        EXPECT_EQ(decode(), 0);
        EndMachine();
    }
}

TEST_F(GroupTest, TheDeviceMayRefuseWork) {
    const Group group = MakeGroup(SmallFilm(64, 48));
    const auto decoder = GetDecoder();
    device->Fail(Dravik::DeviceCall::Launch);
    const std::vector<VideoFrameRef> frames = AskForAll(*decoder, group, group.ToSource());
    EXPECT_EQ(std::ranges::count_if(frames, IsBlue), 1);
    device->Fail(Dravik::DeviceCall::Allocate);
    const VideoFrameRef source = group.ToSource();
    EXPECT_THROW(Samples::AskForPicture(*decoder, source, group.first), std::runtime_error);
    EXPECT_EQ(Read(Samples::AskForPicture(*decoder, source, group.first)), group.pictures[0]);
}
