/*
 * Runs three sessions at once on one device, each with its own decoder and its own processor,
 * which halves the pictures and makes them P010. Each scaled sample goes to a further thread that
 * reads the number in it while the session decodes on. Textures and samples are counted when all
 * threads have ended and the device is released.
 */
#include "VideoClient.h"

#include <Calls/Calls.h>
#include <TestFilms/MovingPicture.h>
#include <TestFilms/VideoSamples.h>

#include <future>
#include <thread>

using namespace FFmpegBridge;
using namespace TestFilms;
using namespace MediaFoundation;

namespace {

// Decodes and scales, while another thread finishes, reads and releases the pictures.
void RunSession(ID3D11Device* device, const VideoSamples& film) {
    const COM::Ref<IMFTransform> decoder = CreateOnDevice(kH264Decoder, device);
    const COM::Ref<IMFTransform> processor = CreateOnDevice(CLSID_VideoProcessorMFT, device);
    ASSERT_EQ(decoder->SetInputType(0, MakeType(MFVideoFormat_H264, 128, 96).Get(), 0), S_OK);
    ASSERT_EQ(TakeOfferedType(*decoder), S_OK);
    ASSERT_EQ(processor->SetInputType(0, MakeType(MFVideoFormat_NV12, 128, 96).Get(), 0), S_OK);
    ASSERT_EQ(processor->SetOutputType(0, MakeType(MFVideoFormat_P010, 64, 48).Get(), 0), S_OK);
    // A future from std::async waits in its destructor, so no reader outlives the session, even
    // when an ASSERT leaves early.
    std::vector<std::future<int>> numbers;
    for (const VideoSample& sample : film.samples) {
        ASSERT_EQ(decoder->ProcessInput(0, MakeSample(sample.data).Get(), 0), S_OK);
        const Output decoded = Fetch(*decoder);
        ASSERT_EQ(decoded.result, S_OK);
        ASSERT_EQ(processor->ProcessInput(0, decoded.sample.Get(), 0), S_OK);
        Output scaled = Fetch(*processor);
        ASSERT_EQ(scaled.result, S_OK);
        // With launch::async the reader starts now; a deferred one would run only in get(), after
        // all decoding.
        numbers.push_back(std::async(std::launch::async, [output = std::move(scaled.sample)] {
            ReadPicture picture = Read(*output);
            return ReadPictureNumber(picture.View());
        }));
    }
    // No sample times are set here. The index is enough, since each sample gives its picture at
    // once.
    for (size_t i = 0; i < numbers.size(); ++i)
        EXPECT_EQ(numbers[i].get(), film.samples[i].displayNumber);
}

} // namespace

TEST(VideoDecoderThreads, PicturesAreFinishedWhileTheDecoderGoesOn) {
    const Start start;
    SpoilReleasedPictures(true);
    {
        // The threads use the device and the film by reference, so they are joined before this
        // block ends both.
        const COM::Ref<ID3D11Device> device = Direct3D::CreateDevice();
        const VideoSamples film = MakeVideoSamples(
            {.width = 128, .height = 96, .speed = EncoderSpeed::Ultrafast, .threads = 1}, 20);
        std::vector<std::thread> sessions;
        for (int i = 0; i < 3; ++i)
            sessions.emplace_back([&] { RunSession(device.Get(), film); });
        for (std::thread& session : sessions)
            session.join();
    }
    SpoilReleasedPictures(false);
    EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 0);
    EXPECT_EQ(Calls::AliveCount("IMFSample"), 0);
}
