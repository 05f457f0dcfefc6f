#include "Hardware/HWDecoderSlot.h"
#include "MainConcept/MainConceptGOPDecompressor.h"
#include "VideoTest.h"

#include <Calls/Calls.h>
#include <TestFilms/FieldStream.h>

#include <gmock/gmock.h>

#include <algorithm>
#include <mutex>
#include <semaphore>
#include <thread>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace FFmpegBridge;
using namespace TestFilms;
using enum VideoCodec;

namespace {

struct StreamCase {
    const char* name;
    VideoSettings settings;
    quonmediatypes::PixelFormat pixelFormat = kPixelFormat_nv12;
    PictureFormat format = kNV12;
};

// Then several pictures are decoded at a time.
void Enlarge(VideoSettings& settings) {
    settings.width = 640;
    settings.height = 368;
}

std::vector<StreamCase> Streams() {
    std::vector<StreamCase> cases{{"H264", SmallFilm(H264)},
                                  {"H264OpenGroups", SmallFilm(H264)},
                                  {"H264WithoutB", SmallFilm(H264)},
                                  {"H264Fields", SmallFilm(H264)},
                                  {"H264Deep422", SmallFilm(H264), kPixelFormat_v211, kV210},
                                  {"HEVC", SmallFilm(HEVC)},
                                  {"HEVCOpenGroups", SmallFilm(HEVC)},
                                  {"HEVCLarge", SmallFilm(HEVC)},
                                  {"HEVCDeep", SmallFilm(HEVC), kPixelFormat_p010, kP010}};
    for (StreamCase& stream : cases) {
        const std::string name = stream.name;
        VideoSettings& settings = stream.settings;
        settings.bPictures = name.ends_with("WithoutB") ? 0 : 3;
        settings.bPyramid = settings.openGroups = name.ends_with("OpenGroups");
        if (name.ends_with("Fields")) {
            stream.pixelFormat = kPixelFormat_nvi2; // samples as they are
            settings.fieldOrder = FieldOrder::TopFirst;
            settings.height = 92;
        }
        if (settings.codec == H264 && settings.bPictures > 0) { // which lossless H.264 hasn't
            settings.rateControl = RateControl::ConstantQuality;
            settings.quality = 10;
        }
        if (name.ends_with("Large"))
            Enlarge(settings);
        settings.bits = stream.format.bits;
        settings.chroma = stream.format.chroma;
    }
    return cases;
}

class MainConceptGOP : public VideoTest {
protected:
    void Begin(const VideoSettings& settings, int pictures) {
        mSettings = settings;
        mStream = MakeVideoSamples(settings, pictures);
        ASSERT_EQ(mStream.fault, "");
        mDecoder = MakeDecoder(TypeOf(settings.codec));
        ASSERT_TRUE(mDecoder);
        BeginRun();
    }

    void BeginRun() {
        EXPECT_EQ(mDecoder->BeginDecompression(mSettings.width, mSettings.height, {}, {}, {}),
                  CodecErrorType::None);
    }

    CodecErrorType Decode(size_t first, size_t count, const std::vector<KPixHand>& outputs) {
        return mDecoder->DecompressPixelsMultipleSamplesAsync(
            mCompletion, ToSamples(std::span(mStream.samples).subspan(first, count)),
            mSettings.width, mSettings.height, mFormat, outputs, {});
    }

    // Room for a picture in the stream's size.
    Picture MakePicture() const { return {mFormat, mSettings.width, mSettings.height}; }

