#include "Wendrix/HWVendors.h"
#include "Wendrix/FeatureSwitches.h"

#include <Dravik/SoftwareDevice.h>
#include <Morlund/Backend.h>
#include <Morlund/Messages.h>
#include <Pelmora/Pelmora.h>
#include <quonappsupport/feature.h>
#include <quoncore/config.h>
#include <quoncore/debug.h>
#include <quoncore/oscomponents.h>

#include <gtest/gtest.h>

#include <future>

using namespace Wendrix;
using Dravik::DeviceVendor;
using quoncore::debug::DebugDatabase;

namespace {

constexpr char kSimulateBadDriver[] = "Morvith.Simulate_Bad_HW_Driver_For_Export";

std::shared_ptr<Dravik::SoftwareDevice> AddDevice(DeviceVendor vendor, bool integrated = false) {
    return Dravik::SoftwareDevice::Register({.vendor = vendor, .integrated = integrated});
}

auto Preferences() {
    return quoncore::classref::Query<Morlund::IProperties>(Morlund::GetBackend());
}

void Store(std::string_view key, bool value) {
    Preferences()->WriteValue(key, Morlund::SerializeableValue<bool>(value), true);
}

bool Stored(std::string_view key) {
    Morlund::SerializeableValue<bool> value;
    EXPECT_TRUE(Preferences()->ReadValue(key, value)) << key;
    return value.Get();
}

class HWVendors : public testing::Test {
protected:
    void SetUp() override { Morlund::SetBackend(Morlund::CreateBackend()); }
    void TearDown() override {
        Pelmora::ForceGPUAcceleration({});
        DebugDatabase::Instance().ClearEntry(kSimulateBadDriver);
    }
};

} // namespace

TEST_F(HWVendors, DriversNeedAccelerationAndAUsableDevice) {
    EXPECT_EQ(GetNumberOfAvailableHWVendors(), 0u);
    EXPECT_FALSE(IsAMDHWEncodeEnabled());

    const auto amd = AddDevice(DeviceVendor::AMD, true);
    const auto qualcomm = AddDevice(DeviceVendor::Qualcomm);
    EXPECT_TRUE(IsAMDDriverAvailable());
    EXPECT_TRUE(IsQualcommDriverAvailable());
    EXPECT_FALSE(IsNvidiaDriverAvailable());
    EXPECT_EQ(GetNumberOfAvailableHWVendors(), 2u);
    EXPECT_TRUE(IsAMDHWIntegrated());
    EXPECT_TRUE(IsAMDHWEncodeEnabled());
    std::string tooltip;
    EXPECT_TRUE(AllowPrefsEnableh264Acceleration(&tooltip));
    EXPECT_EQ(tooltip.substr(0, 30), "When hardware and minimum OS r");

    amd->SetUsable(false);
    EXPECT_FALSE(IsAMDDriverAvailable());
    amd->SetUsable(true);
    DebugDatabase::Instance().SetEntry(kSimulateBadDriver, "true");
    EXPECT_EQ(GetNumberOfAvailableHWVendors(), 0u);
    EXPECT_FALSE(AllowPrefsEnableh264Acceleration(nullptr));
    DebugDatabase::Instance().ClearEntry(kSimulateBadDriver);
    Pelmora::ForceGPUAcceleration(false);
    EXPECT_FALSE(IsAMDDriverAvailable());
    EXPECT_FALSE(IsAMDHWEncodeEnabled());
    amd->Unregister();
    qualcomm->Unregister();
}

TEST_F(HWVendors, AnEvaluatorCanVouchForADriver) {
    static bool answer = true; // the evaluator stays for the tests that follow in this process
    RegisterHWDriverEvaluator(CodecVendor::Intel, [] { return answer; });
    RegisterHWDriverEvaluator(CodecVendor::Intel, [] { return false; }); // too late
    EXPECT_FALSE(IsIntelDriverAvailable());                              // no acceleration
    Pelmora::ForceGPUAcceleration(true);
    EXPECT_FALSE(IsIntelDriverAvailable()); // the GPU library knows no devices yet
    Pelmora::ForceGPUAcceleration({});

    const auto other = AddDevice(DeviceVendor::AMD);
    EXPECT_TRUE(IsIntelDriverAvailable());
    answer = false;
    EXPECT_FALSE(IsIntelDriverAvailable());
    const auto intel = AddDevice(DeviceVendor::Intel);
    EXPECT_TRUE(IsIntelDriverAvailable()); // a refusal leaves the answer to the devices
    intel->Unregister();
    other->Unregister();
}

TEST_F(HWVendors, DecodePreferencesGateTheDriver) {
    struct {
        DeviceVendor vendor;
        std::string_view key;
        bool (*isEnabled)();
    } const cases[] = {
        {DeviceVendor::AMD, Morlund::kPrefsEnableAMDDecode, IsAMDHWDecodeEnabled},
        {DeviceVendor::Intel, Morlund::kPrefsEnableIntelDecode, IsIntelHWDecodeEnabled},
        {DeviceVendor::NVIDIA, Morlund::kPrefsEnableNvidiaDecode, IsNvidiaHWDecodeEnabled},
        {DeviceVendor::Qualcomm, Morlund::kPrefsEnableQualcommDecode, IsQualcommHWDecodeEnabled},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.key);
        EXPECT_FALSE(c.isEnabled());
        const auto device = AddDevice(c.vendor);
        EXPECT_TRUE(c.isEnabled());
        Store(c.key, false);
        EXPECT_FALSE(c.isEnabled());
        Store(c.key, true);
        EXPECT_TRUE(c.isEnabled());
        device->Unregister();
    }
    Morlund::SetBackend({});
    EXPECT_THROW(IsNvidiaHWDecodeEnabled(), quoncore::config::NullPtrException);
}

