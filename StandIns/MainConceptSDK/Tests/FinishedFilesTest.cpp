// Finished streams in every container, read back by FFmpeg's own programs.
#include "ExportedStream.h"

#include <MainConceptSDK/MP4Muxer.h>
#include <MainConceptSDK/MPEG2Muxer.h>

#include <Calls/Calls.h>
#include <FFmpegBridge/StreamUnits.h>
#include <gtest/gtest.h>
#include <TestFilms/FieldStream.h>
#include <ToolOutput.h>

#include <algorithm>
#include <cstdlib>

using FFmpegBridge::FieldOrder;
using FFmpegBridge::Ratio;

namespace {

constexpr int kFailed = 1;

struct Input {
    std::filesystem::path video{}; // empty for none
    int32_t type = kStreamH264;
    Ratio rate{25, 1};
    std::filesystem::path audio{};
};

int Multiplex(const mp4mux_settings& settings, const Input& input,
              const std::filesystem::path& path) {
    mp4_muxer* const muxer = mp4MuxNew(nullptr, nullptr, &settings);
    if (!muxer)
        return kFailed;
    const StreamOwner output(MainConceptSDK::OpenMP4Output(path.u16string(), 0x10000));
    int result = mp4MuxInitFiles(muxer, 0, output.get());
    const mc_video_format format = FormatOf(input.rate);
    const mp4mux_stream_settings stream{.type = input.type, .video = &format};
    StreamOwner video, audio;
    if (!result && !input.video.empty())
        result = mp4MuxAddFile(muxer, &stream, (video = Reader(input.video)).get());
    if (!result && !input.audio.empty())
        result = mp4MuxAddFile(muxer, nullptr, (audio = Reader(input.audio)).get());
    if (!result)
        result = mp4MuxRun(muxer);
    EXPECT_EQ(mp4MuxDone(muxer, 0), result);
    mp4MuxFree(muxer);
    return result;
}

mp4mux_settings Container(int32_t preset, int32_t flavor) {
    mp4mux_settings settings;
    mp4MuxDefaults(&settings, preset);
    settings.flavor = flavor;
    return settings;
}

const mp4mux_settings kMP4 = Container(kContainerMP4, kFlavorStandard);

std::vector<double> PictureTimes(const std::filesystem::path& path) {
    std::vector<double> times;
    for (const auto& [name, value] : Probe(path, "-select_streams v -show_entries frame=pts_time"))
        times.push_back(std::stod(value));
    return times;
}

struct ExportCase {
    const char* name;
    bool isHEVC;
    Ratio rate;
    int passes;
    FieldOrder fieldOrder;
    const char* probedOrder;
};

class ExportTest : public testing::TestWithParam<ExportCase> {};

TEST_P(ExportTest, EveryPictureIsShownInItsTurnAndOnTime) {
    const auto& [name, isHEVC, rate, passes, fieldOrder, probedOrder] = GetParam();
    constexpr int kPictures = 120;
    const TestFolder folder;
    const FilmPictures film(320, 180, kPictures, fieldOrder);
    if (isHEVC) {
        hevc_v_settings settings = SmallHEVC();
        settings.timeScale = rate.numerator;
        settings.unitsPerFrame = rate.denominator;
        Encode(settings, film, folder / "stream", passes);
    } else {
        h264_v_settings settings = SmallH264();
        settings.frameRate = double(rate.numerator) / rate.denominator;
        settings.interlaced = fieldOrder != FieldOrder::Progressive;
        settings.bottomFieldFirst = fieldOrder == FieldOrder::BottomFirst;
        Encode(settings, film, folder / "stream", passes);
    }
    MakeSound(folder / "sound.aac", "sine=d=4.8", "-c:a aac -f adts");
    const int32_t type = isHEVC ? kStreamHEVC : kStreamH264;
    const auto path = folder / "film.mp4";
    ASSERT_EQ(Multiplex(kMP4, {folder / "stream", type, rate, folder / "sound.aac"}, path), 0);

    const std::string rateText =
        std::to_string(rate.numerator) + '/' + std::to_string(rate.denominator);
    const auto found = Probe(path, "-select_streams v -show_entries stream");
    const std::multimap<std::string, std::string> expected{
        {"r_frame_rate", rateText},
        {"avg_frame_rate", rateText},
        {"field_order", probedOrder},
        {"start_pts", "0"},
        {"codec_tag_string", isHEVC ? "hvc1" : "avc1"}};
    for (const auto& [entry, value] : expected)
        EXPECT_EQ(found.find(entry)->second, value) << entry;
    const std::vector<double> times = PictureTimes(path);
    ASSERT_EQ(times.size(), size_t(kPictures));
    for (size_t i = 0; i < times.size(); ++i)
        ASSERT_NEAR(times[i], double(i) * rate.denominator / rate.numerator, 1e-5) << i;
    const std::string pictures = DecodedPictures(folder / "stream");
    EXPECT_GT(pictures.size(), size_t(kPictures));
    EXPECT_EQ(DecodedPictures(path), pictures);
    EXPECT_FALSE(std::filesystem::exists(folder / "stream.statistics"));
}

constexpr FieldOrder kFrames = FieldOrder::Progressive;

INSTANTIATE_TEST_SUITE_P(
    All, ExportTest,
    testing::Values(ExportCase{"H264Film", false, {24000, 1001}, 1, kFrames, "progressive"},
                    ExportCase{"H264TwoPasses", false, {25, 1}, 2, kFrames, "progressive"},
                    ExportCase{"H264Fast", false, {60000, 1001}, 1, kFrames, "progressive"},
                    ExportCase{"H264Top", false, {25, 1}, 1, FieldOrder::TopFirst, "tt"},
                    ExportCase{
                        "H264Bottom", false, {30000, 1001}, 2, FieldOrder::BottomFirst, "bb"},
                    ExportCase{"HEVCFilm", true, {24000, 1001}, 1, kFrames, "progressive"},
                    ExportCase{"HEVCTwoPasses", true, {25, 1}, 2, kFrames, "progressive"},
                    ExportCase{"HEVCFast", true, {60000, 1001}, 2, kFrames, "progressive"}),
    [](const auto& test) { return std::string(test.param.name); });

// Three seconds of H.264 and HEVC, and tones of both kinds, for everything below.
class ContainerTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        sFolder = std::make_unique<TestFolder>();
        const FilmPictures film(320, 180, 75);
        Encode(SmallH264(), film, Path("h264"));
        Encode(SmallHEVC(), film, Path("hevc"));
        MakeSound(Path("aac"), "sine=r=48000:d=3", "-c:a aac -f adts");
        MakeSound(Path("mp2"), "sine=r=48000:d=3", "-c:a mp2 -b:a 192k -f mp2");
    }
    static void TearDownTestSuite() { sFolder.reset(); }

    static std::filesystem::path Path(const std::string& name) { return *sFolder / name; }

    static int MultiplexMPEG2(const std::string& video, int32_t type, const std::string& audio,
                              int32_t rate, const std::filesystem::path& path) {
        mp2muxer_set_struct settings;
        mp2MuxDefaults(&settings, 5);
        settings.muxRate = rate;
        const mc_video_format format = FormatOf({25, 1});
        const mp4mux_stream_settings stream{.type = type, .video = &format};
        const StreamOwner pictures = video.empty() ? nullptr : Reader(Path(video));
        const StreamOwner sound = audio.empty() ? nullptr : Reader(Path(audio));
        const StreamOwner output = Writer(path);
        return mp2MuxFiles(&settings, &stream, pictures.get(), sound.get(), output.get());
    }