    VideoSettings mSettings;
    VideoSamples mStream;
    std::shared_ptr<DecompressorBase> mDecoder;
    quonmediatypes::PixelFormat mFormat = kPixelFormat_nv12;
    DecompressorBase::Completion mCompletion;
};

struct GroupCase {
    const char* name;
    VideoCodec codec;
    int keyDistance;
    bool isLarge = false;
};
constexpr GroupCase kGroupCases[] = {
    {"H264", H264, 12},
    {"H264WithFittingNumbers", H264, 30}, // the same group seems to follow itself
    {"HEVC", HEVC, 12},
    {"HEVCLarge", HEVC, 12, true},
};

using Numbers = std::vector<int64_t>; // of pictures, as they are shown

class MainConceptGroups : public MainConceptGOP, public testing::WithParamInterface<GroupCase> {
protected:
    void SetUp() override {
        VideoSettings settings = ReorderedFilm(GetParam().codec);
        settings.keyDistance = GetParam().keyDistance;
        if (GetParam().isLarge)
            Enlarge(settings);
        film = MakeGroupedFilm(settings);
        ASSERT_NO_FATAL_FAILURE(Begin(film.settings, int(film.pictures.size())));
    }

    // In one request. The numbers of the pictures that came; a wrong one fails the test.
    Numbers DecodeGroups(const std::vector<size_t>& groups, std::optional<size_t> lost = {}) {
        std::vector<VideoSample> samples;
        Numbers due, came;
        for (const size_t group : groups) {
            const size_t former = due.size();
            for (size_t at = film.groups[group]; at < film.groups[group + 1]; ++at)
                if (at != lost)
                    due.push_back(samples.emplace_back(film.stream.samples[at]).displayNumber);
            std::sort(due.begin() + ptrdiff_t(former), due.end());
        }
        std::vector<Picture> pictures;
        std::vector<KPixHand> outputs;
        for (size_t i = 0; i < due.size(); ++i)
            outputs.push_back(pictures.emplace_back(MakePicture()).Handle());
        const CodecErrorType answer = mDecoder->DecompressPixelsMultipleSamplesAsync(
            {}, ToSamples(samples), mSettings.width, mSettings.height, mFormat, outputs, {});
        for (size_t i = 0; i < due.size(); ++i) {
            if (pictures[i].Contents() == Bytes(pictures[i].Size(), Picture::kUnwritten))
                continue;
            came.push_back(due[i]);
            EXPECT_TRUE(PlanesOf(pictures[i]) == film.pictures[size_t(due[i])]) << due[i];
        }
        EXPECT_EQ(answer, came == due ? CodecErrorType::None : CodecErrorType::BackEndFailed);
        return came;
    }

    // The group's pictures that need no other group.
    Numbers OwnPictures(size_t group) const {
        Numbers numbers;
        for (size_t at = film.groups[group]; at < film.groups[group + 1]; ++at)
            if (!film.NeedsFormerGroup(group, at))
                numbers.push_back(film.stream.samples[at].displayNumber);
        std::ranges::sort(numbers);
        return numbers;
    }

    GroupedFilm film;
};

class MainConceptStreams : public MainConceptGOP, public testing::WithParamInterface<StreamCase> {};

} // namespace

