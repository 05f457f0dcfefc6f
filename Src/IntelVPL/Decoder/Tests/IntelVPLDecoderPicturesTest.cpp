// Right pictures in the right frames, on every road from the GPU to the host.
#include "Decodes.h"

#include <FFmpegBridge/Planes.h>
#include <TestFilms/FieldStream.h>

#include <algorithm>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace quonmediatypes;
using Wendrix::CodecErrorType;
using enum VideoCodec;

namespace {

struct StreamCase {
    const char* name;
    VideoSettings settings;
    quonmediatypes::PixelFormat format = kPixelFormat_nv12;
};

// Neither 642 nor 358 is a multiple of 8, so the streams code more than they show and the copies
// have to stop at the picture's edge. The 4:2:2 chroma goes to the last entry, so HEVC422 has to
// remain last.
std::vector<StreamCase> Streams() {
    using namespace DecodeTools;
    std::vector<StreamCase> cases{
        {"H264", SmallFilm(H264)},
        {"H264OpenGroups", WithOpenGroups(ReorderedFilm(H264))},
        {"HEVC", WithOpenGroups(ReorderedFilm(HEVC))},
        {"HEVCMain10", WithOpenGroups(ReorderedFilm(HEVC, 10)), kPixelFormat_p010},
        {"HEVC422", WithOpenGroups(ReorderedFilm(HEVC, 10)), kPixelFormat_Y210}};
    cases.back().settings.chroma = FFmpegBridge::ChromaSampling::Half422;
    for (StreamCase& stream : cases) {
        stream.settings.width = 642;
        stream.settings.height = 358;
    }
    return cases;
}

class IntelDecoderStreams : public IntelDecoderTest,
                            public testing::WithParamInterface<StreamCase> {};

} // namespace

// Sends the same film in calls of 1, 5 and 12 samples, so that pictures which depend on later
// samples get finished within a call as well as across calls. With 12 the last call has 6 samples.
TEST_P(IntelDecoderStreams, EachFrameGetsThePictureOfItsSample) {
    constexpr size_t kPictures = 30;
    const Film film = MakeFilm(GetParam().settings, kPictures);
    std::vector<Bytes> decoded; // by another program, where the film isn't what went in
    if (film.settings.rateControl != RateControl::Lossless)
        decoded = DecodeTools::DecodeAlone(film.stream, film.settings.codec);

    for (const size_t length : {1, 5, 12}) {
        SCOPED_TRACE(length);
        // From the second length on this begins again on a decoder that has already been used.
        ASSERT_EQ(Begin(film, GetParam().format), CodecErrorType::None);
        // A new state for the answers. Completion functions from the last round hold the old one,
        // so a late answer can't be taken for one of this round, even if a new frame gets an old
        // handle.
        mReports = {};
        std::vector<std::optional<Frame>> frames;
        std::vector<KPixHand> pixels;
        for (size_t i = 0; i < kPictures; ++i) {
            // Leaves out samples 3, 10, 17 and 24, so 26 of 30 frames are wanted. The other
            // pictures may still need the ones left out, which therefore have to be decoded all
            // the same.
            const bool isWanted = i % 7 != 3;
            if (isWanted)
                frames.emplace_back(std::in_place, GetParam().format, film.settings.width,
                                    film.settings.height);
            else
                frames.emplace_back();
            // An empty frame keeps its place as a null handle, so that index i means the same
            // sample in `frames`, `pixels` and the stream.
            pixels.push_back(isWanted ? frames.back()->Handle() : nullptr);
        }
        for (size_t first = 0; first < kPictures; first += length)
            ASSERT_EQ(Decode(film, first,
                             std::span(pixels).subspan(first, std::min(length, kPictures - first))),
                      CodecErrorType::None);
        const size_t wanted = kPictures - size_t(std::ranges::count(pixels, nullptr));
        ASSERT_TRUE(mReports.Wait(wanted));
        for (size_t i = 0; i < kPictures; ++i) {
            if (!frames[i])
                continue;
            ASSERT_TRUE(mReports.Has(*frames[i], CodecErrorType::None)) << i;
            // Samples come in decoding order but pictures are kept in display order. Frame i
            // belongs to sample i, whose displayNumber finds the picture to compare it with.
            const auto number = size_t(film.stream.samples[i].displayNumber);
            PictureView picture = film.pictures[number].view;
            if (!decoded.empty())
                picture =
                    LayOutPicture(kI420, picture.width, picture.height, decoded[number].data());
            ASSERT_TRUE(frames[i]->Contents() == ExpectFrame(picture, *frames[i])) << i;
        }
        // Has found one answer for each wanted frame, so an equal total means that the samples
        // left out weren't reported.
        EXPECT_EQ(mReports.Count(), wanted);
    }
}

INSTANTIATE_TEST_SUITE_P(Streams, IntelDecoderStreams, testing::ValuesIn(Streams()),
                         [](const auto& stream) { return std::string(stream.param.name); });

