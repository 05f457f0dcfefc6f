#include "Groups.h"

#include <algorithm>
#include <thread>

using namespace FFmpegBridge;

namespace {

struct Film {
    std::string name;
    VideoSettings settings;
    size_t firstKey = 1;
    size_t keys = 1;
};

std::vector<Film> Films() {
    std::vector<Film> films{{"FirstGroup", SmallFilm(), 0},
                            {"ClosedGroup", SmallFilm(854, 480)},
                            {"OpenGroup", SmallFilm()},
                            {"TwoKeyPictures", SmallFilm(), 0, 2},
                            {"Interlaced", DecodeTools::WithFields(SmallFilm())},
                            {"BroadcastRate", SmallFilm(1366, 90)},
                            {"ManyReferences", SmallFilm()}};
    films[2].settings.openGroups = true;
    films[5].settings.frameRate = {30000, 1001};
    films[6].settings.speed = EncoderSpeed::Veryslow;
    return films;
}

class GroupPictures : public GroupTest, public testing::WithParamInterface<Film> {};

} // namespace

// Asked for in either direction and by many threads, each picture comes under its own number, and
// the group is decoded once.
TEST_P(GroupPictures, AreThoseOfTheFilm) {
    const Group group = MakeGroup(GetParam().settings, GetParam().firstKey, GetParam().keys);
    const auto decoder = GetDecoder();
    ASSERT_NE(decoder, nullptr);
    const auto count = int64_t(group.pictures.size());
    const auto countDecodes = [] { return Calls::CallCount("cuvidParseVideoData"); };

    ExpectPictures(AskForAll(*decoder, group, group.ToSource()), group);
    EXPECT_EQ(countDecodes(), 1u);

    VideoFrameRef source = group.ToSource();
    std::vector<VideoFrameRef> frames;
    for (int64_t i = count - 1; i >= 0; --i)
        frames.push_back(Samples::AskForPicture(*decoder, source, group.first + i));
    std::ranges::reverse(frames);
    ExpectPictures(frames, group);
    EXPECT_EQ(countDecodes(), 2u);

    source = group.ToSource();
    std::vector<std::jthread> askers;
    for (int64_t asker = 0; asker < 8; ++asker)
        askers.emplace_back([&, asker] {
            for (int64_t i = asker; i < count; i += 8)
                EXPECT_EQ(Read(Samples::AskForPicture(*decoder, source, group.first + i)),
                          group.pictures[size_t(i)])
                    << i;
        });
    askers.clear();
    EXPECT_EQ(countDecodes(), 3u);
}

INSTANTIATE_TEST_SUITE_P(, GroupPictures, testing::ValuesIn(Films()),
                         [](const auto& film) { return film.param.name; });

// Jumping between open groups, each is decoded as if it came first.
TEST_F(GroupTest, GroupsDontSeeTheOneBefore) {
    VideoSettings film = SmallFilm();
    film.openGroups = true;
    const Group groups[] = {MakeGroup(film, 0), MakeGroup(film, 1), MakeGroup(film, 2)};
    const auto decoder = GetDecoder();
    for (const size_t next : DecodeTools::kGroupOrder)
        ExpectPictures(AskForAll(*decoder, groups[next], groups[next].ToSource()), groups[next]);
}

// The others keep their numbers. Those that refer to it are blue.
TEST_F(GroupTest, ALostSample) {
    const Group whole = MakeGroup(SmallFilm(), 1);
    const auto decoder = GetDecoder();
    for (size_t lost = 1; lost < whole.samples.size(); ++lost) {
        Group group = whole;
        group.samples.erase(group.samples.begin() + ptrdiff_t(lost));
        const std::vector<VideoFrameRef> frames = AskForAll(*decoder, group, group.ToSource());
        for (size_t at = 0; at < whole.samples.size(); ++at) {
            const auto place = size_t(whole.samples[at].displayNumber - whole.first);
            const bool isRight = Read(frames[place]) == whole.pictures[place];
            EXPECT_TRUE(at < lost ? isRight : isRight || IsBlue(frames[place]))
                << "sample " << at << " without " << lost;
            EXPECT_TRUE(at != lost || !isRight) << lost;
        }
    }
    // The group is one shorter, but its last picture is still there for those who ask again.
    Group group = whole;
    group.samples.pop_back();
    const VideoFrameRef source = group.ToSource();
    const size_t last = whole.pictures.size() - 1;
    for (int time = 0; time < 2; ++time)
        EXPECT_EQ(Read(Samples::AskForPicture(*decoder, source, whole.first + int64_t(last))),
                  whole.pictures[last])
            << time;
}

// Another size of a picture is another frame.
TEST_F(GroupTest, FramesHaveTheSizeThatIsAskedFor) {
    VideoSettings film = SmallFilm(1280, 720);
    film.keyDistance = 4;
    const Group group = MakeGroup(film);
    const VideoFrameRef source = group.ToSource();
    const auto decoder = GetDecoder();
    const TemporaryFile picture(".yuv", group.pictures[2]);
    struct Size {
        int width, height;
    };
    for (const auto& [width, height] : {Size{854, 480}, Size{1917, 1081}, Size{640, 361}}) {
        const std::string size = std::to_string(width) + ":" + std::to_string(height);
        const Bytes expected =
            RunTool("ffmpeg -v error -f rawvideo -pix_fmt yuv420p -s 1280x720 -i " +
                    picture.Path() + " -vf scale=" + size + " -f rawvideo -pix_fmt yuv420p -");
        const VideoFrameRef frame =
            Samples::AskForPicture(*decoder, source, group.first + 2, width, height);
        EXPECT_EQ(frame->GetBounds(), (quonmediatypes::Rect{0, 0, width, height}));
        const Bytes samples = Read(frame);
        EXPECT_GE(DecodeTools::PSNR(samples, expected), 40) << size;
        // What is wrong at an edge alone hides in the whole.
        const auto lastRow = [width = width, height = height](const Bytes& planes) {
            const auto end = planes.begin() + ptrdiff_t(width) * height;
            return Bytes(end - width, end);
        };
        const auto lastColumn = [width = width, height = height](const Bytes& planes) {
            Bytes column;
            for (int y = 0; y < height; ++y)
                column.push_back(planes[size_t(y + 1) * size_t(width) - 1]);
            return column;
        };
        EXPECT_GE(DecodeTools::PSNR(lastRow(samples), lastRow(expected)), 35) << size;
        EXPECT_GE(DecodeTools::PSNR(lastColumn(samples), lastColumn(expected)), 35) << size;
    }
}

// Of six sizes the decoders stay. The one that nobody used the longest makes room for another.
TEST_F(GroupTest, KeepsDecodersForSixSizes) {
    const Group group = MakeGroup(SmallFilm(64, 48));
    const auto decoder = GetDecoder();
    struct Step {
        int width;
        uint64_t made; // decoders, so far
    };
    for (const auto& [width, made] :
         {Step{32, 1}, Step{34, 2}, Step{36, 3}, Step{38, 4}, Step{40, 5}, Step{42, 6}, Step{32, 6},
          Step{44, 7}, Step{32, 7}, Step{34, 8}}) {
        Read(Samples::AskForPicture(*decoder, group.ToSource(), 3, width, 32));
        EXPECT_EQ(Calls::CallCount("cuvidCreateDecoder"), made) << width;
    }
    decoder->TerminateAndFlush();
    EXPECT_EQ(Calls::AliveCount("video decoder"), 6);
}
