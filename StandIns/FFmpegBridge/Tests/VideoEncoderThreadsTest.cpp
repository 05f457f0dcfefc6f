/*
 * Encodes and decodes six films at once, each on its own thread with its own settings, and checks
 * that every picture comes back under its own number. CountRightPictures makes the whole round
 * trip and the threads hand back their counts through one array.
 */
#include "FFmpegBridge/Decoder.h"

#include <TestFilms/VideoSamples.h>

#include <gtest/gtest.h>
#include <thread>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

int CountRightPictures(const VideoSettings& settings, int pictures) {
    const VideoSamples samples = MakeVideoSamples(settings, pictures);
    const auto decoder = Decoder::Open({.codec = CodecName(settings.codec)});
    for (const VideoSample& sample : samples.samples)
        decoder->Send(sample.data, sample.displayNumber);
    decoder->Drain();
    int right = 0;
    while (const auto picture = decoder->Receive())
        right += ReadPictureNumber(picture->view) == picture->time;
    return right;
}

TEST(VideoEncoderThreadsTest, EncodersWorkSideBySide) {
    constexpr int kThreads = 6, kPictures = 20;
    int right[kThreads]{};
    {
        // Leaving this block joins the threads, so the counts are final when they are compared.
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < kThreads; ++thread)
            threads.emplace_back([thread, &right] {
                VideoSettings settings{.codec = thread % 2 ? VideoCodec::HEVC : VideoCodec::H264,
                                       .width = 192,
                                       .height = 128 + 16 * thread};
                // Threads 0 and 3 take 10 bits; as 0 is H264 and 3 is HEVC, both codecs meet both
                // depths.
                settings.bits = thread % 3 ? 8 : 10;
                settings.speed = EncoderSpeed::Veryfast;
                settings.threads = 2;
                right[thread] = CountRightPictures(settings, kPictures);
            });
    }
    for (const int count : right)
        EXPECT_EQ(count, kPictures);
}

} // namespace
