#include "FFmpegBridge/VideoEncoder.h"

#include "FFmpegBridge/Planes.h"
#include "StreamFile.h"

#include <TestFilms/MovingPicture.h>

#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <numeric>
#include <sys/resource.h>

using namespace FFmpegBridge;
using namespace TestFilms;
using testing::ElementsAreArray;

namespace {

using Fields = std::map<std::string, std::string>;

struct Stream {
    std::vector<uint8_t> parameterSets;
    std::vector<uint8_t> bytes;
    std::vector<EncodedPicture> pictures; // without their data
};

FilmSettings FilmOf(const VideoSettings& settings) {
    return {PlanarYCbCr(settings.chroma, settings.bits), settings.width, settings.height,
            settings.fieldOrder};
}

Stream EncodeFilm(const VideoSettings& settings, int pictures, int noise = 0) {
    Stream stream;
    std::string reason;
    const auto encoder = VideoEncoder::Open(settings, reason);
    EXPECT_TRUE(encoder) << reason;
    if (!encoder)
        return stream;
    stream.parameterSets.assign(encoder->ParameterSets().begin(), encoder->ParameterSets().end());
    const auto collect = [&stream](const EncodedPicture& picture) {
        stream.bytes.insert(stream.bytes.end(), picture.data.begin(), picture.data.end());
        stream.pictures.push_back(picture);
        stream.pictures.back().data = {};
    };
    FilmSettings film = FilmOf(settings);
    film.noise = noise;
    for (int number = 0; number < pictures; ++number)
        EXPECT_TRUE(encoder->Encode(DrawMovingPicture(film, number).view, collect))
            << encoder->FailureReason();
    EXPECT_TRUE(encoder->Finish(collect)) << encoder->FailureReason();
    return stream;
}

// As a container's reader hands them out: parameter sets first.
std::vector<uint8_t> EncodeWithSets(const VideoSettings& settings, int pictures) {
    const Stream stream = EncodeFilm(settings, pictures);
    std::vector<uint8_t> bytes = stream.parameterSets;
    bytes.insert(bytes.end(), stream.bytes.begin(), stream.bytes.end());
    return bytes;
}

VideoSettings Small(VideoCodec codec) {
    VideoSettings settings{.codec = codec, .width = 320, .height = 192};
    settings.speed = EncoderSpeed::Veryfast;
    return settings;
}

VideoSettings With(VideoSettings settings, const std::function<void(VideoSettings&)>& change) {
    change(settings);
    return settings;
}

// --- What the stream says of itself -------------------------------------------------------------

struct HeaderCase {
    const char* name;
    VideoSettings settings;
    const char* entries;
    Fields expected;
};

constexpr const char* kStreamEntries =
    "stream=profile,level,width,height,sample_aspect_ratio,r_frame_rate,pix_fmt,field_order,"
    "color_primaries,color_transfer,color_space,color_range";

const HeaderCase kHeaderCases[] = {
    {"H.264",
     With(Small(VideoCodec::H264),
          [](VideoSettings& settings) {
              settings.width = 720;
              settings.height = 576;
              settings.frameRate = {30000, 1001};
              settings.pixelAspect = {118, 81};
              settings.profile = VideoProfile::High;
              settings.speed = EncoderSpeed::Ultrafast; // without the profile's own tools
              settings.level = 41;
              settings.colors = {5, 6, 5, true};
          }),
     kStreamEntries,
     {{"profile", "High"},
      {"level", "41"},
      {"width", "720"},
      {"height", "576"},
      {"sample_aspect_ratio", "118:81"},
      {"r_frame_rate", "30000/1001"},
      {"pix_fmt", "yuvj420p"},
      {"color_primaries", "bt470bg"},
      {"color_transfer", "smpte170m"},
      {"color_space", "bt470bg"}}},
    {"H.264, main profile",
     With(Small(VideoCodec::H264),
          [](VideoSettings& settings) {
              settings.profile = VideoProfile::Main;
              settings.speed = EncoderSpeed::Ultrafast;
              settings.pixelAspect = {65535, 4096};
          }),
     kStreamEntries,
     {{"profile", "Main"}, {"sample_aspect_ratio", "65535:4096"}}},
    {"H.264, baseline",
     With(Small(VideoCodec::H264),
          [](VideoSettings& settings) { settings.profile = VideoProfile::Baseline; }),
     kStreamEntries,
     {{"profile", "Constrained Baseline"}, {"color_space", "unknown"}}},
    {"H.264, top field first",
     With(Small(VideoCodec::H264),
          [](VideoSettings& settings) { settings.fieldOrder = FieldOrder::TopFirst; }),
     "frame=interlaced_frame,top_field_first",
     {{"interlaced_frame", "1"}, {"top_field_first", "1"}}},
    {"H.264, bottom field first",
     With(Small(VideoCodec::H264),
          [](VideoSettings& settings) { settings.fieldOrder = FieldOrder::BottomFirst; }),
     "frame=interlaced_frame,top_field_first",
     {{"interlaced_frame", "1"}, {"top_field_first", "0"}}},
    {"H.264, 10 bits, 4:2:2, a rate of 31 bits",
     With(Small(VideoCodec::H264),
          [](VideoSettings& settings) {
              settings.bits = 10;
              settings.chroma = ChromaSampling::Half422;
              settings.profile = VideoProfile::High422;
              settings.frameRate = {2147483647, 71660000};
          }),
     kStreamEntries,
     {{"profile", "High 4:2:2"}, {"pix_fmt", "yuv422p10le"}}},
    {"HEVC",
     With(Small(VideoCodec::HEVC),
          [](VideoSettings& settings) {
              settings.frameRate = {24000, 1001};
              settings.pixelAspect = {16, 11};
              settings.level = 31;
              settings.profile = VideoProfile::Main;
              settings.colors = {1, 1, 1, false};
          }),
     kStreamEntries,
     {{"profile", "Main"},
      {"level", "93"},
      {"sample_aspect_ratio", "16:11"},
      {"r_frame_rate", "24000/1001"},
      {"pix_fmt", "yuv420p"},
      {"color_primaries", "bt709"},
      {"color_range", "tv"}}},
    {"HEVC, a side below the smallest block of level 5",
     With(Small(VideoCodec::HEVC),
          [](VideoSettings& settings) {
              settings.height = 30;
              settings.level = 51;
          }),
     kStreamEntries,
     {{"level", "123"}, {"height", "30"}}},
    {"HEVC, key pictures alone",
     With(Small(VideoCodec::HEVC),
          [](VideoSettings& settings) {
              settings.profile = VideoProfile::Main;
              settings.keyDistance = 1;
          }),
     kStreamEntries,
     {{"profile", "Main"}}},
    {"HEVC, 10 bits, PQ",
     With(Small(VideoCodec::HEVC),
          [](VideoSettings& settings) {
              settings.bits = 10;
              settings.profile = VideoProfile::Main10;
              settings.colors = {9, 16, 9, false};
          }),
     kStreamEntries,
     {{"profile", "Main 10"},
      {"pix_fmt", "yuv420p10le"},
      {"color_primaries", "bt2020"},
      {"color_transfer", "smpte2084"},
      {"color_space", "bt2020nc"}}},
};

TEST(VideoEncoderTest, SettingsStandInTheStream) {
    for (const HeaderCase& test : kHeaderCases) {
        SCOPED_TRACE(test.name);
        const Stream stream = EncodeFilm(test.settings, 3);
        Fields probed = StreamFile(test.settings.codec, stream.bytes).Probe(test.entries);
        for (const auto& [name, value] : test.expected)
            EXPECT_EQ(probed[name], value) << name;
    }
}

class MessagesTest : public testing::TestWithParam<std::tuple<VideoCodec, bool>> {};

TEST_P(MessagesTest, DisplayDelimitersAndRateStandInTheStream) {
    const auto [codec, repeatHeaders] = GetParam();
    VideoSettings settings = Small(codec);
    settings.repeatHeaders = repeatHeaders;
    settings.bits = 10;
    settings.delimiters = true;
    settings.rateControl = RateControl::ConstantRate;
    settings.bitRate = 640'000;
    settings.bufferSize = 1'280'000;
    settings.masteringDisplay = {{8500, 39850},  {6550, 2300}, {35400, 14600},
                                 {15635, 16450}, 10'000'000,   50};
    settings.contentLight = {1000, 400};
    Fields fields = StreamFile(codec, EncodeWithSets(settings, 3)).TraceHeaders();
    EXPECT_EQ(fields["display_primaries_x[0]"], "8500");
    EXPECT_EQ(fields["display_primaries_y[1]"], "2300");
    EXPECT_EQ(fields["display_primaries_x[2]"], "35400");
    EXPECT_EQ(fields["white_point_y"], "16450");
    EXPECT_EQ(fields["max_display_mastering_luminance"], "10000000");
    EXPECT_EQ(fields["min_display_mastering_luminance"], "50");
    EXPECT_EQ(fields["max_content_light_level"], "1000");
    EXPECT_EQ(fields["max_pic_average_light_level"], "400");
    const int64_t rate = (std::stoll(fields["bit_rate_value_minus1[0]"]) + 1)
                         << (6 + std::stoi(fields["bit_rate_scale"]));
    EXPECT_EQ(rate, settings.bitRate);
    EXPECT_EQ(fields["cbr_flag[0]"], "1");
    EXPECT_TRUE(fields.contains(codec == VideoCodec::H264 ? "primary_pic_type" : "pic_type"));
}

INSTANTIATE_TEST_SUITE_P(All, MessagesTest,
                         testing::Combine(testing::Values(VideoCodec::H264, VideoCodec::HEVC),
                                          testing::Bool()));

TEST(VideoEncoderTest, HighTierIsToldWhereTheRateNeedsIt) {
    for (const int64_t rate : {20'000'000, 30'000'000}) {
        VideoSettings settings = Small(VideoCodec::HEVC);
        settings.level = 50;
        settings.highTier = true;
        settings.rateControl = RateControl::ConstantRate;
        settings.bitRate = rate;
        Fields fields = StreamFile(VideoCodec::HEVC, EncodeFilm(settings, 2).bytes).TraceHeaders();
        EXPECT_EQ(fields["general_tier_flag"], rate > 25'000'000 ? "1" : "0");
        EXPECT_EQ(fields["general_level_idc"], "150");
    }
}

// --- Pictures and their order -------------------------------------------------------------------

struct OrderCase {
    const char* name;
    VideoCodec codec;
    int bits;
    FieldOrder fieldOrder;
    std::optional<int> bPictures;
    bool bPyramid;
    bool openGroups;
    std::vector<int64_t> firstNumbers; // in decoding order
};

const OrderCase kOrderCases[] = {
    {"H.264", VideoCodec::H264, 8, FieldOrder::Progressive, {}, false, false, {0}},
    {"H.264, flat", VideoCodec::H264, 8, FieldOrder::Progressive, 3, false, false, {0, 4, 1, 2, 3}},
    {"H.264, pyramid", VideoCodec::H264, 8, FieldOrder::Progressive, 3, true, false, {0, 4, 2, 1}},
    {"H.264, open", VideoCodec::H264, 10, FieldOrder::Progressive, 2, false, true, {0, 3, 1, 2}},
    {"H.264, fields", VideoCodec::H264, 8, FieldOrder::BottomFirst, 2, false, false, {0, 3, 1, 2}},
    {"HEVC", VideoCodec::HEVC, 8, FieldOrder::Progressive, 0, false, false, {0, 1, 2, 3}},
    {"HEVC, flat", VideoCodec::HEVC, 8, FieldOrder::Progressive, 3, false, false, {0, 4, 1, 2, 3}},
    {"HEVC, pyramid", VideoCodec::HEVC, 10, FieldOrder::Progressive, 3, true, true, {0, 4, 2, 1}},
};

double Decibels(const std::vector<uint8_t>& one, const uint8_t* other, int bits) {
    double sum = 0;
    const size_t step = bits > 8 ? 2 : 1, count = one.size() / step;
    for (size_t at = 0; at < count; ++at) {
        const auto read = [&](const uint8_t* from) {
            return bits > 8 ? from[2 * at] | from[2 * at + 1] << 8 : from[at];
        };
        const double difference = read(one.data()) - read(other);
        sum += difference * difference;
    }
    const double largest = (1 << bits) - 1;
    return 10 * std::log10(largest * largest * double(count) / std::max(sum, 1e-9));
}

TEST(VideoEncoderTest, PicturesComeBackInOrderAndAlike) {
    constexpr int kPictures = 40, kKeyDistance = 12;
    for (const OrderCase& test : kOrderCases) {
        SCOPED_TRACE(test.name);
        VideoSettings settings = Small(test.codec);
        settings.bits = test.bits;
        settings.fieldOrder = test.fieldOrder;
        settings.bPictures = test.bPictures;
        settings.bPyramid = test.bPyramid;
        settings.openGroups = test.openGroups;
        settings.keyDistance = kKeyDistance;
        settings.quality = 16;
        const Stream stream = EncodeFilm(settings, kPictures);

        std::vector<int64_t> displayed, keys;
        for (size_t at = 0; at < stream.pictures.size(); ++at) {
            const EncodedPicture& picture = stream.pictures[at];
            displayed.push_back(picture.displayNumber);
            if (picture.isKeyFrame)
                keys.push_back(picture.displayNumber);
            EXPECT_LE(picture.decodingNumber, picture.displayNumber);
            if (at > 0) {
                EXPECT_GT(picture.decodingNumber, stream.pictures[at - 1].decodingNumber);
            }
        }
        EXPECT_TRUE(
            std::equal(test.firstNumbers.begin(), test.firstNumbers.end(), displayed.begin()))
            << testing::PrintToString(displayed);
        std::sort(displayed.begin(), displayed.end());
        std::vector<int64_t> all(kPictures);
        std::iota(all.begin(), all.end(), 0);
        EXPECT_EQ(displayed, all);
        EXPECT_THAT(keys, ElementsAreArray({0, 12, 24, 36}));

        const std::vector<uint8_t> decoded =
            StreamFile(test.codec, stream.bytes).Decode(test.bits > 8 ? "yuv420p10le" : "yuv420p");
        const PictureFormat format = FilmOf(settings).format;
        const size_t pictureBytes = PictureBytes(format, settings.width, settings.height);
        ASSERT_EQ(decoded.size(), pictureBytes * kPictures);
        for (int number = 0; number < kPictures; ++number) {
            const uint8_t* const pixels = decoded.data() + pictureBytes * size_t(number);
            const Picture drawn = DrawMovingPicture(FilmOf(settings), number);
            const std::vector<uint8_t> source(drawn.view.planes[0],
                                              drawn.view.planes[0] + pictureBytes);
            EXPECT_GT(Decibels(source, pixels, test.bits), 38) << number;
        }
    }
}

TEST(VideoEncoderTest, LayoutsGiveTheSameStream) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const int bits : {8, 10}) {
            VideoSettings settings = Small(codec);
            settings.bits = bits;
            settings.threads = 1;
            settings.lookAhead = 0;
            std::vector<std::vector<uint8_t>> streams;
            for (const PictureFormat& format :
                 {PlanarYCbCr(ChromaSampling::Quarter420, bits), bits > 8 ? kP010 : kNV12}) {
                std::string reason;
                const auto encoder = VideoEncoder::Open(settings, reason);
                ASSERT_TRUE(encoder) << reason;
                std::vector<uint8_t>& bytes = streams.emplace_back();
                const auto collect = [&bytes](const EncodedPicture& picture) {
                    bytes.insert(bytes.end(), picture.data.begin(), picture.data.end());
                };
                FilmSettings film = FilmOf(settings);
                film.format = format;
                for (int number = 0; number < 5; ++number) {
                    const Picture picture = DrawMovingPicture(film, number);
                    EXPECT_EQ(ReadPictureNumber(picture.view), number);
                    EXPECT_TRUE(encoder->Encode(picture.view, collect));
                }
                EXPECT_TRUE(encoder->Finish(collect));
            }
            EXPECT_EQ(streams[0], streams[1]) << CodecName(codec) << bits;
        }
}

