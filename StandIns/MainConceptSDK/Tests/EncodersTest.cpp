// What the encoders read, and what their streams say.
#include "ExportedStream.h"

#include <FFmpegBridge/Planes.h>

#include <ToolOutput.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <sstream>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

constexpr int kWidth = 320, kHeight = 180;

// Planes of 4:2:0 with 10 bits, of the first picture.
std::vector<uint16_t> DecodeFirst(const std::filesystem::path& path) {
    const Bytes bytes = ReadToolOutput("ffmpeg -v error -i '" + path.string() +
                                       "' -frames:v 1 -f rawvideo -pix_fmt yuv420p10le -");
    std::vector<uint16_t> samples(bytes.size() / 2);
    std::memcpy(samples.data(), bytes.data(), samples.size() * 2);
    return samples;
}

// In decibels, of 10 bits.
double Likeness(const std::vector<uint16_t>& left, const std::vector<uint16_t>& right) {
    if (left.size() != right.size() || left.empty())
        return 0;
    double squares = 0;
    for (size_t i = 0; i < left.size(); ++i)
        squares += std::pow(double(left[i]) - right[i], 2);
    return 10 * std::log10(1023.0 * 1023.0 * double(left.size()) / squares);
}

struct Form {
    const char* name;
    uint32_t code;
    PictureFormat format;
    bool isUpsideDown;
};

const Form kForms[] = {
    {"NV12", kPictureNV12, kNV12, false},
    {"P010", kPictureP010, kP010, false},
    {"v210", kPictureV210, kV210, false},
    {"VUYA", kPictureVUYA, {SampleOrder::VUYA, ChromaSampling::Full444, 8, false, true}, false},
    {"VUYA, bottom first",
     kPictureVUYA,
     {SampleOrder::VUYA, ChromaSampling::Full444, 8, false, true},
     true},
};

struct Input {
    Bytes memory;
    const uint8_t* top;
    int32_t rowBytes;
};

Input Arrange(const PictureView& picture, const Form& form) {
    Input input{Bytes(PictureBytes(form.format, picture.width, picture.height))};
    PictureTarget target =
        LayOutPicture(form.format, picture.width, picture.height, input.memory.data());
    if (form.isUpsideDown) {
        target.planes[0] += target.rowSteps[0] * (picture.height - 1);
        target.rowSteps[0] = -target.rowSteps[0];
    }
    EXPECT_TRUE(CopyPlanes(picture, target));
    input.top = target.planes[0];
    input.rowBytes = int32_t(target.rowSteps[0]);
    return input;
}

// V, U, Y, alpha in floats, from planes of 4:4:4 with 16 bits.
Input ArrangeFloats(const PictureView& picture) {
    const size_t pixels = size_t(picture.width) * size_t(picture.height);
    std::vector<float> values(4 * pixels);
    for (size_t i = 0; i < pixels; ++i) {
        const size_t x = i % size_t(picture.width), y = i / size_t(picture.width);
        const auto sample = [&](size_t plane) {
            uint16_t word;
            std::memcpy(&word,
                        picture.planes[plane] + picture.rowSteps[plane] * ptrdiff_t(y) + 2 * x, 2);
            return word / 64.0f;
        };
        values[4 * i] = (sample(2) - 512) / 896;
        values[4 * i + 1] = (sample(1) - 512) / 896;
        values[4 * i + 2] = (sample(0) - 64) / 876;
    }
    Input input{Bytes(values.size() * sizeof(float))};
    std::memcpy(input.memory.data(), values.data(), input.memory.size());
    input.top = input.memory.data();
    input.rowBytes = picture.width * 4 * int32_t(sizeof(float));
    return input;
}

hevc_v_settings DeepHEVC() {
    hevc_v_settings settings = SmallHEVC();
    settings.profile = 2;
    settings.bitRate = settings.maximumBitRate = 80'000'000;
    return settings;
}

h264_v_settings DeepH264(FieldOrder order) {
    h264_v_settings settings = SmallH264();
    settings.profile = 4;
    settings.interlaced = order != FieldOrder::Progressive;
    settings.bitRate = settings.maximumBitRate = 80'000'000;
    settings.bufferSize = 10'000'000;
    return settings;
}

