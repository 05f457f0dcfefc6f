#include "Dravik/ScopedD3D11DeviceContextAccess.h"
#include "Dravik/SoftwareDevice.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace Dravik;

namespace {

TEST(ExclusiveAccess, IsNestedAndKnowsItsThread) {
    const auto device = SoftwareDevice::Register({});
    EXPECT_FALSE(device->CurrentThreadHasExclusiveAccess());
    {
        const ScopedExclusiveAccess outer(device, "outer");
        device->AcquireExclusiveAccess("inner");
        EXPECT_EQ(device->GetExclusiveAccessName(), "inner");
        std::thread([&] {
            EXPECT_FALSE(device->CurrentThreadHasExclusiveAccess());
            EXPECT_EQ(device->GetExclusiveAccessName(), "");
        }).join();
        device->ReleaseExclusiveAccess();
        EXPECT_EQ(device->GetExclusiveAccessName(), "outer");
    }
    EXPECT_FALSE(device->CurrentThreadHasExclusiveAccess());
    device->Unregister();
}

TEST(ExclusiveAccess, KeepsOtherThreadsOut) {
    const auto device = SoftwareDevice::Register({});
    int32_t count = 0; // guarded by the access alone
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int turn = 0; turn < 1000; ++turn) {
                const ScopedExclusiveAccess access(device, "counter");
                ++count;
            }
        });
    threads.clear();
    EXPECT_EQ(count, 4000);
    device->Unregister();
}

// The library never looks into these types, so any address serves.
template<class Type>
std::shared_ptr<Type> MakeHandle(int& storage) {
    return {reinterpret_cast<Type*>(&storage), [](Type*) {}};
}

TEST(ImmediateContext, IsOneLockForEverybodyOnTheDevice) {
    int d3d = 0, context = 0;
    DeviceValues values;
    values.handles.d3d11Device = MakeHandle<ID3D11Device>(d3d);
    values.handles.d3d11ImmediateContext = MakeHandle<ID3D11DeviceContext>(context);
    const auto first = SoftwareDevice::Register(values);
    auto second = SoftwareDevice::Register(values); // the same card under another framework
    int32_t count = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int turn = 0; turn < 1000; ++turn) {
                const ScopedD3D11DeviceContextAccess access(values.handles.d3d11Device.get());
                EXPECT_EQ(access.GetContext(), values.handles.d3d11ImmediateContext.get());
                const ScopedD3D11DeviceContextAccess nested(values.handles.d3d11Device.get());
                ++count;
            }
        });
    threads.clear();
    EXPECT_EQ(count, 4000);

    first->Unregister();
    second->Unregister();
    EXPECT_TRUE(
        ScopedD3D11DeviceContextAccess(values.handles.d3d11Device.get()).GetContext()); // held here
}

TEST(ImmediateContext, GoesWithTheLastDevice) {
    int d3d = 0;
    DeviceValues values;
    values.handles.d3d11Device = MakeHandle<ID3D11Device>(d3d);
    SoftwareDevice::Register(values)->Unregister();
    EXPECT_FALSE(ScopedD3D11DeviceContextAccess(values.handles.d3d11Device.get()).GetContext());
    EXPECT_FALSE(ScopedD3D11DeviceContextAccess(nullptr).GetContext());
}

} // namespace