TEST_P(MainConceptStreams, EachOutputGetsItsPictureWhateverTheRunsLength) {
    constexpr size_t kPictures = 30;
    const StreamCase& stream = GetParam();
    mFormat = stream.pixelFormat;
    ASSERT_NO_FATAL_FAILURE(Begin(stream.settings, kPictures));
    const std::vector<Bytes> expected = DecodeAlone(mStream, stream.settings.codec);
    ASSERT_EQ(expected.size(), kPictures);
    for (const size_t length : {1, 5, 12}) {
        mDecoder = MakeDecoder(TypeOf(stream.settings.codec));
        BeginRun();
        for (size_t first = 0; first < kPictures; first += length) {
            const size_t count = std::min(length, kPictures - first);
            std::vector<int> numbers;
            std::vector<Picture> pictures;
            std::vector<KPixHand> outputs;
            for (size_t i = 0; i < count; ++i) {
                numbers.push_back(int(mStream.samples[first + i].displayNumber));
                pictures.push_back(MakePicture());
                outputs.push_back(pictures.back().Handle());
            }
            std::ranges::sort(numbers);
            ASSERT_EQ(Decode(first, count, outputs), CodecErrorType::None) << first;
            for (size_t i = 0; i < count; ++i) {
                const PictureView picture = ViewOf(pictures[i]);
                ASSERT_EQ(ReadPictureNumber(picture), numbers[i]) << length << " from " << first;
                ASSERT_TRUE(PlanesOf(picture) == expected[size_t(numbers[i])]) << numbers[i];
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Streams, MainConceptStreams, testing::ValuesIn(Streams()),
                         [](const auto& stream) { return std::string(stream.param.name); });

TEST_P(MainConceptGroups, InAnyOrder) {
    size_t next = 0;
    for (const size_t group : kGroupOrder) {
        SCOPED_TRACE(testing::PrintToString(group));
        const Numbers came = DecodeGroups({group});
        if (group == next)
            EXPECT_EQ(came.size(), film.groups[group + 1] - film.groups[group]);
        else
            EXPECT_EQ(came, OwnPictures(group));
        next = group + 1;
    }
}

TEST_P(MainConceptGroups, AJumpWithinARequest) {
    Numbers due = OwnPictures(2);
    for (const int64_t number : OwnPictures(1))
        due.push_back(number);
    EXPECT_EQ(DecodeGroups({2, 1}), due);
}

// Even where the samples would go on: the host says that they come from elsewhere.
TEST_P(MainConceptGroups, ABeginningForgetsTheGroupBefore) {
    DecodeGroups({0});
    BeginRun();
    EXPECT_EQ(DecodeGroups({1}), OwnPictures(1));
    mDecoder->RequestCancel();
    BeginRun();
    EXPECT_EQ(DecodeGroups({2}), OwnPictures(2));
}

TEST_P(MainConceptGroups, ALostSample) {
    for (size_t lost = film.groups[1]; lost < film.groups[2]; ++lost) {
        SCOPED_TRACE(testing::PrintToString(lost));
        DecodeGroups({0});
        DecodeGroups({1}, lost);
        EXPECT_THAT(DecodeGroups({2}), testing::IsSupersetOf(OwnPictures(2)));
    }
}

// A gap in front of a key picture looks like a jump. But here other groups have some, too.
TEST_P(MainConceptGroups, PicturesThatNoOtherNeedsMayBeLeftOut) {
    const auto isNeeded = [&](const VideoSample& sample) {
        const uint8_t unit = sample.data[4];
        return GetParam().codec == H264 ? (unit & 0x60) != 0 : unit >> 1 >= 16 || (unit >> 1) % 2;
    };
    for (size_t group = 0; group < 3; ++group) {
        size_t leftOut = film.groups[group] + 1;
        while (isNeeded(film.stream.samples[leftOut]))
            ++leftOut;
        ASSERT_LT(leftOut + 1, film.groups[group + 1]);
        EXPECT_EQ(DecodeGroups({group}, leftOut).size(),
                  film.groups[group + 1] - film.groups[group] - 1);
    }
}

INSTANTIATE_TEST_SUITE_P(, MainConceptGroups, testing::ValuesIn(kGroupCases),
                         [](const auto& groups) { return std::string(groups.param.name); });

TEST_F(MainConceptGOP, EmptyOutputsDropTheirPictures) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 12));
    std::mutex mutex;
    std::vector<std::pair<CodecErrorType, KPixHand>> completions;
    mCompletion = [&](CodecErrorType answer, KPixHand output) {
        const std::scoped_lock lock(mutex);
        completions.emplace_back(answer, output);
    };
    std::vector<Picture> pictures;
    std::vector<KPixHand> outputs(4);
    for (int i = 0; i < 8; ++i)
        outputs.push_back(pictures.emplace_back(MakePicture()).Handle());
    EXPECT_EQ(Decode(0, 12, outputs), CodecErrorType::None);
    mDecoder->EndDecompression();
    ASSERT_EQ(completions.size(), 12u);
    for (size_t i = 0; i < 12; ++i)
        EXPECT_EQ(completions[i], std::pair(CodecErrorType::None, outputs[i]));
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(ReadPictureNumber(ViewOf(pictures[size_t(i)])), i + 4);
}