// The fields differ, so that a chroma row made from both would show.
TEST(EncodersTest, EveryFormOfPictureIsEncoded) {
    const TestFolder folder;
    const auto encode = [&](StreamWriter& writer, const Input& input, uint32_t form) {
        const auto path = folder / "picture";
        const StreamOwner output = Writer(path);
        EXPECT_TRUE(writer.Begin(*output));
        EXPECT_TRUE(writer.Put(input.top, input.rowBytes, kWidth, kHeight, form));
        EXPECT_TRUE(writer.End());
        EXPECT_EQ(output->done(false), 0);
        return DecodeFirst(path);
    };
    for (const FieldOrder order : {FieldOrder::Progressive, FieldOrder::TopFirst}) {
        const Picture drawn = DrawMovingPicture(
            {PlanarYCbCr(ChromaSampling::Full444, 16), kWidth, kHeight, order}, 5);
        constexpr PictureFormat kDecoded = PlanarYCbCr(ChromaSampling::Quarter420, 10);
        std::vector<uint16_t> expected(PictureBytes(kDecoded, kWidth, kHeight) / 2);
        ASSERT_TRUE(
            CopyPlanes(drawn.view, LayOutPicture(kDecoded, kWidth, kHeight,
                                                 reinterpret_cast<uint8_t*>(expected.data()))));
        const auto check = [&](const char* name, const Input& input, uint32_t form) {
            SCOPED_TRACE(name);
            StreamWriter h264(DeepH264(order));
            EXPECT_GT(Likeness(encode(h264, input, form), expected), 45);
            if (order != FieldOrder::Progressive)
                return;
            StreamWriter hevc(DeepHEVC());
            EXPECT_GT(Likeness(encode(hevc, input, form), expected), 45);
        };
        for (const Form& form : kForms)
            check(form.name, Arrange(drawn.view, form), form.code);
        check("Y32F", ArrangeFloats(drawn.view), kPictureY32F);
    }
}

TEST(EncodersTest, PicturesThatDontSuitAreRefused) {
    const Bytes memory(size_t(kWidth) * kHeight * 16);
    const struct {
        const char* name;
        int32_t rowBytes, width, height;
        uint32_t form;
    } kCases[] = {
        {"another width", kWidth, kWidth - 2, kHeight, kPictureNV12},
        {"another height", kWidth, kWidth, kHeight + 2, kPictureNV12},
        {"short rows", kWidth - 1, kWidth, kHeight, kPictureNV12},
        {"short rows of floats", kWidth * 16 - 1, kWidth, kHeight, kPictureY32F},
        {"two planes from below", -kWidth, kWidth, kHeight, kPictureNV12},
        {"unknown form", kWidth * 4, kWidth, kHeight, PictureCode("RGBA")},
        {"the lowest row step", INT32_MIN, kWidth, kHeight, kPictureNV12},
    };
    for (const auto& [name, rowBytes, width, height, form] : kCases) {
        SCOPED_TRACE(name);
        const StreamOwner sink(MainConceptSDK::NewMemorySink(1000));
        StreamWriter writer(SmallH264());
        ASSERT_TRUE(writer.Begin(*sink));
        EXPECT_FALSE(writer.Put(memory.data(), rowBytes, width, height, form));
        EXPECT_TRUE(writer.Put(memory.data(), kWidth, kWidth, kHeight, kPictureNV12));
        EXPECT_TRUE(writer.End());
    }
}

TEST(EncodersTest, AStreamThatTakesNoMoreBytesIsAFailure) {
    const FilmPictures film(kWidth, kHeight, 80, FieldOrder::Progressive, 50);
    const StreamOwner pipe(MainConceptSDK::NewPipe(20'000, 1'000)); // nobody reads it
    StreamWriter writer(SmallH264());
    ASSERT_TRUE(writer.Begin(*pipe));
    for (size_t i = 0; i < film.Count(); ++i)
        writer.Put(film, i);
    EXPECT_FALSE(writer.End());
}

// What ffprobe and FFmpeg's list of headers say about a stream.
std::multimap<std::string, std::string> Describe(const std::filesystem::path& path) {
    auto values = Probe(path, "-show_streams -show_frames -read_intervals '%+#1'");
    const Bytes trace = ReadToolOutput("ffmpeg -hide_banner -i '" + path.string() +
                                       "' -frames:v 1 -c copy -bsf:v trace_headers -f null - 2>&1");
    std::istringstream lines(std::string(trace.begin(), trace.end()));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(std::min(line.size(), line.find(']') + 1)));
        std::string position, name, bits, equals, value;
        if (words >> position >> name >> bits >> equals >> value && equals == "=")
            values.emplace(name, value);
    }
    return values;
}

void ExpectValues(const std::filesystem::path& path,
                  const std::map<std::string, std::string>& expected) {
    const auto found = Describe(path);
    for (const auto& [name, value] : expected) {
        const auto [begin, end] = found.equal_range(name);
        EXPECT_TRUE(begin != end) << name;
        for (auto entry = begin; entry != end; ++entry)
            EXPECT_EQ(entry->second, value) << name;
    }
}

// BT.2020, PQ, and the display of an HDR master.
void SetHDR(mc_color_description& color) {
    color.primaries = 9;
    color.transfer = 16;
    color.matrix = 9;
    color.mastering = {.green = {8500, 39850},
                       .blue = {6550, 2300},
                       .red = {35400, 14600},
                       .white = {15635, 16450},
                       .maximumLuminance = 10'000'000,
                       .minimumLuminance = 50,
                       .maximumContentLight = 1000,
                       .maximumPictureAverage = 400};
    color.masteringIsSet = 1;
}

