/*
 * Creates the Direct3D 11 device on which transforms decode, and a DXGI device manager that shares
 * it with them. CreateD3D11Device runs three steps in order, since the second and third use the
 * device from the first, and stops at the first failure. The DXGI factory and device entry points
 * are looked up in the loaded modules at run time, so a missing one becomes an error code.
 */
#include "MicrosoftMF/MFContext.h"

#include "MicrosoftMF/CheckResult.h"

namespace Wendrix::MFT {

namespace {

using quoncore::utility::FindEntry;
using quoncore::utility::ScModuleLoadUnload;

// On such machines its decoders need the vendor's own adapter. Empty: the default one will do.
COM::Ref<IDXGIAdapter1> FindQualcommAdapter(IDXGIFactory1& factory) {
    constexpr uint32_t kQualcomm = 0x51434F4D;
    COM::Ref<IDXGIAdapter1> adapter;
    // EnumAdapters1 fails once the index is past the last adapter, which ends the loop.
    for (uint32_t i = 0; SUCCEEDED(factory.EnumAdapters1(i, adapter.Receive())); ++i) {
        DXGI_ADAPTER_DESC1 description{};
        if (FAILED(adapter->GetDesc1(&description)) || description.VendorId != kQualcomm)
            continue;
        WENDRIX_TRACE(10, kTransformTrace, "Found Qualcomm adapter");
        return adapter;
    }
    return {};
}

HRESULT CreateFactory(const ScModuleLoadUnload& module, COM::Ref<IDXGIFactory1>& factory) {
    PFN_CREATE_DXGI_FACTORY1 create;
    void* created = nullptr;
    // If the entry is missing, created stays null and the factory ends up empty, next to
    // E_NOTIMPL.
    const HRESULT result = FindEntry(module.GetModuleRef(), "CreateDXGIFactory1", create)
                               ? create(IDXGIFactory1::kId, &created)
                               : E_NOTIMPL;
    factory = COM::Ref<IDXGIFactory1>::Adopt(static_cast<IDXGIFactory1*>(created));
    return result;
}

// The decoder's thread and the one that reads pictures use the context side by side.
void ProtectFromThreads(const COM::Ref<ID3D11DeviceContext>& context) {
    if (const COM::Ref<ID3D10Multithread> multithread = context.Query<ID3D10Multithread>()) {
        multithread->SetMultithreadProtected(true);
        WENDRIX_TRACE(10, kTransformTrace, "Multithreading enabled for D3D11 context");
    } else {
        WENDRIX_TRACE(10, kTransformTrace, "Multithreading not supported on this context");
    }
}

} // namespace

HRESULT MFContext::CreateD3D11Device() {
    for (const auto step :
         {&MFContext::CreateDevice, &MFContext::CheckAdapter, &MFContext::CreateDeviceManager})
        if (const HRESULT result = (this->*step)(); !CheckResult(result))
            return result;
    WENDRIX_TRACE(10, kTransformTrace, "D3D11 device created successfully");
    return S_OK;
}

HRESULT MFContext::CreateDevice() {
    constexpr D3D_FEATURE_LEVEL kLevels[] = {D3D_FEATURE_LEVEL_11_1, D3D_FEATURE_LEVEL_11_0,
                                             D3D_FEATURE_LEVEL_10_1, D3D_FEATURE_LEVEL_10_0};
    COM::Ref<IDXGIFactory1> factory;
    if (const HRESULT result = CreateFactory(mDXGI, factory); FAILED(result))
        return result;
    PFN_D3D11_CREATE_DEVICE create;
    if (!FindEntry(mDirect3D.GetModuleRef(), "D3D11CreateDevice", create))
        return E_NOTIMPL;
    const COM::Ref<IDXGIAdapter1> adapter = FindQualcommAdapter(*factory);
    // Direct3D demands the unknown driver type with an explicit adapter and refuses the hardware
    // type there; with a null adapter the hardware type selects the default one. The levels are
    // tried in the order of the list, highest first.
    return create(adapter.Get(), adapter ? D3D_DRIVER_TYPE_UNKNOWN : D3D_DRIVER_TYPE_HARDWARE,
                  nullptr, 0, kLevels, uint32_t(std::size(kLevels)), D3D11_SDK_VERSION,
                  mDevice.Receive(), nullptr, mImmediateContext.Receive());
}

HRESULT MFContext::CheckAdapter() {
    const COM::Ref<IDXGIDevice> onAdapter = mDevice.Query<IDXGIDevice>();
    COM::Ref<IDXGIAdapter> adapter;
    // The adapter itself is dropped; what matters is whether the device can name one.
    return onAdapter ? onAdapter->GetAdapter(adapter.Receive()) : E_NOINTERFACE;
}

HRESULT MFContext::CreateDeviceManager() {
    // Done before the manager gets the device, because from then on transforms can reach it from
    // other threads.
    ProtectFromThreads(mImmediateContext);
    uint32_t token = 0;
    const HRESULT result = MFCreateDXGIDeviceManager(&token, mDeviceManager.Receive());
    // The manager accepts the device only with the token it issued at creation.
    return SUCCEEDED(result) ? mDeviceManager->ResetDevice(mDevice.Get(), token) : result;
}

} // namespace Wendrix::MFT
