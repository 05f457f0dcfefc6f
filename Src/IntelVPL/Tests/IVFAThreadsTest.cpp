#include "IVFAMachine.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

using namespace Wendrix;

namespace {

constexpr int kThreads = 8;

void RunThreads(const std::function<void()>& work) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back(work);
}

TEST(IVFAThreadsTest, AllThreadsGetTheVerdict) {
    for (int round = 0; round < 20; ++round) {
        const IVFAMachine machine;
        std::atomic<int> passed{0};
        RunThreads([&] { passed += IVFA::CheckMinimumDriverVersion(); });
        EXPECT_EQ(passed, kThreads);
    }
}

// Instances come and go under the copies, which share one queue and its kernels.
TEST(IVFAThreadsTest, CopiesWhileInstancesEnd) {
    for (const bool isIntegrated : {false, true}) {
        const IVFAMachine machine({.isIntegrated = isIntegrated});
        std::atomic<int> wrong{0};
        RunThreads([&] {
            constexpr int kWidth = 64, kHeight = 32;
            for (int i = 0; i < 10; ++i) {
                const auto ivfa = IVFA::GetInstance(IVFA::None);
                const Surface surface(ivfa, DXGI_FORMAT_NV12, kWidth, kHeight);
                std::vector<uint8_t> frame(kWidth * kHeight * 3 / 2);
                bool isRight = ivfa->CopyVideoFrameToSystemMemory_NV12toNV12(
                    surface.Images(), frame.data(), kWidth, kWidth, kHeight, false, false);
                for (int x = 0; x < kWidth; ++x)
                    isRight &= frame[size_t(x)] == surface.Sample(0, x, 0);
                wrong += !isRight;
                if (i % 4 == 3)
                    IVFA::Terminate();
            }
        });
        EXPECT_EQ(wrong, 0);
    }
}

} // namespace