// The samples behind the last output are what the next run refers to.
TEST_F(MainConceptGOP, FewerOutputsThanSamples) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 24));
    EXPECT_EQ(Decode(0, 6, {}), CodecErrorType::None);
    const Picture first = MakePicture(), second = MakePicture();
    EXPECT_EQ(Decode(6, 4, {first.Handle()}), CodecErrorType::None);
    EXPECT_EQ(Decode(10, 1, {second.Handle()}), CodecErrorType::None);
    const int number = int(mStream.samples[10].displayNumber);
    const auto source = DrawMovingPicture({kI420, mSettings.width, mSettings.height}, number);
    EXPECT_TRUE(PlanesOf(second) == PlanesOf(source.view));
}

TEST_F(MainConceptGOP, OtherFormatsAndSizesFromOneRequestToTheNext) {
    VideoSettings settings = SmallFilm(H264);
    settings.colors = {1, 1, 1, false};
    ASSERT_NO_FATAL_FAILURE(Begin(settings, 12));
    const struct {
        quonmediatypes::PixelFormat format;
        int width, height;
    } cases[] = {{kPixelFormat_nv12, kWidth, kHeight}, {kPixelFormat_bgra, kWidth, kHeight},
                 {kPixelFormat_v211, kWidth, kHeight}, {kPixelFormat_BgrA, kWidth / 2, kHeight / 2},
                 {kPixelFormat_uyv7, 640, 400},        {kPixelFormat_p010, kWidth, kHeight},
                 {kPixelFormat_argb, kWidth, kHeight}, {kPixelFormat_sv22, kWidth, kHeight}};
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto& [format, width, height] = cases[i];
        SCOPED_TRACE(testing::PrintToString(i));
        const Picture picture(format, width, height);
        KPixHand output = picture.Handle();
        const Bytes& sample = mStream.samples[i].data;
        ASSERT_EQ(mDecoder->DecompressPixels(sample.data(), sample.size(), width, height, format,
                                             output, {}),
                  CodecErrorType::None);
        const int number = int(mStream.samples[i].displayNumber);
        Bytes planes(PictureBytes(kI420, width, height));
        const PictureTarget target = LayOutPicture(kI420, width, height, planes.data());
        constexpr YCbCrCoding kBT709{ColorMatrix::BT709, false};
        ASSERT_TRUE(ConvertPlanes(ViewOf(picture), kBT709, target, kBT709));
        EXPECT_EQ(ReadPictureNumber(target), number);
    }
}

TEST_F(MainConceptGOP, LevelsFollowStreamAndHost) {
    VideoSettings settings = SmallFilm(H264);
    settings.colors = {1, 1, 1, true};
    ASSERT_NO_FATAL_FAILURE(Begin(settings, 1));
    const auto source = DrawMovingPicture({kI420, settings.width, settings.height}, 0);
    constexpr YCbCrCoding kFull{ColorMatrix::BT709, true}, kVideo{ColorMatrix::BT709, false};
    for (const bool toFullRange : {false, true}) {
        quoncore::proplist::PropList properties;
        properties.SetValue("DecoderParameter_DecodeToFullRange", toFullRange);
        mDecoder->BeginDecompression(settings.width, settings.height, {}, {}, properties);
        const Picture picture = MakePicture();
        ASSERT_EQ(Decode(0, 1, {picture.Handle()}), CodecErrorType::None);
        Bytes expected(PictureBytes(kI420, settings.width, settings.height));
        ConvertPlanes(source.view, kFull,
                      LayOutPicture(kI420, settings.width, settings.height, expected.data()),
                      toFullRange ? kFull : kVideo);
        EXPECT_TRUE(PlanesOf(picture) == expected) << toFullRange;
    }
}

