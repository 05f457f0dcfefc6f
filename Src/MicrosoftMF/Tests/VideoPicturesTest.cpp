// Right pictures in the right frames.
#include "Machine.h"

#include <FFmpegBridge/Planes.h>
#include <TestFilms/MovingPicture.h>

#include <algorithm>
#include <cstdlib>

using namespace DecodeTools;
using namespace FFmpegBridge;
using namespace TestFilms;
using namespace quonmediatypes;
using Wendrix::CodecErrorType;
using enum VideoCodec;

namespace {

// The format is that of the frames asked for, not of the stream. The name becomes part of the
// test's name, so it must be unique and made of letters, digits or underscores.
struct StreamCase {
    const char* name;
    VideoSettings settings;
    quonmediatypes::PixelFormat format = kPixelFormat_nv12;
};

const StreamCase kStreams[]{
    {"H264OpenPyramid", WithOpenGroups(ReorderedFilm(H264))},
    {"H264Fields", WithFields(ReorderedFilm(H264))},
    {"HEVCOpenPyramid", WithOpenGroups(ReorderedFilm(HEVC))},
    {"HEVCMain10", ReorderedFilm(HEVC, 10), kPixelFormat_p010},
};

// Every byte that isn't the picture's is as it was.
bool IsUntouchedAround(const Samples::Picture& frame) {
    // A new frame of the same format and size gets just the picture copied in, and then the whole
    // contents are compared, padding included. This relies on new frames starting with the same
    // filling.
    Samples::Picture expected(frame.Format(), frame.Width(), frame.Height());
    return CopyPlanes(ViewOf(frame), ViewOf(expected)) && frame.Contents() == expected.Contents();
}

class VideoPictures : public VideoTransformTest {};
class VideoStreams : public VideoPictures, public testing::WithParamInterface<StreamCase> {};

} // namespace

TEST_P(VideoStreams, EachFrameGetsThePictureOfItsSample) {
    constexpr size_t kPictures = 30;
    const Film film = MakeFilm(GetParam().settings, kPictures);
    const std::vector<Bytes> expected = DecodeAlone(film.stream, film.settings.codec);
    ASSERT_EQ(expected.size(), kPictures);
    // The 30 samples go in as 30 single requests, as six of 5, or as 12, 12 and 6.
    for (const size_t length : {1, 5, 12}) {
        SCOPED_TRACE(length);
        ASSERT_EQ(Begin(film, GetParam().format), CodecErrorType::None);
        std::vector<std::optional<Frame>> frames;
        std::vector<KPixHand> pixels;
        for (size_t i = 0; i < kPictures; ++i) {
            frames.emplace_back();
            // Samples 3, 10, 17 and 24 get no frame. They must still be decoded, since others may
            // refer to them, and must still be answered.
            if (i % 7 != 3)
                frames[i].emplace(GetParam().format, film.settings.width, film.settings.height);
            // The handle is kept while the vector may grow and move its frames, so it has to stay
            // the same when a frame is moved.
            pixels.push_back(frames[i] ? frames[i]->Handle() : nullptr);
        }
        for (size_t first = 0; first < kPictures; first += length)
            ASSERT_EQ(Decode(film, first,
                             std::span(pixels).subspan(first, std::min(length, kPictures - first))),
                      CodecErrorType::None);
        // Waits for all reports, so the frames can be read below. The next round's Begin ends this
        // same decoder once more, which it has to bear.
        mDecoder->EndDecompression();
        for (size_t i = 0; i < kPictures; ++i) {
            if (!frames[i])
                continue;
            ASSERT_EQ(ReportsOf(*frames[i]), std::vector{CodecErrorType::None}) << i;
            // Samples are in decoding order but the expected pictures in display order, so the
            // display number and not i finds the right one.
            const auto number = size_t(film.stream.samples[i].displayNumber);
            ASSERT_TRUE(PlanesOf(*frames[i]) == expected[number]) << i;
            ASSERT_TRUE(IsUntouchedAround(*frames[i])) << i;
        }
        // One report for each of the four samples without a frame.
        EXPECT_EQ(mReports[nullptr], std::vector(4, CodecErrorType::None));
        // Otherwise the null key would hold eight reports after the second round, and a new frame
        // with a reused handle would inherit old ones.
        mReports.clear();
    }
}

