/*
 * Gives the encoding session the D3D11 device that the host already uses, instead of creating one.
 * Init looks for the device, checks that it can do video, and turns on the protection of its
 * context. GetHandle then passes the device on, so Init must have succeeded before.
 */
#include "IntelVPL/HardwareDevice.h"

#include "Framework/Trace.h"
#include "Wendrix/IVFA.h"

#include <Dravik/Device.h>
#include <Dravik/ScopedD3D11DeviceContextAccess.h>
#include <Pelmora/Pelmora.h>

namespace Wendrix {

namespace {

bool HasHostGPU() {
    return Pelmora::IsGPUAccelerationAvailable() && Dravik::IsInitialized() &&
           Dravik::Detail::IsFrameworkSupported(Dravik::DeviceFramework::OpenCL);
}

// Looks only at the first preferred device. The result is empty if there is none, if it has gone
// in the meantime, or if its D3D11 device is missing or may not be used.
COM::Ref<ID3D11Device> FindHostDevice() {
    const auto devices = IVFA::GetPreferredMediaDevicesForIntel();
    if (const auto gpu = devices.empty() ? nullptr : devices.front().lock()) {
        WENDRIX_TRACE(6, "IVFA", "D3D11 device set from Dravik device: " << gpu->GetName());
        const Dravik::DeviceHandles& handles = gpu->GetHandles();
        if (handles.d3d11Device && handles.mayUseD3D11Device)
            return COM::Ref<ID3D11Device>::Share(handles.d3d11Device.get());
    }
    WENDRIX_TRACE(5, "IVFA", "Error: D3D11 device and context not found from Dravik!");
    return {};
}

COM::Ref<ID3D11VideoContext> FindVideoContext(const COM::Ref<ID3D11Device>& device) {
    const Dravik::ScopedD3D11DeviceContextAccess access(device.Get());
    return COM::Ref<ID3D11DeviceContext>::Share(access.GetContext()).Query<ID3D11VideoContext>();
}

} // namespace

mfxStatus CD3D11Device::Init(void*, uint16_t, uint32_t) {
    if (!mFunctions || !mFunctions->Valid())
        return MFX_ERR_INVALID_HANDLE;
    const COM::Ref<ID3D11Device> device = HasHostGPU() ? FindHostDevice() : nullptr;
    // Without a host GPU or a usable device the reference is empty, and Init has to end here,
    // before the context is asked for.
    if (!device.Query<IDXGIDevice1>() || !device.Query<ID3D11VideoDevice>())
        return MFX_ERR_NULL_PTR;
    const COM::Ref<ID3D11VideoContext> context = FindVideoContext(device);
    if (!context)
        return MFX_ERR_NULL_PTR;
    // The runtime's threads and the codecs' use the context side by side.
    const auto multithread = context.Query<ID3D10Multithread>();
    if (!multithread)
        return MFX_ERR_DEVICE_FAILED;
    multithread->SetMultithreadProtected(true);
    // Stored only when every check has passed, so a failed Init leaves the member as it was.
    mDevice = device;
    return MFX_ERR_NONE;
}

mfxStatus CD3D11Device::GetHandle(mfxHandleType type, mfxHDL* handle) {
    // The type is checked before the device, so another type gets MFX_ERR_UNSUPPORTED even before
    // Init. On both errors `*handle` stays untouched.
    if (type != MFX_HANDLE_D3D11_DEVICE)
        return MFX_ERR_UNSUPPORTED;
    if (!mDevice)
        return MFX_ERR_NOT_INITIALIZED;
    *handle = mDevice.Get();
    return MFX_ERR_NONE;
}

} // namespace Wendrix
