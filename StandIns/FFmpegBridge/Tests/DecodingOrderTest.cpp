#include "FFmpegBridge/DecodingOrder.h"
#include "FFmpegBridge/StreamUnits.h"

#include "Film.h"

#include <algorithm>
#include <filesystem>
#include <random>

using namespace FFmpegBridge;

namespace {

struct Stream {
    const char* name;
    const char* coding;
    const char* container = "mp4";
    const char* change = "";
    const char* input = kFilmInput;
};

void PrintTo(const Stream& stream, std::ostream* output) {
    *output << stream.name;
}

const Stream kStreams[] = {
    {"H264Pyramid", "-c:v libx264 -pix_fmt yuv420p -bf 3 -refs 4 -x264-params "
                    "b-pyramid=normal:b-adapt=0:scenecut=0:keyint=14:min-keyint=14"},
    {"H264OpenGroups",
     "-c:v libx264 -pix_fmt yuv420p -bf 3 -x264-params "
     "open-gop=1:b-adapt=0:scenecut=0:keyint=12:min-keyint=12",
     "ts"},
    {"H264NothingBeforeKeys",
     "-c:v libx264 -pix_fmt yuv420p -bf 3 -x264-params "
     "open-gop=1:b-adapt=0:scenecut=0:keyint=13:min-keyint=13",
     "ts"},
    {"H264Interlaced",
     "-c:v libx264 -pix_fmt yuv420p -flags +ildct+ilme -bf 2 -x264-params "
     "tff=1:open-gop=1:scenecut=0:keyint=12",
     "mp4", "", "testsrc2=s=320x184:r=50:d=1.4,interlace"},
    {"H264Slices", "-c:v libx264 -pix_fmt yuv420p -bf 2 -x264-params slices=4:keyint=15", "ts"},
    {"H264WithoutArithmeticCoding",
     "-c:v libx264 -pix_fmt yuv420p -bf 3 -x264-params "
     "cabac=0:open-gop=1:b-adapt=0:scenecut=0:keyint=12:min-keyint=12",
     "ts"},
    {"H264GradualRefresh", "-c:v libx264 -pix_fmt yuv420p -x264-params "
                           "intra-refresh=1:keyint=10:bframes=0"},
    {"H264TenBits", "-c:v libx264 -pix_fmt yuv420p10le -bf 3 -x264-params keyint=15:open-gop=1"},
    {"H264Half422", "-c:v libx264 -pix_fmt yuv422p10le -bf 3 -x264-params keyint=15"},
    {"H264FullRange", "-c:v libx264 -pix_fmt yuvj420p -x264-params keyint=15"},
    {"H264CroppedLeft", "-c:v libx264 -pix_fmt yuv420p -bf 2 -g 12", "mp4",
     "-bsf:v h264_metadata=crop_left=6:crop_top=10:crop_right=4:crop_bottom=2"},
    {"HEVCOpenGroups", "-c:v libx265 -pix_fmt yuv420p -x265-params "
                       "log-level=none:keyint=12:min-keyint=12:scenecut=0:bframes=4:b-pyramid=1"},
    {"HEVCSlices",
     "-c:v libx265 -pix_fmt yuv420p -x265-params "
     "log-level=none:keyint=15:slices=3:open-gop=0",
     "ts"},
    {"HEVCShownTwice",
     "-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:keyint=12:pic-struct=7"},
    {"HEVCTenBits", "-c:v libx265 -pix_fmt yuv420p10le -x265-params log-level=none:keyint=12"},
    {"HEVCHalf422", "-c:v libx265 -pix_fmt yuv422p10le -x265-params log-level=none:keyint=12"},
    {"MPEG4", "-c:v mpeg4 -bf 2 -g 12 -q:v 3"},
};

std::unique_ptr<DecodingOrder> Open(const Film& film, int threads = 4) {
    return DecodingOrder::Open(
        {.codec = film.codec, .extradata = film.extradata, .threads = threads}, threads);
}

class DecodingOrderTest : public testing::TestWithParam<Stream> {
protected:
    static Film Make(const char* change = nullptr) {
        const Stream& stream = GetParam();
        return MakeFilm(stream.coding, stream.container, change ? change : stream.change,
                        stream.input);
    }
};

TEST_P(DecodingOrderTest, GivesEachPictureRightAfterItsSample) {
    const Film film = Make();
    ASSERT_EQ(film.samples.size(), film.pictures.size());
    std::vector<std::span<const uint8_t>> all;
    for (const FilmSample& sample : film.samples)
        all.emplace_back(sample.bytes);
    for (const int threads : {1, 4}) {
        const auto decoder = Open(film, threads);
        ASSERT_TRUE(decoder);
        std::span<const std::span<const uint8_t>> later = all;
        for (const FilmSample& sample : film.samples) {
            later = later.subspan(1);
            for (const int64_t shift : {0, 5}) { // some hosts ask again
                const DecodedSample decoded =
                    decoder->Decode(sample.bytes, sample.time + shift, later);
                ASSERT_EQ(decoded.result, SampleResult::Picture) << sample.time;
                EXPECT_EQ(decoded.picture.time, sample.time + shift);
                EXPECT_FALSE(decoded.picture.isDamaged) << sample.time;
                ASSERT_TRUE(PlaneBytes(decoded.picture.view) == film.pictures.at(sample.time))
                    << sample.time;
            }
        }
    }
}

// Whoever jumps gets right pictures or none, and every picture once a key picture has come, or a
// whole gradual refresh.
TEST_P(DecodingOrderTest, GoesOnAtAnySampleAfterAFlush) {
    const Film film = Make();
    const auto decoder = Open(film);
    const auto header = StreamHeader::Open(film.codec, film.extradata);
    std::vector<SampleHeader> headers;
    for (const FilmSample& sample : film.samples)
        headers.push_back(header->Read(sample.bytes).value());
    constexpr size_t kRun = 16;
    size_t given = 0;
    for (size_t start = 0; start < film.samples.size(); ++start) {
        decoder->Flush();
        const auto later = StreamHeader::Open(film.codec, film.extradata);
        bool hasKey = false;
        int64_t keyTime = 0;
        for (size_t at = start; at < std::min(start + kRun, film.samples.size()); ++at) {
            const FilmSample& sample = film.samples[at];
            const std::optional<int>& refresh = headers[at].refreshLength;
            const bool isRefreshed = refresh && start + size_t(*refresh) <= at;
            if ((headers[at].isKeyFrame || isRefreshed) && !hasKey) {
                hasKey = true;
                keyTime = sample.time;
            }
            const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
            const bool isDue = hasKey && sample.time >= keyTime;
            ASSERT_EQ(later->Read(sample.bytes)->lacksReferences, !isDue);
            ASSERT_EQ(decoded.result, isDue ? SampleResult::Picture : SampleResult::HeldBack)
                << "from " << start << ", sample " << at;
            if (!isDue)
                continue;
            ++given;
            ASSERT_TRUE(PlaneBytes(decoded.picture.view) == film.pictures.at(sample.time))
                << "from " << start << ", sample " << at;
        }
    }
    EXPECT_GE(given, kRun);
}

// Where decoding can begin, and the end.
std::vector<size_t> GroupsOf(const Film& film) {
    const auto header = StreamHeader::Open(film.codec, film.extradata);
    std::vector<size_t> starts;
    for (size_t at = 0; at < film.samples.size(); ++at)
        if (header->Read(film.samples[at].bytes)->isKeyFrame)
            starts.push_back(at);
    starts.push_back(film.samples.size());
    return starts;
}

bool IsRight(const Film& film, const FilmSample& sample, const DecodedSample& decoded) {
    return decoded.result == SampleResult::Picture &&
           PlaneBytes(decoded.picture.view) == film.pictures.at(sample.time);
}

bool IsGood(const DecodedSample& decoded) {
    return decoded.result == SampleResult::Picture && !decoded.picture.isDamaged;
}

// Of H.264 and HEVC: their pictures tell which others they refer to.
class NumberedPicturesTest : public DecodingOrderTest {};

// Nobody tells the decoder. What is shown before a key picture refers to the group before.
TEST_P(NumberedPicturesTest, NoticeJumps) {
    const Film film = Make();
    const std::vector<size_t> groups = GroupsOf(film);
    const auto decoder = Open(film);
    size_t former = 0;
    for (const size_t group : {0, 1, 2, 2, 0, 2, 1, 1}) {
        if (group + 1 >= groups.size())
            continue;
        const int64_t keyTime = film.samples[groups[group]].time;
        for (size_t at = groups[group]; at < groups[group + 1]; ++at) {
            const FilmSample& sample = film.samples[at];
            const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
            const bool isDue = group == former + 1 || sample.time >= keyTime;
            ASSERT_EQ(IsGood(decoded), isDue) << former << " to " << group << ", sample " << at;
            ASSERT_TRUE(!isDue || IsRight(film, sample, decoded)) << "sample " << at;
        }
        former = group;
    }
}

// With one sample cut to a part of its bytes, or lost: 0. Hands on what becomes of each.
template<typename Check>
void DecodeBroken(const Film& film, size_t broken, size_t part, const Check& check,
                  size_t start = 0) {
    const auto decoder = Open(film);
    for (size_t at = start; at < film.samples.size(); ++at) {
        FilmSample sample = film.samples[at];
        if (at == broken)
            sample.bytes.resize(part ? sample.bytes.size() / part : 0);
        check(at, decoder->Decode(sample.bytes, sample.time));
    }
}

// No wrong picture is a good one, and from the next key picture on all are right again.
TEST_P(NumberedPicturesTest, KnowWhatALostOrDamagedSampleSpoils) {
    const Film film = Make();
    const std::vector<size_t> groups = GroupsOf(film);
    const size_t group = groups.size() > 2 ? 1 : 0;
    const size_t next = groups[group + 1];
    const int64_t nextTime = next < film.samples.size() ? film.samples[next].time : 0;
    for (size_t broken = groups[group]; broken < next; ++broken)
        for (const size_t part : {size_t(0), 2 + broken % 2}) {
            // FFmpeg doesn't notice the end of a slice that has no length.
            if (part && film.codec == "hevc" && GetParam().container == std::string("ts"))
                continue;
            DecodeBroken(film, broken, part, [&](size_t at, const DecodedSample& decoded) {
                const FilmSample& sample = film.samples[at];
                const bool isDue = at < broken || (at >= next && sample.time >= nextTime);
                EXPECT_TRUE(IsGood(decoded) ? IsRight(film, sample, decoded) : !isDue)
                    << "sample " << at << " with 1/" << part << " of " << broken;
            });
        }
}

// HEVC's pictures that are shown after a key picture refer to none that is shown before it.
TEST(DecodingOrderLosses, EndWithThePicturesThatAreShownBeforeAKeyPicture) {
    const Film film = MakeFilm(
        "-c:v libx265 -pix_fmt yuv420p -x265-params "
        "log-level=none:keyint=12:min-keyint=12:scenecut=0:bframes=5:b-adapt=0:b-pyramid=1");
    const std::vector<size_t> groups = GroupsOf(film);
    ASSERT_GT(groups.size(), 3u);
    const int64_t keyTime = film.samples[groups[1]].time;
    size_t spoiled = 0;
    for (size_t broken = groups[1] + 1; film.samples[broken].time < keyTime; ++broken)
        for (const size_t part : {0, 2})
            DecodeBroken(film, broken, part, [&](size_t at, const DecodedSample& decoded) {
                const FilmSample& sample = film.samples[at];
                const bool mayFail = at >= broken && at < groups[2] && sample.time < keyTime;
                spoiled += at > broken && !IsGood(decoded);
                EXPECT_TRUE(IsGood(decoded) ? IsRight(film, sample, decoded) : mayFail)
                    << "sample " << at << " with 1/" << part << " of " << broken;
            });
    EXPECT_GT(spoiled, 0u);
}

// Hosts may leave out what is shown before the key picture where they begin, and nothing else.
TEST_P(NumberedPicturesTest, KnowWhatALossBehindTheFirstKeyPictureSpoils) {
    const Film film = Make();
    const std::vector<size_t> groups = GroupsOf(film);
    const size_t start = groups[groups.size() > 2 ? 1 : 0];
    for (size_t lost = start + 1; lost < std::min(start + 5, film.samples.size()); ++lost)
        for (const size_t part : {0, 2})
            DecodeBroken(
                film, lost, part,
                [&](size_t at, const DecodedSample& decoded) {
                    EXPECT_TRUE(!IsGood(decoded) || IsRight(film, film.samples[at], decoded))
                        << "sample " << at << " with 1/" << part << " of " << lost;
                },
                start);
}

// What hosts do to a group of samples.
enum class Fate { Whole, Lost, Cut, Holed, Repeated, EndsSequence };

// They only save time: each picture, also a damaged stream's, is what it would be without them.
TEST_P(NumberedPicturesTest, AreTheSameWithLaterSamplesKnown) {
    const Film film = Make();
    const std::vector<size_t> groups = GroupsOf(film);
    constexpr uint8_t kEndOfSequence = 36 << 1; // of HEVC; H.264 passes over it
    Bytes end{0, 0, 0, 2, kEndOfSequence, 1};
    if (GetParam().container == std::string("ts"))
        end = {0, 0, 1, kEndOfSequence, 1};
    std::mt19937 random(5);
    for (int round = 0; round < 12; ++round) {
        std::vector<Bytes> samples;
        size_t group = 0;
        for (int part = 0; part < 4; ++part) {
            group = (random() % 2 ? group + 1 : random()) % (groups.size() - 1);
            const size_t changed = groups[group] + random() % (groups[group + 1] - groups[group]);
            const auto fate = Fate(random() % 6);
            for (size_t at = groups[group]; at < groups[group + 1]; ++at) {
                Bytes sample = film.samples[at].bytes;
                if (at == changed && fate == Fate::Lost)
                    continue;
                if (at == changed && fate == Fate::Cut)
                    sample.resize(sample.size() / 2);
                if (at == changed && fate == Fate::Holed)
                    std::fill(sample.begin() + ptrdiff_t(sample.size() / 2), sample.end(), 0);
                if (at + 1 == groups[group + 1] && fate == Fate::EndsSequence)
                    sample.insert(sample.end(), end.begin(), end.end());
                samples.insert(samples.end(), at == changed && fate == Fate::Repeated ? 2 : 1,
                               sample);
            }
        }
        const std::vector<std::span<const uint8_t>> all(samples.begin(), samples.end());
        const auto alone = Open(film, 1), ahead = Open(film, 4);
        for (size_t at = 0; at < all.size(); ++at) {
            const size_t known = std::min(all.size() - at - 1, size_t(random() % 3 * 4));
            const DecodedSample expected = alone->Decode(all[at], int64_t(at));
            const DecodedSample decoded =
                ahead->Decode(all[at], int64_t(at), std::span(all).subspan(at + 1, known));
            SCOPED_TRACE(testing::Message() << "round " << round << ", sample " << at);
            ASSERT_EQ(decoded.result, expected.result);
            ASSERT_EQ(decoded.picture.isDamaged, expected.picture.isDamaged);
            if (!IsGood(expected))
                continue;
            EXPECT_EQ(decoded.picture.time, int64_t(at));
            ASSERT_TRUE(PlaneBytes(decoded.picture.view) == PlaneBytes(expected.picture.view));
        }
    }
}

// An open key picture behind a loss makes the decoder begin anew, with the sets that are due there.
TEST(DecodingOrderSets, ComeInTheirTurnThoughLaterSamplesAreKnown) {
    constexpr char kCoding[] = "-c:v libx265 -pix_fmt yuv420p -x265-params "
                               "log-level=none:keyint=12:min-keyint=12:scenecut=0";
    const Film film = MakeFilm(kCoding, "ts");
    const size_t key = GroupsOf(film).at(1);
    std::vector<Bytes> samples;
    for (size_t at = 0; at < key + 2; ++at)
        if (at != 1)
            samples.push_back(film.samples[at].bytes);
    Bytes& opening = samples[key - 1];
    StreamUnits units(VideoCodec::HEVC, opening);
    ptrdiff_t sets = 0;
    for (auto unit = units.Next(); unit->role != UnitRole::FirstSlice; unit = units.Next())
        sets += ptrdiff_t(unit->bytes.size());
    ASSERT_GT(sets, 0);
    opening.erase(opening.begin(), opening.begin() + sets);
    samples.push_back(MakeFilm(kCoding, "ts", "", "testsrc2=s=160x96:r=25:d=0.1").samples[0].bytes);

    const std::vector<std::span<const uint8_t>> all(samples.begin(), samples.end());
    const auto decoder = Open(film);
    for (size_t at = 0; at < all.size(); ++at) {
        const DecodedSample decoded = decoder->Decode(all[at], 0, std::span(all).subspan(at + 1));
        if (at == key - 1) {
            EXPECT_TRUE(IsRight(film, film.samples[key], decoded));
        }
    }
}

TEST_P(DecodingOrderTest, GivesWhatFFmpegDoesBetweenLostSamples) {
    const Film film = Make("-bsf:v noise=drop='eq(mod(n\\,7)\\,4)'");
    const auto decoder = Open(film);
    size_t compared = 0;
    for (const FilmSample& sample : film.samples) {
        const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
        const auto picture = film.pictures.find(sample.time);
        if (!IsGood(decoded) || picture == film.pictures.end())
            continue;
        ++compared;
        EXPECT_TRUE(PlaneBytes(decoded.picture.view) == picture->second) << sample.time;
    }
    EXPECT_GE(compared, 4u); // of MPEG-4 more: nothing shows what depends on a lost sample
}

// Nothing can have been left out where all pictures are shown as they come.
TEST(DecodingOrderLosses, SpoilPicturesBehindTheFirstKeyPictureOfAStreamInDisplayOrder) {
    constexpr uint8_t kRecoveryPoint[] = {0, 0, 1, 6, 6, 1, 0xC4, 0x80};
    constexpr size_t kKey = 10;
    Film film = MakeFilm("-c:v libx264 -pix_fmt yuv420p -bf 0 -refs 1 -g 100 -x264-params "
                         "min-keyint=50:scenecut=100",
                         "ts", "", "\"testsrc2=s=160x96:d=0.8,negate=enable='gte(n,10)'\"");
    Bytes& sample = film.samples[kKey].bytes;
    sample.insert(sample.begin(), std::begin(kRecoveryPoint), std::end(kRecoveryPoint));
    const auto decoder = Open(film);
    decoder->Decode(film.samples[0].bytes); // has the parameter sets
    decoder->Flush();
    for (size_t at = kKey; at < film.samples.size(); ++at) {
        if (at == kKey + 1)
            continue;
        const DecodedSample decoded = decoder->Decode(film.samples[at].bytes);
        EXPECT_EQ(IsGood(decoded), at == kKey) << at;
    }
}

// Nothing marks them as key pictures.
TEST(DecodingOrderLosses, EndWithIntraPicturesAndGradualRefreshes) {
    const Film films[] = {
        MakeFilm("-c:v libx264 -pix_fmt yuv420p -bf 2 -x264-params "
                 "open-gop=1:b-adapt=0:scenecut=0:keyint=9:min-keyint=9",
                 "ts", "-bsf:v filter_units=remove_types=6"),
        MakeFilm("-c:v libx264 -pix_fmt yuv420p -x264-params intra-refresh=1:keyint=10:bframes=0")};
    for (const Film& film : films) {
        const auto decoder = Open(film);
        for (size_t at = 0; at < film.samples.size(); ++at) {
            if (at == 3)
                continue;
            const FilmSample& sample = film.samples[at];
            const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
            const bool isDue = at < 3 || at >= 22;
            EXPECT_TRUE(IsGood(decoded) ? IsRight(film, sample, decoded) : !isDue) << at;
        }
    }
}

// The decoder puts a picture in the lost one's place, and B pictures may then refer to that.
TEST(DecodingOrderLosses, MoveOtherReferences) {
    const Film film = MakeFilm( // the second scene begins with an intra picture that isn't a key
        "-c:v libx264 -pix_fmt yuv420p -bf 3 -refs 1 -x264-params "
        "b-pyramid=normal:b-adapt=0:keyint=250:min-keyint=120:scenecut=60",
        "ts", "",
        "'testsrc2=s=96x64:r=25:d=0.84,format=yuv420p[a];"
        "mandelbrot=s=96x64:r=25,format=yuv420p,trim=duration=0.6[b];[a][b]concat'");
    for (size_t lost = 1; lost < film.samples.size(); ++lost)
        DecodeBroken(film, lost, 0, [&](size_t at, const DecodedSample& decoded) {
            EXPECT_TRUE(!IsGood(decoded) || IsRight(film, film.samples[at], decoded))
                << "sample " << at << " without " << lost;
        });
}

// Open groups whose intra pictures nothing marks.
Film MakeUnmarkedFilm(const std::string& settings, const std::string& seconds = "2.4") {
    return MakeFilm("-c:v libx264 -pix_fmt yuv420p -x264-params "
                    "open-gop=1:b-adapt=0:scenecut=0:" +
                        settings,
                    "ts", "-bsf:v filter_units=remove_types=6",
                    "testsrc2=s=160x96:r=25:d=" + seconds);
}

std::vector<size_t> IntraPicturesOf(const Film& film) {
    const auto header = StreamHeader::Open(film.codec, film.extradata);
    std::vector<size_t> found;
    for (size_t at = 0; at < film.samples.size(); ++at)
        if (header->Read(film.samples[at].bytes)->type == PictureType::I)
            found.push_back(at);
    return found;
}

// The decoder takes the jump for a loss; what it makes up in place of that is gone before B
// pictures would find it.
TEST(DecodingOrderLosses, LeaveWhatIsShownBehindAJumpRight) {
    for (const auto& [settings, seen] :
         {std::pair("bframes=5:ref=4:b-pyramid=normal:keyint=16", 1),
          std::pair("bframes=3:ref=3:b-pyramid=none:keyint=12", 2),
          std::pair("bframes=3:ref=8:b-pyramid=none:keyint=12", 2)}) {
        const Film film = MakeUnmarkedFilm(settings);
        const std::vector<size_t> groups = IntraPicturesOf(film);
        ASSERT_GE(groups.size(), 4u);
        for (const size_t from : groups)
            for (size_t group = 1; group + 1 < groups.size(); ++group) {
                const auto decoder = Open(film);
                decoder->Decode(film.samples[0].bytes); // has the parameter sets
                for (size_t at = from; at < from + size_t(seen); ++at)
                    decoder->Decode(film.samples[at].bytes);
                const FilmSample& first = film.samples[groups[group]];
                for (size_t at = groups[group]; at < groups[group + 1]; ++at) {
                    const FilmSample& sample = film.samples[at];
                    const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
                    EXPECT_TRUE(sample.time < first.time || IsRight(film, sample, decoded))
                        << from << " to " << at;
                    EXPECT_EQ(IsGood(decoded), sample.time >= first.time) << from << " to " << at;
                }
            }
    }
}

// The decoder makes up nothing for the first number that is lost behind a B picture: an older
// reference stays, and later B pictures find it.
TEST(DecodingOrderLosses, LeaveOlderReferencesBehindAJump) {
    constexpr size_t kFrom = 43, kSeen = 5, kTo = 7, kNextButOne = 25;
    const Film film = MakeUnmarkedFilm("bframes=5:ref=4:b-pyramid=normal:keyint=12");
    const auto decoder = Open(film);
    decoder->Decode(film.samples[0].bytes); // has the parameter sets
    for (size_t at = kFrom; at < kFrom + kSeen; ++at)
        decoder->Decode(film.samples[at].bytes);
    for (size_t at = kTo; at < kFrom; ++at) {
        const FilmSample& sample = film.samples[at];
        const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
        EXPECT_TRUE(IsGood(decoded) ? IsRight(film, sample, decoded) : at < kNextButOne) << at;
    }
}

// What should have removed a reference is lost. The next one with the same number does, 32 later.
TEST(DecodingOrderLosses, DoNotComeBackWithTheNumbers) {
    const Film film = MakeUnmarkedFilm("bframes=3:ref=12:b-pyramid=normal:keyint=12", "3.2");
    DecodeBroken(film, 13, 0, [&](size_t at, const DecodedSample& decoded) {
        const bool isDue = at < 13 || at >= 25;
        EXPECT_TRUE(IsGood(decoded) ? IsRight(film, film.samples[at], decoded) : !isDue) << at;
    });
}

// The decoder gives up at the refresh's first picture: number 0 makes it expect no lost ones.
TEST(DecodingOrderLosses, DoNotEndWithARefreshThatLacksItsFirstPicture) {
    constexpr size_t kStart = 16;
    const Film film =
        MakeFilm("-c:v libx264 -pix_fmt yuv420p -x264-params intra-refresh=1:keyint=16:bframes=0",
                 "mp4", "", "mandelbrot=s=160x96:r=25,trim=duration=2.4");
    const auto decoder = Open(film);
    size_t good = 0;
    for (size_t at = kStart; at < film.samples.size(); ++at) {
        const FilmSample& sample = film.samples[at];
        const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
        good += IsGood(decoded);
        EXPECT_TRUE(!IsGood(decoded) || IsRight(film, sample, decoded)) << at;
    }
    EXPECT_GE(good, 16u);
}

// Takes out what stands in front of the slices.
Bytes CutHeaders(VideoCodec codec, Bytes& sample) {
    ptrdiff_t slice = 0;
    StreamUnits units(codec, sample);
    for (auto unit = units.Next(); unit->role != UnitRole::FirstSlice; unit = units.Next())
        slice += ptrdiff_t(unit->bytes.size());
    const Bytes headers(sample.begin(), sample.begin() + slice);
    sample.erase(sample.begin(), sample.begin() + slice);
    return headers;
}

// The decoder that has more threads is another one, which hasn't seen the only parameter sets.
TEST(DecodingOrderSets, StayKnownWhenMorePicturesAreDecodedAtOnce) {
    Film film = MakeFilm("-c:v libx265 -pix_fmt yuv420p -x265-params "
                         "log-level=none:keyint=8:min-keyint=8:scenecut=0:open-gop=0",
                         "ts");
    for (size_t at = 1; at < film.samples.size(); ++at)
        CutHeaders(VideoCodec::HEVC, film.samples[at].bytes);
    std::vector<std::span<const uint8_t>> all;
    for (const FilmSample& sample : film.samples)
        all.emplace_back(sample.bytes);
    const auto decoder = DecodingOrder::Open({.codec = film.codec});
    for (size_t at = 0; at < all.size(); ++at) {
        if (at == 2)
            decoder->SetPictures(4);
        const DecodedSample decoded = decoder->Decode(all[at], 0, std::span(all).subspan(at + 1));
        ASSERT_TRUE(IsGood(decoded) && IsRight(film, film.samples[at], decoded)) << at;
    }
    const std::filesystem::directory_iterator threads("/proc/self/task");
    EXPECT_GT(std::distance(begin(threads), end(threads)), 4);
}

// The decoder has read those of the next film already when the host turns back.
TEST(DecodingOrderSets, OfSamplesThatNeverComeAreForgotten) {
    constexpr size_t kKey = 8;
    constexpr char kCoding[] = "-c:v libx265 -pix_fmt yuv420p -x265-params "
                               "log-level=none:keyint=8:min-keyint=8:scenecut=0:open-gop=0";
    Film film = MakeFilm(kCoding, "ts");
    const Film next = MakeFilm(kCoding, "ts", "", "testsrc2=s=160x96:r=25:d=0.1");
    CutHeaders(VideoCodec::HEVC, film.samples[kKey].bytes);
    const auto decoder = Open(film);
    const std::span<const uint8_t> later = next.samples[0].bytes;
    decoder->Decode(film.samples[0].bytes, 0, {&later, 1});
    decoder->Flush();
    EXPECT_TRUE(IsRight(film, film.samples[kKey], decoder->Decode(film.samples[kKey].bytes)));
}

// The decoder's next thread reads them while this one would write them.
TEST(DecodingOrderSets, BetweenSlicesAreDamage) {
    constexpr int kCopies = 2000;
    const Film film = MakeFilm(
        "-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:slices=3:keyint=1", "ts");
    std::vector<Bytes> samples;
    for (const FilmSample& sample : film.samples) {
        StreamUnits units(VideoCodec::HEVC, sample.bytes);
        Bytes set, bytes;
        while (const auto unit = units.Next()) {
            bytes.insert(bytes.end(), unit->bytes.begin(), unit->bytes.end());
            if (unit->role == UnitRole::ParameterSet)
                set.assign(unit->bytes.begin(), unit->bytes.end());
            for (int copy = 0; unit->role == UnitRole::FirstSlice && copy < kCopies; ++copy)
                bytes.insert(bytes.end(), set.begin(), set.end());
        }
        samples.push_back(bytes);
    }
    const std::vector<std::span<const uint8_t>> all(samples.begin(), samples.end());
    const auto decoder = Open(film);
    for (size_t at = 0; at < all.size(); ++at)
        EXPECT_FALSE(IsGood(decoder->Decode(all[at], 0, std::span(all).subspan(at + 1)))) << at;
}

// Hosts that cut a stream in front of slices leave there what belongs to the next one.
TEST(DecodingOrderSets, MayEndTheSampleBefore) {
    constexpr const char* kCodings[][2] = {
        {"-c:v libx264 -pix_fmt yuv420p -bf 0 -refs 1",
         "-s 160x96 -c:v libx264 -pix_fmt yuv420p -bf 3 -refs 4"},
        {"-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none",
         "-s 160x96 -c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:keyint=9"}};
    for (const auto& [first, second] : kCodings) {
        Film films[] = {MakeFilm(first, "ts"), MakeFilm(second, "ts")};
        const std::string codec = films[0].codec;
        Bytes& last = films[0].samples.back().bytes;
        Bytes& next = films[1].samples.front().bytes;
        const Bytes headers =
            CutHeaders(codec == "hevc" ? VideoCodec::HEVC : VideoCodec::H264, next);
        last.insert(last.end(), headers.begin(), headers.end());
        std::vector<std::span<const uint8_t>> all;
        for (const Film& film : films)
            for (const FilmSample& sample : film.samples)
                all.emplace_back(sample.bytes);
        for (const size_t known : {0, 9}) {
            const auto decoder = DecodingOrder::Open({.codec = codec}, 4);
            std::span<const std::span<const uint8_t>> later = all;
            for (const Film& film : films)
                for (const FilmSample& sample : film.samples) {
                    later = later.subspan(1);
                    const DecodedSample decoded = decoder->Decode(
                        sample.bytes, sample.time, later.first(std::min(known, later.size())));
                    ASSERT_TRUE(IsGood(decoded) && IsRight(film, sample, decoded))
                        << codec << ' ' << sample.time << ", " << known << " known";
                    EXPECT_EQ(decoder->Format()->width, film.width);
                }
        }
    }
}

// Lossless macroblocks have their coefficients in another order.
TEST(DecodingOrderSets, MayChangeBetweenLosslessPicturesAndOthers) {
    for (const std::string format : {"yuv420p", "yuv420p10le"}) {
        const std::string coding = "-c:v libx264 -g 5 -pix_fmt " + format;
        const Film films[] = {MakeFilm(coding + " -crf 1", "ts"),
                              MakeFilm(coding + " -qp 0", "ts")};
        const auto decoder = DecodingOrder::Open({.codec = "h264"});
        for (const size_t film : {0, 1, 0})
            for (const FilmSample& sample : films[film].samples) {
                const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
                ASSERT_TRUE(IsGood(decoded) && IsRight(films[film], sample, decoded))
                    << format << " of film " << film << " at " << sample.time;
            }
    }
}

// Sets the flag that encoders with layers write. x264's Baseline profile has four numbers before
// it.
void AllowGaps(Bytes& stream) {
    constexpr uint8_t kSequenceSet[] = {0, 0, 1, 0x67};
    for (auto set = stream.begin(); set != stream.end(); ++set) {
        set = std::search(set, stream.end(), std::begin(kSequenceSet), std::end(kSequenceSet));
        if (set == stream.end())
            return;
        size_t bit = 8 * 7; // behind profile and level
        const auto isSet = [&] { return set[ptrdiff_t(bit / 8)] >> (7 - bit % 8) & 1; };
        for (int number = 0; number < 4; ++number) {
            const size_t start = bit;
            while (!isSet())
                ++bit;
            bit += bit - start + 1;
        }
        set[ptrdiff_t(bit / 8)] |= uint8_t(0x80 >> bit % 8);
    }
}

// Then only what a picture refers to tells whether the missing one was left out on purpose.
TEST(DecodingOrderLosses, SpoilLaterPicturesWhereGapsAreAllowed) {
    Film film = MakeFilm("-c:v libx264 -pix_fmt yuv420p -profile:v baseline -refs 2 -g 20", "ts");
    const auto decoder = DecodingOrder::Open({.codec = film.codec});
    for (size_t at = 0; at < film.samples.size(); ++at) {
        if (at == 5)
            continue;
        AllowGaps(film.samples[at].bytes);
        const FilmSample& sample = film.samples[at];
        const DecodedSample decoded = decoder->Decode(sample.bytes, sample.time);
        ASSERT_EQ(IsGood(decoded), at < 5 || at >= 20) << at;
        EXPECT_TRUE(!IsGood(decoded) || IsRight(film, sample, decoded)) << at;
    }
}

// HEVC's messages about it tell how programs may add it to the pictures that they show.
TEST(DecodingOrderGrain, IsLeftOut) {
    constexpr uint8_t kGrain[] = {0, 0, 1, 39 << 1, 1, 19, 2, 0, 0x86, 0x80};
    const Film film = MakeFilm("-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none", "ts");
    const auto decoder = Open(film);
    for (const FilmSample& sample : film.samples) {
        Bytes bytes(std::begin(kGrain), std::end(kGrain));
        bytes.insert(bytes.end(), sample.bytes.begin(), sample.bytes.end());
        const DecodedSample decoded = decoder->Decode(bytes);
        ASSERT_TRUE(IsGood(decoded) && IsRight(film, sample, decoded)) << sample.time;
    }
}

struct FieldFilm {
    const char* codec;
    const char* coding;
    bool hasFieldRows;
};

// Also behind others of the same decoder. HEVC's fields are pictures of their own.
TEST(DecodingOrderFields, AreWhatThePictureItselfSays) {
    constexpr char kInput[] = "testsrc2=s=320x184:r=25:d=0.4";
    constexpr FieldFilm kFilms[] = {
        {"h264", "-c:v libx264 -pix_fmt yuv420p -flags +ildct+ilme -x264-params tff=1", true},
        {"h264", "-c:v libx264 -pix_fmt yuv420p", false},
        {"hevc", "-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:interlace=tff", false},
        {"hevc", "-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none", false},
    };
    for (const std::string codec : {"h264", "hevc"}) {
        const auto inOrder = DecodingOrder::Open({.codec = codec});
        const auto decoder = Decoder::Open({.codec = codec});
        const auto header = StreamHeader::Open(codec);
        for (const FieldFilm& film : kFilms) {
            if (film.codec != codec)
                continue;
            for (const FilmSample& sample : MakeFilm(film.coding, "ts", "", kInput).samples) {
                EXPECT_EQ(header->Read(sample.bytes)->isInterlaced, film.hasFieldRows);
                EXPECT_EQ(inOrder->Decode(sample.bytes).picture.view.isInterlaced,
                          film.hasFieldRows);
                decoder->Send(sample.bytes);
            }
            decoder->Drain();
            while (const std::optional<Picture> picture = decoder->Receive())
                EXPECT_EQ(picture->view.isInterlaced, film.hasFieldRows);
        }
    }
}

// What the memory held before would show there.
TEST(DecodingOrderSlices, MissingOnesAreDamage) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        const Film film = MakeFilm(codec == VideoCodec::H264
                                       ? "-c:v libx264 -pix_fmt yuv420p -x264-params slices=4"
                                       : "-c:v libx265 -pix_fmt yuv420p -x265-params "
                                         "log-level=none:slices=3",
                                   "ts");
        for (const int threads : {1, 4}) {
            const auto decoder = Open(film, threads);
            for (size_t i = 0; i < 8; ++i) {
                const bool isCut = i == 7;
                Bytes sample = film.samples[i].bytes;
                StreamUnits units(codec, sample);
                size_t lastSlice = 0;
                while (const auto unit = units.Next())
                    if (unit->role == UnitRole::Other)
                        lastSlice = size_t(unit->bytes.data() - sample.data());
                ASSERT_GT(lastSlice, 0u);
                if (isCut)
                    sample.resize(lastSlice);
                const DecodedSample decoded = decoder->Decode(sample);
                ASSERT_EQ(decoded.result, SampleResult::Picture);
                EXPECT_EQ(decoded.picture.isDamaged, isCut) << film.codec << ' ' << threads;
            }
        }
    }
}