INSTANTIATE_TEST_SUITE_P(Streams, VideoStreams, testing::ValuesIn(kStreams),
                         [](const auto& stream) { return std::string(stream.param.name); });

// The frame's format counts, whatever the stream has.
TEST_F(VideoPictures, FramesOfAnotherDepthThanTheStream) {
    for (const int bits : {8, 10}) {
        VideoSettings settings = SmallFilm(HEVC);
        settings.bits = bits;
        const Film film = MakeFilm(settings, 1);
        // Crosses the depths on purpose: 8-bit streams go into p010 frames, 10-bit ones into nv12.
        const auto format = bits == 8 ? kPixelFormat_p010 : kPixelFormat_nv12;
        ASSERT_EQ(Begin(film, format), CodecErrorType::None);
        const Frame frame(format, kWidth, kHeight);
        ASSERT_EQ(Decode(film, 0, frame), CodecErrorType::None);
        mDecoder->EndDecompression();
        ASSERT_EQ(ReportsOf(frame), std::vector{CodecErrorType::None});
        // The reference is the drawn picture itself, not another decoder's output. Both are
        // brought to 8 bits, and a difference of 1 is allowed for coding and rounding.
        const auto picture = DrawMovingPicture(
            {.format = PlanarYCbCr(FFmpegBridge::ChromaSampling::Quarter420, bits),
             .width = kWidth,
             .height = kHeight},
            0);
        const Bytes decoded = PlanesOf(ViewOf(frame), 8), expected = PlanesOf(picture.view, 8);
        for (size_t sample = 0; sample < expected.size(); ++sample)
            ASSERT_LE(std::abs(decoded[sample] - expected[sample]), 1) << sample;
        EXPECT_TRUE(IsUntouchedAround(frame));
    }
}

// Requests of several sizes in one run of the decoder, odd ones among them.
TEST_F(VideoPictures, SizesAreThoseOfTheRequest) {
    VideoSettings settings = SmallFilm(H264);
    settings.width = 480;
    // Not a multiple of 16, so the coded pictures have extra lines, which must not show up in the
    // frames.
    settings.height = 270;
    const Film film = MakeFilm(settings, 12);
    const std::vector<Bytes> expected = DecodeAlone(film.stream, H264);
    constexpr std::pair<int, int> kSizes[] = {{480, 270}, {240, 135}, {161, 91}, {640, 360}};
    ASSERT_EQ(Begin(film), CodecErrorType::None);
    std::vector<Frame> frames;
    for (size_t i = 0; i < 12; ++i) {
        // Two samples in a row share a size: 0 and 1 get 480x270, 2 and 3 get 240x135, 4 and 5 get
        // 161x91, 6 and 7 get 640x360. Samples 8 and 9 start over with 480x270, so the decoder
        // also has to return to an earlier size.
        const auto& [width, height] = kSizes[i / 2 % std::size(kSizes)];
        frames.emplace_back(kPixelFormat_nv12, width, height);
        ASSERT_EQ(Decode(film, i, frames.back()), CodecErrorType::None) << i;
    }
    mDecoder->EndDecompression();
    for (size_t i = 0; i < frames.size(); ++i) {
        ASSERT_EQ(ReportsOf(frames[i]), std::vector{CodecErrorType::None}) << i;
        Bytes source = expected[size_t(film.stream.samples[i].displayNumber)];
        const std::string size =
            std::to_string(frames[i].Width()) + "x" + std::to_string(frames[i].Height());
        const TemporaryFile file(".yuv", source);
        // Scales the expected picture with ffmpeg as a reference. Two scalers don't agree to the
        // bit, hence the PSNR limit below instead of equality.
        const Bytes scaled =
            RunTool("ffmpeg -v error -f rawvideo -pix_fmt yuv420p -s 480x270 -i " + file.Path() +
                    " -vf scale=" + size + " -f rawvideo -pix_fmt yuv420p -");
        // Odd sizes round their chroma up: 161x91 has chroma planes of 81x46. The sizes must agree
        // before the planes can be compared.
        ASSERT_EQ(scaled.size(), PlanesOf(frames[i]).size());
        EXPECT_GT(PSNR(PlanesOf(frames[i]), scaled), 40) << size;
        EXPECT_TRUE(IsUntouchedAround(frames[i])) << size;
    }
}