const std::map<std::string, std::string> kHDRValues{
    {"color_space", "bt2020nc"},
    {"color_transfer", "smpte2084"},
    {"color_primaries", "bt2020"},
    {"pix_fmt", "yuv420p10le"},
    {"display_primaries_x[0]", "8500"},
    {"display_primaries_y[1]", "2300"},
    {"display_primaries_x[2]", "35400"},
    {"max_display_mastering_luminance", "10000000"},
    {"min_display_mastering_luminance", "50"},
    {"max_content_light_level", "1000"},
    {"max_pic_average_light_level", "400"},
};

TEST(EncodersTest, StreamsSayWhatTheSettingsSay) {
    const TestFolder folder;
    const FilmPictures film(kWidth, kHeight, 3);
    h264_v_settings h264 = SmallH264();
    h264.level = 41;
    h264.pixelAspectNumerator = 16;
    h264.pixelAspectDenominator = 11;
    h264.color.primaries = h264.color.transfer = h264.color.matrix = 5;
    Encode(h264, film, folder / "h264", 2);
    ExpectValues(folder / "h264", {{"profile", "High"},
                                   {"level", "41"},
                                   {"sample_aspect_ratio", "16:11"},
                                   {"color_primaries", "bt470bg"},
                                   {"color_space", "bt470bg"},
                                   {"color_range", "tv"}});

    h264 = DeepH264(FieldOrder::Progressive);
    SetHDR(h264.color);
    Encode(h264, film, folder / "h264");
    ExpectValues(folder / "h264", kHDRValues);

    hevc_v_settings hevc = DeepHEVC();
    SetHDR(hevc.color);
    hevc.level = 51 * 3;
    hevc.tier = 1;
    Encode(hevc, film, folder / "hevc", 2);
    ExpectValues(folder / "hevc", kHDRValues);
    ExpectValues(folder / "hevc", {{"level", "153"}, {"general_tier_flag", "1"}});
}

TEST(EncodersTest, TwoPassesHitTheirRate) {
    const TestFolder folder;
    const FilmPictures film(kWidth, kHeight, 250, FieldOrder::Progressive, 8);
    const auto rateOf = [&](const std::string& name) {
        return double(std::filesystem::file_size(folder / name)) * 8 * 25 / 250;
    };
    h264_v_settings h264 = SmallH264();
    Encode(h264, film, folder / "h264", 2);
    EXPECT_NEAR(rateOf("h264") / double(h264.bitRate), 1, 0.03);
    hevc_v_settings hevc = SmallHEVC();
    Encode(hevc, film, folder / "hevc", 2);
    EXPECT_NEAR(rateOf("hevc") / double(hevc.bitRate), 1, 0.03);
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / ""), {}), 2);
}

TEST(EncodersTest, CheckedSettingsFitTheirLevel) {
    const struct {
        int32_t level, width, height, interlaced;
        double rate;
        int32_t checkedWidth, checkedHeight;
        double checkedRate;
    } kCases[] = {
        {100, 1921, 1081, 0, 25, 1920, 1080, 25},
        {100, 720, 486, 1, 29.97, 720, 484, 29.97}, // fields have whole chroma rows
        {40, 1920, 1080, 0, 60, 1920, 1080, 30.3},
        {30, 1920, 1080, 0, 25, 848, 480, 25},
        {30, 640, 480, 0, 25, 640, 480, 25},
    };
    for (const auto& [level, width, height, interlaced, rate, checkedWidth, checkedHeight,
                      checkedRate] : kCases) {
        h264_v_settings settings = SmallH264();
        settings.level = level;
        settings.width = width;
        settings.height = height;
        settings.interlaced = interlaced;
        settings.frameRate = rate;
        EXPECT_EQ(h264OutVideoChkSettings(nullptr, &settings, 1, nullptr), 0);
        EXPECT_EQ(settings.width, checkedWidth);
        EXPECT_EQ(settings.height, checkedHeight);
        EXPECT_NEAR(settings.frameRate, checkedRate, 0.5);
    }
    h264_v_settings settings = SmallH264();
    settings.frameRate = 0;
    EXPECT_NE(h264OutVideoChkSettings(nullptr, &settings, 1, nullptr), 0);
    EXPECT_FALSE(StreamWriter(settings).Exists());
}

TEST(EncodersTest, ParameterSetsAreThoseOfTheStream) {
    const TestFolder folder;
    const h264_v_settings settings = SmallH264();
    int32_t size = 0;
    ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, nullptr, &size), 0);
    ASSERT_GT(size, 10);
    Bytes sets(size_t(size) - 1);
    int32_t room = size - 1;
    EXPECT_NE(h264OutVideoGetParSets(nullptr, &settings, sets.data(), &room), 0);
    EXPECT_EQ(room, size);
    sets.resize(size_t(size));
    ASSERT_EQ(h264OutVideoGetParSets(nullptr, &settings, sets.data(), &room), 0);
    Encode(settings, FilmPictures(kWidth, kHeight, 1), folder / "stream");
    const Bytes stream = ReadFile(folder / "stream");
    EXPECT_NE(std::search(stream.begin(), stream.end(), sets.begin(), sets.end()), stream.end());
}

} // namespace
