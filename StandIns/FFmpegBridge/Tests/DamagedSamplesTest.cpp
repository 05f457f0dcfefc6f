#include "FFmpegBridge/DecodingOrder.h"

#include "Film.h"

#include <random>

using namespace FFmpegBridge;

namespace {

const char* const kFilms[] = {
    "-c:v libx264 -pix_fmt yuv420p -bf 2 -x264-params slices=2:keyint=8",
    "-c:v libx265 -pix_fmt yuv420p10le -x265-params log-level=none:keyint=8",
    "-c:v mpeg4 -bf 2 -g 8",
    "-c:v prores_ks",
    "-c:v dnxhd -profile:v dnxhr_sq -pix_fmt yuv422p",
    "-c:v cfhd",
};

Bytes Damage(const Bytes& sample, std::mt19937& random) {
    Bytes damaged = sample;
    switch (random() % 4) {
    case 0:
        damaged.resize(random() % damaged.size());
        break;
    case 1: // headers
        damaged[random() % std::min<size_t>(damaged.size(), 64)] = uint8_t(random());
        break;
    default:
        for (uint32_t change = random() % 8; change > 0; --change)
            damaged[random() % damaged.size()] = uint8_t(random());
    }
    return damaged;
}

// Every byte of a picture can be read, and a whole film decodes well afterwards.
TEST(DamagedSamplesTest, NothingBreaksAndTheNextFilmIsWhole) {
    std::mt19937 random(11);
    for (const char* const coding : kFilms) {
        const Film film = MakeFilm(coding, "mov", "", "testsrc2=s=320x192:r=25:d=0.6");
        const CodecSettings settings{.codec = film.codec,
                                     .extradata = film.extradata,
                                     .codecTag = film.codecTag,
                                     .width = film.width,
                                     .height = film.height,
                                     .threads = 2};
        const auto decoder = Decoder::Open(settings);
        const auto inOrder = DecodingOrder::Open(settings);
        size_t bytes = 0;
        for (int round = 0; round < 12; ++round)
            for (const FilmSample& sample : film.samples) {
                const Bytes damaged = Damage(sample.bytes, random);
                decoder->Send(damaged);
                while (const std::optional<Picture> picture = decoder->Receive())
                    bytes += PlaneBytes(picture->view).size();
                if (!inOrder)
                    continue;
                const DecodedSample decoded = inOrder->Decode(damaged);
                EXPECT_EQ(decoded.result == SampleResult::Picture,
                          decoded.picture.memory != nullptr);
                bytes += PlaneBytes(decoded.picture.view).size();
            }
        EXPECT_GT(bytes, 0u);
        // FFmpeg's decoder believes what damaged MPEG-4 headers said until better ones come.
        if (film.codec == "mpeg4")
            continue;

        decoder->Flush();
        if (inOrder)
            inOrder->Flush();
        size_t whole = 0;
        for (const FilmSample& sample : film.samples) {
            decoder->Send(sample.bytes, sample.time);
            if (inOrder) {
                EXPECT_TRUE(PlaneBytes(inOrder->Decode(sample.bytes).picture.view) ==
                            film.pictures.at(sample.time))
                    << coding << sample.time;
            }
        }
        decoder->Drain();
        while (const std::optional<Picture> picture = decoder->Receive())
            whole += PlaneBytes(picture->view) == film.pictures.at(picture->time);
        EXPECT_EQ(whole, film.pictures.size()) << coding;
    }
}

// The empty unit seems to reach into the slice behind it.
TEST(DamagedSamplesTest, AHoleMayStandBehindAnEmptyUnit) {
    constexpr uint8_t kSample[99] = {0, 0, 1, 0, 0, 1, 2, 1, 9};
    const CodecSettings settings{.codec = "hevc"};
    EXPECT_NE(DecodingOrder::Open(settings)->Decode(kSample).result, SampleResult::Picture);
    const auto decoder = Decoder::Open(settings);
    decoder->Send(kSample);
    EXPECT_FALSE(decoder->Receive());
}

} // namespace
