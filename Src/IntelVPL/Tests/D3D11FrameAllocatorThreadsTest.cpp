/*
 * Runs eight threads on one allocator: four lock, change and unlock a picture of their own, while
 * four allocate and free shared surfaces. The ids being locked stay valid throughout, even as the
 * allocator's records change around them. In the end the threads are joined, the allocator is
 * closed, and neither textures nor Direct3D messages may remain.
 */
#include "IntelVPL/D3D11FrameAllocator.h"

#include <Calls/Calls.h>
#include <Direct3D11/Machine.h>

#include <gmock/gmock.h>

#include <thread>
#include <vector>

namespace Wendrix {

// A decoder copies pictures out of their surfaces while other sessions come and go.
TEST(D3D11FrameAllocator, LocksWhileOthersAllocate) {
    {
        const COM::Ref<ID3D11Device> device = Direct3D::CreateDevice();
        COM::Ref<ID3D11DeviceContext> context;
        device->GetImmediateContext(context.Receive());
        // The threads share the immediate context, which isn't made for that by itself. With the
        // protection on, Direct3D serialises its calls.
        context.Query<ID3D10Multithread>()->SetMultithreadProtected(true);

        D3D11FrameAllocator allocator;
        D3D11AllocatorParams parameters;
        parameters.device = device.Get();
        // Staging textures are thus made in the first locks, while other threads are allocating.
        parameters.skipStagingBuffers = true;
        ASSERT_EQ(allocator.Init(&parameters), MFX_ERR_NONE);

        constexpr uint16_t kThreads = 4;
        mfxFrameAllocRequest request{};
        request.Type = MFX_MEMTYPE_FROM_DECODE | MFX_MEMTYPE_DXVA2_DECODER_TARGET;
        request.NumFrameSuggested = kThreads;
        request.Info.FourCC = MFX_FOURCC_NV12;
        request.Info.Width = request.Info.Height = 64;
        mfxFrameAllocResponse response{};
        ASSERT_EQ(allocator.AllocFrames(&request, &response), MFX_ERR_NONE);

        std::vector<std::jthread> threads;
        for (uint16_t i = 0; i < kThreads; ++i) {
            // Each has a picture of its own and counts in it.
            threads.emplace_back([&allocator, id = response.mids[i]] {
                for (int round = 0; round < 100; ++round) {
                    mfxFrameData data{};
                    ASSERT_EQ(allocator.LockFrame(id, &data), MFX_ERR_NONE);
                    // The first round finds no defined content. Later ones must find the last
                    // count: round 5 reads 4, so a lost or misplaced copy is noticed.
                    if (round > 0) {
                        EXPECT_EQ(data.Y[0], uint8_t(round - 1));
                    }
                    data.Y[0] = uint8_t(round);
                    ASSERT_EQ(allocator.UnlockFrame(id, &data), MFX_ERR_NONE);
                }
            });
            // Two of the kinds are shared by two threads each.
            threads.emplace_back([&allocator, other = request, i]() mutable {
                other.Type |= MFX_MEMTYPE_EXTERNAL_FRAME;
                // The crop width tells the kinds apart: threads 0 and 1 use 0, threads 2 and 3 use
                // 1.
                other.Info.CropW = uint16_t(i / 2);
                for (int round = 0; round < 100; ++round) {
                    mfxFrameAllocResponse own{};
                    ASSERT_EQ(allocator.AllocFrames(&other, &own), MFX_ERR_NONE);
                    ASSERT_EQ(allocator.FreeFrames(&own), MFX_ERR_NONE);
                }
            });
        }
        // Destroying a jthread joins it, so nobody uses the allocator when it is closed.
        threads.clear();
        EXPECT_EQ(allocator.Close(), MFX_ERR_NONE);
        EXPECT_EQ(Calls::AliveCount("Direct3D 11 texture"), 0);
    }
    // Stands outside the block so that messages from the end of the allocator and the device are
    // included.
    EXPECT_THAT(Direct3D::TakeMessages(), testing::IsEmpty());
}

} // namespace Wendrix
