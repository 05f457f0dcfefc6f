// A parser that tells when pictures are shown.
#include "NvidiaVideoSDK/nvcuvid.h"

#include <TestFilms/FieldStream.h>
#include <TestFilms/FrameStream.h>
#include <TestFilms/VideoSamples.h>
#include <ToolOutput.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <map>
#include <set>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kSurfaces = 20;
constexpr int64_t kPictureTime = 27'000'000 / 25;

struct ShownPicture {
    size_t sample; // in decoding order
    int64_t time;
    bool isProgressive;
    int repeatsFirstField;
};

// Notes what the parser says of one group.
class Viewer {
public:
    CUresult Parse(const std::vector<uint8_t>& group, uint32_t flags = CUVID_PKT_ENDOFSTREAM) {
        CUVIDPARSERPARAMS parameters{.CodecType = cudaVideoCodec_H264,
                                     .ulMaxNumDecodeSurfaces = kSurfaces,
                                     .ulClockRate = 27'000'000,
                                     .pUserData = this,
                                     .pfnSequenceCallback = OnSequence,
                                     .pfnDecodePicture = OnPicture,
                                     .pfnDisplayPicture = OnShown};
        CUvideoparser parser = nullptr;
        EXPECT_EQ(cuvidCreateVideoParser(&parser, &parameters), CUDA_SUCCESS);
        CUVIDSOURCEDATAPACKET packet{flags, uint32_t(group.size()), group.data(), 0};
        const CUresult result = cuvidParseVideoData(parser, &packet);
        cuvidDestroyVideoParser(parser);
        return result;
    }

    size_t lastDecoded = SIZE_MAX; // stops there
    std::vector<CUVIDEOFORMAT> sequences;
    size_t decoded = 0;
    size_t mostWaiting = 0;
    std::vector<ShownPicture> shown;

private:
    static int OnSequence(void* viewer, CUVIDEOFORMAT* format) {
        auto& self = *static_cast<Viewer*>(viewer);
        EXPECT_THAT(self.mSurfaces, testing::IsEmpty());
        self.sequences.push_back(*format);
        return 1;
    }
    static int OnPicture(void* viewer, CUVIDPICPARAMS* picture) {
        auto& self = *static_cast<Viewer*>(viewer);
        EXPECT_LT(picture->CurrPicIdx, kSurfaces);
        EXPECT_TRUE(self.mSurfaces.emplace(picture->CurrPicIdx, self.decoded).second);
        return self.decoded++ != self.lastDecoded;
    }
    static int OnShown(void* viewer, CUVIDPARSERDISPINFO* picture) {
        auto& self = *static_cast<Viewer*>(viewer);
        const auto waiting = self.mSurfaces.extract(picture->picture_index);
        EXPECT_TRUE(waiting);
        self.mostWaiting = std::max(self.mostWaiting, self.mSurfaces.size());
        self.shown.push_back({waiting.mapped(), picture->timestamp, picture->progressive_frame != 0,
                              picture->repeat_first_field});
        return 1;
    }

    std::map<int, size_t> mSurfaces; // with pictures that aren't shown yet
};

VideoSamples MakeFilm(int width, int pictures, int keyDistance) {
    return MakeVideoSamples({.width = width,
                             .height = 48,
                             .speed = EncoderSpeed::Veryfast,
                             .keyDistance = keyDistance,
                             .bPictures = 3,
                             .bPyramid = true},
                            pictures);
}

std::vector<uint8_t> Join(const std::vector<VideoSample>& samples) {
    std::vector<uint8_t> bytes;
    for (const VideoSample& sample : samples)
        bytes.insert(bytes.end(), sample.data.begin(), sample.data.end());
    return bytes;
}

} // namespace

