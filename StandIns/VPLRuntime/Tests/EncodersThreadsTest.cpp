#include "EncodingClient.h"
#include "VPLRuntime/IntelMachine.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

namespace {

// Both codecs at once, with scaling before; every second one is dropped without its end.
TEST(EncodersThreadsTest, EncodeSideBySide) {
    const VPLRuntime::IntelMachine machine;
    ID3D11Device* const device = machine.GPU()->GetHandles().d3d11Device.get();
    constexpr int kPictures = 14;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(
            [device, codec = i < 2 ? MFX_CODEC_AVC : MFX_CODEC_HEVC, isPatient = i % 2 == 0] {
                EncodingClient client(device, EncodingClient::Parameters(codec, 192, 128),
                                      EncodingClient::Parameters(codec, 320, 192).mfx.FrameInfo);
                ASSERT_EQ(client.status, MFX_ERR_NONE);
                for (int number = 0; number < kPictures; ++number)
                    ASSERT_EQ(client.Push([&](const auto& target) {
                        for (int row = 0; row < target.height; ++row)
                            std::memset(target.planes[0] + row * target.rowSteps[0],
                                        16 * number + row, size_t(target.width));
                    }),
                              MFX_ERR_NONE);
                if (!isPatient)
                    return;
                EXPECT_EQ(client.Finish(), MFX_ERR_NONE);
                EXPECT_EQ(client.pictures.size(), size_t(kPictures));
            });
    threads.clear();
    for (const char* kind : {"VPL session", "VPL encoder", "VPL video processing"})
        EXPECT_EQ(Calls::AliveCount(kind), 0) << kind;
}

} // namespace
