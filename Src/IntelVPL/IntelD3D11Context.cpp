/*
 * Holds the Direct3D 11 device that a session and its surfaces share. The constructor makes the
 * device from the loaded Direct3D functions and records in m_bValid whether that worked;
 * afterwards the object hands out the device's handle, resets it, or builds frame allocators on
 * it.
 */
#include "Wendrix/IntelD3D11Context.h"

#include "Framework/Trace.h"
#include "IntelVPL/D3D11FrameAllocator.h"
#include "IntelVPL/HardwareDevice.h"
#include "IntelVPL/ReturnOnError.h"

#include <utility>

using namespace Wendrix;

IntelD3D11Context::IntelD3D11Context(std::shared_ptr<D3DFunctionLoader> functions)
    : m_pD3DFuncs(functions ? std::move(functions) : std::make_shared<D3DFunctionLoader>()) {
    // Without the functions no device is made, and m_pHWDevice stays null; the methods below test
    // for that.
    if (!m_pD3DFuncs->Valid())
        return;
    m_MemType = D3D11_MEMORY;
    m_bValid = CreateHWDevice() == MFX_ERR_NONE;
}

IntelD3D11Context::~IntelD3D11Context() {
    WENDRIX_TRACE(7, "VPLDecoderBase", "IntelD3D11Context destroyed");
}

mfxStatus IntelD3D11Context::CreateHWDevice() {
    m_pHWDevice = std::make_shared<CD3D11Device>(m_pD3DFuncs);
    const mfxStatus status = ReturnOnError(m_pHWDevice->Init(nullptr, 0, 0));
    // Positive statuses are warnings. They are folded into MFX_ERR_NONE because the constructor
    // compares with exactly that.
    return status < MFX_ERR_NONE ? status : MFX_ERR_NONE;
}

mfxStatus IntelD3D11Context::GetDeviceHandleAndType(mfxHandleType& type, mfxHDL& handle) {
    const mfxHandleType wanted =
        UsingD3D11() ? MFX_HANDLE_D3D11_DEVICE : MFX_HANDLE_D3D9_DEVICE_MANAGER;
    mfxHDL found = nullptr;
    const mfxStatus status = ReturnOnError(m_pHWDevice ? m_pHWDevice->GetHandle(wanted, &found)
                                                       : MFX_ERR_NOT_INITIALIZED);
    // The outputs are written only on success or a warning, so the caller's values survive a
    // failure.
    if (status >= MFX_ERR_NONE) {
        type = wanted;
        handle = found;
    }
    return status;
}

ID3D11Device* IntelD3D11Context::GetD3D11Device() const {
    mfxHDL handle = nullptr;
    if (m_pHWDevice)
        m_pHWDevice->GetHandle(MFX_HANDLE_D3D11_DEVICE, &handle);
    return static_cast<ID3D11Device*>(handle);
}

mfxStatus IntelD3D11Context::ResetDevice() {
    // Without a device there is nothing to reset, which counts as success.
    return m_pHWDevice ? m_pHWDevice->Reset() : MFX_ERR_NONE;
}

std::shared_ptr<MFXFrameAllocator>
IntelD3D11Context::CreateAllocator(bool skipStagingBuffers) const {
    D3D11AllocatorParams parameters;
    parameters.device = GetD3D11Device();
    parameters.skipStagingBuffers = skipStagingBuffers;
    parameters.miscFlags = D3D11_RESOURCE_MISC_SHARED; // OpenCL and the host read the surfaces too
    auto allocator = std::make_shared<D3D11FrameAllocator>();
    // Stricter than the device's creation: even a warning from Init gives null here.
    return allocator->Init(&parameters) == MFX_ERR_NONE ? allocator : nullptr;
}