// --- How soon they come -------------------------------------------------------------------------

TEST(VideoEncoderTest, HoldsBackAsManyAsItSays) {
    constexpr int kPictures = 30;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const int lookAhead : {0, 8})
            for (const int bPictures : {0, 2})
                for (const int keyDistance : {0, 1, 5})
                    for (const RateControl rate :
                         {RateControl::ConstantRate, RateControl::ConstantQuality}) {
                        VideoSettings settings = Small(codec);
                        settings.profile = VideoProfile::Main;
                        settings.lookAhead = lookAhead;
                        settings.bPictures = bPictures;
                        settings.keyDistance = keyDistance;
                        settings.rateControl = rate;
                        settings.bitRate = rate == RateControl::ConstantRate ? 500'000 : 0;
                        if (!FindFault(settings).empty())
                            continue;
                        std::string reason;
                        const auto encoder = VideoEncoder::Open(settings, reason);
                        ASSERT_TRUE(encoder) << reason;
                        const Picture picture = DrawMovingPicture(FilmOf(settings), 1);
                        int count = 0;
                        const auto take = [&count](const EncodedPicture&) { ++count; };
                        const int heldBack = *encoder->PicturesHeldBack();
                        for (int number = 0; number < kPictures; ++number) {
                            EXPECT_TRUE(encoder->Encode(picture.view, take));
                            ASSERT_EQ(count, std::max(number + 1 - heldBack, 0))
                                << CodecName(codec) << " look-ahead " << lookAhead << ", B "
                                << bPictures << ", keys " << keyDistance;
                        }
                        EXPECT_TRUE(encoder->Finish(take));
                        EXPECT_EQ(count, kPictures);
                    }
}