struct CutFilm {
    const char* coding;
    const char* container;
};

constexpr size_t kAll = 1 << 20;

// The end is cut off, or so many bytes read as zeros, as a file's holes do.
void Damage(Bytes& sample, size_t from, size_t zeros) {
    if (zeros == 0)
        sample.resize(from);
    else
        std::fill_n(sample.begin() + ptrdiff_t(from), std::min(zeros, sample.size() - from), 0);
}

// Puts zeros behind the last slice. The length in front of it counts them.
void Pad(Bytes& sample, bool hasLengths, size_t zeros) {
    for (size_t at = 0, next = 0; hasLengths && at < sample.size(); at = next) {
        size_t length = 0;
        for (size_t byte = 0; byte < 4; ++byte)
            length = length << 8 | sample[at + byte];
        next = at + 4 + length;
        for (size_t byte = 0; byte < 4 && next == sample.size(); ++byte)
            sample[at + byte] = uint8_t((length + zeros) >> (24 - 8 * byte));
    }
    sample.resize(sample.size() + zeros);
}

// With start codes nothing but the slice's own data tells of the cut. HEVC's decoder goes on behind
// it and makes up the rest. Zeros behind a whole slice are no damage.
TEST(DecodingOrderSlices, CutOnesAreDamageAndHarmNoOther) {
    constexpr CutFilm kCutFilms[] = {
        {"-c:v libx264 -pix_fmt yuv420p -g 1", "ts"},
        {"-c:v libx264 -pix_fmt yuv420p -g 1 -x264-params slices=3", "mp4"},
        {"-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:info=0:keyint=1:wpp=1", "ts"},
        {"-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:info=0:keyint=1:wpp=0", "ts"},
        {"-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:info=0:keyint=1:crf=40", "mp4"},
        {"-c:v libx265 -pix_fmt yuv420p -x265-params log-level=none:info=0:keyint=1:slices=3",
         "ts"},
    };
    for (const auto& [coding, container] : kCutFilms) {
        const Film film =
            MakeFilm(coding, container, "", "testsrc2=s=322x182:r=25:d=0.12,noise=alls=40");
        ASSERT_EQ(film.samples.size(), 3u);
        for (const int threads : {1, 4})
            for (const size_t zeros : {size_t(0), size_t(512), kAll})
                for (const size_t percent : {5, 30, 50, 70, 95}) {
                    SCOPED_TRACE(testing::Message()
                                 << coding << ' ' << container << ", " << threads << " threads, "
                                 << percent << "%, " << zeros << " zeros");
                    const auto inOrder = Open(film, threads);
                    const auto decoder = Decoder::Open(
                        {.codec = film.codec, .extradata = film.extradata, .threads = threads});
                    for (size_t i = 0; i < 3; ++i) {
                        Bytes sample = film.samples[i].bytes;
                        if (i == 1)
                            Damage(sample, sample.size() * percent / 100, zeros);
                        else
                            Pad(sample, container == std::string("mp4"), 99);
                        const DecodedSample decoded = inOrder->Decode(sample);
                        EXPECT_EQ(IsGood(decoded), i != 1);
                        EXPECT_EQ(IsRight(film, film.samples[i], decoded), i != 1);
                        decoder->Send(sample, film.samples[i].time);
                    }
                    decoder->Drain();
                    size_t good = 0;
                    while (const std::optional<Picture> picture = decoder->Receive()) {
                        if (picture->isDamaged)
                            continue;
                        ++good;
                        EXPECT_TRUE(PlaneBytes(picture->view) == film.pictures.at(picture->time));
                    }
                    EXPECT_EQ(good, 2u);
                }
    }
}

