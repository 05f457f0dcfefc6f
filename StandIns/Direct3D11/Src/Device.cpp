#include "Adapters.h"
#include "ImmediateContext.h"

#include <algorithm>
#include <span>
#include <utility>

namespace Direct3D {

namespace {

class Device final : public COM::Object<ID3D11Device, ID3D11VideoDevice, IDXGIDevice1> {
public:
    explicit Device(Adapter adapter) : mAdapter(std::move(adapter)) {}

    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (const auto failure = Calls::Enter("ID3D11Device.QueryInterface", E_NOINTERFACE))
            return HRESULT(*failure);
        if (id == ID3D10Multithread::kId)
            return mContext.Object::QueryInterface(id, object);
        return Object::QueryInterface(id, object);
    }

    HRESULT CreateTexture2D(const D3D11_TEXTURE2D_DESC* description,
                            const D3D11_SUBRESOURCE_DATA* data,
                            ID3D11Texture2D** texture) override {
        if (const auto failure = Calls::Enter("ID3D11Device.CreateTexture2D", E_OUTOFMEMORY))
            return HRESULT(*failure);
        return Create<Texture>(description, data, texture);
    }

    HRESULT CreateBuffer(const D3D11_BUFFER_DESC* description, const D3D11_SUBRESOURCE_DATA* data,
                         ID3D11Buffer** buffer) override {
        if (const auto failure = Calls::Enter("ID3D11Device.CreateBuffer", E_OUTOFMEMORY))
            return HRESULT(*failure);
        return Create<Buffer>(description, data, buffer);
    }

    void GetImmediateContext(ID3D11DeviceContext** context) override {
        *context = COM::Ref<ID3D11DeviceContext>::Share(&mContext).Detach();
    }

    HRESULT GetAdapter(IDXGIAdapter** adapter) override {
        if (const auto failure = Calls::Enter("IDXGIDevice.GetAdapter", E_FAIL))
            return HRESULT(*failure);
        if (!adapter)
            return E_INVALIDARG;
        *adapter = MakeAdapter(mAdapter).Detach();
        return S_OK;
    }

private:
    // Without a place for the resource the call only checks the description.
    template<class Resource, class Description, class Interface>
    HRESULT Create(const Description* description, const D3D11_SUBRESOURCE_DATA* data,
                   Interface** output) {
        if (output)
            *output = nullptr;
        if (!description)
            return E_INVALIDARG;
        if (const HRESULT result = Resource::Check(*description); FAILED(result))
            return result;
        if (!output)
            return S_FALSE;
        auto resource = COM::Make<Resource>(this, *description);
        if (!resource->HasMemory())
            return E_OUTOFMEMORY;
        for (uint32_t i = 0; data && i < resource->PictureCount(); ++i) {
            const Picture picture = resource->GetPicture(i);
            const auto* bytes = static_cast<const std::byte*>(data[i].pSysMem);
            CopyPixels(picture, 0, 0,
                       {picture.layout, const_cast<std::byte*>(bytes), data[i].SysMemPitch},
                       {0, 0, picture.layout.width, picture.layout.height});
        }
        *output = resource.Detach();
        return S_OK;
    }

    const Adapter mAdapter;
    ImmediateContext mContext{*this};
    const Calls::Alive mAlive{"Direct3D 11 device"};
};

// The first level of the caller's list that this device has: all of them.
std::optional<D3D_FEATURE_LEVEL> ChooseLevel(std::span<const D3D_FEATURE_LEVEL> levels) {
    if (levels.empty())
        return D3D_FEATURE_LEVEL_11_0;
    const auto found = std::ranges::find_if(levels, [](D3D_FEATURE_LEVEL level) {
        return level >= D3D_FEATURE_LEVEL_10_0 && level <= D3D_FEATURE_LEVEL_11_1;
    });
    return found != levels.end() ? std::optional(*found) : std::nullopt;
}

HRESULT D3D11CreateDevice(IDXGIAdapter* adapter, D3D_DRIVER_TYPE driverType, void* softwareModule,
                          uint32_t, const D3D_FEATURE_LEVEL* levels, uint32_t levelCount,
                          uint32_t sdkVersion, ID3D11Device** device, D3D_FEATURE_LEVEL* level,
                          ID3D11DeviceContext** immediateContext) {
    if (device)
        *device = nullptr;
    if (immediateContext)
        *immediateContext = nullptr;
    if (const auto failure = Calls::Enter("D3D11CreateDevice", E_FAIL))
        return HRESULT(*failure);

    const auto wantedType = adapter ? D3D_DRIVER_TYPE_UNKNOWN : D3D_DRIVER_TYPE_HARDWARE;
    const auto chosenLevel = ChooseLevel({levels, levels ? levelCount : 0});
    if (driverType != wantedType || softwareModule || sdkVersion != D3D11_SDK_VERSION ||
        !chosenLevel)
        return E_INVALIDARG;
    const std::optional<Adapter> values = adapter ? GetValues(adapter) : FindAdapter(0);
    if (!values)
        return DXGI_ERROR_UNSUPPORTED;

    const COM::Ref<ID3D11Device> created = COM::Make<Device>(*values);
    if (level)
        *level = *chosenLevel;
    if (immediateContext)
        created->GetImmediateContext(immediateContext);
    if (device)
        *device = COM::Ref(created).Detach();
    return device || immediateContext ? S_OK : S_FALSE;
}

} // namespace

COM::Ref<ID3D11Device> CreateDevice() {
    const std::optional<Adapter> adapter = FindAdapter(0);
    return adapter ? COM::Make<Device>(*adapter) : COM::Ref<Device>();
}

quoncore::utility::ModuleEntries D3D11Entries() {
    return {{"D3D11CreateDevice", reinterpret_cast<void*>(&D3D11CreateDevice)}};
}

} // namespace Direct3D
