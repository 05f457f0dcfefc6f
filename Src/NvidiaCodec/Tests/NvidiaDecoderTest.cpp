#include "Decodes.h"

#include "Wendrix/HWDecoderLimits.h"

#include <TestFilms/FieldStream.h>
#include <TestFilms/MovingPicture.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>

using namespace Decodes;
using namespace FFmpegBridge;
using namespace TestFilms;
using namespace quonmediatypes;
using namespace Wendrix;
using enum VideoCodec;

namespace {

struct StreamCase {
    const char* name;
    VideoSettings settings;
    quonmediatypes::PixelFormat format = kPixelFormat_nv12;
    bool needsV13 = false;
};

void PrintTo(const StreamCase& stream, std::ostream* output) {
    *output << stream.name;
}

std::vector<StreamCase> Streams() {
    std::vector<StreamCase> streams{
        {"H264", SmallFilm(H264)},
        {"H264Slices", SmallFilm(H264)},
        {"H264FullRange", SmallFilm(H264)},
        {"H264Deep", SmallFilm(H264), kPixelFormat_p010, true},
        {"H264Deep422", SmallFilm(H264), kPixelFormat_sv22, true},
        {"HEVC", SmallFilm(HEVC)},
        {"HEVCSlices", SmallFilm(HEVC)},
        {"HEVCDeep", SmallFilm(HEVC), kPixelFormat_p010},
        {"HEVCDeep422", SmallFilm(HEVC), kPixelFormat_sv22, true},
    };
    for (StreamCase& stream : streams) {
        const std::string name = stream.name;
        stream.settings.bPyramid = stream.settings.openGroups = true;
        if (name.ends_with("Slices")) {
            stream.settings.height *= 2;
            stream.settings.slices = 2;
        }
        stream.settings.colors = {1, 1, 1, name.ends_with("FullRange")};
        if (name.find("Deep") != name.npos)
            stream.settings.bits = 10;
        if (name.ends_with("422"))
            stream.settings.chroma = FFmpegBridge::ChromaSampling::Half422;
    }
    return streams;
}

double Likeness(double squares, double samples) {
    return 10 * std::log10(255 * 255 / std::max(squares / samples, 1e-3));
}

// Decibels, of all samples of each plane and of its last row and column.
double LeastLikeness(const Bytes& a, const Bytes& b, int width, int height) {
    EXPECT_EQ(a.size(), b.size());
    double least = 100;
    size_t at = 0;
    for (int plane = 0; plane < 3; ++plane) {
        const PlaneSize size = SizeOfPlane(kI420, width, height, plane);
        const int columns = int(size.rowBytes);
        double all = 0, lastRow = 0, lastColumn = 0;
        for (int y = 0; y < size.rows; ++y)
            for (int x = 0; x < columns; ++x, ++at) {
                const double square = std::pow(double(a[at]) - b[at], 2);
                all += square;
                lastRow += y == size.rows - 1 ? square : 0;
                lastColumn += x == columns - 1 ? square : 0;
            }
        least = std::min({least, Likeness(all, double(columns) * size.rows),
                          Likeness(lastRow, columns), Likeness(lastColumn, size.rows)});
    }
    return least;
}

class NvidiaStreams : public DecoderTest,
                      public testing::WithParamInterface<std::tuple<SDKGeneration, StreamCase>> {
protected:
    NvidiaStreams() : DecoderTest(std::get<0>(GetParam())) {}
};

class NvidiaDecoders : public DecoderTest, public testing::WithParamInterface<SDKGeneration> {
protected:
    NvidiaDecoders() : DecoderTest(GetParam()) {}
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Of, NvidiaStreams,
                         testing::Combine(testing::ValuesIn(kGenerations),
                                          testing::ValuesIn(Streams())),
                         [](const auto& of) {
                             return std::string(std::get<0>(of.param).name) +
                                    std::get<1>(of.param).name;
                         });
INSTANTIATE_TEST_SUITE_P(Of, NvidiaDecoders, testing::ValuesIn(kGenerations),
                         [](const auto& of) { return std::string(of.param.name); });

TEST_P(NvidiaStreams, EachSampleFillsItsOwnFrame) {
    constexpr size_t kPictures = 30;
    const StreamCase& stream = std::get<1>(GetParam());
    const CodecType type = TypeOf(stream.settings.codec);
    if (stream.needsV13 && !generation.sdk.isV13) {
        EXPECT_EQ(Make(type)->BeginDecompression(kWidth, kHeight, stream.format, {}, {}),
                  CodecErrorType::Failed);
        return;
    }
    const VideoSamples film = MakeVideoSamples(stream.settings, kPictures);
    ASSERT_EQ(film.fault, "");
    const std::vector<Bytes> expected = DecodeAlone(film, stream.settings.codec);
    ASSERT_EQ(expected.size(), kPictures);

    for (const size_t length : {1, 5, 12}) {
        const auto decoder = Begin(stream.settings, stream.format);
        for (size_t first = 0; first < kPictures; first += length) {
            const size_t count = std::min(length, kPictures - first);
            std::vector<Frame> pictures;
            std::vector<KPixHand> frames;
            std::vector<Completed> due;
            for (size_t i = first; i < first + count; ++i) {
                pictures.emplace_back(stream.format, kWidth, stream.settings.height);
                const bool isWanted = i % 7 != 2;
                frames.push_back(isWanted ? pictures.back().Handle() : nullptr);
                if (isWanted)
                    due.push_back({CodecErrorType::None, frames.back()});
            }
            const std::span samples = std::span(film.samples).subspan(first, count);
            ASSERT_EQ(Decode(*decoder, samples, frames), CodecErrorType::None);
            ASSERT_EQ(completed, due);
            for (size_t i = 0; i < count; ++i) {
                if (frames[i]) {
                    ASSERT_TRUE(PlanesOf(pictures[i]) == expected[size_t(samples[i].displayNumber)])
                        << "runs of " << length << ", sample " << first + i;
                }
            }
        }
    }
}

TEST_P(NvidiaDecoders, ScalesAsTheHostAsks) {
    VideoSettings settings = SmallFilm(H264);
    settings.width = 640;
    settings.height = 360;
    const VideoSamples film = MakeVideoSamples(settings, 1);
    const TemporaryFile file(".h264", film.samples.front().data);
    const std::pair<int, int> sizes[] = {{640, 360}, {240, 135}, {320, 180}, {80, 45}, {959, 541}};
    for (const auto& [width, height] : sizes) {
        const std::string size = std::to_string(width) + ":" + std::to_string(height);
        SCOPED_TRACE(size);
        quoncore::proplist::PropList properties;
        properties.SetValue("DecodeWidth", width);
        properties.SetValue("DecodeHeight", height);
        const auto decoder = Make(CodecType::H264);
        ASSERT_EQ(decoder->BeginDecompression(640, 360, kPixelFormat_nv12, {}, properties),
                  CodecErrorType::None);
        const Frame frame(kPixelFormat_nv12, width, height);
        ASSERT_EQ(Decode(*decoder, film.samples.front().data, frame), CodecErrorType::None);
        const Bytes witness = RunTool("ffmpeg -v error -i " + file.Path() + " -vf scale=" + size +
                                      " -pix_fmt yuv420p -f rawvideo -");
        EXPECT_GE(LeastLikeness(PlanesOf(frame), witness, width, height), 40);
    }
}

// A frame that is too small would be overrun, a larger one shown with what lies behind the picture.
TEST_P(NvidiaDecoders, LeavesFramesAloneThatThePictureDoesntFit) {
    struct {
        VideoSettings settings;
        quonmediatypes::PixelFormat session;
    } films[] = {{SmallFilm(HEVC), kPixelFormat_nv12}, {SmallFilm(HEVC), kPixelFormat_p010}};
    films[1].settings.bits = 10;
    const Frame frames[] = {
        {kPixelFormat_nv12, kWidth, kHeight},     {kPixelFormat_p010, kWidth, kHeight},
        {kPixelFormat_nvi2, kWidth, kHeight},     {kPixelFormat_nv12, kWidth + 2, kHeight},
        {kPixelFormat_p010, kWidth, kHeight + 2}, {kPixelFormat_nv12, kWidth - 2, kHeight},
        {kPixelFormat_p010, kWidth, kHeight - 2}, {kPixelFormat_sv22, kWidth, kHeight},
        {kPixelFormat_Yvi7, kWidth, kHeight},     {kPixelFormat_bgra, kWidth, kHeight}};
    for (const auto& [settings, session] : films) {
        const VideoSamples film = MakeVideoSamples(settings, int(std::size(frames)));
        const std::vector<Bytes> expected = DecodeAlone(film, HEVC);
        // The stream counts, not the session.
        const auto decoder = Begin(settings, kPixelFormat_nv12);
        for (size_t i = 0; i < std::size(frames); ++i) {
            const Frame frame(frames[i].Format(), frames[i].Width(), frames[i].Height());
            const bool fits = GetSampleLayout(frame.Format()) == GetSampleLayout(session) &&
                              frame.Width() == kWidth && frame.Height() == kHeight;
            const CodecErrorType answer =
                fits ? CodecErrorType::None : CodecErrorType::InvalidArgument;
            const VideoSample& sample = film.samples[i];
            EXPECT_EQ(Decode(*decoder, sample.data, frame), answer) << i;
            EXPECT_EQ(completed, (std::vector<Completed>{{answer, frame.Handle()}})) << i;
            if (fits)
                EXPECT_TRUE(PlanesOf(frame) == expected[size_t(sample.displayNumber)]) << i;
            else
                EXPECT_EQ(frame.Contents(), Bytes(frame.Size(), Frame::kUnwritten)) << i;
        }
    }
}

TEST_P(NvidiaDecoders, FollowsAChangeOfSizeInTheStream) {
    VideoSettings large = SmallFilm(H264);
    large.width *= 2;
    large.height *= 2;
    const auto decoder = Begin(large, kPixelFormat_nv12);
    for (const VideoSettings& settings : {large, SmallFilm(H264), large}) {
        const VideoSamples film = MakeVideoSamples(settings, 12);
        for (const VideoSample& sample : film.samples) {
            const Frame frame(kPixelFormat_nv12, large.width, large.height);
            ASSERT_EQ(Decode(*decoder, sample.data, frame), CodecErrorType::None);
            PictureView luma;
            luma.format = {SampleOrder::Planar, FFmpegBridge::ChromaSampling::None};
            luma.width = large.width;
            luma.height = large.height;
            luma.planes[0] = frame.Row(0);
            luma.rowSteps[0] = frame.RowStep();
            EXPECT_EQ(ReadPictureNumber(luma), sample.displayNumber);
            EXPECT_EQ(Calls::AliveCount("video decoder"), 1);
        }
    }
}

// The upper field stays; the lower one lies a moment later and is drawn between its rows.
TEST_P(NvidiaDecoders, InterlacedPicturesShowOneMoment) {
    VideoSettings settings = SmallFilm(H264);
    settings.height = 96;
    settings.fieldOrder = FieldOrder::TopFirst;
    const VideoSamples film = MakeVideoSamples(settings, 4);
    const std::vector<Bytes> woven = DecodeAlone(film, H264);
    const auto decoder = Begin(settings, kPixelFormat_nv12);
    for (const VideoSample& sample : film.samples) {
        const Frame frame(kPixelFormat_nv12, settings.width, settings.height);
        ASSERT_EQ(Decode(*decoder, sample.data, frame), CodecErrorType::None);
        const Bytes shown = PlanesOf(frame), &coded = woven[size_t(sample.displayNumber)];
        size_t changed = 0;
        for (int y = 0; y < settings.height; ++y)
            for (int x = 0; x < settings.width; ++x) {
                const size_t at = size_t(y * settings.width + x);
                if (y % 2 == 0)
                    ASSERT_EQ(shown[at], coded[at]) << x << ", " << y;
                else
                    changed += shown[at] != coded[at];
            }
        EXPECT_GT(changed, 10u);
        EXPECT_LT(changed, shown.size() / 4) << "what stands still keeps its rows";
    }
}

// The picture comes with the second field and needs the first one, which nobody has asked for.
TEST_P(NvidiaDecoders, FieldsInSamplesOfTheirOwn) {
    constexpr int kPictures = 12;
    const FieldStream film = MakeFieldStream(kPictures, LaterFields::IntraHalfDroppable);
    VideoSettings settings;
    settings.width = FieldStream::kWidth;
    settings.height = FieldStream::kHeight;
    const auto decoder = Begin(settings, kPixelFormat_nv12);
    std::vector<VideoSample> samples{{.data = film.sets}};
    Decode(*decoder, samples, {nullptr});
    samples.clear();
    for (const Bytes& field : film.fields)
        samples.push_back({.data = field});
    std::vector<Frame> pictures;
    std::vector<KPixHand> frames;
    std::vector<Completed> due;
    for (int i = 0; i < kPictures; ++i) {
        pictures.emplace_back(kPixelFormat_nv12, FieldStream::kWidth, FieldStream::kHeight);
        frames.insert(frames.end(), {nullptr, pictures.back().Handle()});
        due.push_back({CodecErrorType::None, frames.back()});
    }
    EXPECT_EQ(Decode(*decoder, samples, frames), CodecErrorType::None);
    EXPECT_EQ(completed, due);
    for (int i = 0; i < kPictures; ++i)
        for (int y = 0; y < FieldStream::kHeight; y += 2) // the upper field is shown
            ASSERT_TRUE(std::equal(pictures[size_t(i)].Row(y),
                                   pictures[size_t(i)].Row(y) + FieldStream::kWidth,
                                   film.frames[size_t(i)].data() + y * FieldStream::kWidth))
                << "picture " << i << ", row " << y;
}

TEST_P(NvidiaDecoders, APictureIsWholeBehindALoneField) {
    const FieldStream film = MakeFieldStream(3, LaterFields::IntraHalfDroppable);
    VideoSettings settings;
    settings.width = FieldStream::kWidth;
    settings.height = FieldStream::kHeight;
    // Lower fields that no later picture refers to: of a droppable picture, and before a first one.
    for (const std::vector<size_t>& fields : {std::vector<size_t>{0, 1, 3, 4, 5}, {1, 0, 1}}) {
        const auto decoder = Begin(settings, kPixelFormat_nv12);
        const Frame frame(kPixelFormat_nv12, settings.width, settings.height);
        Decode(*decoder, film.sets, frame);
        for (const size_t field : fields)
            Decode(*decoder, film.fields[field], frame);
        EXPECT_EQ(completed, (std::vector<Completed>{{CodecErrorType::None, frame.Handle()}}));
        const Bytes& expected = film.frames[fields.back() / 2];
        EXPECT_TRUE(std::equal(frame.Row(0), frame.Row(0) + settings.width, expected.begin()));
    }
}

TEST_P(NvidiaDecoders, SamplesWithoutAPicture) {
    const VideoSettings settings = SmallFilm(HEVC);
    const VideoSamples film = MakeVideoSamples(settings, 13, {.setsInKeySamples = false});
    const std::vector<Bytes> expected = DecodeAlone(MakeVideoSamples(settings, 13), HEVC);
    const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
    const auto expectAnswer = [&](std::span<const uint8_t> sample, NvidiaDecoder& decoder,
                                  CodecErrorType answer) {
        traces.Take();
        EXPECT_EQ(Decode(decoder, sample, frame), answer);
        EXPECT_EQ(completed, (std::vector<Completed>{{answer, frame.Handle()}}));
        EXPECT_THAT(traces.Take(), testing::SizeIs(answer == CodecErrorType::None ? 0 : 1));
    };
    const auto idle = Make(CodecType::HEVC);
    KPixHand output = frame.Handle();
    CodecErrorType single = CodecErrorType::None; // no road of this decoder, but nobody waits
    idle->DecompressPixelsAsync([&](CodecErrorType answer, KPixHand) { single = answer; },
                                film.samples[0].data.data(), 1, kWidth, kHeight, kPixelFormat_nv12,
                                output, {});
    EXPECT_EQ(single, CodecErrorType::Failed);
    expectAnswer(film.samples[0].data, *idle, CodecErrorType::InvalidArgument); // not begun

    const auto decoder = Begin(settings, kPixelFormat_nv12);
    expectAnswer(film.samples[0].data, *decoder, CodecErrorType::BackEndFailed); // sets are missing
    expectAnswer(film.parameterSets, *decoder, CodecErrorType::BackEndFailed);
    const Bytes rubbish(300, 7);
    expectAnswer(rubbish, *decoder, CodecErrorType::BackEndFailed);
    expectAnswer(film.samples[0].data, *decoder, CodecErrorType::None);
    EXPECT_TRUE(PlanesOf(frame) == expected[0]);
    // The end of a stream; another begins with a key picture, whose sets are still known.
    expectAnswer({}, *decoder, CodecErrorType::BackEndFailed);
    EXPECT_EQ(Decode(*decoder, std::vector<VideoSample>(1), {nullptr}),
              CodecErrorType::BackEndFailed);
    ASSERT_TRUE(film.samples[12].isKeyFrame);
    expectAnswer(film.samples[12].data, *decoder, CodecErrorType::None);
    EXPECT_TRUE(PlanesOf(frame) == expected[12]);
}

TEST_P(NvidiaDecoders, SkipsWhatNobodyNeeds) {
    for (const VideoCodec codec : {H264, HEVC}) {
        VideoSettings settings = SmallFilm(codec);
        settings.quality = 1; // samples long enough to be looked at
        const VideoSamples film = MakeVideoSamples(settings, 12);
        const auto decoder = Begin(settings, kPixelFormat_nv12);
        const Frame last(kPixelFormat_nv12, kWidth, kHeight);
        std::vector<KPixHand> frames(11);
        frames.push_back(last.Handle());
        Calls::Reset();
        EXPECT_EQ(Decode(*decoder, film.samples, frames), CodecErrorType::None);
        const uint64_t parsed = Calls::CallCount("cuvidParseVideoData");
        if (codec == H264)
            EXPECT_LT(parsed, 8u);
        else
            EXPECT_EQ(parsed, 12u);
        EXPECT_TRUE(PlanesOf(last) ==
                    DecodeAlone(film, codec)[size_t(film.samples.back().displayNumber)]);
    }
}

TEST_P(NvidiaDecoders, TheCompletionMayEndRestartOrDropTheDecoder) {
    const VideoSettings settings = SmallFilm(H264);
    const VideoSamples film = MakeVideoSamples(settings, 3);
    CompressedSamples samples;
    for (const VideoSample& sample : film.samples)
        samples.push_back(ToMemory(sample.data));
    const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
    const std::vector<KPixHand> frames(3, frame.Handle());
    enum class Deed { End, Restart, Drop };
    for (const Deed deed : {Deed::End, Deed::Restart, Deed::Drop}) {
        auto decoder = Begin(settings, kPixelFormat_nv12);
        NvidiaDecoder& running = *decoder;
        std::vector<CodecErrorType> answers;
        running.DecompressPixelsMultipleSamplesAsync(
            [&](CodecErrorType answer, KPixHand) {
                answers.push_back(answer);
                if (deed == Deed::End)
                    running.EndDecompression();
                else if (deed == Deed::Drop)
                    decoder.reset();
                else if (answers.size() == 1)
                    running.BeginDecompression(kWidth, kHeight, kPixelFormat_nv12, {}, {});
            },
            samples, 0, 0, {}, frames, {});
        using enum CodecErrorType;
        EXPECT_EQ(answers, deed == Deed::Drop
                               ? std::vector({None, None, None})
                               : std::vector({None, InvalidArgument, InvalidArgument}));
        decoder.reset();
        EXPECT_EQ(GetHWDecoderCount(CodecVendor::NVIDIA, false), 0);
    }
}

// In the midst of a run, too: what it still has comes first. Completions don't run inside each
// other: a film of any length needs no more stack than one picture.
TEST_P(NvidiaDecoders, ACompletionMaySubmitTheNextSamples) {
    constexpr size_t kPictures = 36, kRun = 5;
    for (const VideoCodec codec : {H264, HEVC}) {
        const VideoSettings settings = SmallFilm(codec);
        const VideoSamples film = MakeVideoSamples(settings, kPictures);
        const std::vector<Bytes> expected = DecodeAlone(film, codec);
        const auto decoder = Begin(settings, kPixelFormat_nv12);
        std::vector<Frame> pictures;
        for (size_t i = 0; i < kPictures; ++i)
            pictures.emplace_back(kPixelFormat_nv12, kWidth, kHeight);
        size_t submitted = 0;
        bool isRunning = false; // a completion
        std::vector<KPixHand> order;
        std::function<void(size_t)> submit = [&](size_t count) {
            const size_t first = submitted, end = std::min(first + count, kPictures);
            submitted = end;
            if (first == end)
                return;
            std::vector<KPixHand> frames;
            for (size_t i = first; i < end; ++i)
                frames.push_back(pictures[i].Handle());
            const std::span samples = std::span(film.samples).subspan(first, frames.size());
            EXPECT_EQ(decoder->DecompressPixelsMultipleSamplesAsync(
                          [&](CodecErrorType answer, KPixHand frame) {
                              EXPECT_FALSE(std::exchange(isRunning, true));
                              EXPECT_EQ(answer, CodecErrorType::None);
                              order.push_back(frame);
                              submit(1 + order.size() % 2);
                              isRunning = false;
                          },
                          DecodeTools::ToSamples(samples), 0, 0, {}, frames, {}),
                      CodecErrorType::None);
        };
        submit(kRun);
        ASSERT_EQ(order.size(), kPictures);
        for (size_t i = 0; i < kPictures; ++i) {
            EXPECT_EQ(order[i], pictures[i].Handle()) << i;
            EXPECT_TRUE(PlanesOf(pictures[i]) == expected[size_t(film.samples[i].displayNumber)])
                << i;
        }
    }
}

TEST_P(NvidiaDecoders, RefusesWhatTheCardCantDo) {
    const auto decoder = Make(CodecType::H264);
    const struct {
        int width, height;
        quonmediatypes::PixelFormat format;
        CodecErrorType answer;
    } cases[] = {
        {4096, 4096, kPixelFormat_nv12, CodecErrorType::None},
        {4097, 2160, kPixelFormat_nv12, CodecErrorType::Failed},
        {0, 90, kPixelFormat_nv12, CodecErrorType::Failed},
        {160, -1, kPixelFormat_nv12, CodecErrorType::Failed},
        {160, 90, kPixelFormat_nvi2, CodecErrorType::None},
        {160, 90, kPixelFormat_vuyx, CodecErrorType::None},
        {160, 90, kPixelFormat_uyvy, CodecErrorType::Failed},
        {160, 90, kPixelFormat_v210, CodecErrorType::Failed},
        {160, 90, {}, CodecErrorType::Failed},
    };
    for (const auto& [width, height, format, answer] : cases) {
        traces.Take();
        EXPECT_EQ(decoder->BeginDecompression(width, height, format, {}, {}), answer)
            << width << " x " << height << ' ' << format;
        EXPECT_THAT(traces.Take(), testing::SizeIs(answer == CodecErrorType::None ? 0 : 1));
        const int count = GetHWDecoderCount(CodecVendor::NVIDIA, false) +
                          GetHWDecoderCount(CodecVendor::NVIDIA, true);
        EXPECT_EQ(count, answer == CodecErrorType::None ? 1 : 0);
    }
    quoncore::proplist::PropList properties;
    properties.SetValue("DecodeHeight", 0);
    EXPECT_EQ(decoder->BeginDecompression(160, 90, kPixelFormat_nv12, {}, properties),
              CodecErrorType::Failed);
}

// A frame shows a good picture or hears that there is none, and the next key picture is whole.
TEST_P(NvidiaDecoders, DamageEndsWithTheNextKeyPicture) {
    const VideoSettings settings = SmallFilm(H264);
    const VideoSamples film = MakeVideoSamples(settings, 24);
    const std::vector<Bytes> expected = DecodeAlone(film, H264);
    const auto sample = [&](size_t i) { return film.samples[i].data; };
    const std::function<void(Bytes&)> damages[] = {
        [](Bytes& key) { key.clear(); },
        [](Bytes& key) { key.resize(key.size() / 2); },
        [](Bytes& key) { key.resize(40); }, // parameter sets alone
        [](Bytes& key) { std::fill(key.begin() + long(key.size()) / 2, key.end(), 0x55); },
        [&](Bytes& key) { // and of another film
            VideoSettings other = settings;
            other.width += 64;
            key = MakeVideoSamples(other, 1).parameterSets;
        },
    };
    for (const auto& damage : damages) {
        const auto decoder = Begin(settings, kPixelFormat_nv12);
        Bytes key = sample(0);
        damage(key);
        for (size_t i = 0; i < film.samples.size(); ++i) {
            SCOPED_TRACE("damage " + std::to_string(&damage - damages) + ", sample " +
                         std::to_string(i));
            const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
            Decode(*decoder, i == 0 ? key : sample(i), frame);
            ASSERT_EQ(completed.size(), 1u);
            if (i == 0) {
                EXPECT_NE(completed[0].answer, CodecErrorType::None);
            }
            if (i == 0 || i >= 12) {
                EXPECT_EQ(completed[0].answer == CodecErrorType::None,
                          PlanesOf(frame) == expected[size_t(film.samples[i].displayNumber)]);
            }
            if (i >= 12) {
                EXPECT_EQ(completed[0].answer, CodecErrorType::None);
            }
        }
    }
}

// The pictures that refer to it would show what was there before.
TEST_P(NvidiaDecoders, APictureThatTheCardRefusesSpoilsNoOther) {
    constexpr size_t kPictures = 40, kGroup = 12;
    for (const VideoCodec codec : {H264, HEVC}) {
        VideoSettings settings = SmallFilm(codec);
        settings.openGroups = settings.bPyramid = true;
        const VideoSamples film = MakeVideoSamples(settings, kPictures);
        const std::vector<Bytes> expected = DecodeAlone(film, codec);
        for (size_t refused = 0; refused < 2 * kGroup; ++refused) {
            SCOPED_TRACE("codec " + std::to_string(int(codec)) + ", refused " +
                         std::to_string(refused));
            const auto decoder = Begin(settings, kPixelFormat_nv12);
            Calls::Reset();
            Calls::Fail("cuvidDecodePicture", {.call = refused + 1});
            std::vector<Frame> pictures;
            std::vector<KPixHand> frames;
            for (size_t i = 0; i < kPictures; ++i)
                frames.push_back(
                    pictures.emplace_back(kPixelFormat_nv12, kWidth, kHeight).Handle());
            EXPECT_EQ(Decode(*decoder, film.samples, frames), CodecErrorType::BackEndFailed);
            ASSERT_EQ(completed.size(), kPictures);

            const auto nextKey =
                std::find_if(film.samples.begin() + long(refused) + 1, film.samples.end(),
                             [](const VideoSample& s) { return s.isKeyFrame; });
            ASSERT_NE(nextKey, film.samples.end());
            for (size_t i = 0; i < kPictures; ++i) {
                const VideoSample& sample = film.samples[i];
                const bool isBefore = i < refused;
                const bool isBehind = sample.displayNumber >= nextKey->displayNumber;
                EXPECT_EQ(completed[i].answer, isBefore || isBehind ? CodecErrorType::None
                                                                    : CodecErrorType::BackEndFailed)
                    << i;
                if (completed[i].answer == CodecErrorType::None) {
                    EXPECT_TRUE(PlanesOf(pictures[i]) == expected[size_t(sample.displayNumber)])
                        << i;
                }
            }
        }
    }
}

TEST_P(NvidiaDecoders, TheHostsOwnContextStaysCurrent) {
    CUcontext own = nullptr, current = nullptr;
    ASSERT_EQ(cuCtxCreate_v2(&own, 0, 0), CUDA_SUCCESS);
    {
        const VideoSettings settings = SmallFilm(H264);
        const auto decoder = Begin(settings, kPixelFormat_nv12);
        const Frame frame(kPixelFormat_nv12, kWidth, kHeight);
        EXPECT_EQ(Decode(*decoder, MakeVideoSamples(settings, 1).samples.front().data, frame),
                  CodecErrorType::None);
    }
    EXPECT_EQ(cuCtxPopCurrent_v2(&current), CUDA_SUCCESS);
    EXPECT_EQ(current, own);
    EXPECT_EQ(cuCtxPopCurrent_v2(nullptr), CUDA_ERROR_INVALID_CONTEXT);
    cuCtxDestroy_v2(own);
}

// Whatever entry of the driver fails, each frame hears of it once, and the next run works.
TEST_P(NvidiaDecoders, AnyCallOfTheDriverMayFail) {
    VideoSettings settings = SmallFilm(H264);
    settings.keyDistance = 1;                                 // pictures that don't miss each other
    const VideoSamples film = MakeVideoSamples(settings, 20); // surfaces are used again
    const std::vector<Bytes> expected = DecodeAlone(film, H264);
    std::vector<Frame> pictures;
    std::vector<KPixHand> frames;
    for (size_t i = 0; i < film.samples.size(); ++i)
        frames.push_back(pictures.emplace_back(kPixelFormat_nv12, kWidth, kHeight).Handle());
    // The answer of the first step that isn't None.
    const auto run = [&] {
        completed.clear();
        const auto decoder =
            quoncore::allocator::MakeShared<NvidiaDecoder>(CodecType::H264, generation.sdk);
        if (!decoder->Initialize())
            return CodecErrorType::ModuleUnavailable;
        const CodecErrorType begun =
            decoder->BeginDecompression(kWidth, kHeight, kPixelFormat_nv12, {}, {});
        if (begun != CodecErrorType::None)
            return begun;
        const CodecErrorType answer = Decode(*decoder, film.samples, frames);
        EXPECT_EQ(completed.size(), frames.size());
        return answer;
    };
    Calls::Reset();
    ASSERT_EQ(run(), CodecErrorType::None);
    const std::map<std::string, uint64_t> calls = Calls::CallCounts();
    EXPECT_GE(calls.size(), 18u);
    // Nobody can do anything about these, and nothing is lost with them.
    const std::set<std::string> harmless{"cuDeviceGetCount", "cuCtxSynchronize", "cuCtxDestroy_v2",
                                         "cuvidDestroyDecoder", "cuvidDestroyVideoParser"};
    for (const auto& [entry, count] : calls)
        for (uint64_t call = 1; call <= count; ++call) {
            SCOPED_TRACE(entry + ", call " + std::to_string(call));
            Calls::Reset();
            Calls::Fail(entry, {.call = call});
            traces.Take();
            const CodecErrorType answer = run();
            const auto refused = std::ranges::count_if(completed, [](const Completed& frame) {
                return frame.answer != CodecErrorType::None;
            });
            EXPECT_EQ(traces.Take().size(),
                      completed.empty() ? answer != CodecErrorType::None : refused);
            const bool isLastScope = entry.starts_with("cuCtxP") && call == count;
            if (harmless.contains(entry) || isLastScope)
                EXPECT_EQ(answer, CodecErrorType::None);
            else
                EXPECT_NE(answer, CodecErrorType::None);
            for (size_t i = 0; i < completed.size(); ++i)
                if (completed[i].answer == CodecErrorType::None) {
                    EXPECT_TRUE(PlanesOf(pictures[i]) ==
                                expected[size_t(film.samples[i].displayNumber)]);
                }
            EXPECT_EQ(GetHWDecoderCount(CodecVendor::NVIDIA, false), 0);
            EXPECT_THAT(Calls::AliveCounts(), testing::IsEmpty());
        }
    Calls::Reset();
    EXPECT_EQ(run(), CodecErrorType::None);
}
