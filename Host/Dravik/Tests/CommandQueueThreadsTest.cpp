#include "Dravik/CommandQueue.h"
#include "Dravik/SoftwareDevice.h"
#include "Dravik/Swizzle.h"

#include <gtest/gtest.h>

#include <array>
#include <future>
#include <thread>
#include <vector>

using namespace Dravik;

namespace {

constexpr float kUntouched = -7;

struct CommandQueueTest : testing::Test {
    ~CommandQueueTest() override { device->Unregister(); }

    // One pixel.
    int32_t Launch(float value) {
        source = {value, value, value};
        return SwizzleRGB32ftoBGRA32f(device, source.data(), sizeof(source), 1, 1, target.data(),
                                      quonmediatypes::kPixelFormat_GPU32f, sizeof(target), nullptr,
                                      {});
    }

    std::shared_ptr<SoftwareDevice> device =
        SoftwareDevice::Register({.vendor = DeviceVendor::NVIDIA});
    CommandQueue& queue = device->GetCommandQueue();
    std::array<float, 3> source{};
    std::array<float, 4> target{kUntouched, kUntouched, kUntouched, kUntouched};
};

TEST_F(CommandQueueTest, DoesItsWorkAtOnceOrWhenReleased) {
    EXPECT_EQ(Launch(1), 0);
    EXPECT_TRUE(queue.RecordEvent()->IsComplete());
    EXPECT_EQ(target[0], 1);

    std::shared_ptr<Event> event;
    {
        const ScopedHeldQueue outer(device);
        {
            const ScopedHeldQueue inner(device);
            EXPECT_EQ(Launch(2), 0);
            event = queue.RecordEvent();
        }
        EXPECT_FALSE(event->IsComplete());
        EXPECT_EQ(target[0], 1);
    }
    EXPECT_TRUE(event->IsComplete());
    EXPECT_EQ(target[0], 2);
}

TEST_F(CommandQueueTest, EventsWakeThoseWhoWait) {
    device->HoldQueue();
    Launch(3);
    const std::shared_ptr<Event> event = queue.RecordEvent();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 3; ++i)
        threads.emplace_back([&] {
            event->Wait();
            EXPECT_EQ(target[0], 3);
        });
    device->ReleaseQueue();
}

TEST_F(CommandQueueTest, EventPollHoldsWhatTheDeviceUses) {
    device->HoldQueue();
    auto used = std::make_shared<int>();
    const std::weak_ptr<int> watch = used;
    std::promise<std::thread::id> called;
    AddEventPoll(device, queue.RecordEvent(), [&called, used = std::move(used)] {
        called.set_value(std::this_thread::get_id());
    });
    EXPECT_FALSE(watch.expired());
    device->ReleaseQueue();
    EXPECT_NE(called.get_future().get(), std::this_thread::get_id());
    quoncore::threads::GetIOBoundExecutor()->Flush();
    EXPECT_TRUE(watch.expired());
}

TEST_F(CommandQueueTest, WorksInOrderForSeveralThreads) {
    std::vector<std::jthread> threads;
    std::atomic<int> turns{0};
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int turn = 0; turn < 200; ++turn) {
                std::array<float, 3> from{float(turn), 0, 0};
                std::array<float, 4> to{};
                SwizzleRGB32ftoBGRA32f(device, from.data(), sizeof(from), 1, 1, to.data(),
                                       quonmediatypes::kPixelFormat_GPU32f, sizeof(to), nullptr,
                                       {});
                queue.RecordEvent()->Wait();
                turns += to[2] == float(turn);
            }
        });
    threads.clear();
    EXPECT_EQ(turns, 800);
}

TEST_F(CommandQueueTest, RefusesWhatDoesNotFitTheKernel) {
    const auto kernel = LoadKernel(device, "Swizzle", "RGB32f");
    ASSERT_TRUE(kernel);
    EXPECT_FALSE(LoadKernel(device, "Swizzle", "Unknown"));
    EXPECT_FALSE(LoadKernel(nullptr, "Swizzle", "RGB32f"));
    const auto arguments = queue.MakeArguments(kernel, 20);
    EXPECT_LT(queue.Enqueue(kernel, arguments, {1, 1, 1, 1}), 0);
    EXPECT_LT(queue.Enqueue(nullptr, arguments, {1, 1, 1, 1}), 0);
    device->Fail(DeviceCall::Launch, 1);
    EXPECT_EQ(Launch(4), 0);
    EXPECT_LT(Launch(5), 0);
    EXPECT_EQ(Launch(6), 0);
    EXPECT_EQ(target[0], 6);
}

TEST_F(CommandQueueTest, GroupsSuitTheDevice) {
    struct Case {
        DeviceFramework framework;
        DeviceVendor vendor;
        std::array<uint32_t, 4> grid; // groups, group size
    };
    for (const Case& c : {
             Case{DeviceFramework::CUDA, DeviceVendor::NVIDIA, {120, 68, 16, 16}},
             Case{DeviceFramework::OpenCL, DeviceVendor::AMD, {30, 1080, 64, 1}},
             Case{DeviceFramework::OpenCL, DeviceVendor::Intel, {1920, 1080, 1, 1}},
             Case{DeviceFramework::Metal, DeviceVendor::AMD, {1920, 1080, 1, 1}},
             Case{DeviceFramework::Fourth, DeviceVendor::Qualcomm, {120, 68, 16, 16}},
         }) {
        const auto other = SoftwareDevice::Register({.framework = c.framework, .vendor = c.vendor});
        const LaunchGrid grid = MakeLaunchGrid(*other, 1920, 1080);
        EXPECT_EQ((std::array{grid.groupsX, grid.groupsY, grid.groupWidth, grid.groupHeight}),
                  c.grid);
        EXPECT_EQ(MakeLaunchGrid(*other, 0, 5).groupsY, 0u);
        other->Unregister();
    }
}

} // namespace
