// Right pictures in the right frames.
#include "DecoderTest.h"

#include <FFmpegBridge/Planes.h>
#include <FFmpegBridge/Scaler.h>
#include <TestFilms/FieldStream.h>

#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

#include <algorithm>

using namespace Wendrix;
using namespace quonmediatypes;
using namespace FFmpegBridge;
using namespace TestFilms;
using enum VideoCodec;

namespace {

struct StreamCase {
    const char* name;
    VideoSettings settings;
    quonmediatypes::PixelFormat format = kPixelFormat_nv12;
};

const StreamCase kStreams[]{
    {"H264", ReorderedFilm(H264)},
    {"H264OpenGroups", WithOpenGroups(ReorderedFilm(H264))},
    {"H264Fields", WithFields(ReorderedFilm(H264))},
    {"H264ThreePlanes", ReorderedFilm(H264), kPixelFormat_Yvi7},
    {"HEVC", ReorderedFilm(HEVC)},
    {"HEVCOpenGroups", WithOpenGroups(ReorderedFilm(HEVC))},
    {"HEVCMain10", ReorderedFilm(HEVC, 10), kPixelFormat_p010},
    {"HEVCMainIntoDeepFrames", ReorderedFilm(HEVC), kPixelFormat_P010},
};

class AMFDecoderPictures : public DecoderTest {};

class AMFDecoderStreams : public AMFDecoderPictures,
                          public testing::WithParamInterface<StreamCase> {};

} // namespace

TEST_P(AMFDecoderStreams, EachFrameGetsThePictureOfItsSample) {
    constexpr size_t kPictures = 30;
    const StreamCase& stream = GetParam();
    ASSERT_NO_FATAL_FAILURE(Begin(stream.settings, kPictures, stream.format));
    const Picture example = MakePicture();
    const std::vector<Bytes> expected =
        DecodeAlone(mStream, stream.settings.codec, ViewOf(example).format.bits);
    ASSERT_EQ(expected.size(), kPictures);

    for (const size_t length : {1, 5, 12}) {
        SCOPED_TRACE(length);
        ASSERT_NO_FATAL_FAILURE(BeginDecoder(TypeOf(stream.settings.codec)));
        mAnswers = {};
        std::vector<std::optional<Picture>> pictures;
        std::vector<KPixHand> outputs;
        for (size_t i = 0; i < kPictures; ++i) {
            const bool isWanted = i % 7 != 3;
            pictures.push_back(isWanted ? std::optional(MakePicture()) : std::nullopt);
            outputs.push_back(isWanted ? pictures.back()->Handle() : nullptr);
        }
        for (size_t first = 0; first < kPictures; first += length)
            ASSERT_EQ(Decode(first,
                             std::span(outputs).subspan(first, std::min(length, kPictures - first)),
                             mSettings.width, mSettings.height),
                      CodecErrorType::None);
        const size_t wanted = kPictures - size_t(std::ranges::count(outputs, nullptr));
        ASSERT_TRUE(mAnswers.Wait(wanted));
        for (size_t i = 0; i < kPictures; ++i)
            if (pictures[i]) {
                ASSERT_EQ(mAnswers.Of(*pictures[i]), std::vector{CodecErrorType::None}) << i;
                const auto number = size_t(mStream.samples[i].displayNumber);
                ASSERT_TRUE(PlanesOf(*pictures[i]) == expected[number]) << i;
            }
        EXPECT_EQ(mAnswers.Count(), wanted);
    }
}

INSTANTIATE_TEST_SUITE_P(Streams, AMFDecoderStreams, testing::ValuesIn(kStreams),
                         [](const auto& stream) { return std::string(stream.param.name); });

// FFmpeg's decoder could agree with itself: this one knows the film.
TEST_F(AMFDecoderPictures, LosslessFilmComesBack) {
    VideoSettings settings = SmallFilm(HEVC);
    settings.bits = 10;
    ASSERT_NO_FATAL_FAILURE(Begin(settings, 5, kPixelFormat_p010));
    for (size_t i = 0; i < mStream.samples.size(); ++i) {
        const Picture picture = MakePicture();
        const KPixHand output = picture.Handle();
        ASSERT_EQ(Decode(i, {&output, 1}, settings.width, settings.height), CodecErrorType::None);
        ASSERT_TRUE(mAnswers.Wait(i + 1));
        const auto film =
            DrawMovingPicture({.format = kP010, .width = settings.width, .height = settings.height},
                              int(mStream.samples[i].displayNumber));
        EXPECT_TRUE(PlanesOf(picture) == PlanesOf(film.view)) << i;
    }
}

// The picture comes with the second field and needs the first one, which nobody has asked for.
TEST_F(AMFDecoderPictures, FieldsInSamplesOfTheirOwn) {
    constexpr size_t kPictures = 12;
    const FieldStream film = MakeFieldStream(kPictures, LaterFields::IntraHalfDroppable);
    for (const bool hasSetsApart : {true, false}) {
        mStream = {.parameterSets = hasSetsApart ? film.sets : Bytes()};
        for (const Bytes& field : film.fields)
            mStream.samples.push_back({field});
        if (!hasSetsApart)
            mStream.samples[0].data.insert(mStream.samples[0].data.begin(), film.sets.begin(),
                                           film.sets.end());
        mSettings = {.width = FieldStream::kWidth, .height = FieldStream::kHeight};
        mAnswers = {};
        ASSERT_NO_FATAL_FAILURE(BeginDecoder(CodecType::H264));
        std::vector<Picture> pictures;
        std::vector<KPixHand> outputs;
        for (size_t i = 0; i < kPictures; ++i) {
            pictures.push_back(MakePicture());
            outputs.insert(outputs.end(), {nullptr, pictures.back().Handle()});
        }
        ASSERT_EQ(Decode(0, outputs, mSettings.width, mSettings.height), CodecErrorType::None);
        ASSERT_TRUE(mAnswers.Wait(kPictures));
        for (size_t i = 0; i < kPictures; ++i) {
            EXPECT_EQ(mAnswers.Of(pictures[i]), std::vector{CodecErrorType::None}) << i;
            EXPECT_TRUE(PlanesOf(pictures[i]) == film.frames[i]) << i;
        }
    }
}

