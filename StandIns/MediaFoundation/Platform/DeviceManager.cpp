#include "MediaFoundation/Platform.h"
#include "Starts.h"

#include <Calls/Calls.h>
#include <COM/Object.h>

#include <atomic>
#include <mutex>

namespace MediaFoundation {

namespace {

class DeviceManager final : public COM::Object<IMFDXGIDeviceManager> {
public:
    explicit DeviceManager(uint32_t token) : mToken(token) {}

    HRESULT ResetDevice(IUnknown* device, uint32_t token) override {
        if (const auto failure = Calls::Enter("IMFDXGIDeviceManager.ResetDevice", E_FAIL))
            return HRESULT(*failure);
        if (!device || token != mToken)
            return E_INVALIDARG;
        COM::Ref<IUnknown> former = COM::Ref<IUnknown>::Share(device);
        const std::scoped_lock lock(mMutex);
        std::swap(mDevice, former);
        return S_OK;
    }
    HRESULT GetDevice(const GUID& interfaceId, void** device) override {
        const std::scoped_lock lock(mMutex);
        return mDevice ? mDevice->QueryInterface(interfaceId, device) : kNoDevice;
    }

private:
    const Calls::Alive mAlive{"IMFDXGIDeviceManager"};
    const uint32_t mToken;
    std::mutex mMutex;
    COM::Ref<IUnknown> mDevice;
};

} // namespace

} // namespace MediaFoundation

using namespace MediaFoundation;

HRESULT MFCreateDXGIDeviceManager(uint32_t* token, IMFDXGIDeviceManager** manager) {
    static std::atomic<uint32_t> lastToken{1000};
    const HRESULT result = EnterStarted("MFCreateDXGIDeviceManager");
    if (SUCCEEDED(result)) {
        *token = ++lastToken;
        *manager = COM::Make<DeviceManager>(*token).Detach();
    }
    return result;
}
