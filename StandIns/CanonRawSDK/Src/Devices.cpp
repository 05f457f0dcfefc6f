#include "Devices.h"

#include "Entry.h"

#include <Dravik/Device.h>

#include <mutex>

namespace CanonRawSDK {
namespace {

// A program may terminate the SDK while it ends: neither needs a destructor.
std::mutex gMutex;
InitializedDevice gDevice;

CrmStatus Initialize(const InitializedDevice& device) {
    const std::scoped_lock lock(gMutex);
    if (gDevice.kind != 0)
        return CRM_ERROR_INVALID_ARGUMENT; // once at a time
    gDevice = device;
    return CRM_OK;
}

// Calls the function with each of the machine's GPUs of the kind.
template<typename Function>
void ForEachGPU(uint32_t deviceKind, const Function& function) {
    const auto framework = deviceKind == CRM_DEVICE_CUDA ? Dravik::DeviceFramework::CUDA
                                                         : Dravik::DeviceFramework::OpenCL;
    const size_t count = Dravik::Detail::GetDeviceCount();
    for (size_t i = 0; i < count; ++i)
        if (const auto device = Dravik::Detail::GetDevice(i);
            device && device->GetFramework() == framework)
            function(*device);
}

bool IsGPUKind(uint32_t deviceKind) {
    return deviceKind == CRM_DEVICE_CUDA || deviceKind == CRM_DEVICE_OPENCL;
}

} // namespace

InitializedDevice CurrentDevice() {
    const std::scoped_lock lock(gMutex);
    return gDevice;
}

} // namespace CanonRawSDK

using namespace CanonRawSDK;

CrmStatus CrmInitializeSDK() {
    return Answer("CrmInitializeSDK", [] { return Initialize({.kind = CRM_DEVICE_CPU}); });
}

CrmStatus CrmInitializeSDKWithDevice(uint32_t initialization, const void* devices) {
    return Answer("CrmInitializeSDKWithDevice", [&]() -> CrmStatus {
        if (!devices)
            return CRM_ERROR_INVALID_ARGUMENT;
        if (initialization == CRM_INITIALIZE_CUDA) {
            const auto& cuda = *static_cast<const CrmCUDADevices*>(devices);
            if (cuda.count != 1 || !cuda.ordinals || !cuda.streams || !cuda.streams[0])
                return CRM_ERROR_NO_DEVICE;
            return Initialize({CRM_DEVICE_CUDA, cuda.streams[0]});
        }
        if (initialization == CRM_INITIALIZE_OPENCL) {
            const auto& openCL = *static_cast<const CrmOpenCLDevices*>(devices);
            if (openCL.count != 1 || !openCL.context || !openCL.devices || !openCL.devices[0] ||
                !openCL.queue)
                return CRM_ERROR_NO_DEVICE;
            return Initialize({.kind = CRM_DEVICE_OPENCL});
        }
        return CRM_ERROR_INVALID_ARGUMENT;
    });
}

CrmStatus CrmTerminateSDK() {
    return Answer("CrmTerminateSDK", [] {
        const std::scoped_lock lock(gMutex);
        gDevice = {};
        return CRM_OK;
    });
}

CrmStatus CrmGetGpuSystemInfoWithDevice(CrmGPUSystemInfo* info, uint32_t deviceKind) {
    return Answer("CrmGetGpuSystemInfoWithDevice", [&]() -> CrmStatus {
        if (!IsGPUKind(deviceKind))
            return CRM_ERROR_INVALID_ARGUMENT;
        info->gpuCount = 0;
        ForEachGPU(deviceKind, [&](const Dravik::Device&) { ++info->gpuCount; });
        return CRM_OK;
    });
}

CrmStatus CrmGetGpuInfoListWithDevice(CrmGPUInfo* infos, uint32_t deviceKind) {
    return Answer("CrmGetGpuInfoListWithDevice", [&]() -> CrmStatus {
        if (!IsGPUKind(deviceKind))
            return CRM_ERROR_INVALID_ARGUMENT;
        ForEachGPU(deviceKind,
                   [&](const Dravik::Device& device) { infos++->isUsable = device.IsUsable(); });
        return CRM_OK;
    });
}