// --- Rates --------------------------------------------------------------------------------------

TEST(VideoEncoderTest, KeepsItsBitRate) {
    constexpr int kPictures = 125; // 5 seconds
    const TemporaryFolder folder;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const EncoderPass last : {EncoderPass::Single, EncoderPass::Second})
            for (const RateControl rate : {RateControl::ConstantRate, RateControl::VariableRate}) {
                if (last == EncoderPass::Second && rate == RateControl::ConstantRate)
                    continue;
                VideoSettings settings = Small(codec);
                settings.rateControl = rate;
                settings.bitRate = 1'000'000;
                settings.maximumRate = rate == RateControl::VariableRate ? 1'500'000 : 0;
                settings.keyDistance = 25;
                if (last == EncoderPass::Second) {
                    settings.statisticsFile = folder / "film 1:2=x";
                    settings.pass = EncoderPass::First;
                    EncodeFilm(settings, kPictures, 8);
                }
                settings.pass = last;
                const auto bits = double(EncodeFilm(settings, kPictures, 8).bytes.size()) * 8;
                EXPECT_NEAR(bits / 5, double(settings.bitRate), double(settings.bitRate) * 0.1)
                    << CodecName(codec) << int(last) << int(rate);
            }
}

// --- What is refused ----------------------------------------------------------------------------

