#include "CanonRaw/CanonSDKRuntime.h"

#include "Framework/Features.h"
#include "Framework/GPUDevices.h"
#include "Framework/Trace.h"
#include "Wendrix/GPURenderers.h"

#include <Dravik/Device.h>
#include <quonappsupport/feature.h>
#include <quoncore/neverdestroyed.h>

#include <vector>

namespace Wendrix {

using Dravik::DeviceFramework;
using quoncore::utility::Guid;

namespace {

bool InitializeOnCUDA(CanonSdkState& state) {
    const auto device = GetPrimaryDeviceForFramework(DeviceFramework::CUDA);
    if (!device)
        return false;
    state.cudaOrdinal = device->GetIndex();
    if (cudaSetDevice(state.cudaOrdinal) != cudaSuccess ||
        cudaStreamCreate(&state.cudaStream) != cudaSuccess ||
        cudaEventCreate(&state.cudaEvent) != cudaSuccess)
        return false;
    state.cudaDevices = {1, &state.cudaOrdinal, &state.cudaStream};
    return CrmInitializeSDKWithDevice(CRM_INITIALIZE_CUDA, &state.cudaDevices) == CRM_OK;
}

bool InitializeOnOpenCL(CanonSdkState& state) {
    const auto device = GetPrimaryDeviceForFramework(DeviceFramework::OpenCL);
    if (!device)
        return false;
    const Dravik::DeviceHandles& handles = device->GetHandles();
    state.openCLDevice = handles.openCLDevice;
    state.openCLContext = handles.openCLContext;
    state.openCLQueue = handles.openCLQueue;
    state.openCLDevices = {state.openCLContext.get(), &state.openCLDevice, 1,
                           state.openCLQueue.get()};
    return CrmInitializeSDKWithDevice(CRM_INITIALIZE_OPENCL, &state.openCLDevices) == CRM_OK;
}

CrmDeviceKind InitializeOnGPU(CanonSdkState& state) {
    if (!IsCanonGPURenderer(state.renderer))
        return CRM_DEVICE_CPU;
    if (state.renderer == kRenderer_CUDA)
        return InitializeOnCUDA(state) ? CRM_DEVICE_CUDA : CRM_DEVICE_CPU;
    return InitializeOnOpenCL(state) ? CRM_DEVICE_OPENCL : CRM_DEVICE_CPU;
}

void TerminateCanonSDK() {
    try {
        CrmTerminateSDK();
    } catch (...) { // the process ends
    }
}

// What the SDK expects is the positions of the usable devices, counted from 1 and joined bit by
// bit.
uint32_t MakeGPUMask(CrmDeviceKind mode) {
    CrmGPUSystemInfo system;
    if (CrmGetGpuSystemInfoWithDevice(&system, mode) != CRM_OK)
        return 0;
    std::vector<CrmGPUInfo> gpus(system.gpuCount);
    if (gpus.empty() || CrmGetGpuInfoListWithDevice(gpus.data(), mode) != CRM_OK)
        return 0;
    uint32_t mask = 0;
    for (uint32_t i = 0; i < gpus.size(); ++i)
        if (gpus[i].isUsable)
            mask |= i + 1;
    return mask;
}

} // namespace

bool IsCanonGPURenderer(const Guid& renderer) {
    return renderer == kRenderer_CUDA ||
           (renderer == kRenderer_OpenCL &&
            quonappsupport::feature::IsFeatureEnabled(kFeature_CanonRawOnOpenCL));
}

CanonSdkState::~CanonSdkState() {
    if (globalReference)
        CrmReleaseProcessRef(globalReference);
    if (isInitialized)
        TerminateCanonSDK();
    if (cudaStream)
        cudaStreamDestroy(cudaStream);
    if (cudaEvent)
        cudaEventDestroy(cudaEvent);
}

bool InitializeCanonSDK(CanonSdkState& state, const Guid& renderer) {
    state.renderer = renderer;
    state.mode = InitializeOnGPU(state);
    if (state.mode == CRM_DEVICE_CPU)
        state.hasSucceeded = CrmInitializeSDK() == CRM_OK;
    else {
        WENDRIX_TRACE(7, kCanonTraceCategory, "CanonRaw SDK initialized with GPU");
        state.hasSucceeded = true;
    }
    state.isInitialized = true;
    return state.hasSucceeded;
}

bool CreateProcessRefWithFallback(CrmDeviceKind& mode, CrmProcessRef& reference) {
    constexpr uint32_t kRole = 1, kVersion = 3;
    const uint32_t mask = mode == CRM_DEVICE_CPU ? 0 : MakeGPUMask(mode);
    if (CrmCreateProcessRef(&reference, CRM_FORMAT_CINEMA_RAW_LIGHT, mode, mask, kRole, kVersion) ==
        CRM_OK)
        return true;
    reference = nullptr;
    if (mode == CRM_DEVICE_CPU)
        return false;
    WENDRIX_TRACE(6, kCanonTraceCategory,
                  "Unable to CreateProcessRef with device, trying with software");
    mode = CRM_DEVICE_CPU; // such a reference can't debayer on the device
    if (CrmCreateProcessRef(&reference, CRM_FORMAT_CINEMA_RAW_LIGHT, CRM_DEVICE_CPU, 0, kRole,
                            kVersion) == CRM_OK)
        return true;
    reference = nullptr;
    return false;
}

CanonSDKRuntime& CanonSDKRuntime::Instance() {
    static quoncore::NeverDestroyed<CanonSDKRuntime> runtime;
    return *runtime;
}

bool CanonSDKRuntime::Begin(const Guid& renderer) {
    std::call_once(mBegun, [&] {
        mIsReady = InitializeCanonSDK(mState, renderer) && mPool.CreateProcessRefs() &&
                   CreateProcessRefWithFallback(mState.mode, mState.globalReference);
    });
    return mIsReady;
}

std::shared_ptr<Dravik::Device> CanonSDKRuntime::FindDebayerDevice() const {
    if (mState.mode == CRM_DEVICE_CPU || !IsCanonGPURenderer(mState.renderer))
        return nullptr;
    const bool isCUDA = mState.mode == CRM_DEVICE_CUDA;
    const auto device =
        GetPrimaryDeviceForFramework(isCUDA ? DeviceFramework::CUDA : DeviceFramework::OpenCL);
    // When the SDK's card has left, another one may be the first. Its memory is out of reach.
    const bool isSDKs =
        device && (isCUDA ? device->GetIndex() == mState.cudaOrdinal
                          : device->GetHandles().openCLContext == mState.openCLContext);
    return isSDKs ? device : nullptr;
}

} // namespace Wendrix