// Both fields have their own colours.
TEST_F(MainConceptGOP, ChromaRowsFollowTheFormatsName) {
    const auto chromaRow = [](int y, bool isInterlaced) {
        return isInterlaced ? y / 4 * 2 + y % 2 : y / 2;
    };
    const auto color = [](int component, int row) {
        const int slope = row / 2 * 2;
        return component == 1 ? (row % 2 ? 180 : 60) + slope : (row % 2 ? 90 : 200) - slope;
    };
    for (const auto& [fieldOrder, height] : {std::pair{FieldOrder::TopFirst, 92},
                                             {FieldOrder::Progressive, 92},
                                             {FieldOrder::Progressive, 90}}) {
        mSettings = SmallFilm(H264);
        mSettings.fieldOrder = fieldOrder;
        mSettings.height = height;
        Bytes memory(PictureBytes(kI420, kWidth, height), 100);
        const PictureTarget source = LayOutPicture(kI420, kWidth, height, memory.data());
        for (const int component : {1, 2})
            for (int row = 0; row < height / 2; ++row)
                std::fill_n(source.planes[size_t(component)] +
                                source.rowSteps[size_t(component)] * row,
                            kWidth / 2, uint8_t(color(component, row)));
        mStream = MakeVideoSamples(mSettings, std::array{PictureView(source)});
        ASSERT_EQ(mStream.fault, "");
        int formats = 0;
        for (const PixelFormatEntry& entry : ListPixelFormats()) {
            mFormat = entry.format;
            const bool hasPairs =
                entry.layout == SampleLayout::NV12 || entry.layout == SampleLayout::P010;
            if (!hasPairs || mFormat.Matrix() > YCbCrMatrix::BT709)
                continue;
            ++formats;
            mDecoder = MakeDecoder(CodecType::H264);
            BeginRun();
            const Picture picture = MakePicture();
            ASSERT_EQ(Decode(0, 1, {picture.Handle()}), CodecErrorType::None);

            const bool isInterlaced = (mFormat.code >> 16 & 0xFF) == 'i';
            const double range = mFormat.IsVideoRange() ? 1 : 255. / 224;
            const PictureView view = ViewOf(picture);
            const size_t sampleBytes = view.format.bits > 8 ? 2 : 1;
            for (const int component : {1, 2})
                for (int row = 0; row < height / 2; ++row) {
                    double sum = 0;
                    int count = 0;
                    for (int y = 0; y < height; ++y)
                        if (std::min(chromaRow(y, isInterlaced), height / 2 - 1) == row) {
                            const bool hasFields = fieldOrder != FieldOrder::Progressive;
                            sum += color(component, chromaRow(y, hasFields));
                            ++count;
                        }
                    const size_t sample = size_t(component) * sampleBytes - 1; // its high byte
                    ASSERT_NEAR(view.planes[1][view.rowSteps[1] * row + ptrdiff_t(sample)],
                                128 + (sum / count - 128) * range, 2)
                        << mFormat << " " << height << " row " << row;
                }
        }
        EXPECT_EQ(formats, 12);
        if (fieldOrder == FieldOrder::Progressive)
            continue;
        // Each row of the picture has two of luma there, and one of chroma.
        const Picture enlarged(kPixelFormat_nv12, 2 * kWidth, 2 * height);
        KPixHand output = enlarged.Handle();
        const Bytes& sample = mStream.samples[0].data;
        ASSERT_EQ(mDecoder->DecompressPixels(sample.data(), sample.size(), enlarged.Width(),
                                             enlarged.Height(), enlarged.Format(), output, {}),
                  CodecErrorType::None);
        const PictureView view = ViewOf(enlarged);
        for (int row = 0; row < height; ++row)
            ASSERT_EQ(view.planes[1][view.rowSteps[1] * row] > 140, row % 2 == 1) << row;
    }
}

