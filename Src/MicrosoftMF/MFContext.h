#pragma once

#include <COM/Ref.h>
#include <Direct3D11/D3D11.h>
#include <MediaFoundation/Platform.h>
#include <quoncore/modules.h>

namespace Wendrix::MFT {

// A Direct3D device of a decoder's own, and the manager through which transforms reach it.
class MFContext {
public:
    MFContext() : mIsValid(SUCCEEDED(CreateD3D11Device())) {}

    bool IsValid() const { return mIsValid; }
    IMFDXGIDeviceManager* GetDeviceManager() const { return mDeviceManager.Get(); }

private:
    HRESULT CreateD3D11Device();
    HRESULT CreateDevice();
    HRESULT CheckAdapter();
    HRESULT CreateDeviceManager();

    // First, so that the device never outlives its code.
    const quoncore::utility::ScModuleLoadUnload mDXGI{u"dxgi.dll"}, mDirect3D{u"d3d11.dll"};
    COM::Ref<ID3D11Device> mDevice;
    COM::Ref<ID3D11DeviceContext> mImmediateContext;
    COM::Ref<IMFDXGIDeviceManager> mDeviceManager;
    const bool mIsValid;
};

} // namespace Wendrix::MFT