TEST_F(VideoPictures, StreamsMayChangeSizeAndDepth) {
    VideoSettings larger = SmallFilm(HEVC);
    larger.width = 320;
    larger.height = 192;
    larger.bits = 10;
    Film film = MakeFilm(SmallFilm(HEVC), 5);
    // Appends five samples of 320x192 in 10 bits to five small ones. The film's settings remain
    // those of the small stream, so the decoder learns of the change only from the samples.
    for (const VideoSample& sample : MakeFilm(larger, 5).stream.samples)
        film.stream.samples.push_back(sample);
    ASSERT_EQ(Begin(film), CodecErrorType::None);
    std::vector<Frame> frames;
    std::vector<KPixHand> pixels;
    for (size_t i = 0; i < 10; ++i)
        pixels.push_back(frames.emplace_back(kPixelFormat_nv12, kWidth, kHeight).Handle());
    // All ten samples go in with one request, so the change falls in the middle of it.
    ASSERT_EQ(Decode(film, 0, pixels), CodecErrorType::None);
    mDecoder->EndDecompression();
    for (size_t i = 0; i < 10; ++i) {
        EXPECT_EQ(ReportsOf(frames[i]), std::vector{CodecErrorType::None}) << i;
        // The second half is scaled and has its depth reduced, so its bytes can't be compared
        // exactly. The number drawn into the picture is read back instead.
        EXPECT_EQ(ReadPictureNumber(ViewOf(frames[i])), film.stream.samples[i].displayNumber) << i;
    }
}

// After a cancel the decoder may start anywhere: pictures come right, or not at all.
TEST_F(VideoPictures, AfterACancelNoPictureIsWrong) {
    constexpr size_t kPictures = 30, kBefore = 8;
    for (const StreamCase& stream : kStreams) {
        SCOPED_TRACE(stream.name);
        const Film film = MakeFilm(stream.settings, kPictures);
        const std::vector<Bytes> expected = DecodeAlone(film.stream, film.settings.codec);
        int right = 0;
        // Eight restarts, at samples 0, 4 and so on up to 28. Some go back before the cancel at
        // sample 8, one goes straight on, and the others skip ahead.
        for (size_t start = 0; start < kPictures; start += 4) {
            ASSERT_EQ(Begin(film, stream.format), CodecErrorType::None);
            std::vector<std::pair<size_t, Frame>> frames;
            const auto decode = [&](size_t sample) {
                Frame frame(stream.format, film.settings.width, film.settings.height);
                const CodecErrorType answer = Decode(film, sample, frame);
                // Keeps only frames whose request was accepted. A refused sample has no picture to
                // check.
                if (answer == CodecErrorType::None)
                    frames.emplace_back(sample, std::move(frame));
                return answer;
            };
            // Before the cancel nothing may be refused. The subtraction of kBefore below counts on
            // that.
            for (size_t i = 0; i < kBefore; ++i)
                ASSERT_EQ(decode(i), CodecErrorType::None);
            ASSERT_TRUE(mDecoder->RequestCancel());
            for (size_t i = start; i < kPictures; ++i)
                decode(i);
            mDecoder->EndDecompression();
            for (const auto& [sample, frame] : frames) {
                // Accepting a sample is a promise: exactly one report without an error, and the
                // right picture. This holds for the eight frames from before the cancel, too.
                ASSERT_EQ(ReportsOf(frame), std::vector{CodecErrorType::None});
                const auto number = size_t(film.stream.samples[sample].displayNumber);
                ASSERT_TRUE(PlanesOf(frame) == expected[number]) << start << ", " << sample;
            }
            right += int(frames.size() - kBefore);
            // The frames go at the end of this round, and their handles may come back for new
            // ones.
            mReports.clear();
        }
        // Keeps a decoder from passing by refusing everything after a cancel. The eight rounds
        // offer 30 + 26 + 22 + 18 + 14 + 10 + 6 + 2 = 128 samples per stream, of which more than
        // 50 must be accepted.
        EXPECT_GT(right, 50);
    }
}