// Zeros may stand in front of it. Behind it no picture refers to those before it.
TEST(DecodingOrderSlices, HideNoEndOfSequenceBehindThem) {
    constexpr uint8_t kEnd[] = {0, 0, 0, 1, 36 << 1, 1};
    const Film film = MakeFilm("-c:v libx265 -pix_fmt yuv420p -x265-params "
                               "log-level=none:keyint=12:min-keyint=12:scenecut=0:bframes=4",
                               "ts");
    const size_t key = GroupsOf(film).at(1);
    const auto decoder = Open(film);
    size_t heldBack = 0;
    for (size_t at = 0; at < film.samples.size(); ++at) {
        const FilmSample& sample = film.samples[at];
        Bytes bytes = sample.bytes;
        if (at + 1 == key) {
            bytes.resize(bytes.size() + 99);
            bytes.insert(bytes.end(), std::begin(kEnd), std::end(kEnd));
        }
        const DecodedSample decoded = decoder->Decode(bytes);
        const bool refersBack = at > key && sample.time < film.samples[key].time;
        heldBack += refersBack;
        EXPECT_EQ(decoded.result, refersBack ? SampleResult::HeldBack : SampleResult::Picture)
            << at;
    }
    EXPECT_GT(heldBack, 0u);
}

std::string NameOf(const testing::TestParamInfo<Stream>& stream) {
    return stream.param.name;
}

INSTANTIATE_TEST_SUITE_P(Streams, DecodingOrderTest, testing::ValuesIn(kStreams), NameOf);
INSTANTIATE_TEST_SUITE_P(Streams, NumberedPicturesTest,
                         testing::ValuesIn(std::begin(kStreams), std::end(kStreams) - 1), NameOf);

} // namespace
