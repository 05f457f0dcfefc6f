#include "FFmpegBridge/StreamHeader.h"

#include "Film.h"

#include <TestFilms/FieldStream.h>
#include <TestFilms/FrameStream.h>

#include <algorithm>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

struct Header {
    const char* name;
    const char* coding;
    const char* container;
    const char* change;
    StreamFormat format;
};

constexpr char kNTSC[] = "testsrc2=s=322x182:r=30000/1001:d=1.5";

const Header kHeaders[] = {
    {"H264Lengths",
     "-c:v libx264 -pix_fmt yuv420p -profile:v high -level 3.1 -refs 3 -bf 3 -x264-params "
     "keyint=20:open-gop=1:b-pyramid=normal",
     "mp4",
     "",
     {kI420, 336, 192, 0, 0, 322, 182, {30000, 1001}, 4, 100, 31}},
    {"H264StartCodes",
     "-c:v libx264 -pix_fmt yuv422p10le -level 4 -bf 0 -refs 2 -x264-params keyint=20",
     "ts",
     "",
     {PlanarYCbCr(ChromaSampling::Half422, 10),
      336,
      192,
      0,
      0,
      322,
      182,
      {30000, 1001},
      2,
      122,
      40}},
    {"H264Cropped",
     "-c:v libx264 -pix_fmt yuv420p -profile:v main -level 3 -refs 1 -bf 0 -g 20",
     "mp4",
     "-bsf:v h264_metadata=crop_left=6:crop_top=10:crop_right=4:crop_bottom=2",
     {kI420, 336, 192, 6, 10, 326, 180, {30000, 1001}, 1, 77, 30}},
    {"HEVCLengths",
     "-c:v libx265 -pix_fmt yuv420p10le -x265-params log-level=none:keyint=20:ref=3:level-idc=4",
     "mp4",
     "",
     {PlanarYCbCr(ChromaSampling::Quarter420, 10),
      328,
      184,
      0,
      0,
      322,
      182,
      {30000, 1001},
      4,
      2,
      120}},
    {"HEVCStartCodes",
     "-c:v libx265 -pix_fmt yuv420p -x265-params "
     "log-level=none:keyint=20:bframes=0:ref=1:level-idc=3",
     "ts",
     "-bsf:v hevc_metadata=crop_left=4:crop_top=6",
     {kI420, 328, 184, 4, 6, 318, 176, {30000, 1001}, 2, 1, 90}},
    {"MPEG4", "-c:v mpeg4 -bf 2 -g 20", "mp4", "", {kI420, 336, 192, 0, 0, 322, 182, {}, 0, 15, 1}},
};

void PrintTo(const Header& header, std::ostream* output) {
    *output << header.name;
}

class StreamHeaderTest : public testing::TestWithParam<Header> {
protected:
    const Film mFilm = MakeFilm(GetParam().coding, GetParam().container, GetParam().change, kNTSC);
};

void ExpectFormat(const std::optional<StreamFormat>& read, const StreamFormat& expected) {
    ASSERT_TRUE(read);
    EXPECT_TRUE(read->format == expected.format);
    EXPECT_EQ(read->codedWidth, expected.codedWidth);
    EXPECT_EQ(read->codedHeight, expected.codedHeight);
    EXPECT_EQ(read->cropLeft, expected.cropLeft);
    EXPECT_EQ(read->cropTop, expected.cropTop);
    EXPECT_EQ(read->width, expected.width);
    EXPECT_EQ(read->height, expected.height);
    EXPECT_EQ(read->frameRate.numerator, expected.frameRate.numerator);
    EXPECT_EQ(read->frameRate.denominator, expected.frameRate.denominator);
    EXPECT_EQ(read->referenceFrames, expected.referenceFrames);
    EXPECT_EQ(read->profile, expected.profile);
    EXPECT_EQ(read->level, expected.level);
}

TEST_P(StreamHeaderTest, ReadsFormatAndDisplayOrder) {
    const auto header = StreamHeader::Open(mFilm.codec, mFilm.extradata);
    ASSERT_TRUE(header);
    std::vector<std::pair<int, int64_t>>
        group; // display numbers and times since the last IDR picture
    int keys = 0;
    auto check = [&] {
        std::sort(group.begin(), group.end());
        EXPECT_TRUE(std::is_sorted(group.begin(), group.end(), [](const auto& a, const auto& b) {
            return a.second < b.second;
        }));
        group.clear();
    };
    for (const FilmSample& sample : mFilm.samples) {
        const std::optional<SampleHeader> read = header->Read(sample.bytes);
        ASSERT_TRUE(read);
        ExpectFormat(header->Format(), GetParam().format);
        if (read->isIDR)
            check();
        group.push_back({read->displayNumber, sample.time});
        keys += read->isKeyFrame;
    }
    check();
    EXPECT_EQ(keys, int(mFilm.samples.size() + 19) / 20);
}

