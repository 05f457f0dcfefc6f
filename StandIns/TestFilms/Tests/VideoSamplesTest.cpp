/*
 * Encodes short films with several settings and checks the samples by the numbers in their decoded
 * pictures, by the units they hold and by the faults reported. Small gives the common settings,
 * which MakeCases and the tests vary. The decoding test lets both the ffmpeg tool and the bridge's
 * Decoder read the same samples, so a mistake that one of them forgives can still show in the
 * other.
 */
#include "TestFilms/VideoSamples.h"

#include "ToolOutput.h"

#include <FFmpegBridge/Decoder.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <fstream>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

// With the key distance of 10 in Small this makes three groups, so decoding also has to pass from
// one group to the next.
constexpr int kPictures = 30;

struct SampleCase {
    const char* name;
    VideoSettings settings;
};

VideoSettings Small(VideoCodec codec, int bits = 8,
                    ChromaSampling chroma = ChromaSampling::Quarter420) {
    VideoSettings settings{.codec = codec, .width = 192, .height = 128};
    settings.bits = bits;
    settings.chroma = chroma;
    settings.speed = EncoderSpeed::Veryfast;
    settings.keyDistance = 10;
    return settings;
}

std::vector<SampleCase> MakeCases() {
    std::vector<SampleCase> cases;
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        cases.push_back({"plain", Small(codec)});
        // The reference is good only until the vector grows again, so these settings are finished
        // before the next case is added.
        VideoSettings& pyramid =
            cases.emplace_back(SampleCase{"pyramid, open groups", Small(codec)}).settings;
        pyramid.bPictures = 3;
        pyramid.bPyramid = pyramid.openGroups = true;
        cases.emplace_back(SampleCase{"slices", Small(codec)}).settings.slices = 2;
        cases.push_back({"4:2:2, 10 bits", Small(codec, 10, ChromaSampling::Half422)});
    }
    VideoSettings& fields =
        cases.emplace_back(SampleCase{"fields", Small(VideoCodec::H264)}).settings;
    fields.fieldOrder = FieldOrder::TopFirst;
    fields.bPictures = 2;
    return cases;
}

// The samples alone, as a file of units with start codes.
std::vector<uint8_t> Join(const VideoSamples& samples) {
    std::vector<uint8_t> stream;
    for (const VideoSample& sample : samples.samples)
        stream.insert(stream.end(), sample.data.begin(), sample.data.end());
    return stream;
}

std::vector<uint8_t> DecodeByFFmpeg(const VideoSettings& settings,
                                    const std::vector<uint8_t>& stream) {
    const std::string path = testing::TempDir() + "VideoSamplesTest." + CodecName(settings.codec);
    // The temporary stream closes at the end of this statement, so the file is complete when
    // ffmpeg opens it.
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(stream.data()), std::streamsize(stream.size()));
    // Passthrough keeps ffmpeg from doubling or dropping pictures to fit a frame rate, which would
    // shift the numbers. The pixel formats are just the two that MakeCases uses; 4:2:0 with 10
    // bits, say, would need its own name here.
    const std::vector<uint8_t> pictures = ReadToolOutput(
        "ffmpeg -v error -i " + path + " -fps_mode passthrough -f rawvideo -pix_fmt " +
        (settings.bits > 8 ? "yuv422p10le" : "yuv420p") + " -");
    std::remove(path.c_str());
    return pictures;
}

TEST(VideoSamplesTest, EverySampleIsItsPicture) {
    for (const auto& [name, settings] : MakeCases()) {
        SCOPED_TRACE(std::string(CodecName(settings.codec)) + ", " + name);
        const VideoSamples samples = MakeVideoSamples(settings, kPictures);
        ASSERT_EQ(samples.fault, "");
        ASSERT_EQ(samples.samples.size(), kPictures);
        const PictureFormat format = PlanarYCbCr(settings.chroma, settings.bits);
        std::vector<uint8_t> decoded = DecodeByFFmpeg(settings, Join(samples));
        const size_t pictureBytes = PictureBytes(format, settings.width, settings.height);
        ASSERT_EQ(decoded.size(), pictureBytes * kPictures);
        for (int number = 0; number < kPictures; ++number)
            EXPECT_EQ(
                ReadPictureNumber(LayOutPicture(format, settings.width, settings.height,
                                                decoded.data() + pictureBytes * size_t(number))),
                number);

        const auto decoder = Decoder::Open({.codec = CodecName(settings.codec)});
        ASSERT_TRUE(decoder);
        for (const VideoSample& sample : samples.samples)
            EXPECT_TRUE(decoder->Send(sample.data, sample.displayNumber));
        decoder->Drain();
        // Samples went in with their display number as the time, and pictures have to come out in
        // that order, from 0. The loop ends at the first empty answer, so only the comparison
        // after it notices missing pictures at the end.
        int64_t count = 0;
        for (; const auto picture = decoder->Receive(); ++count) {
            EXPECT_EQ(picture->time, count);
            EXPECT_EQ(ReadPictureNumber(picture->view), count);
        }
        EXPECT_EQ(count, kPictures);
    }
}