// Cards come and go while the process lives.
TEST_F(HWVendors, TenBitDecodingFollowsTheCard) {
    EXPECT_FALSE(IsNvidia10bit420DecodeSupported());
    for (const double capability : {12.0, 8.9, 10.0}) {
        const auto device = Dravik::SoftwareDevice::Register(
            {.vendor = DeviceVendor::NVIDIA, .computeCapability = capability});
        EXPECT_EQ(IsNvidia10bit420DecodeSupported(), capability >= 10) << capability;
        EXPECT_EQ(IsNvidia10bit422DecodeSupported(), capability >= 10) << capability;
        device->Unregister();
    }
}

TEST_F(HWVendors, EncodePreferenceTakesOverTheOlderOne) {
    using namespace Morlund;
    EXPECT_TRUE(IsHardwareEncodePrefEnabled()); // neither
    EXPECT_TRUE(Stored(kPrefsEnableHWAcceleratedEncode));

    SetBackend(CreateBackend());
    Store(kPrefsEnableh264Acceleration, false); // the older one alone
    EXPECT_FALSE(IsHardwareEncodePrefEnabled());
    EXPECT_FALSE(Stored(kPrefsEnableHWAcceleratedEncode));

    Store(kPrefsEnableh264Acceleration, true); // both
    EXPECT_FALSE(IsHardwareEncodePrefEnabled());
}

TEST_F(HWVendors, ReadOnlyEncodePreferenceIsLeftAloneWithAWarning) {
    using namespace Morlund;
    using Warning = MessageNameForOverrideReadOnlyPropertyWarningMessage;
    Preferences()->SetReadOnly(kPrefsEnableHWAcceleratedEncode, true);
    Store(kPrefsEnableh264Acceleration, false);

    std::promise<uint64_t> heard;
    const Listener listener(Preferences()->GetChannelName(), [&](const Message& message) {
        heard.set_value(message.GetIdentifier());
    });
    EXPECT_FALSE(IsHardwareEncodePrefEnabled());
    auto future = heard.get_future();
    ASSERT_EQ(future.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    EXPECT_EQ(future.get(), Warning::Identifier());
    EXPECT_FALSE(Preferences()->Exists(kPrefsEnableHWAcceleratedEncode));
}

TEST_F(HWVendors, AMDDriverVersionAllows10BitHEVC) {
    using namespace quoncore::utility;
    struct {
        const char* name;
        OSComponentVersion version;
        bool allowed;
    } const cases[] = {{"AMD Radeon", {30, 0, 13025, 1000}, true},
                       {"AMD Radeon", {30, 0, 13025, 999}, false},
                       {"amd radeon", {31, 0, 0, 0}, false}};
    for (const auto& c : cases) {
        const auto registry = std::make_shared<OSComponentRegistry>();
        registry->Add(OSComponentType::DisplayDriver, nullptr);
        registry->Add(OSComponentType::DisplayDriver,
                      std::make_shared<OSComponent>(OSComponent{c.name, c.version}));
        OSComponentRegistry::Set(registry);
        EXPECT_EQ(IsHEVC10BitEncodeAllowedOnAMDDriver(), c.allowed) << c.name;
    }
    OSComponentRegistry::Set(std::make_shared<OSComponentRegistry>());
    EXPECT_FALSE(IsHEVC10BitEncodeAllowedOnAMDDriver());
}

TEST_F(HWVendors, FeatureSwitchesAskTheHostEveryTime) {
    using quonappsupport::feature::SetFeatureEnabled;
    struct {
        const char* key;
        bool (*isEnabled)();
    } const cases[] = {
        {"HEVCSupportInSarnowKey", EnableHEVCInSarnow},
        {"IFrameOnlyScrubbingFeatureKey", EnableIFrameOnlyScrubbing},
        {"IncreaseAMDDecoderInstanceLimit", IncreaseAMDDecoderInstanceLimit},
        {"Enable420ChromaInMXFForNvidia", IsMXF420ImportEnabledForNvidia},
        {"ProResRawPluginSdk", IsProResRawPluginSdkEnabled},
        {"SoftwareEncodeImprovementFeatureKey", ShouldUseBiplanarForSWEncoding},
    };
    for (const auto& c : cases) {
        EXPECT_FALSE(c.isEnabled()) << c.key;
        SetFeatureEnabled(c.key, true);
        EXPECT_TRUE(c.isEnabled()) << c.key;
        SetFeatureEnabled(c.key, false);
    }
    EXPECT_TRUE(EnableMkv());
    EXPECT_FALSE(EnableHEVCInlineMuxingOnMac());
    EXPECT_EQ(quonappsupport::feature::ListFeatures().size(), 9u);
}