// Parameter sets say everything before the first picture has come.
TEST_P(StreamHeaderTest, ReadsParameterSetsAlone) {
    ASSERT_FALSE(mFilm.extradata.empty());
    const auto header = StreamHeader::Open(mFilm.codec, mFilm.extradata);
    ExpectFormat(header->Format(), GetParam().format);
    if (mFilm.extradata[0] != 0 || mFilm.codec == "mpeg4")
        return; // never in a sample of their own
    const auto later = StreamHeader::Open(mFilm.codec);
    EXPECT_FALSE(later->Format());
    EXPECT_FALSE(later->Read(mFilm.extradata));
    ExpectFormat(later->Format(), GetParam().format);
}

// Sanitizers notice what is read behind the end.
TEST_P(StreamHeaderTest, TakesCutParameterSets) {
    Bytes sets = mFilm.extradata;
    for (int cut = 0; cut < 16; ++cut) {
        sets.pop_back();
        StreamHeader::Open(mFilm.codec, sets);
    }
}

INSTANTIATE_TEST_SUITE_P(Streams, StreamHeaderTest, testing::ValuesIn(kHeaders),
                         [](const auto& header) { return std::string(header.param.name); });

TEST(StreamHeaderTest, TellsFieldsApart) {
    const FieldStream stream = MakeFieldStream(2);
    const auto header = StreamHeader::Open("h264", stream.sets);
    for (size_t field = 0; field < stream.fields.size(); ++field) {
        const std::optional<SampleHeader> read = header->Read(stream.fields[field]);
        ASSERT_TRUE(read);
        EXPECT_TRUE(read->isSingleField);
        EXPECT_EQ(read->isSecondField, field % 2 == 1);
        EXPECT_EQ(read->isTopFieldFirst, field % 2 == 0);
        EXPECT_EQ(read->isIDR, field == 0);
    }
}

TEST(StreamHeaderTest, ALostFieldDoesNotJoinThoseOfOtherPictures) {
    const FieldStream stream = MakeFieldStream(4);
    for (const size_t lost : {2u, 3u}) {
        const auto header = StreamHeader::Open("h264", stream.sets);
        std::vector<size_t> second;
        for (size_t field = 0; field < stream.fields.size(); ++field)
            if (field != lost && header->Read(stream.fields[field])->isSecondField)
                second.push_back(field);
        EXPECT_EQ(second, (std::vector<size_t>{1, 5, 7})) << lost;
    }
}

// The stream's own numbers have a gap behind each picture that no other needs.
TEST(StreamHeaderTest, CountsPicturesThatAreShownAsTheyCome) {
    using enum FrameRole;
    constexpr FrameRole kRoles[] = {Reference, Reference,    Droppable, Reference, Reference,
                                    Droppable, NewBeginning, Reference, Droppable, Reference};
    const auto header = StreamHeader::Open("h264");
    int next = 0;
    for (const Bytes& sample : MakeFrameStream(kRoles)) {
        const std::optional<SampleHeader> read = header->Read(sample);
        ASSERT_TRUE(read);
        next = read->restartsNumbers ? 0 : next;
        EXPECT_EQ(read->displayNumber, next);
        next += 2;
    }
    EXPECT_EQ(next, 2 * 4);
}

// Both pictures are intra, but behind the second recovery point others may refer to earlier ones.
TEST(StreamHeaderTest, OnlyRecoveryAtOnceMakesAKeyPicture) {
    constexpr FrameRole kRoles[3] = {};
    std::vector<Bytes> samples = MakeFrameStream(kRoles);
    const Bytes atOnce{0, 0, 1, 6, 6, 1, 0xC4, 0x80}, inFour{0, 0, 1, 6, 6, 2, 0x2C, 0x40, 0x80};
    samples[1].insert(samples[1].begin(), atOnce.begin(), atOnce.end());
    samples[2].insert(samples[2].begin(), inFour.begin(), inFour.end());
    const auto header = StreamHeader::Open("h264");
    for (size_t at = 0; at < 3; ++at)
        EXPECT_EQ(header->Read(samples[at])->isKeyFrame, at < 2) << at;
}

TEST(StreamHeaderTest, AnswersNothingForWhatItCantRead) {
    EXPECT_FALSE(StreamHeader::Open("vp9"));
    const auto header = StreamHeader::Open("h264");
    EXPECT_FALSE(header->Read({}));
    EXPECT_FALSE(header->Read(Bytes(100, 0x77)));
    EXPECT_FALSE(header->Read(MakeFieldStream(1).fields[0]).has_value() && header->Format());
}

} // namespace