// It comes while the later pictures are decoded.
TEST_F(MainConceptGOP, AnEndMeanwhileCancelsWhatNobodyHearsOf) {
    constexpr size_t kPictures = 50;
    for (const bool isSessions : {false, true}) {
        ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), kPictures));
        std::vector<KPixHand> heard, outputs;
        std::binary_semaphore isTime(0);
        mCompletion = [&](CodecErrorType answer, KPixHand output) {
            EXPECT_EQ(answer, CodecErrorType::None);
            heard.push_back(output);
            if (heard.size() == 6)
                isTime.release();
        };
        std::thread ending([&] {
            isTime.acquire();
            isSessions ? quoncore::threads::CloseExecutors() : mDecoder->EndDecompression();
        });
        std::vector<Picture> pictures;
        for (size_t i = 0; i < kPictures; ++i)
            outputs.push_back(pictures.emplace_back(MakePicture()).Handle());
        Calls::Reset();
        Calls::Delay("MainConceptDecoder::GetNextPicture", {.call = 7, .count = Calls::kEvery},
                     std::chrono::milliseconds(100));
        const CodecErrorType answer = Decode(0, kPictures, outputs);
        const size_t decoded = Calls::CallCount("MainConceptDecoder::GetNextPicture");
        Calls::Reset();
        ending.join();
        if (isSessions)
            quoncore::threads::OpenExecutors();

        // Only a very slow machine decodes all of them before the end.
        EXPECT_EQ(answer,
                  heard.size() < kPictures ? CodecErrorType::Cancelled : CodecErrorType::None);
        EXPECT_LE(decoded, heard.size() + 1);
        EXPECT_TRUE(std::equal(heard.begin(), heard.end(), outputs.begin()));
        for (size_t i = 0; i < heard.size(); ++i)
            EXPECT_EQ(ReadPictureNumber(ViewOf(pictures[i])), int(i));
    }
}

TEST_F(MainConceptGOP, CancelsUntilTheNextBegin) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 24));
    std::atomic<int> completions = 0, cancelled = 0;
    mCompletion = [&](CodecErrorType answer, KPixHand) {
        ++completions;
        cancelled += answer == CodecErrorType::Cancelled;
    };
    const Picture picture = MakePicture();
    EXPECT_TRUE(mDecoder->RequestCancel());
    EXPECT_EQ(Decode(0, 3, {picture.Handle(), picture.Handle(), nullptr}),
              CodecErrorType::Cancelled);
    EXPECT_EQ(Decode(3, 3, {picture.Handle()}), CodecErrorType::Cancelled);
    BeginRun();
    // What the next samples refer to was never decoded, up to the next key picture.
    EXPECT_EQ(Decode(6, 1, {picture.Handle()}), CodecErrorType::BackEndFailed);
    EXPECT_EQ(Decode(12, 1, {picture.Handle()}), CodecErrorType::None);
    mDecoder->EndDecompression();
    EXPECT_EQ(completions, 4);
    EXPECT_EQ(cancelled, 2);
    EXPECT_EQ(Decode(13, 1, {picture.Handle()}), CodecErrorType::Failed) << "after the end";
}

TEST_F(MainConceptGOP, AFirstSampleWithoutParameterSetsSpoilsNothing) {
    const VideoSettings settings = SmallFilm(H264);
    ASSERT_NO_FATAL_FAILURE(Begin(settings, 4));
    const Picture picture = MakePicture();
    KPixHand output = picture.Handle();
    const Bytes damaged(300, 7);
    const auto decode = [&](const Bytes& sample) {
        return mDecoder->DecompressPixels(sample.data(), sample.size(), settings.width,
                                          settings.height, mFormat, output, {});
    };
    EXPECT_EQ(decode(damaged), CodecErrorType::Failed);
    EXPECT_EQ(decode(mStream.samples[0].data), CodecErrorType::None);
}