TEST(VideoEncoderTest, RefusesWhatItCannotDo) {
    using Change = std::function<void(VideoSettings&)>;
    const struct {
        VideoCodec codec;
        Change change;
        const char* reason;
    } cases[] = {
        {VideoCodec::H264, [](auto& s) { s.width = 321; }, "width is odd"},
        {VideoCodec::HEVC, [](auto& s) { s.height = 191; }, "chroma rows"},
        {VideoCodec::H264,
         [](auto& s) {
             s.height = 486;
             s.fieldOrder = FieldOrder::TopFirst;
         },
         "chroma rows"},
        {VideoCodec::HEVC,
         [](auto& s) {
             s.width = 4218;
             s.height = 30;
         },
         "narrow"},
        {VideoCodec::HEVC, [](auto& s) { s.fieldOrder = FieldOrder::TopFirst; }, "frames only"},
        {VideoCodec::H264,
         [](auto& s) {
             s.frameRate = {0, 1};
         },
         "frame rate"},
        {VideoCodec::H264, [](auto& s) { s.profile = VideoProfile::Main10; }, "profile"},
        {VideoCodec::HEVC,
         [](auto& s) {
             s.bits = 10;
             s.profile = VideoProfile::Main;
         },
         "profile"},
        {VideoCodec::H264,
         [](auto& s) {
             s.profile = VideoProfile::Baseline;
             s.bPictures = 1;
         },
         "profile"},
        {VideoCodec::HEVC, [](auto& s) { s.level = 42; }, "no such level"},
        {VideoCodec::H264,
         [](auto& s) {
             s.width = 1920;
             s.height = 1080;
             s.level = 31;
         },
         "too large for the level"},
        {VideoCodec::HEVC,
         [](auto& s) {
             s.level = 40;
             s.rateControl = RateControl::ConstantRate;
             s.bitRate = 12'000'001;
         },
         "bit rate is too high"},
        {VideoCodec::H264, [](auto& s) { s.rateControl = RateControl::ConstantRate; }, "bit rate"},
        {VideoCodec::HEVC,
         [](auto& s) {
             s.pixelAspect = {65537, 2};
         },
         "aspect"},
        {VideoCodec::H264, [](auto& s) { s.colors.transfer = 19; }, "transfer"},
        {VideoCodec::H264,
         [](auto& s) {
             s.rateControl = RateControl::VariableRate;
             s.bitRate = 100'000;
             s.pass = EncoderPass::First;
             s.statisticsFile = "/no/such/folder/statistics";
         },
         "can't be written"},
        {VideoCodec::HEVC,
         [](auto& s) {
             s.rateControl = RateControl::VariableRate;
             s.bitRate = 100'000;
             s.pass = EncoderPass::Second;
             s.statisticsFile = "/no/such/folder/statistics";
         },
         "no first pass"},
    };
    for (const auto& [codec, change, expected] : cases) {
        std::string reason;
        EXPECT_FALSE(VideoEncoder::Open(With(Small(codec), change), reason)) << expected;
        EXPECT_THAT(reason, testing::HasSubstr(expected));
    }
}