private:
    inline static std::unique_ptr<TestFolder> sFolder;
};

TEST_F(ContainerTest, StreamsComeOutAsTheyWentIn) {
    const mp4mux_settings ipod = Container(kContainerMP4, kFlavorIPOD),
                          psp = Container(kContainerMP4, kFlavorPSP),
                          mobile = Container(kContainer3GPP, kFlavorNone);
    const struct {
        const char* name;
        const mp4mux_settings* settings; // null: a transport stream
        const char* video;
        const char* audio;
        bool isPossible;
        const char* brand;
    } kCases[] = {
        {"mp4", &kMP4, "h264", "aac", true, "isom"},
        {"mp4 with layer 2", &kMP4, "hevc", "mp2", true, "isom"},
        {"mp4 without pictures", &kMP4, "", "aac", true, "isom"},
        {"mp4 without sound", &kMP4, "hevc", "", true, "isom"},
        {"ipod", &ipod, "h264", "aac", true, "M4V "},
        {"ipod with HEVC", &ipod, "hevc", "aac", true, "M4V "},
        {"ipod with layer 2", &ipod, "h264", "mp2", false, ""},
        {"psp", &psp, "h264", "aac", true, "MSNV"},
        {"psp without sound", &psp, "h264", "", true, "MSNV"},
        {"psp without pictures", &psp, "", "aac", true, "MSNV"},
        {"3gp", &mobile, "h264", "aac", true, "3gp"},
        {"3gp with HEVC", &mobile, "hevc", "aac", true, "3gp"},
        {"3gp with layer 2", &mobile, "hevc", "mp2", false, ""},
        {"mpeg2", nullptr, "h264", "aac", true, ""},
        {"mpeg2 with layer 2", nullptr, "hevc", "mp2", true, ""},
        {"mpeg2 without sound", nullptr, "h264", "", true, ""},
        {"mpeg2 without pictures", nullptr, "", "mp2", true, ""},
    };
    std::map<std::string, std::string> pictures;
    std::map<std::string, std::vector<int16_t>> sounds;
    for (const char* const name : {"h264", "hevc"})
        EXPECT_GT((pictures[name] = DecodedPictures(Path(name))).size(), 500u);
    for (const char* const name : {"aac", "mp2"})
        EXPECT_GT((sounds[name] = DecodedSound(Path(name))).size(), 130'000u);
    for (const auto& [name, settings, video, audio, isPossible, brand] : kCases) {
        SCOPED_TRACE(name);
        const auto path = Path(name);
        const int32_t type = video == std::string("hevc") ? kStreamHEVC : kStreamH264;
        const auto input = [](const char* stream) {
            return *stream ? Path(stream) : std::filesystem::path();
        };
        const int result =
            settings ? Multiplex(*settings, {input(video), type, {25, 1}, input(audio)}, path)
                     : MultiplexMPEG2(video, type, audio, 3'000'000, path);
        EXPECT_EQ(result == 0, isPossible);
        if (!isPossible)
            continue;
        const auto tags = Probe(path, "-show_entries format_tags=major_brand");
        const auto found = tags.find("TAG:major_brand");
        EXPECT_TRUE((found == tags.end() ? "" : found->second).starts_with(brand));
        if (*video) {
            EXPECT_EQ(DecodedPictures(path), pictures[video]);
        }
        if (!*audio)
            continue;
        // What the encoder adds at the beginning isn't heard where a container can say so.
        const std::vector<int16_t> sound = DecodedSound(path);
        std::vector<int16_t> expected = sounds[audio];
        const int delay = settings ? audio == std::string("aac") ? 1024 : 481 : 0;
        expected.erase(expected.begin(), expected.begin() + delay);
        ASSERT_EQ(sound.size(), expected.size());
        int difference = 0; // FFmpeg's decoder for layer 2 dithers
        for (size_t i = 0; i < sound.size(); ++i)
            difference = std::max(difference, std::abs(sound[i] - expected[i]));
        EXPECT_LE(difference, 1);
    }
}

// How much earlier than its decoding time the last byte before each picture or sound arrives, at
// the least; in seconds.
double SmallestLead(const Bytes& stream) {
    constexpr size_t kPacket = 188;
    double clock = 0, lead = 1e9;
    const auto time = [&](const uint8_t* at) { // 33 bits between markers
        return double(uint64_t(at[0] & 14) << 29 | at[1] << 22 | (at[2] & 254) << 14 | at[3] << 7 |
                      at[4] >> 1) /
               90000;
    };
    for (size_t at = 0; at + kPacket <= stream.size(); at += kPacket) {
        const uint8_t* const packet = stream.data() + at;
        const bool hasAdaptation = packet[3] & 0x20;
        if (hasAdaptation && packet[4] > 6 && packet[5] & 0x10)
            clock = double(uint64_t(packet[6]) << 25 | packet[7] << 17 | packet[8] << 9 |
                           packet[9] << 1 | packet[10] >> 7) /
                    90000;
        const uint8_t* const header = packet + 4 + (hasAdaptation ? packet[4] + 1 : 0);
        const bool begins = packet[1] & 0x40 && header[0] == 0 && header[1] == 0 && header[2] == 1;
        if (begins && header[7] & 0x80)
            lead = std::min(lead, time(header + (header[7] & 0x40 ? 14 : 9)) - clock);
    }
    return lead;
}

TEST_F(ContainerTest, TransportStreamsHaveTheirRateWhereItSuffices) {
    const auto path = Path("rate.ts");
    for (const auto& [rate, isKept] : {std::pair(4'000'000, true), std::pair(300'000, false)}) {
        ASSERT_EQ(MultiplexMPEG2("h264", kStreamH264, "aac", rate, path), 0);
        const Bytes stream = ReadFile(path);
        constexpr double kSeconds = 3;
        EXPECT_EQ(std::abs(double(stream.size()) * 8 / kSeconds / rate - 1) < 0.3, isKept);
        EXPECT_GT(SmallestLead(stream), 0);
    }
}

// A film that turns white, and a click, both after one second.
TEST_F(ContainerTest, PicturesAndSoundStayTogether) {
    constexpr int kWidth = 320, kHeight = 180;
    const Bytes dark(kWidth * kHeight * 3 / 2, 128);
    Bytes bright = dark;
    std::fill_n(bright.begin(), kWidth * kHeight, uint8_t(235));
    const FilmPictures film(kWidth, kHeight, [&] {
        std::vector<Bytes> pictures(25, dark);
        pictures.resize(50, bright);
        return pictures;
    }());
    Encode(SmallH264(), film, Path("flash"));
    for (const char* const coding : {"-c:a aac -b:a 192k -f adts", "-c:a mp2 -b:a 256k -f mp2"})
        for (const bool isTransport : {false, true}) {
            SCOPED_TRACE(coding);
            MakeSound(Path("click"), "aevalsrc='if(gte(t,1),0.8*sin(2*PI*1000*t),0)':s=48000:d=2",
                      coding);
            const auto path = Path("sync");
            ASSERT_EQ(
                isTransport
                    ? MultiplexMPEG2("flash", kStreamH264, "click", 4'000'000, path)
                    : Multiplex(kMP4, {Path("flash"), kStreamH264, {25, 1}, Path("click")}, path),
                0);
            const auto start = [&](const char* stream) {
                return std::stod(Probe(path, std::string("-show_entries stream=start_time "
                                                         "-select_streams ") +
                                                 stream)
                                     .begin()
                                     ->second);
            };
            const std::vector<int16_t> sound = DecodedSound(path);
            const auto click = std::ranges::find_if(
                sound, [](int16_t sample) { return std::abs(sample) > 12000; });
            const double second = double(click - sound.begin()) / 48000;
            EXPECT_NEAR(start("a") - start("v") + second, 1, 0.002);
        }
}

// Each either becomes a file or is refused; nothing may crash.
TEST_F(ContainerTest, DamagedStreamsAreRefusedOrBecomeFiles) {
    int refused = 0;
    for (const char* const name : {"h264", "hevc", "aac", "mp2"}) {
        const Bytes whole = ReadFile(Path(name));
        const bool isVideo = name[0] == 'h';
        for (int turn = 0; turn < 24; ++turn) {
            Bytes damaged = whole;
            if (turn % 2)
                damaged.resize(whole.size() * size_t(turn) / 24);
            for (int flips = turn; flips > 0 && !damaged.empty(); --flips)
                damaged[size_t(flips) * 7919 * size_t(turn + 1) % damaged.size()] ^= 1 << flips % 8;
            WriteFile(Path("damaged"), damaged);
            const int32_t type = name == std::string("hevc") ? kStreamHEVC : kStreamH264;
            refused += Multiplex(kMP4,
                                 isVideo ? Input{Path("damaged"), type}
                                         : Input{Path("h264"), type, {25, 1}, Path("damaged")},
                                 Path("result.mp4")) != 0;
            MultiplexMPEG2(isVideo ? "damaged" : "", type, isVideo ? "" : "damaged", 0,
                           Path("result.ts"));
        }
    }
    EXPECT_GT(refused, 10);
    WriteFile(Path("empty"), {});
    WriteFile(Path("zeros"), Bytes(100'000));
    for (const char* const name : {"empty", "zeros", "aac"})
        EXPECT_NE(Multiplex(kMP4, {Path(name)}, Path("result.mp4")), 0) << name;
    EXPECT_NE(Multiplex(kMP4, {Path("h264"), kStreamHEVC}, Path("result.mp4")), 0);
    EXPECT_NE(
        Multiplex(kMP4, {Path("h264"), kStreamH264, {25, 1}, Path("empty")}, Path("result.mp4")),
        0);
    EXPECT_NE(Multiplex(kMP4, {}, Path("result.mp4")), 0);
}

// The tags "avc1" and "hvc1" promise that no sample brings its own.
TEST_F(ContainerTest, ParameterSetsStandInTheDescriptionOnly) {
    for (const auto& [name, type, codec] :
         {std::tuple("h264", kStreamH264, FFmpegBridge::VideoCodec::H264),
          std::tuple("hevc", kStreamHEVC, FFmpegBridge::VideoCodec::HEVC)}) {
        ASSERT_EQ(Multiplex(kMP4, {Path(name), type}, Path("sets.mp4")), 0);
        const Bytes stream = ReadFile(Path(name)), file = ReadFile(Path("sets.mp4"));
        FFmpegBridge::StreamUnits units(codec, stream);
        std::optional<FFmpegBridge::StreamUnit> unit;
        do
            unit = units.Next();
        while (unit && unit->role != FFmpegBridge::UnitRole::ParameterSet);
        ASSERT_TRUE(unit);
        constexpr size_t kStartCode = 3;
        std::span<const uint8_t> set = unit->bytes.subspan(kStartCode);
        while (set.back() == 0)
            set = set.first(set.size() - 1);
        const auto found = std::search(file.begin(), file.end(), set.begin(), set.end());
        ASSERT_TRUE(found != file.end()) << name;
        EXPECT_TRUE(std::search(found + 1, file.end(), set.begin(), set.end()) == file.end())
            << name;
    }
}

// Players that don't look into the stream find shape and colours in boxes of the file.
TEST_F(ContainerTest, FilesSayHowPicturesAreShown) {
    const FilmPictures film(320, 180, 3);
    h264_v_settings h264 = SmallH264();
    h264.pixelAspectNumerator = 16;
    h264.pixelAspectDenominator = 11;
    h264.color.primaries = 9;
    h264.color.transfer = 16;
    h264.color.matrix = 9;
    Encode(h264, film, Path("shape264"));
    hevc_v_settings hevc = SmallHEVC();
    hevc.pixelAspectNumerator = 16;
    hevc.pixelAspectDenominator = 11;
    hevc.color = h264.color;
    Encode(hevc, film, Path("shape265"));
    constexpr uint8_t kShape[] = {'p', 'a', 's', 'p', 0, 0, 0, 16, 0, 0, 0, 11};
    constexpr uint8_t kColors[] = {'c', 'o', 'l', 'r', 'n', 'c', 'l', 'x', 0, 9, 0, 16, 0, 9, 0};
    for (const auto& [name, type] :
         {std::pair("shape264", kStreamH264), std::pair("shape265", kStreamHEVC)}) {
        ASSERT_EQ(Multiplex(kMP4, {Path(name), type}, Path("shape.mp4")), 0);
        const Bytes file = ReadFile(Path("shape.mp4"));
        const auto hasBox = [&](std::span<const uint8_t> box) {
            return std::search(file.begin(), file.end(), box.begin(), box.end()) != file.end();
        };
        EXPECT_TRUE(hasBox(kShape)) << name;
        EXPECT_TRUE(hasBox(kColors)) << name;
    }
}

TEST_F(ContainerTest, TwoFieldsMakeOneSample) {
    const TestFilms::FieldStream stream = TestFilms::MakeFieldStream(6);
    Bytes bytes = stream.sets, pictures;
    for (const Bytes& field : stream.fields)
        bytes.insert(bytes.end(), field.begin(), field.end());
    for (const Bytes& frame : stream.frames)
        pictures.insert(pictures.end(), frame.begin(), frame.end());
    WriteFile(Path("fields"), bytes);
    const auto path = Path("fields.mp4");
    ASSERT_EQ(Multiplex(kMP4, {Path("fields")}, path), 0);
    EXPECT_EQ(Probe(path, "-show_entries packet=pts").size(), stream.frames.size());
    EXPECT_TRUE(ReadToolOutput("ffmpeg -v error -i '" + path.string() + "' -f rawvideo -") ==
                pictures);
}

TEST_F(ContainerTest, FailedWritesAreReported) {
    for (const uint64_t write : {1, 2, 3}) {
        Calls::Reset();
        Calls::Fail("FileWriter::Flush", {.call = write});
        EXPECT_NE(Multiplex(kMP4, {Path("h264")}, Path("full.mp4")), 0) << write;
    }
    Calls::Reset();
}

} // namespace