namespace {

// What the frames of a request hold then.
std::vector<Bytes> DecodeFields(DecompressorBase& decoder, const std::vector<VideoSample>& samples,
                                size_t count, bool beginsAnew = true) {
    constexpr int kWidth = FieldStream::kWidth, kHeight = FieldStream::kHeight;
    std::vector<Samples::Picture> pictures;
    std::vector<KPixHand> outputs;
    for (size_t i = 0; i < count; ++i)
        outputs.push_back(pictures.emplace_back(kPixelFormat_nvi2, kWidth, kHeight).Handle());
    if (beginsAnew)
        decoder.BeginDecompression(kWidth, kHeight, {}, {}, {});
    decoder.DecompressPixelsMultipleSamplesAsync({}, ToSamples(samples), kWidth, kHeight,
                                                 kPixelFormat_nvi2, outputs, {});
    std::vector<Bytes> planes;
    for (const Samples::Picture& picture : pictures)
        planes.push_back(PlanesOf(picture));
    return planes;
}

void Append(Bytes& sample, const Bytes& field) {
    sample.insert(sample.end(), field.begin(), field.end());
}

} // namespace

// Whether fields have samples of their own or not.
TEST_F(MainConceptGOP, ACutFieldLeavesOtherPicturesTheirPlaces) {
    const FieldStream stream = MakeFieldStream(5);
    constexpr size_t kCut = 2; // picture
    for (const bool areApart : {false, true})
        for (const size_t cutField : {2 * kCut, 2 * kCut + 1}) {
            std::vector<VideoSample> samples{{.data = stream.sets}};
            for (size_t field = 0; field < stream.fields.size(); ++field) {
                if (field > 0 && (areApart || field % 2 == 0))
                    samples.emplace_back();
                Bytes bytes = stream.fields[field];
                if (field == cutField)
                    bytes.resize(bytes.size() / 2);
                if (areApart || field != cutField + 1 || field % 2 == 0) // else behind the cut
                    Append(samples.back().data, bytes);
            }
            const auto decoder = MakeDecoder(CodecType::H264);
            const std::vector<Bytes> came = DecodeFields(*decoder, samples, stream.frames.size());
            for (size_t i = 0; i < came.size(); ++i)
                EXPECT_EQ(came[i] == stream.frames[i], i != kCut)
                    << i << " without " << cutField << (areApart ? ", apart" : "");
        }
}

// Hosts may also begin with an intra picture that isn't a key, and needn't say that they do.
TEST_F(MainConceptGOP, RequestsFromElsewhereForgetTheOrderBefore) {
    const FieldStream stream = MakeFieldStream(5, LaterFields::IntraWithoutReferences);
    const auto decoder = MakeDecoder(CodecType::H264);
    const auto decode = [&](const std::vector<size_t>& frames, bool beginsAnew) {
        std::vector<VideoSample> samples;
        for (const size_t frame : frames) {
            Bytes& sample = samples.emplace_back(VideoSample{.data = stream.sets}).data;
            Append(sample, stream.fields[2 * frame]);
            Append(sample, stream.fields[2 * frame + 1]);
        }
        return DecodeFields(*decoder, samples, frames.size(), beginsAnew);
    };
    for (const bool beginsAnew : {true, false}) {
        decode({0, 1, 2, 3}, true);
        EXPECT_TRUE(decode({4, 3}, beginsAnew) == (std::vector{stream.frames[3], stream.frames[4]}))
            << beginsAnew;
    }
}

TEST_F(MainConceptGOP, ParameterSetsFromTheImporter) {
    const VideoSettings settings = SmallFilm(HEVC);
    const VideoSamples stream = MakeVideoSamples(settings, 3, {.setsInKeySamples = false});
    const Picture picture(kPixelFormat_nv12, settings.width, settings.height);
    for (const bool isGiven : {false, true}) {
        const auto decoder = MakeDecoder(CodecType::HEVC);
        quoncore::proplist::PropList properties;
        properties.SetValue("DecoderParameter_MainConceptSPSTableIndex", 34);
        if (isGiven) {
            EXPECT_EQ(decoder->SetSharedContext(ToMemory(stream.parameterSets)),
                      CodecErrorType::None);
        }
        decoder->BeginDecompression(settings.width, settings.height, {}, {}, properties);
        EXPECT_EQ(decoder->DecompressPixelsMultipleSamplesAsync(
                      {}, ToSamples(stream.samples), settings.width, settings.height,
                      kPixelFormat_nv12, {picture.Handle()}, {}),
                  isGiven ? CodecErrorType::None : CodecErrorType::Failed);
    }
}

