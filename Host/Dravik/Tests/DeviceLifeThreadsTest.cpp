#include "Dravik/CommandQueue.h"
#include "Dravik/FutureEvent.h"
#include "Dravik/ReleaseRequests.h"
#include "Dravik/SoftwareDevice.h"
#include "quoncore/debug.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

using namespace Dravik;

namespace {

TEST(ReleaseRequests, ReachEverybodyAndMayRemoveThem) {
    ReleaseRequests requests;
    std::vector<int> called;
    uint32_t first = 0, third = 0;
    first = requests.Register([&](uint64_t request) {
        called.push_back(1);
        requests.Remove(first, 0);
        requests.Remove(third, 0);
        return request;
    });
    requests.Register([&](uint64_t) -> uint64_t {
        called.push_back(2);
        return 10;
    });
    third = requests.Register([&](uint64_t) -> uint64_t {
        called.push_back(3);
        return 100;
    });
    EXPECT_EQ(requests.Call(5), 15u);
    EXPECT_EQ(requests.Call(5), 10u);
    EXPECT_EQ(called, (std::vector{1, 2, 2}));
}

TEST(DeviceThatLeaves, AsksForReleaseAndWaitsForReservations) {
    const auto device = SoftwareDevice::Register({});
    std::atomic<bool> mayRelease{false}, released{false};
    device->AcquireReservation(false);
    device->AcquireReservation(false);
    device->GetReleaseRequests()->Register([&](uint64_t request) -> uint64_t {
        EXPECT_EQ(request, ReleaseRequests::kEverything);
        EXPECT_TRUE(device->IsShuttingDown());
        EXPECT_EQ(Detail::GetPrimaryDevice(device->GetFramework()), nullptr);
        device->ReleaseReservation(false);
        mayRelease = true;
        mayRelease.notify_one();
        return 0;
    });
    std::jthread worker([&] {
        mayRelease.wait(false);
        EXPECT_EQ(Detail::GetDeviceCount(), 1u);
        released = true;
        device->ReleaseReservation(false);
    });
    device->Unregister();
    EXPECT_TRUE(released);
    EXPECT_EQ(Detail::GetDeviceCount(), 0u);
}

struct FutureEvents : testing::Test {
    FutureEvents() {
        quoncore::debug::SetAssertSink([this](auto&&...) { ++reports; });
    }
    ~FutureEvents() override {
        quoncore::debug::SetAssertSink({});
        device->Unregister();
    }

    std::atomic<int> reports{0};
    std::shared_ptr<SoftwareDevice> device = SoftwareDevice::Register({});
};

TEST_F(FutureEvents, CompleteWithTheirEvent) {
    FutureEvent event;
    std::atomic<int> calls{0};
    event.CallWhenComplete([&] { ++calls; });
    std::vector<std::jthread> waiting;
    for (int i = 0; i < 3; ++i)
        waiting.emplace_back([&] {
            event.Wait();
            EXPECT_TRUE(event.IsComplete());
        });
    EXPECT_FALSE(event.HasEvent());
    device->HoldQueue();
    event.Complete(device->GetCommandQueue().RecordEvent());
    event.Complete(nullptr); // the first one stays
    EXPECT_TRUE(event.HasEvent());
    EXPECT_FALSE(event.IsComplete());
    EXPECT_EQ(calls, 0);
    device->ReleaseQueue();
    waiting.clear();
    event.CallWhenComplete([&] { ++calls; });
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(reports, 0);

    FutureEvent withoutWork;
    withoutWork.Complete(nullptr);
    withoutWork.Wait();
    EXPECT_TRUE(withoutWork.IsComplete());
}

TEST_F(FutureEvents, ReportALongWaitOnceAndGoOn) {
    FutureEvent event(std::chrono::milliseconds(1));
    std::jthread waiting([&] {
        event.Wait();
        EXPECT_TRUE(event.IsComplete());
    });
    while (reports == 0)
        std::this_thread::yield();
    EXPECT_FALSE(event.IsComplete());
    event.Complete(device->GetCommandQueue().RecordEvent());
    waiting.join();
    EXPECT_EQ(reports, 1);
}

} // namespace
