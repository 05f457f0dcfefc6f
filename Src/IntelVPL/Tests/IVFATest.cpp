#include "IntelVPL/IVFADriver.h"
#include "IVFAMachine.h"

#include <Calls/Calls.h>
#include <Dravik/SoftwareDevice.h>
#include <gtest/gtest.h>
#include <OpenCLSharing/Driver.h>
#include <quoncore/debug.h>
#include <quoncore/modules.h>
#include <WinServices/SystemVersion.h>

#include <string>
#include <vector>

using namespace Wendrix;
using quoncore::debug::DebugDatabase;

namespace {

// An entry of the debug database as long as it lives.
class Setting {
public:
    Setting(std::string_view key, std::string_view text) : mKey(key) {
        DebugDatabase::Instance().SetEntry(key, text);
    }
    ~Setting() { DebugDatabase::Instance().ClearEntry(mKey); }
    Setting(const Setting&) = delete;
    Setting& operator=(const Setting&) = delete;

private:
    const std::string mKey;
};

TEST(IVFATest, PrefersLargeIntegratedGPUs) {
    const auto listPreferred = [] {
        std::vector<std::string> names;
        for (const auto& device : IVFA::GetPreferredMediaDevicesForIntel())
            names.push_back(device.lock()->GetName());
        return names;
    };
    EXPECT_TRUE(listPreferred().empty());
    EXPECT_FALSE(IVFA::GetInstance(IVFA::None));

    const struct {
        const char* name;
        bool isIntegrated;
        uint32_t computeUnits;
        Dravik::DeviceVendor vendor = Dravik::DeviceVendor::Intel;
        Dravik::DeviceFramework framework = Dravik::DeviceFramework::OpenCL;
        bool isUsable = true;
    } machine[]{
        {"card", false, 96},
        {"small", true, 32},
        {"large", true, 33},
        {"second card", false, 512},
        {"another's", true, 96, Dravik::DeviceVendor::AMD},
        {"other side", true, 96, Dravik::DeviceVendor::Intel, Dravik::DeviceFramework::Fourth},
        {"broken", true, 96, Dravik::DeviceVendor::Intel, Dravik::DeviceFramework::OpenCL, false},
    };
    std::vector<std::shared_ptr<Dravik::SoftwareDevice>> devices;
    for (const auto& gpu : machine)
        devices.push_back(Dravik::SoftwareDevice::Register({.framework = gpu.framework,
                                                            .vendor = gpu.vendor,
                                                            .usable = gpu.isUsable,
                                                            .integrated = gpu.isIntegrated,
                                                            .name = gpu.name,
                                                            .computeUnits = gpu.computeUnits}));
    EXPECT_EQ(listPreferred(), (std::vector<std::string>{"large", "card", "small", "second card"}));
    EXPECT_EQ(IVFA::GetInstance(IVFA::None)->GetDevicePtrRef(), devices[2]);
    IVFA::Terminate();
    for (const auto& device : devices)
        device->Unregister();
}

TEST(IVFATest, ReadsDriverVersions) {
    const struct {
        const char* version;
        uint32_t minimum;
        bool isNewEnough;
    } cases[]{
        {"31.0.101.2111", 9999, true},
        {"27.20.100.9126", 9126, true},
        {"27.20.100.9126", 9127, false},
        {"27.20.100.", 0, false},
        {"27.20.100.beta", 0, false},
        {"9126", 0, false},
        {"20.9126", 9126, true},
        {"101.1", 2, false},
        {"", 0, false},
    };
    for (const auto& [version, minimum, isNewEnough] : cases)
        EXPECT_EQ(IntelVPL::IsDriverBuildAtLeast(version, minimum), isNewEnough)
            << version << ", " << minimum;
}

TEST(IVFATest, ReadsUnsignedSettings) {
    constexpr const char* kKey = "IVFA.Y210_min_driver";
    const struct {
        const char* text;
        uint64_t value;
    } cases[]{
        {"12", 12},        {"12 MB", 12},
        {"-1", 0},         {"4294967295", UINT32_MAX},
        {"4294967296", 0}, {"99999999999999999999", 0},
        {"", 0},
    };
    for (const auto& [text, value] : cases) {
        const Setting setting(kKey, text);
        EXPECT_EQ(IntelVPL::ReadUnsignedSetting(kKey, 5), value) << text;
    }
    EXPECT_EQ(IntelVPL::ReadUnsignedSetting(kKey, 5), 5u);
}

TEST(IVFATest, StartsWhereMemoryAndDriverSuffice) {
    constexpr uint64_t kMegabyte = 1 << 20;
    struct Case {
        const char* name;
        VPLRuntime::IntelMachineSettings gpu = {.isIntegrated = true};
        const char* driver = "31.0.101.4502";
        IVFA::InitFlags flags = IVFA::None;
        const char* deviceVersion = "OpenCL 3.0 NEO";
        bool isInitialized = true, hasP010 = true, hasY210 = true;
    };
    const Case cases[]{
        {.name = "new integrated", .gpu = {.isIntegrated = true, .memorySize = 5120 * kMegabyte}},
        {.name = "little shared memory",
         .gpu = {.isIntegrated = true, .memorySize = 5120 * kMegabyte - 1},
         .isInitialized = false},
        {.name = "card with half as much", .gpu = {.memorySize = 2560 * kMegabyte}},
        {.name = "small card", .gpu = {.memorySize = 2560 * kMegabyte - 1}, .isInitialized = false},
        {.name = "old driver", .driver = "27.20.100.6286", .hasP010 = false, .hasY210 = false},
        {.name = "old driver of another kind",
         .driver = "27.20.100.6286",
         .deviceVersion = "OpenCL 2.1 ",
         .hasY210 = false},
        {.name = "with P010", .driver = "27.20.100.6287", .hasY210 = false},
        {.name = "with Y210", .driver = "27.20.100.9126"},
        {.name = "Ice Lake needs more",
         .driver = "27.20.100.9893",
         .flags = IVFA::IceLake,
         .hasY210 = false},
        {.name = "Ice Lake", .driver = "27.20.100.9894", .flags = IVFA::IceLake},
    };
    for (const Case& entry : cases) {
        SCOPED_TRACE(entry.name);
        const IVFAMachine machine(entry.gpu);
        OpenCLSharing::SetDriverTexts({entry.driver, entry.deviceVersion});
        const auto ivfa = IVFA::GetInstance(entry.flags);
        ASSERT_TRUE(ivfa);
        EXPECT_EQ(ivfa->IsInitialized(), entry.isInitialized);
        EXPECT_EQ(ivfa->SupportsP010(), entry.hasP010);
        EXPECT_EQ(ivfa->SupportsY210(), entry.hasY210);
        EXPECT_EQ(IVFA::GetInstance(IVFA::None), ivfa);
        EXPECT_EQ(IVFA::m_pInstance, ivfa);
    }
}

TEST(IVFATest, NeedsAllOfTheDevice) {
    const Setting setting("IVFA.CLFrameCopy_min_memory", "no digits"); // every device meets 0
    const IVFAMachine machine({.memorySize = 0});
    const auto& whole = machine.GPU();
    EXPECT_TRUE(IVFA::GetInstance(IVFA::None)->IsInitialized());

    const std::pair<const char*, void (*)(Dravik::DeviceValues&)> cases[]{
        {"no context", [](auto& device) { device.handles.openCLContext = nullptr; }},
        {"no Direct3D", [](auto& device) { device.handles.d3d11Device = nullptr; }},
        {"no sharing", [](auto& device) { device.extensions = {"cl_khr_d3d11_sharing"}; }},
    };
    whole->SetUsable(false);
    for (const auto& [name, takeAway] : cases) {
        SCOPED_TRACE(name);
        IVFA::Terminate();
        Dravik::DeviceValues values{.framework = Dravik::DeviceFramework::OpenCL,
                                    .vendor = Dravik::DeviceVendor::Intel,
                                    .extensions = whole->GetExtensions(),
                                    .handles = whole->GetHandles()};
        takeAway(values);
        const auto device = Dravik::SoftwareDevice::Register(std::move(values));
        const auto ivfa = IVFA::GetInstance(IVFA::None);
        device->Unregister();
        ASSERT_TRUE(ivfa);
        EXPECT_FALSE(ivfa->IsInitialized());
    }
}

// Nothing stays behind, and the next instance works.
TEST(IVFATest, SurvivesEveryFailedCall) {
    const IVFAMachine machine;
    Calls::Reset();
    ASSERT_TRUE(IVFA::GetInstance(IVFA::None)->IsInitialized());
    for (const auto& [entry, count] : Calls::CallCounts())
        for (uint64_t call = 1; call <= count; ++call) {
            SCOPED_TRACE(testing::Message() << entry << " " << call);
            IVFA::Terminate();
            Calls::Fail(entry, {.call = call});
            const auto ivfa = IVFA::GetInstance(IVFA::None);
            ASSERT_TRUE(ivfa);
            EXPECT_EQ(ivfa->IsInitialized(), entry == "clGetDeviceInfo"); // formats at most
            IVFA::Terminate();
            EXPECT_TRUE(IVFA::GetInstance(IVFA::None)->IsInitialized());
        }
}

TEST(IVFATest, ChecksSystemAndDriver) {
    const struct {
        const char* name;
        const char* driver;
        const char* minimum;
        bool isNewEnough;
    } cases[]{
        {"old", "27.20.100.4403", nullptr, false},
        {"new enough", "27.20.100.4404", nullptr, true},
        {"a higher minimum", "27.20.100.4404", "4405", false},
        {"no minimum", "unknown", "0", true},
    };
    for (const auto& [name, driver, minimum, isNewEnough] : cases) {
        SCOPED_TRACE(name);
        std::optional<Setting> setting;
        if (minimum)
            setting.emplace("Vossel.minCLDriverVersion", minimum);
        const IVFAMachine machine({.openCLDriver = driver});
        EXPECT_EQ(IVFA::CheckMinimumDriverVersion(), isNewEnough);
        OpenCLSharing::SetDriverTexts({.driverVersion = "too late"});
        EXPECT_EQ(IVFA::CheckMinimumDriverVersion(), isNewEnough);
    }
}

TEST(IVFATest, AsksAnOldSystemAgain) {
    const IVFAMachine machine;
    const auto version = WinServices::GetSystemVersion();
    WinServices::SetSystemVersion(WinServices::SystemVersion{6, 3, 9600});
    EXPECT_FALSE(IVFA::CheckMinimumDriverVersion());
    WinServices::SetSystemVersion(std::nullopt);
    EXPECT_FALSE(IVFA::CheckMinimumDriverVersion());
    WinServices::SetSystemVersion(version);
    EXPECT_TRUE(IVFA::CheckMinimumDriverVersion());
}

TEST(IVFATest, MachineWithoutOpenCL) {
    const IVFAMachine machine;
    quoncore::utility::HideModule("OpenCL.dll");
    EXPECT_FALSE(IVFA::CheckMinimumDriverVersion());
    EXPECT_FALSE(IVFA::GetInstance(IVFA::None)->IsInitialized());
    cl_platform_id platform = nullptr;
    cl_device_id device = nullptr;
    EXPECT_FALSE(IVFA::GetIntelPlatformAndGPUDevice(platform, device));
}

TEST(IVFATest, SharesItsQueueWithCopies) {
    const IVFAMachine machine;
    const auto copy = std::make_shared<IVFA>(*IVFA::GetInstance(IVFA::None));
    IVFA::Terminate();
    EXPECT_TRUE(copy->IsInitialized());
    const Surface surface(copy, DXGI_FORMAT_NV12, 16, 16);
    std::vector<uint8_t> frame(16 * 24);
    EXPECT_TRUE(copy->CopyVideoFrameToSystemMemory_NV12toNV12(surface.Images(), frame.data(), 16,
                                                              16, 16, false, false));
    EXPECT_EQ(frame[17], surface.Sample(0, 1, 1));

    EXPECT_FALSE(copy->SetD3D11Sharing(false));
    EXPECT_TRUE(copy->m_clCreateFromD3D11Texture2DKHR);
    EXPECT_TRUE(copy->SetD3D11Sharing(true));
}

} // namespace
