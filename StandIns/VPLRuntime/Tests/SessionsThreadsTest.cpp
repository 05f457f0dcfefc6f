#include "DecodingClient.h"
#include "VPLRuntime/IntelMachine.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>

#include <gtest/gtest.h>

#include <thread>

using namespace FFmpegBridge;
using namespace TestFilms;

namespace {

// Each on a thread of its own; some end while pictures are still on their way.
TEST(SessionsThreadsTest, DecodeSideBySide) {
    const VPLRuntime::IntelMachine machine;
    ID3D11Device* const device = machine.GPU()->GetHandles().d3d11Device.get();
    const VideoSamples film = MakeVideoSamples({.codec = VideoCodec::H264,
                                                .width = 322,
                                                .height = 182,
                                                .speed = EncoderSpeed::Veryfast,
                                                .slices = 4},
                                               10);
    ASSERT_EQ(film.fault, "");
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&, isPatient = i % 2 == 0] {
            DecodingClient client(device, VideoCodec::H264, film.parameterSets);
            ASSERT_EQ(client.status, MFX_ERR_NONE);
            for (const VideoSample& sample : film.samples) {
                const auto submitted = client.SubmitPatiently(sample.data);
                ASSERT_EQ(submitted.status, MFX_ERR_NONE);
                if (isPatient) {
                    ASSERT_EQ(client.Wait(submitted), MFX_ERR_NONE);
                    EXPECT_EQ(ReadPictureNumber(client.Look(*submitted.surface)),
                              sample.displayNumber);
                }
                client.Release(submitted.surface);
            }
        });
    threads.clear();
    EXPECT_EQ(Calls::AliveCount("VPL session"), 0);
}

} // namespace
