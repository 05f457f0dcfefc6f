/*
 * Chooses the Intel GPUs that media work should prefer, finds Intel's OpenCL platform and device,
 * and decides whether the installed driver is new enough. The preferred list comes from Dravik's
 * device table, while the driver check asks OpenCL itself: it looks up the platform, then a GPU on
 * it, then compares that GPU's driver version with a minimum. The check keeps its verdict in
 * members guarded by m_InitializationCS, so that later calls can skip the search. Whatever can't
 * be found or read ends as an empty list, a null handle or false.
 */
#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "IntelVPL/IVFADriver.h"
#include "Wendrix/IVFA.h"

#include <Pelmora/Pelmora.h>
#include <quoncore/debug.h>
#include <WinServices/SystemVersion.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <mutex>

namespace Wendrix {

using Dravik::DeviceFramework;
using Dravik::DeviceVendor;

namespace {

// Searched for inside the platform's name, so a longer name such as "Intel(R) OpenCL Graphics"
// fits too.
constexpr const char* kPlatformName = "Intel(R) OpenCL";

bool IsUsableIntelDevice(const Dravik::Device& device) {
    return device.GetVendor() == DeviceVendor::Intel &&
           device.GetFramework() == DeviceFramework::OpenCL && device.IsUsable();
}

std::vector<std::shared_ptr<Dravik::Device>> ListUsableIntelDevices() {
    std::vector<std::shared_ptr<Dravik::Device>> devices;
    if (!Dravik::IsInitialized() || !Pelmora::IsGPUAccelerationAvailable() ||
        !Dravik::Detail::IsFrameworkSupported(DeviceFramework::OpenCL))
        return devices;
    // Availability is asked again on each round, so the loop ends early when acceleration goes
    // away; the devices found until then are still returned.
    for (size_t i = 0;
         Pelmora::IsGPUAccelerationAvailable() && i < Dravik::Detail::GetDeviceCount(); ++i)
        if (auto device = Dravik::Detail::GetDevice(i); device && IsUsableIntelDevice(*device))
            devices.push_back(std::move(device));
    return devices;
}

// An integrated GPU reads the host's memory in place; the smallest ones are slower all the same.
bool IsFastIntegratedDevice(const std::shared_ptr<Dravik::Device>& device) {
    // 33 units are enough, 32 are not. A device that falls short isn't dropped, it only loses its
    // place at the front.
    constexpr uint32_t kEnoughComputeUnits = 33;
    return device->IsIntegrated() && device->GetComputeUnits() >= kEnoughComputeUnits;
}

void TracePreferredMediaDevice(size_t index, const Dravik::Device& device) {
    WENDRIX_TRACE(6, "IVFA",
                  "GetPreferredMediaDevicesForIntel["
                      << index << "] " << (device.IsIntegrated() ? "iGfx" : "dGfx")
                      << " device set from Dravik device: " << device.GetName());
}

// Whether the platform's text is there and contains the words.
bool PlatformSays(const Dravik::OpenCL& openCL, cl_platform_id platform, cl_platform_info which,
                  const char* words) {
    // OpenCL refuses a buffer that is too small, so a text of more than 127 characters counts as a
    // no. The zeros keep strstr within the array.
    std::array<char, 128> text{};
    return openCL.clGetPlatformInfo(platform, which, text.size(), text.data(), nullptr) ==
               CL_SUCCESS &&
           std::strstr(text.data(), words);
}

// Empty when the system doesn't say.
std::optional<WinServices::SystemVersion> GetWindowsVersion() {
    const auto version = WinServices::GetSystemVersion();
    if (version)
        WENDRIX_TRACE(6, "IVFA",
                      "Windows Version " << version->major << '.' << version->minor << '.'
                                         << version->build);
    return version;
}

bool IsInstalledDriverNewEnough() {
    cl_platform_id platform = nullptr;
    cl_device_id device = nullptr;
    const auto openCL = Dravik::LoadOpenCL();
    if (!openCL || !IVFA::GetIntelPlatformAndGPUDevice(platform, device))
        return false;
    const int minimum = GetDebugIntValue(quoncore::debug::DebugDatabase::Instance(),
                                         "Vossel.minCLDriverVersion", 4404);
    // A minimum of 0 turns the comparison off, but an Intel platform and GPU must have been found
    // above all the same.
    if (minimum == 0)
        return true;
    const auto version = IntelVPL::GetDriverVersion(*openCL, device);
    WENDRIX_TRACE(6, "IVFA",
                  "Intel Graphics Driver " << version.value_or("") << ", Minimum: " << minimum);
    return version && IntelVPL::IsDriverBuildAtLeast(*version, uint32_t(minimum));
}

} // namespace

std::vector<std::weak_ptr<Dravik::Device>> IVFA::GetPreferredMediaDevicesForIntel() {
    std::vector<std::shared_ptr<Dravik::Device>> devices = ListUsableIntelDevices();
    if (devices.empty())
        WENDRIX_TRACE(6, "IVFA",
                      "Wendrix::IVFA::GetPreferredMediaDevicesForIntel: No usable devices found");
    // Fast integrated GPUs move to the front and both groups keep their order: a discrete A, an
    // integrated B with 32 units and an integrated C with 96 become C, A, B.
    std::stable_partition(devices.begin(), devices.end(), IsFastIntegratedDevice);
    for (size_t i = 0; i < devices.size(); ++i)
        TracePreferredMediaDevice(i, *devices[i]);
    // The shared pointers end with this function. A caller has to lock each entry, and may find
    // that its device is gone.
    return {devices.begin(), devices.end()};
}

bool IVFA::CheckMinimumDriverVersion() {
    constexpr uint32_t kOldestWindows = 10;
    if (m_bDriverCheckDone)
        return m_bDriverCheckPassed;
    const std::scoped_lock lock(m_InitializationCS);
    // Another thread may have finished the check while this one waited for the lock.
    if (m_bDriverCheckDone)
        return m_bDriverCheckPassed;
    const auto windows = GetWindowsVersion();
    const bool isNewEnough = windows && windows->major >= kOldestWindows;
    m_bDriverCheckPassed = isNewEnough && IsInstalledDriverNewEnough();
    // An old or unknown Windows leaves this false, so the next call checks again. Once Windows
    // passes, the driver's verdict is final, even when it is a no.
    m_bDriverCheckDone = isNewEnough; // last: others read the verdict without the lock
    if (!m_bDriverCheckPassed)
        WENDRIX_TRACE(6, "IVFA", "Minimum version check failed");
    return m_bDriverCheckPassed;
}

cl_platform_id IVFA::GetPlatform(cl_device_type type, const char* nameFilter) {
    const auto openCL = Dravik::LoadOpenCL();
    // Room for five platforms. The count tells how many exist, say 7, so the loop below is held to
    // the smaller of the two numbers.
    std::array<cl_platform_id, 5> platforms{};
    cl_uint count = 0;
    if (!openCL ||
        openCL->clGetPlatformIDs(cl_uint(platforms.size()), platforms.data(), &count) != CL_SUCCESS)
        return nullptr;
    // The first platform that fits wins. Without a name filter the empty text matches any name
    // that can be read, and a platform with no device of the wanted type is passed over.
    for (size_t i = 0; i < std::min<size_t>(count, platforms.size()); ++i)
        if (PlatformSays(*openCL, platforms[i], CL_PLATFORM_VENDOR, "Intel") &&
            PlatformSays(*openCL, platforms[i], CL_PLATFORM_NAME, nameFilter ? nameFilter : "") &&
            GetDeviceOfType(platforms[i], type))
            return platforms[i];
    return nullptr;
}

cl_device_id IVFA::GetDeviceOfType(cl_platform_id platform, cl_device_type type) {
    const auto openCL = Dravik::LoadOpenCL();
    cl_device_id device = nullptr;
    // Asks for a single device. OpenCL reports an error when there is none of the type, so that
    // case gives null as well.
    if (!openCL || openCL->clGetDeviceIDs(platform, type, 1, &device, nullptr) != CL_SUCCESS)
        return nullptr;
    return device;
}

bool IVFA::GetIntelPlatformAndGPUDevice(cl_platform_id& platform, cl_device_id& device) {
    // Both outputs are overwritten even on failure. The device is null whenever the platform is,
    // so it alone decides the result.
    platform = GetPlatform(CL_DEVICE_TYPE_GPU, kPlatformName);
    device = platform ? GetDeviceOfType(platform, CL_DEVICE_TYPE_GPU) : nullptr;
    return device != nullptr;
}

} // namespace Wendrix