// The picture comes with the second field and needs the first one, which nobody has asked for.
TEST_F(IntelDecoderTest, FieldsInSamplesOfTheirOwn) {
    constexpr size_t kPictures = 12;
    const FieldStream stream = MakeFieldStream(kPictures, LaterFields::IntraHalfDroppable);
    // Just a carrier for the parameter sets and fields that Decode reads. It has no pictures; the
    // expected ones come from stream.frames.
    Film film{{.codec = H264, .width = FieldStream::kWidth, .height = FieldStream::kHeight},
              {.parameterSets = stream.sets}};
    for (const Bytes& field : stream.fields)
        film.stream.samples.push_back({field});
    ASSERT_EQ(Begin(film, kPixelFormat_nvi2), CodecErrorType::None);
    std::vector<Frame> frames;
    std::vector<KPixHand> outputs;
    for (size_t i = 0; i < kPictures; ++i) {
        frames.emplace_back(kPixelFormat_nvi2, FieldStream::kWidth, FieldStream::kHeight);
        // The first field of a pair gets no frame and the second gets the picture's. 24 samples
        // thus lead to 12 answers, which is what Wait is given.
        outputs.insert(outputs.end(), {nullptr, frames.back().Handle()});
    }
    ASSERT_EQ(Decode(film, 0, outputs), CodecErrorType::None);
    ASSERT_TRUE(mReports.Wait(kPictures));
    for (size_t i = 0; i < kPictures; ++i) {
        EXPECT_TRUE(mReports.Has(frames[i], CodecErrorType::None)) << i;
        EXPECT_TRUE(DecodeTools::PlanesOf(frames[i]) == stream.frames[i]) << i;
    }
}

namespace {

class IntelDecoderRoads : public testing::WithParamInterface<Road>, public IntelDecoderTest {
protected:
    IntelDecoderRoads() : IntelDecoderTest(GetParam()) {}

    // Encodes a film once for its bits and chroma and shares it among the tests. A map's elements
    // stay where they are when others are added, so the addresses that EveryFormatAndSize collects
    // remain valid.
    static const Film& FilmOf(int bits, FFmpegBridge::ChromaSampling chroma) {
        static std::map<std::pair<int, FFmpegBridge::ChromaSampling>, Film> films;
        VideoSettings settings = DecodeTools::SmallFilm(HEVC);
        settings.bits = bits;
        settings.chroma = chroma;
        auto [film, isNew] = films.try_emplace({bits, chroma});
        if (isNew)
            film->second = MakeFilm(settings, 2);
        return film->second;
    }
};

} // namespace

// The host may count a stream's last column and row or not, and those that the stream cuts off.
TEST_P(IntelDecoderRoads, EveryFormatAndSize) {
    // Whole and half sizes in turn. Half of 161 × 89 may be rounded down to 80 × 44, up to 81 ×
    // 45, or differently for each side as in 80 × 45. 176 × 96 is 162 × 90 rounded up to multiples
    // of 16.
    constexpr struct {
        int streamWidth, streamHeight, width, height;
    } kSizes[]{{162, 90, 162, 90}, {162, 90, 81, 45}, {161, 89, 161, 89}, {161, 89, 80, 44},
               {161, 89, 81, 45},  {161, 89, 80, 45}, {176, 96, 176, 96}, {176, 96, 88, 48}};
    using enum FFmpegBridge::ChromaSampling;
    // The formats follow the chroma: a 4:2:0 film goes to two or three planes at either depth, a
    // 4:2:2 film to Y210 alone.
    const std::pair<const Film*, std::vector<quonmediatypes::PixelFormat>> films[]{
        {&FilmOf(8, Quarter420), {kPixelFormat_nv12, kPixelFormat_p010, kPixelFormat_Yvi7}},
        {&FilmOf(10, Quarter420), {kPixelFormat_nv12, kPixelFormat_p010, kPixelFormat_Yvi7}},
        {&FilmOf(10, Half422), {kPixelFormat_Y210}}};
    for (const auto& [film, formats] : films)
        for (const quonmediatypes::PixelFormat& format : formats)
            for (const auto& [streamWidth, streamHeight, width, height] : kSizes) {
                SCOPED_TRACE(testing::Message()
                             << film->settings.bits << " bits, " << format << ", " << width << " x "
                             << height << " of " << streamWidth << " x " << streamHeight);
                ASSERT_EQ(Begin(*film, format, streamWidth, streamHeight), CodecErrorType::None);
                mReports = {};
                const Frame frame(format, width, height);
                ASSERT_EQ(Decode(*film, 0, frame), CodecErrorType::None);
                ASSERT_TRUE(mReports.Wait(1));
                EXPECT_TRUE(mReports.Has(frame, CodecErrorType::None));
                // A frame narrower than the stream is a half-size one. The film's picture stays
                // the same for the different sizes, and where the frame reaches beyond it
                // ExpectFrame repeats its edge.
                EXPECT_TRUE(frame.Contents() ==
                            ExpectFrame(film->pictures[0].view, frame, width < streamWidth));
            }
}

// Each road is really taken.
TEST_P(IntelDecoderRoads, CopiesHappenWhereTheyShould) {
    const Film& film = FilmOf(8, FFmpegBridge::ChromaSampling::Quarter420);
    ASSERT_EQ(Begin(film, kPixelFormat_nv12), CodecErrorType::None);
    // After Begin, so that just the calls made for this one picture are counted.
    Calls::Reset();
    const Frame frame(kPixelFormat_nv12, film.settings.width, film.settings.height);
    ASSERT_EQ(Decode(film, 0, frame), CodecErrorType::None);
    ASSERT_TRUE(mReports.Wait(1));
    const std::string road = GetParam().name;
    // Comparing two truths checks both ways: the call has to occur on its own road and mustn't
    // occur on the others. SystemMemory is none of the three, so there all these counts have to be
    // 0.
    EXPECT_EQ(Calls::CallCount("clEnqueueReadImage") > 0, road == "Card");
    EXPECT_EQ(Calls::CallCount("clEnqueueNDRangeKernel") > 0, road == "Integrated");
    EXPECT_EQ(Calls::CallCount("ID3D11DeviceContext.Map") > 0, road == "Processor");
    // On no road may a picture need a new texture; whatever textures there are must exist once
    // Begin is done.
    EXPECT_EQ(Calls::CallCount("ID3D11Device.CreateTexture2D"), 0u);
}

INSTANTIATE_TEST_SUITE_P(Roads, IntelDecoderRoads, testing::ValuesIn(kRoads),
                         [](const auto& road) { return std::string(road.param.name); });
