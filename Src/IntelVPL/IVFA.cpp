#include "Wendrix/IVFA.h"

#include "Framework/DebugSwitches.h"
#include "Framework/Trace.h"
#include "IntelVPL/IVFADriver.h"

#include <quoncore/debug.h>
#include <quoncore/neverdestroyed.h>

#include <mutex>
#include <utility>

namespace Wendrix {

using namespace IntelVPL;

namespace {
quoncore::NeverDestroyed<std::shared_ptr<IVFA>> gInstance;
}
std::shared_ptr<IVFA>& IVFA::m_pInstance = *gInstance;
quoncore::threads::RecursiveMutex IVFA::m_InitializationCS;
quoncore::threads::RecursiveMutex IVFA::m_CS;
std::atomic<bool> IVFA::m_bDriverCheckDone{false};
std::atomic<bool> IVFA::m_bDriverCheckPassed{false};

std::shared_ptr<IVFA> IVFA::GetInstance(InitFlags flags) {
    const std::scoped_lock lock(m_InitializationCS);
    if (m_pInstance)
        return m_pInstance;
    const auto devices = GetPreferredMediaDevicesForIntel();
    if (devices.empty()) {
        WENDRIX_TRACE(6, "IVFA", "Wendrix::IVFA::GetInstance: No usable devices found!");
        return nullptr;
    }
    const std::shared_ptr<Dravik::Device> device = devices.front().lock();
    if (!device) {
        WENDRIX_TRACE(6, "IVFA",
                      "Wendrix::IVFA::GetInstance: No Intel device with shared D3D11 Context "
                      "found! (mediaDevices.size() = "
                          << devices.size() << ')');
        return nullptr;
    }
    m_pInstance.reset(new IVFA(device->GetHandles().d3d11Device.get(), device, flags));
    return m_pInstance;
}

void IVFA::Terminate() {
    std::shared_ptr<IVFA> last; // may be the last reference: destroyed after the lock is gone
    const std::scoped_lock lock(m_InitializationCS);
    last = std::move(m_pInstance);
    m_bDriverCheckDone = false;
}

IVFA::IVFA(ID3D11Device*, std::shared_ptr<Dravik::Device> device, InitFlags flags)
    : m_OpenCL(Dravik::LoadOpenCL()), m_pDevice(std::move(device)), m_Flags(flags),
      m_Platform(m_pDevice->GetHandles().openCLPlatform),
      m_DeviceID(m_pDevice->GetHandles().openCLDevice),
      m_Context(m_pDevice->GetHandles().openCLContext.get()) {
    m_bInitialized = Initialize();
    if (m_bInitialized)
        WENDRIX_TRACE(6, "IVFA", "IVFA initialized");
    else
        WENDRIX_TRACE(5, "IVFA", "IVFA initialization FAILED");
}

IVFA::IVFA(const IVFA& other) = default;

IVFA::~IVFA() = default;

bool IVFA::Initialize() {
    if (!m_OpenCL || !m_DeviceID || !m_Context)
        return false;
    CheckDriver();
    if (!HasEnoughMemory())
        return false;
    if (!m_pDevice->GetHandles().d3d11Device) {
        WENDRIX_TRACE(5, "IVFA", "IVFA did not get pD3D11Device from Dravik!");
        return false;
    }
    if (!m_pDevice->GetExtensions().contains("cl_intel_d3d11_nv12_media_sharing"))
        return false;
    if (!SetD3D11Sharing(true) || !CompileKernels())
        return false;
    cl_int error = CL_SUCCESS;
    m_Queue = Dravik::OwnOpenCLObject(
        m_OpenCL, m_OpenCL->clCreateCommandQueue(m_Context, m_DeviceID, 0, &error));
    return m_Queue && error == CL_SUCCESS;
}

// What the driver is new enough for.
void IVFA::CheckDriver() {
    const auto enabled = [](bool isEnabled) { return isEnabled ? "ENABLED" : "DISABLED"; };
    const auto device = GetDeviceVersion(*m_OpenCL, m_DeviceID);
    const auto driver = GetDriverVersion(*m_OpenCL, m_DeviceID);
    const auto isAtLeast = [&](std::string_view setting, uint32_t defaultBuild) {
        const auto build = uint32_t(ReadUnsignedSetting(setting, defaultBuild));
        return driver && IsDriverBuildAtLeast(*driver, build);
    };

    m_bSubgroups = IsDebugSwitchEnabled(quoncore::debug::DebugDatabase::Instance(),
                                        "IVFA.UseCLFrameCopy_subgroups", true) &&
                   m_pDevice->GetExtensions().contains("cl_intel_subgroups") &&
                   isAtLeast("IVFA.CLFrameCopy_subgroups_min_driver", 4512);
    WENDRIX_TRACE(6, "IVFA", "Intel subgroup support " << enabled(m_bSubgroups));

    m_bSupportsP010 = true;
    if (device && device->find("NEO") != std::string::npos) {
        m_bSupportsP010 = isAtLeast("IVFA.NEO_P010_min_driver", 6287);
        WENDRIX_TRACE(6, "IVFA",
                      "Intel NEO device: " << *device << ", version: " << driver.value_or("")
                                           << ", P010 support " << enabled(m_bSupportsP010));
    }

    m_bSupportsY210 = m_Flags & IceLake ? isAtLeast("IVFA.Y210_min_driver_ICL", 9894)
                                        : isAtLeast("IVFA.Y210_min_driver", 9126);
    WENDRIX_TRACE(6, "IVFA",
                  "Intel device: " << device.value_or("") << ", version: " << driver.value_or("")
                                   << ", Y210 support " << enabled(m_bSupportsY210));
}

bool IVFA::HasEnoughMemory() const {
    uint64_t required = ReadUnsignedSetting("IVFA.CLFrameCopy_min_memory", 5120, UINT64_MAX);
    if (!m_pDevice->IsIntegrated())
        required /= 2;
    const uint64_t present = m_pDevice->GetMemorySize() >> 20;
    WENDRIX_TRACE(6, "IVFA", "Device has " << present << " vs. required " << required << " MB");
    return present >= required;
}

bool IVFA::SetD3D11Sharing(bool enable) {
    m_bD3D11Sharing = false;
    if (!enable || !m_OpenCL)
        return false;
    const auto find = [this](const char* name, auto& entry) {
        entry = reinterpret_cast<std::remove_reference_t<decltype(entry)>>(
            m_OpenCL->clGetExtensionFunctionAddressForPlatform(m_Platform, name));
    };
    find("clGetDeviceIDsFromD3D11KHR", m_clGetDeviceIDsFromD3D11KHR);
    find("clCreateFromD3D11Texture2DKHR", m_clCreateFromD3D11Texture2DKHR);
    find("clEnqueueAcquireD3D11ObjectsKHR", m_clEnqueueAcquireD3D11ObjectsKHR);
    find("clEnqueueReleaseD3D11ObjectsKHR", m_clEnqueueReleaseD3D11ObjectsKHR);
    m_bD3D11Sharing = m_clGetDeviceIDsFromD3D11KHR && m_clCreateFromD3D11Texture2DKHR &&
                      m_clEnqueueAcquireD3D11ObjectsKHR && m_clEnqueueReleaseD3D11ObjectsKHR;
    return m_bD3D11Sharing;
}

bool IVFA::CompileKernels() {
    static constexpr std::array<const char*, kKernelCount> kNames{
        "CopyImageToBufferKernel",
        "CopyImageToBufferKernel_HalfRes_2x2",
        "CopyImageToP010BufferKernel",
        "CopyY210ImageToBufferKernel",
        "CopyY210ImageToBufferKernel_HalfRes",
        "CopyImageToP010Buffer_HalfRes_2x2",
        "CopyBiPlanarBufferToBiPlanarImage_8u",
        "CopyBiPlanarBufferToBiPlanarImage_16u",
        "IVFA_BM_ReadBufferKernel",
    };
    const Dravik::ScopedExclusiveAccess access(m_pDevice, "IntelVFA");
    for (size_t i = 0; i < kKernelCount; ++i) {
        m_Kernels[i] = Dravik::LoadKernel(m_pDevice, "IVFA_Kernels", kNames[i]);
        if (!m_Kernels[i] || !m_Kernels[i]->openCL)
            return false;
    }
    return true;
}

} // namespace Wendrix
