#include "Dravik/KernelArguments.h"
#include "Dravik/SoftwareDevice.h"
#include "Pelmora/Pelmora.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace Dravik;

namespace {

TEST(DeviceList, HoldsWhatIsRegistered) {
    EXPECT_FALSE(IsInitialized());
    EXPECT_FALSE(Pelmora::IsGPUAccelerationAvailable());
    const auto first = SoftwareDevice::Register(
        {.framework = DeviceFramework::OpenCL, .vendor = DeviceVendor::Intel, .integrated = true});
    const auto second = SoftwareDevice::Register({.framework = DeviceFramework::CUDA,
                                                  .vendor = DeviceVendor::NVIDIA,
                                                  .memorySize = uint64_t(24) << 30,
                                                  .computeCapability = 10});
    EXPECT_TRUE(IsInitialized());
    EXPECT_TRUE(Pelmora::IsGPUAccelerationAvailable());
    ASSERT_EQ(Detail::GetDeviceCount(), 2u);
    EXPECT_EQ(Detail::GetDevice(1), second);
    EXPECT_EQ(Detail::GetDevice(2), nullptr);
    EXPECT_EQ(Detail::GetPrimaryDevice(DeviceFramework::CUDA), second);
    EXPECT_TRUE(Detail::IsFrameworkSupported(DeviceFramework::OpenCL));
    EXPECT_FALSE(Detail::IsFrameworkSupported(DeviceFramework::Metal));
    EXPECT_NE(first->GetIdentity(), second->GetIdentity());

    second->SetUsable(false);
    EXPECT_EQ(Detail::GetPrimaryDevice(DeviceFramework::CUDA), nullptr);

    Pelmora::ForceGPUAcceleration(false);
    EXPECT_FALSE(Pelmora::IsGPUAccelerationAvailable());
    Pelmora::ForceGPUAcceleration({});
    first->Unregister();
    EXPECT_TRUE(Pelmora::IsGPUAccelerationAvailable());
    second->Unregister();
    second->Unregister();
    EXPECT_FALSE(Pelmora::IsGPUAccelerationAvailable());
}

TEST(KernelArguments, AreCopiedInOrderAndAligned) {
    KernelArguments arguments(1);
    uint32_t width = 1920;
    void* pointer = &width;
    EXPECT_EQ(arguments.Push(&width, 4, 4), 0);
    width = 0;
    EXPECT_EQ(arguments.Push(&pointer, 8, 8), 0);
    EXPECT_LT(arguments.Push(nullptr, 4, 4), 0);
    EXPECT_LT(arguments.Push(&width, 4, 3), 0);
    EXPECT_LT(arguments.Push(&width, 0, 4), 0);
    ASSERT_EQ(arguments.Count(), 2u);
    uint32_t value;
    std::memcpy(&value, arguments.Get(0).data(), 4);
    EXPECT_EQ(value, 1920u);
    EXPECT_EQ(arguments.Get(1).data() - arguments.Packed().data(), 8);
    EXPECT_TRUE(arguments.Get(2).empty());
}

} // namespace