TEST_F(AMFDecoderPictures, MPEG4) {
    const auto film = Samples::DrawFilm(12, 162, 90);
    const std::vector<Bytes> samples = Samples::EncodeFilm(film, "mpeg4", "yuv420p");
    mSettings = {.width = 162, .height = 90};
    mFormat = kPixelFormat_nv12;
    for (const Bytes& sample : samples)
        mStream.samples.push_back({sample});
    const std::vector<Bytes> expected = DecodeAlone(mStream.samples, "mpeg4");
    ASSERT_NO_FATAL_FAILURE(BeginDecoder(CodecType::M4V));
    std::vector<Picture> pictures;
    std::vector<KPixHand> outputs;
    for (size_t i = 0; i < samples.size(); ++i) {
        pictures.push_back(MakePicture());
        outputs.push_back(pictures.back().Handle());
    }
    ASSERT_EQ(Decode(0, outputs, 162, 90), CodecErrorType::None);
    ASSERT_TRUE(mAnswers.Wait(samples.size()));
    for (size_t i = 0; i < samples.size(); ++i)
        EXPECT_TRUE(PlanesOf(pictures[i]) == expected[i]) << i;
}

// Requests of several sizes overlap. Frames are larger than the pictures, to show what is written
// beside them.
TEST_F(AMFDecoderPictures, SizesAreThoseOfTheRequestWhateverIsOnItsWay) {
    VideoSettings settings = SmallFilm(H264);
    settings.width = 320;
    settings.height = 180;
    ASSERT_NO_FATAL_FAILURE(Begin(settings, 24));
    const std::vector<Bytes> expected = DecodeAlone(mStream, H264);
    constexpr std::pair<int, int> kSizes[] = {{320, 180}, {160, 90}, {106, 60}, {400, 300}};
    constexpr int kMargin = 14;
    std::vector<Picture> pictures;
    for (size_t i = 0; i < mStream.samples.size(); ++i) {
        const auto& [width, height] = kSizes[i / 2 % std::size(kSizes)];
        pictures.emplace_back(mFormat, width + kMargin, height + kMargin);
        const KPixHand output = pictures.back().Handle();
        ASSERT_EQ(Decode(i, {&output, 1}, width, height), CodecErrorType::None) << i;
    }
    ASSERT_TRUE(mAnswers.Wait(pictures.size()));

    Scaler scaler;
    for (size_t i = 0; i < pictures.size(); ++i) {
        const auto& [width, height] = kSizes[i / 2 % std::size(kSizes)];
        ASSERT_EQ(mAnswers.Of(pictures[i]), std::vector{CodecErrorType::None}) << i;
        PictureTarget whole = ViewOf(pictures[i]), picture = whole;
        picture.width = width;
        picture.height = height;
        Bytes source = expected[size_t(mStream.samples[i].displayNumber)];
        Bytes scaled(PictureBytes(kI420, width, height));
        ASSERT_TRUE(scaler.Scale(LayOutPicture(kI420, 320, 180, source.data()),
                                 LayOutPicture(kI420, width, height, scaled.data())));
        EXPECT_GT(PSNR(PlanesOf(picture), scaled), 40) << i;

        for (size_t plane = 0; plane < 2; ++plane) { // what isn't the picture
            const PlaneSize used = SizeOfPlane(kNV12, width, height, int(plane));
            const PlaneSize all = SizeOfPlane(kNV12, whole.width, whole.height, int(plane));
            for (int y = 0; y < all.rows; ++y) {
                const uint8_t* const row = whole.planes[plane] + y * whole.rowSteps[plane];
                const size_t begin = y < used.rows ? used.rowBytes : 0;
                ASSERT_TRUE(
                    std::all_of(row + begin, row + all.rowBytes,
                                [](uint8_t sample) { return sample == Picture::kUnwritten; }))
                    << i << " row " << y;
            }
        }
    }
}

TEST_F(AMFDecoderPictures, StreamsMayChangeTheirSize) {
    VideoSettings larger = SmallFilm(H264);
    larger.width = 320;
    larger.height = 192;
    const VideoSamples second = MakeVideoSamples(larger, 10);
    ASSERT_NO_FATAL_FAILURE(Begin(SmallFilm(H264), 10));
    mStream.samples.insert(mStream.samples.end(), second.samples.begin(), second.samples.end());
    std::vector<Picture> pictures;
    std::vector<KPixHand> outputs;
    for (size_t i = 0; i < mStream.samples.size(); ++i) {
        pictures.push_back(MakePicture());
        outputs.push_back(pictures.back().Handle());
    }
    ASSERT_EQ(Decode(0, outputs, mSettings.width, mSettings.height), CodecErrorType::None);
    ASSERT_TRUE(mAnswers.Wait(pictures.size()));
    for (size_t i = 0; i < pictures.size(); ++i) {
        EXPECT_EQ(mAnswers.Of(pictures[i]), std::vector{CodecErrorType::None}) << i;
        EXPECT_EQ(ReadPictureNumber(ViewOf(pictures[i])), mStream.samples[i].displayNumber) << i;
    }
}