int CountSlices(VideoCodec codec, std::span<const uint8_t> sample) {
    int slices = 0;
    // A unit is a length of 4 bytes and then its header byte, so this can't count in samples with
    // start codes. A length that runs past the sample fails the test and ends the loop.
    for (size_t at = 0; at + 4 < sample.size();) {
        const uint32_t size = uint32_t(sample[at] << 24 | sample[at + 1] << 16 |
                                       sample[at + 2] << 8 | sample[at + 3]);
        const int header = sample[at + 4];
        // Slices have types up to 5 in H.264 and up to 31 in HEVC. For H.264 0x65 gives 5 and
        // counts, 0x67 gives 7 and doesn't; for HEVC 0x26 gives 19 and counts, 0x40 gives 32 and
        // doesn't.
        slices += codec == VideoCodec::H264 ? (header & 31) <= 5 : (header >> 1 & 63) < 32;
        at += 4 + size;
        EXPECT_LE(at, sample.size());
    }
    return slices;
}

TEST(VideoSamplesTest, FormsHoldTheSameUnits) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC}) {
        VideoSettings settings = Small(codec);
        // With one thread and no look-ahead both runs are meant to code alike, so that their sizes
        // can be compared.
        settings.threads = 1;
        settings.lookAhead = 0;
        settings.slices = 2;
        const VideoSamples codes = MakeVideoSamples(settings, 12);
        const VideoSamples lengths =
            MakeVideoSamples(settings, 12, {UnitForm::Lengths, /*setsInKeySamples=*/false});
        ASSERT_EQ(codes.samples.size(), lengths.samples.size());
        EXPECT_EQ(codes.parameterSets, lengths.parameterSets);
        const std::vector<uint8_t>& sets = codes.parameterSets;
        // std::search finds an empty range at once, so with empty sets the search below would
        // prove nothing.
        ASSERT_GT(sets.size(), 8);
        for (size_t at = 0; at < codes.samples.size(); ++at) {
            const VideoSample &first = codes.samples[at], &second = lengths.samples[at];
            EXPECT_EQ(CountSlices(codec, second.data), 2);
            EXPECT_EQ(first.isKeyFrame, first.displayNumber % 10 == 0);
            // Of the twelve pictures 0 and 10 are keys. Only there does the first form carry the
            // sets, and the rest of the sample has the same size in both.
            const size_t extra = first.isKeyFrame ? sets.size() : 0;
            if (at > 0) { // libx264 introduces itself in the first one
                EXPECT_EQ(first.data.size(), second.data.size() + extra) << at;
            }
            EXPECT_EQ(std::search(first.data.begin(), first.data.end(), sets.begin(), sets.end()) !=
                          first.data.end(),
                      first.isKeyFrame);
        }
    }
}

TEST(VideoSamplesTest, PicturesHaveTheSlicesAskedFor) {
    for (const VideoCodec codec : {VideoCodec::H264, VideoCodec::HEVC})
        for (const std::optional<int> lookAhead : {std::optional<int>(), std::optional(0)})
            for (const int slices : {1, 2, 5}) {
                VideoSettings settings = Small(codec);
                // This makes 20 rows of macroblocks, or 5 rows of the largest blocks HEVC allows,
                // 64 on a side, so even five slices can have a whole row each.
                settings.height = 320;
                settings.lookAhead = lookAhead;
                settings.slices = slices;
                const VideoSamples samples = MakeVideoSamples(settings, 3, {UnitForm::Lengths});
                ASSERT_EQ(samples.samples.size(), 3) << samples.fault;
                for (const VideoSample& sample : samples.samples)
                    EXPECT_EQ(CountSlices(codec, sample.data), slices)
                        << CodecName(codec) << lookAhead.value_or(-1);
            }
}

TEST(VideoSamplesTest, GivenPicturesAndFaults) {
    const FilmSettings film{kNV12, 192, 128};
    std::vector<Picture> pictures;
    std::vector<PictureView> views;
    // The numbers are out of order, so a mere count of the pictures can't pass for them. The
    // vector may move its pictures as it grows, but the samples that the views point to stay where
    // they are.
    for (const int number : {500, 7, 65535})
        views.push_back(pictures.emplace_back(DrawMovingPicture(film, number)).view);
    const VideoSamples samples = MakeVideoSamples(Small(VideoCodec::HEVC), views);
    ASSERT_EQ(samples.samples.size(), 3) << samples.fault;
    const auto decoder = Decoder::Open({.codec = "hevc"});
    for (const VideoSample& sample : samples.samples)
        decoder->Send(sample.data, sample.displayNumber);
    decoder->Drain();
    for (const int number : {500, 7, 65535})
        EXPECT_EQ(ReadPictureNumber(decoder->Receive()->view), number);

    VideoSettings odd = Small(VideoCodec::H264);
    // In 4:2:0 chroma has half the width, so an odd width has to be refused with a reason.
    odd.width = 191;
    EXPECT_NE(MakeVideoSamples(odd, 3).fault, "");
}

} // namespace