TEST(VideoEncoderTest, AWrongPictureLeavesTheStreamWhole) {
    std::string reason;
    const auto encoder = VideoEncoder::Open(Small(VideoCodec::H264), reason);
    ASSERT_TRUE(encoder) << reason;
    int count = 0;
    const auto take = [&count](const EncodedPicture&) { ++count; };
    const FilmSettings film = FilmOf(Small(VideoCodec::H264));
    FilmSettings larger = film;
    larger.width += 2;
    PictureView empty = DrawMovingPicture(film, 0).view;
    empty.planes = {};
    EXPECT_TRUE(encoder->Encode(DrawMovingPicture(film, 0).view, take));
    EXPECT_FALSE(encoder->Encode(DrawMovingPicture(larger, 1).view, take));
    EXPECT_FALSE(encoder->Encode(empty, take));
    EXPECT_NE(encoder->FailureReason(), "");
    EXPECT_TRUE(encoder->Encode(DrawMovingPicture(film, 1).view, take));
    EXPECT_TRUE(encoder->Finish(take));
    EXPECT_EQ(count, 2);
    EXPECT_FALSE(encoder->Encode(DrawMovingPicture(film, 2).view, take));
}

// The limit does what a full disk does: writing fails from some byte on, for the encoder's own
// files too, wherever they stand when it comes.
class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t bytes) : mHandler(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &mOld);
        const rlimit limit{bytes, mOld.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit() {
        setrlimit(RLIMIT_FSIZE, &mOld);
        std::signal(SIGXFSZ, mHandler);
    }

private:
    rlimit mOld{};
    void (*mHandler)(int);
};

TEST(VideoEncoderTest, AFullDiskFailsTheFirstPass) {
    constexpr int kPictures = 30;
    const TemporaryFolder folder;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const rlim_t bytes : {0, 700, 3000, 5000}) {
            VideoSettings settings = Small(codec);
            settings.rateControl = RateControl::VariableRate;
            settings.bitRate = 500'000;
            settings.pass = EncoderPass::First;
            settings.statisticsFile = folder / "statistics";
            const auto ignore = [](const EncodedPicture&) {};
            bool isGood = true;
            {
                const FileSizeLimit limit(bytes);
                std::string reason;
                const auto encoder = VideoEncoder::Open(settings, reason);
                isGood = encoder != nullptr;
                for (int number = 0; isGood && number < kPictures; ++number)
                    isGood =
                        encoder->Encode(DrawMovingPicture(FilmOf(settings), number).view, ignore);
                isGood = isGood && encoder->Finish(ignore);
            }
            EXPECT_FALSE(isGood) << CodecName(codec) << bytes;
            EXPECT_TRUE(std::filesystem::is_empty(folder / "")) << CodecName(codec) << bytes;
        }
}

} // namespace
