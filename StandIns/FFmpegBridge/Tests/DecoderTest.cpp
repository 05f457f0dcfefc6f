#include "FFmpegBridge/Decoder.h"
#include "FFmpegBridge/StreamUnits.h"

#include "Film.h"

using namespace FFmpegBridge;

namespace {

struct Codec {
    const char* name;
    const char* coding;
    PictureFormat format;
    const char* container = "mov";
    const char* input = kFilmInput;
};

constexpr ChromaSampling k420 = ChromaSampling::Quarter420, k422 = ChromaSampling::Half422,
                         k444 = ChromaSampling::Full444;

const Codec kCodecs[] = {
    {"H264", "-c:v libx264 -pix_fmt yuv420p -bf 3 -x264-params keyint=15", kI420},
    {"H264Half422", "-c:v libx264 -pix_fmt yuv422p10le", PlanarYCbCr(k422, 10)},
    {"HEVC", "-c:v libx265 -pix_fmt yuv444p12le -x265-params log-level=none:keyint=15",
     PlanarYCbCr(k444, 12), "mkv"},
    {"MPEG2", "-c:v mpeg2video -pix_fmt yuv422p -bf 2 -q:v 3", PlanarYCbCr(k422, 8), "ts"},
    {"MPEG2Fields", "-c:v mpeg2video -flags +ildct+ilme -bf 2 -q:v 3", PlanarYCbCr(k420, 8), "ts"},
    {"ProRes", "-c:v prores_ks -profile:v 2", PlanarYCbCr(k422, 10)},
    {"ProRes4444",
     "-c:v prores_ks -profile:v 4 -pix_fmt yuva444p10le",
     {SampleOrder::Planar, k444, 12, false, true}},
    {"DNxHR", "-c:v dnxhd -profile:v dnxhr_hqx -pix_fmt yuv422p10le", PlanarYCbCr(k422, 10), "mov",
     "testsrc2=s=322x182:r=25:d=0.4"},
    {"Cineform", "-c:v cfhd -pix_fmt yuv422p10le", PlanarYCbCr(k422, 10), "mov",
     "testsrc2=s=320x192:r=25:d=0.4"},
    {"CineformRGB",
     "-c:v cfhd -pix_fmt gbrp12le",
     {SampleOrder::Planar, k444, 12, true},
     "mov",
     "testsrc2=s=320x192:r=25:d=0.4"},
    {"JPEG2000",
     "-c:v jpeg2000 -pix_fmt rgb24",
     {SampleOrder::RGB, k444, 8, true},
     "mov",
     "testsrc2=s=322x182:r=25:d=0.2"},
};

void PrintTo(const Codec& codec, std::ostream* output) {
    *output << codec.name;
}

std::unique_ptr<Decoder> Open(const Film& film) {
    return Decoder::Open({.codec = film.codec,
                          .extradata = film.extradata,
                          .codecTag = film.codecTag,
                          .width = film.width,
                          .height = film.height});
}

class DecoderTest : public testing::TestWithParam<Codec> {
protected:
    const Film mFilm = MakeFilm(GetParam().coding, GetParam().container, "", GetParam().input);
};

void ExpectPictures(Decoder& decoder, const Film& film, size_t& next) {
    while (const std::optional<Picture> picture = decoder.Receive()) {
        const auto expected = std::next(film.pictures.begin(), ptrdiff_t(next++));
        EXPECT_EQ(picture->time, expected->first);
        EXPECT_FALSE(picture->isDamaged);
        ASSERT_TRUE(PlaneBytes(picture->view) == expected->second) << next;
    }
}

TEST_P(DecoderTest, GivesPicturesInDisplayOrder) {
    const auto decoder = Open(mFilm);
    ASSERT_TRUE(decoder);
    for (int round = 0; round < 2; ++round) { // after draining, the decoder begins anew
        size_t next = 0;
        for (const FilmSample& sample : mFilm.samples) {
            ASSERT_TRUE(decoder->Send(sample.bytes, sample.time));
            ExpectPictures(*decoder, mFilm, next);
        }
        decoder->Drain();
        ExpectPictures(*decoder, mFilm, next);
        EXPECT_EQ(next, mFilm.pictures.size());
    }
}

TEST_P(DecoderTest, TellsTheFormatAndForgetsWithAFlush) {
    const auto decoder = Open(mFilm);
    const FilmSample& first = mFilm.samples.front();
    decoder->Send(first.bytes, 1);
    decoder->Flush();
    EXPECT_FALSE(decoder->Receive());
    decoder->Send(first.bytes, 2);
    decoder->Drain();
    const std::optional<Picture> picture = decoder->Receive();
    ASSERT_TRUE(picture);
    EXPECT_EQ(picture->time, 2);
    EXPECT_TRUE(picture->isKeyFrame);
    EXPECT_TRUE(picture->view.format == GetParam().format);
    EXPECT_EQ(picture->view.width, mFilm.width);
    EXPECT_EQ(picture->view.height, mFilm.height);
}

INSTANTIATE_TEST_SUITE_P(Codecs, DecoderTest, testing::ValuesIn(kCodecs),
                         [](const auto& codec) { return std::string(codec.param.name); });

// Intra frames come at once, however many processors there are.
TEST(DecoderTest, HoldsNoIntraFrameBack) {
    for (const char* const coding :
         {"-c:v prores_ks", "-c:v cfhd", "-c:v mjpeg -pix_fmt yuvj420p"}) {
        const Film film = MakeFilm(coding, "mov", "", "testsrc2=s=320x192:r=25:d=0.2");
        const auto decoder = Open(film);
        for (const FilmSample& sample : film.samples) {
            decoder->Send(sample.bytes, sample.time);
            const std::optional<Picture> picture = decoder->Receive();
            ASSERT_TRUE(picture) << coding;
            EXPECT_EQ(picture->time, sample.time);
        }
    }
}

// As frames of AVC-Intra come: each alone, and the parameter sets only once. Without arithmetic
// coding FFmpeg's decoder keeps coefficients of the macroblock where a cut slice ends.
TEST(DecoderTest, ADamagedFrameHarmsNoLaterOne) {
    Film film = MakeFilm("-c:v libx264 -pix_fmt yuv422p10le -g 1 -x264-params cabac=0", "ts", "",
                         "testsrc2=s=322x182:r=25:d=0.4");
    Bytes sets;
    for (FilmSample& sample : film.samples) {
        Bytes slices;
        StreamUnits units(VideoCodec::H264, sample.bytes);
        while (const auto unit = units.Next()) {
            Bytes& bytes = unit->set ? sets : slices;
            bytes.insert(bytes.end(), unit->bytes.begin(), unit->bytes.end());
        }
        sample.bytes = std::move(slices);
    }
    for (const bool areBehindSlices : {false, true}) {
        const auto decoder = Decoder::Open({.codec = film.codec});
        if (!areBehindSlices)
            decoder->Send(sets);
        for (size_t at = 0; at < film.samples.size(); ++at) {
            FilmSample sample = film.samples[at];
            const bool isCut = at % 2 == 0;
            if (isCut)
                sample.bytes.resize(sample.bytes.size() * (at + 2) / 12);
            if (at == 0 && areBehindSlices)
                sample.bytes.insert(sample.bytes.end(), sets.begin(), sets.end());
            decoder->Send(sample.bytes);
            decoder->Drain();
            const std::optional<Picture> picture = decoder->Receive();
            ASSERT_EQ(picture && !picture->isDamaged, !isCut) << areBehindSlices << at;
            EXPECT_TRUE(isCut || PlaneBytes(picture->view) == film.pictures.at(sample.time)) << at;
        }
    }
}

// One decoder may serve several streams.
TEST(DecoderTest, ForgetsTheColorsOfTheStreamBefore) {
    const char* const colors =
        " -pix_fmt yuvj420p -colorspace bt709 -color_primaries bt709 -color_trc bt709";
    for (const std::string coding : {"-c:v libx264", "-c:v libx265 -x265-params log-level=none"}) {
        const auto make = [&](const char* options) {
            return MakeFilm(coding + options, "ts", "", "testsrc2=s=320x192:r=25:d=0.2");
        };
        const Film named = make(colors), silent = make(" -pix_fmt yuv420p");
        const auto decoder = Open(named);
        const auto decodeFirst = [&](const Film& film) {
            decoder->Flush();
            decoder->Send(film.samples.front().bytes);
            decoder->Drain();
            return decoder->Receive().value_or(Picture());
        };
        EXPECT_EQ(decodeFirst(named).coding.matrix, ColorMatrix::BT709) << coding;
        const Picture picture = decodeFirst(silent);
        ASSERT_TRUE(picture.memory) << coding;
        EXPECT_EQ(picture.coding.matrix, ColorMatrix::Unspecified) << coding;
        EXPECT_FALSE(picture.coding.isFullRange) << coding;
    }
}

// Palettes and the like come as colours.
TEST(DecoderTest, ConvertsFormatsThatTheRecordCantDescribe) {
    const Film film =
        MakeFilm("-c:v png -pix_fmt rgb48be", "mov", "", "testsrc2=s=62x34:r=25:d=0.1");
    const auto decoder = Open(film);
    ASSERT_TRUE(decoder->Send(film.samples[0].bytes));
    const std::optional<Picture> picture = decoder->Receive();
    ASSERT_TRUE(picture);
    const PictureFormat expectedFormat{SampleOrder::RGBA, k444, 16, true, true};
    EXPECT_TRUE(picture->view.format == expectedFormat);
    const Bytes& expected = film.pictures.begin()->second;
    const auto* const words = reinterpret_cast<const uint16_t*>(picture->view.planes[0]);
    for (size_t pixel = 0; pixel < 62; ++pixel)
        for (size_t component = 0; component < 3; ++component) {
            const size_t at = (pixel * 3 + component) * 2;
            EXPECT_NEAR(words[pixel * 4 + component], expected[at] << 8 | expected[at + 1], 1);
        }
}

TEST(DecoderTest, RefusesWhatItDoesntKnow) {
    EXPECT_FALSE(Decoder::Open({.codec = ""}));
    EXPECT_FALSE(Decoder::Open({.codec = "nothing"}));
    EXPECT_FALSE(Decoder::Open({.codec = "aac"}));
    EXPECT_FALSE(Decoder::Open({.codec = "h264", .threads = -1}));
    const auto decoder = Decoder::Open({.codec = "dnxhd"});
    ASSERT_TRUE(decoder);
    EXPECT_FALSE(decoder->Send({}));
    EXPECT_FALSE(decoder->Send(Bytes(5000, 0x55)));
    decoder->Drain();
    EXPECT_FALSE(decoder->Receive());
}

} // namespace