TEST_F(MainConceptGOP, CountsOncePerRun) {
    const auto count = [] { return GetHWDecoderCount(CodecVendor::MainConcept, false); };
    auto decoder = MakeDecoder(CodecType::H264);
    decoder->BeginDecompression(1920, 1080, {}, {}, {});
    decoder->BeginDecompression(1920, 1080, {}, {}, {});
    EXPECT_EQ(count(), 1);
    decoder->BeginDecompression(3840, 2160, {}, {}, {});
    EXPECT_EQ(count(), 0);
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::MainConcept, true), 1);
    decoder->EndDecompression();
    EXPECT_EQ(GetHWDecoderCount(CodecVendor::MainConcept, true), 0);
    decoder = MakeDecoder(CodecType::H264);
    decoder->BeginDecompression(1920, 1080, {}, {}, {});
    EXPECT_EQ(count(), 1);
    decoder.reset();
    EXPECT_EQ(count(), 0);
}

TEST_F(MainConceptGOP, RefusesWhatItCantDecode) {
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 2));
    EXPECT_EQ(
        mDecoder->DecompressPixelsMultipleSamplesAsync({}, {}, kWidth, kHeight, mFormat, {}, {}),
        CodecErrorType::Failed);
    // The next output still gets its own picture.
    const Picture small(mFormat, kWidth - 2, kHeight), other(kPixelFormat_bgra, kWidth, kHeight),
        good = MakePicture();
    EXPECT_EQ(Decode(0, 1, {small.Handle()}), CodecErrorType::BackEndFailed);
    EXPECT_EQ(Decode(0, 2, {other.Handle(), good.Handle()}), CodecErrorType::BackEndFailed);
    EXPECT_EQ(other.Contents(), Bytes(other.Size(), Picture::kUnwritten));
    EXPECT_EQ(ReadPictureNumber(ViewOf(good)), 1);

    for (const CodecType type : {CodecType::AVC, CodecType::M4V}) {
        const auto decoder = MakeDecoder(type);
        ASSERT_TRUE(decoder);
        EXPECT_EQ(decoder->DecompressPixelsMultipleSamplesAsync({}, ToSamples(mStream.samples),
                                                                kWidth, kHeight, mFormat, {}, {}),
                  CodecErrorType::ModuleUnavailable);
    }

    Calls::Reset();
    for (const char* step :
         {"MainConceptDecoder::CreateDecoder", "MainConceptDecoder::FindSequenceHeader",
          "MainConceptDecoder::ProcessSequenceHeader"}) {
        mDecoder = MakeDecoder(CodecType::H264);
        quoncore::proplist::PropList properties;
        properties.SetValue("ImporterID", 12345); // nobody has left a decoder with this number
        mDecoder->BeginDecompression(kWidth, kHeight, {}, {}, properties);
        Calls::Fail(step);
        EXPECT_EQ(Decode(0, 1, {good.Handle()}), CodecErrorType::Failed) << step;
        EXPECT_EQ(Decode(0, 1, {good.Handle()}), CodecErrorType::None) << step;
        mDecoder.reset();
        MainConceptDecoder::sDecoderPool.Clear();
    }
}

TEST_F(MainConceptGOP, CountsSlices) {
    const auto count = [](const Bytes& sample) {
        return MainConcept::CountSliceNALUnits(*ToMemory(sample));
    };
    EXPECT_EQ(count({0, 0, 1, 0x65, 0x88, 0, 0, 1, 0x41, 0x9A}), 2);
    EXPECT_EQ(count({0, 0, 1, 0x65, 0x88, 0, 0, 1, 0x41}), 1);
    EXPECT_EQ(count({0, 0, 1, 0x67, 0x88}), 0);
    EXPECT_EQ(count({}), 0);
}
