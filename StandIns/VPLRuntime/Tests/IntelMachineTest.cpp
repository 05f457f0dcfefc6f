#include "VPLRuntime/IntelMachine.h"

#include "Dispatcher.h"

#include <Calls/Calls.h>
#include <Direct3D11/Machine.h>
#include <Dravik/SoftwareDevice.h>

#include <gtest/gtest.h>

using namespace VPLRuntime;

namespace {

TEST(IntelMachineTest, TheRuntimeIsThereWhileItLives) {
    const COM::Ref<ID3D11Device> device = Direct3D::CreateDevice();
    EXPECT_EQ(OpenSession(device.Get()).status, MFX_ERR_UNSUPPORTED);
    for (const Platform platform : {Platform::Skylake, Platform::IceLake}) {
        IntelMachine machine({.isIntegrated = true, .platform = platform});
        const DispatchedSession session = OpenSession(device.Get());
        ASSERT_EQ(session.status, MFX_ERR_NONE);
        mfxPlatform told{};
        EXPECT_EQ(MFXVideoCORE_QueryPlatform(session, &told), MFX_ERR_NONE);
        EXPECT_EQ(told.CodeName, mfxU16(platform));
        machine.SetRuntimeVersion(1, 18);
        mfxVersion version{};
        EXPECT_EQ(MFXQueryVersion(session, &version), MFX_ERR_NONE);
        EXPECT_EQ(version.Major, 1);
        EXPECT_EQ(version.Minor, 18);
    }
    EXPECT_NE(OpenSession(device.Get()).status, MFX_ERR_NONE);
}

TEST(IntelMachineTest, TheGPUHasAllItsSides) {
    const size_t before = Dravik::Detail::GetDeviceCount();
    {
        const IntelMachine machine;
        const Dravik::Device& gpu = *machine.GPU();
        EXPECT_EQ(gpu.GetVendor(), Dravik::DeviceVendor::Intel);
        EXPECT_FALSE(gpu.IsIntegrated());
        EXPECT_TRUE(gpu.GetHandles().openCLContext);
        EXPECT_TRUE(gpu.GetHandles().openCLQueue);
        EXPECT_TRUE(gpu.GetHandles().d3d11Device);
        EXPECT_TRUE(gpu.GetHandles().d3d11ImmediateContext);
        EXPECT_EQ(OpenSession(gpu.GetHandles().d3d11Device.get()).status, MFX_ERR_NONE);
    }
    EXPECT_EQ(Dravik::Detail::GetDeviceCount(), before);
}

TEST(IntelMachineTest, ARefusedStartLeavesNothing) {
    const IntelMachine machine;
    ID3D11Device* const device = machine.GPU()->GetHandles().d3d11Device.get();
    for (const char* entry : {"MFXInitialize", "MFXVideoCORE_SetHandle"}) {
        Calls::Fail(entry, {.count = Calls::kEvery});
        EXPECT_NE(OpenSession(device).status, MFX_ERR_NONE) << entry;
        Calls::Reset();
        EXPECT_EQ(OpenSession(device).status, MFX_ERR_NONE);
        EXPECT_EQ(Calls::AliveCount("VPL session"), 0);
    }
}

} // namespace
