#include "Wendrix/HWVendors.h"

#include "Framework/DebugSwitches.h"
#include "Hardware/BackendProperties.h"
#include "Hardware/HWDevices.h"

#include <Morlund/Backend.h>
#include <Morlund/Messages.h>
#include <Pelmora/Pelmora.h>
#include <quoncore/config.h>
#include <quoncore/debug.h>
#include <quoncore/neverdestroyed.h>
#include <quoncore/oscomponents.h>
#include <quoncore/string.h>

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <utility>

namespace Wendrix {

using Dravik::DeviceVendor;
using quoncore::debug::DebugDatabase;

namespace {

constexpr DeviceVendor kVendorsByPreference[] = {DeviceVendor::NVIDIA, DeviceVendor::AMD,
                                                 DeviceVendor::Intel, DeviceVendor::Qualcomm};

CodecVendor CodecVendorOf(DeviceVendor vendor) {
    switch (vendor) {
    case DeviceVendor::AMD:
        return CodecVendor::AMD;
    case DeviceVendor::Other:
        return CodecVendor::Reserved4;
    case DeviceVendor::NVIDIA:
        return CodecVendor::NVIDIA;
    case DeviceVendor::Intel:
        return CodecVendor::Intel;
    case DeviceVendor::Qualcomm:
        return CodecVendor::MediaFoundation;
    }
    return CodecVendor::Software;
}

struct DriverEvaluators {
    std::mutex mutex;
    std::unordered_map<CodecVendor, std::function<bool()>> byVendor;
};

DriverEvaluators& Evaluators() {
    static quoncore::NeverDestroyed<DriverEvaluators> evaluators;
    return *evaluators;
}

bool EvaluatorSaysAvailable(CodecVendor vendor) {
    DriverEvaluators& evaluators = Evaluators();
    const std::scoped_lock lock(evaluators.mutex);
    const auto found = evaluators.byVendor.find(vendor);
    return found != evaluators.byVendor.end() && found->second && found->second();
}

quoncore::classref::InterfaceRef<Morlund::IProperties> Properties() {
    return GetBackendProperties(Morlund::GetBackend());
}

bool ReadPreference(std::string_view key, bool defaultValue) {
    const auto properties = Properties();
    Morlund::SerializeableValue<bool> value(defaultValue);
    properties->Refresh();
    properties->ReadValue(key, value);
    return value.Get();
}

bool IsDecodeEnabled(std::string_view preference, bool defaultValue, DeviceVendor vendor) {
    return ReadPreference(preference, defaultValue) && IsHardwareDriverAvailable(vendor);
}

bool IsExportAllowed(std::string_view debugSwitch) {
    return Pelmora::IsGPUAccelerationAvailable() &&
           IsDebugSwitchEnabled(DebugDatabase::Instance(), debugSwitch, true);
}

// Both 10-bit decodes came with the same generation of devices.
bool HasNvidia10bitDecode() {
    constexpr double kFirstCapability = 10.0;
    const auto device = Hardware::FindFirstUsableDevice(DeviceVendor::NVIDIA);
    return device && device->GetComputeCapability() >= kFirstCapability;
}

} // namespace

std::shared_ptr<Dravik::Device> Hardware::FindFirstUsableDevice(DeviceVendor vendor) {
    if (!Pelmora::IsGPUAccelerationAvailable())
        return nullptr;
    for (size_t i = 0, count = Dravik::Detail::GetDeviceCount(); i < count; ++i) {
        const auto device = Dravik::Detail::GetDevice(i);
        if (device && device->IsUsable() && device->GetVendor() == vendor)
            return device;
    }
    return nullptr;
}

bool IsHardwareDriverAvailable(DeviceVendor vendor) {
    if (!Pelmora::IsGPUAccelerationAvailable() || !Dravik::IsInitialized())
        return false;
    if (IsDebugSwitchEnabled(DebugDatabase::Instance(), "Morvith.Simulate_Bad_HW_Driver_For_Export",
                             false))
        return false;
    return EvaluatorSaysAvailable(CodecVendorOf(vendor)) || Hardware::FindFirstUsableDevice(vendor);
}

bool IsAMDDriverAvailable() {
    return IsHardwareDriverAvailable(DeviceVendor::AMD);
}
bool IsIntelDriverAvailable() {
    return IsHardwareDriverAvailable(DeviceVendor::Intel);
}
bool IsNvidiaDriverAvailable() {
    return IsHardwareDriverAvailable(DeviceVendor::NVIDIA);
}
bool IsQualcommDriverAvailable() {
    return IsHardwareDriverAvailable(DeviceVendor::Qualcomm);
}

uint64_t GetNumberOfAvailableHWVendors() {
    return uint64_t(std::ranges::count_if(kVendorsByPreference, IsHardwareDriverAvailable));
}

void RegisterHWDriverEvaluator(CodecVendor vendor, std::function<bool()> evaluator) {
    DriverEvaluators& evaluators = Evaluators();
    const std::scoped_lock lock(evaluators.mutex);
    evaluators.byVendor.try_emplace(vendor, std::move(evaluator));
}

bool IsAMDHWDecodeEnabled() {
    return IsDecodeEnabled(Morlund::kPrefsEnableAMDDecode, Pelmora::IsGPUAccelerationAvailable(),
                           DeviceVendor::AMD);
}

bool IsIntelHWDecodeEnabled() {
    return IsDecodeEnabled(Morlund::kPrefsEnableIntelDecode, true, DeviceVendor::Intel);
}

bool IsNvidiaHWDecodeEnabled() {
    return IsDecodeEnabled(Morlund::kPrefsEnableNvidiaDecode, true, DeviceVendor::NVIDIA);
}

bool IsQualcommHWDecodeEnabled() {
    return IsDecodeEnabled(Morlund::kPrefsEnableQualcommDecode, true, DeviceVendor::Qualcomm);
}

bool IsAMDHWEncodeEnabled() {
    return IsExportAllowed("Pellock.Feature.Allow_AMD_HW_Export");
}
bool IsNvidiaHWEncodeEnabled() {
    return IsExportAllowed("Pellock.Feature.Allow_Nvidia_HW_Export");
}

bool IsHardwareEncodePrefEnabled() {
    const auto properties = Properties();
    if (properties->Exists(Morlund::kPrefsEnableHWAcceleratedEncode))
        return ReadPreference(Morlund::kPrefsEnableHWAcceleratedEncode, true);

    // Older hosts had one preference for decoding and encoding: its value moves on.
    const bool enabled = !properties->Exists(Morlund::kPrefsEnableh264Acceleration) ||
                         ReadPreference(Morlund::kPrefsEnableh264Acceleration, true);
    if (properties->IsReadOnly(Morlund::kPrefsEnableHWAcceleratedEncode))
        Morlund::BroadcastAsync(
            properties->GetChannelName(),
            quoncore::allocator::MakeShared<
                Morlund::MessageNameForOverrideReadOnlyPropertyWarningMessage>());
    else
        properties->WriteValue(Morlund::kPrefsEnableHWAcceleratedEncode,
                               Morlund::SerializeableValue<bool>(enabled), true);
    return enabled;
}

bool IsAMDHWIntegrated() {
    const auto device = Hardware::FindFirstUsableDevice(DeviceVendor::AMD);
    return device && device->IsIntegrated() && IsAMDDriverAvailable();
}

bool IsHEVC10BitEncodeAllowedOnAMDDriver() {
    using namespace quoncore::utility;
    constexpr OSComponentVersion kFirstAllowed{30, 0, 13025, 1000};
    const auto registry = OSComponentRegistry::Get(false);
    for (const auto& component : registry->GetComponents(OSComponentType::DisplayDriver))
        if (component && component->name.find("AMD") != std::string::npos)
            return component->version >= kFirstAllowed;
    return false;
}

bool IsNvidia10bit420DecodeSupported() {
    return IsNvidiaHWDecodeEnabled() && HasNvidia10bitDecode();
}

bool IsNvidia10bit422DecodeSupported() {
    return IsNvidia10bit420DecodeSupported();
}

bool AllowPrefsEnableh264Acceleration(std::string* tooltip) {
    if (!std::ranges::any_of(kVendorsByPreference, IsHardwareDriverAvailable))
        return false;
    if (tooltip)
        *tooltip = quoncore::string::UTF16ToUTF8(quoncore::config::Localizer::Get().GetString(
            "$$$/Wendrix/HardwareDecodeBaseToolTip=When hardware and minimum OS requirements are "
            "met, hardware acceleration is used for H.264/HEVC decoding"));
    return true;
}

bool AllowPrefsEnablehProResHardwareEncode() {
    return false;
}
bool IsSystemAppleSilicon() {
    return false;
}
bool IsSystemiMacPro() {
    return false;
}

} // namespace Wendrix