TEST(DisplayOrder, ShowsEachPictureWhenItsTurnHasCome) {
    const VideoSamples film = MakeFilm(64, 50, 25);
    Viewer viewer;
    EXPECT_EQ(viewer.Parse(Join(film.samples)), CUDA_SUCCESS);
    EXPECT_EQ(viewer.sequences.size(), 1u);
    EXPECT_EQ(viewer.sequences.front().frame_rate, (CUVIDEOFORMAT::Rate{25, 1}));
    ASSERT_EQ(viewer.shown.size(), film.samples.size());
    for (size_t i = 0; i < viewer.shown.size(); ++i) {
        EXPECT_EQ(film.samples[viewer.shown[i].sample].displayNumber, int64_t(i));
        EXPECT_EQ(viewer.shown[i].time, int64_t(i) * kPictureTime);
        EXPECT_TRUE(viewer.shown[i].isProgressive);
    }
    EXPECT_LE(viewer.mostWaiting, 2u);

    EXPECT_EQ(viewer.Parse(Join(film.samples), 0), CUDA_ERROR_INVALID_VALUE);
}

// Its group has the same numbers as the one before.
TEST(DisplayOrder, ALostKeyPictureLeavesOthersTheirPlaces) {
    VideoSamples film = MakeFilm(64, 36, 12);
    ASSERT_TRUE(film.samples[12].isKeyFrame);
    film.samples.erase(film.samples.begin() + 12);
    Viewer viewer;
    viewer.Parse(Join(film.samples));
    ASSERT_EQ(viewer.shown.size(), film.samples.size());
    for (const ShownPicture& picture : viewer.shown)
        EXPECT_EQ(picture.time, film.samples[picture.sample].displayNumber * kPictureTime);
}

// The first pictures can't be shown, but the film has them.
TEST(DisplayOrder, AGradualRefreshCountsFromItsBeginning) {
    Viewer viewer;
    viewer.Parse(
        ReadToolOutput("ffmpeg -v error -f lavfi -i testsrc2=s=64x48:r=25:d=1 -pix_fmt yuv420p "
                       "-c:v libx264 -bf 0 -x264-params intra-refresh=1:keyint=10 "
                       "-bsf:v \"noise=drop='lt(n,10)'\" -f h264 -"));
    ASSERT_FALSE(viewer.shown.empty());
    EXPECT_GT(viewer.shown.front().sample, 0u);
    for (const ShownPicture& picture : viewer.shown)
        EXPECT_EQ(picture.time, int64_t(picture.sample) * kPictureTime);
}

// An encoder writes no such streams.
TEST(DisplayOrder, NeverWaitsForMorePicturesThanSurfacesHold) {
    VideoSamples film = MakeFilm(64, 60, 60);
    std::reverse(film.samples.begin() + 1, film.samples.end());
    Viewer viewer;
    viewer.Parse(Join(film.samples));
    ASSERT_EQ(viewer.shown.size(), film.samples.size());
    EXPECT_EQ(viewer.mostWaiting, 15u);
    std::set<int64_t> times;
    for (const ShownPicture& picture : viewer.shown)
        EXPECT_TRUE(times.insert(picture.time).second);
    EXPECT_GE(*times.rbegin(), 59 * kPictureTime);
}

// What may be left out isn't missing elsewhere.
TEST(DisplayOrder, PicturesThatNoOtherNeedsLeaveNoGaps) {
    using enum FrameRole;
    constexpr FrameRole kRoles[] = {Reference, Reference, Reference, Droppable,
                                    Reference, Reference, Droppable};
    std::vector<uint8_t> group;
    for (const std::vector<uint8_t>& sample : MakeFrameStream(kRoles))
        group.insert(group.end(), sample.begin(), sample.end());
    Viewer viewer;
    viewer.Parse(group);
    ASSERT_EQ(viewer.shown.size(), std::size(kRoles));
    for (size_t i = 0; i < viewer.shown.size(); ++i)
        EXPECT_EQ(viewer.shown[i].time, int64_t(i) * 27'000'000 / 30);
}

// The stream counts references: without one that is shown before the group, others seem lost.
TEST(DisplayOrder, ReferencesAreDecodedThoughTheyAreNotShown) {
    constexpr int kKeyDistance = 12;
    const VideoSamples film = MakeVideoSamples({.width = 64,
                                                .height = 48,
                                                .keyDistance = kKeyDistance,
                                                .openGroups = true,
                                                .bPictures = 3,
                                                .bPyramid = true},
                                               2 * kKeyDistance);
    const auto isKey = [](const VideoSample& sample) { return sample.isKeyFrame; };
    const auto key = std::find_if(film.samples.begin() + 1, film.samples.end(), isKey);
    ASSERT_NE(key, film.samples.end());
    Viewer viewer;
    viewer.Parse(Join({key, film.samples.end()}));
    EXPECT_EQ(viewer.shown.size(), size_t(kKeyDistance));
    EXPECT_EQ(viewer.decoded, size_t(kKeyDistance + 1));
}

// Behind a cut any numbers come. What needs the pictures that were cut out isn't shown, but counts.
TEST(DisplayOrder, JoinedGroupsAreShownOneAfterTheOther) {
    constexpr int kBPictures = 3;
    const VideoSamples film = MakeVideoSamples(
        {.width = 64, .height = 48, .keyDistance = 12, .openGroups = true, .bPictures = kBPictures},
        96);
    std::vector<size_t> keys;
    for (size_t i = 0; i < film.samples.size(); ++i)
        if (film.samples[i].isKeyFrame)
            keys.push_back(i);
    ASSERT_EQ(keys.size(), 8u);
    for (size_t group = 2; group < 7; ++group) {
        const auto begin = film.samples.begin(), key = begin + keys[group];
        std::vector<VideoSample> joined(begin, begin + keys[1]);
        joined.insert(joined.end(), key, begin + keys[group + 1]);
        Viewer viewer;
        viewer.Parse(Join(joined));

        joined.erase(joined.begin() + keys[1] + 1, joined.begin() + keys[1] + 1 + kBPictures);
        ASSERT_EQ(viewer.shown.size(), joined.size()) << group;
        for (const ShownPicture& picture : viewer.shown) {
            const size_t cutOut = picture.sample < keys[1] ? 0 : keys[group] - keys[1];
            EXPECT_EQ(picture.time,
                      (joined[picture.sample].displayNumber - int64_t(cutOut)) * kPictureTime)
                << group;
        }
    }
}

TEST(DisplayOrder, ANewFormatComesWhenAllBeforeItIsShown) {
    std::vector<uint8_t> group = Join(MakeFilm(64, 10, 10).samples);
    const std::vector<uint8_t> other = Join(MakeFilm(80, 10, 10).samples);
    group.insert(group.end(), other.begin(), other.end());
    Viewer viewer;
    viewer.Parse(group);
    EXPECT_EQ(viewer.sequences.size(), 2u);
    ASSERT_EQ(viewer.shown.size(), 20u);
    EXPECT_EQ(viewer.shown.back().time, 19 * kPictureTime);
}

TEST(DisplayOrder, ARefusedPictureEndsTheGroup) {
    Viewer viewer;
    viewer.lastDecoded = 5;
    EXPECT_EQ(viewer.Parse(Join(MakeFilm(64, 20, 20).samples)), CUDA_SUCCESS);
    EXPECT_EQ(viewer.decoded, 6u);
    EXPECT_LE(viewer.shown.size(), 5u);
}

TEST(DisplayOrder, AFieldWithoutItsOtherOneIsMarkedAndKeepsItsPlace) {
    const FieldStream film = MakeFieldStream(4);
    for (const size_t lost : {2, 3}) { // a field of the second picture
        std::vector<uint8_t> group = film.sets;
        for (size_t field = 0; field < film.fields.size(); ++field)
            if (field != lost)
                group.insert(group.end(), film.fields[field].begin(), film.fields[field].end());
        Viewer viewer;
        viewer.Parse(group);
        ASSERT_EQ(viewer.shown.size(), 4u);
        for (size_t i = 0; i < 4; ++i) {
            EXPECT_EQ(viewer.shown[i].time, int64_t(i) * 27'000'000 / 30) << lost;
            EXPECT_EQ(viewer.shown[i].repeatsFirstField, i == 1 ? -1 : 0);
            EXPECT_FALSE(viewer.shown[i].isProgressive);
        }
    }
}
