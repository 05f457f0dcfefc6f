#include "Adapters.h"

#include <Calls/Calls.h>
#include <COM/Object.h>
#include <quoncore/neverdestroyed.h>

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

namespace Direct3D {

namespace {

struct Adapters {
    std::mutex lock;
    std::vector<Adapter> values = {Adapter{}};
};

Adapters& GetAdapters() {
    static quoncore::NeverDestroyed<Adapters> adapters;
    return *adapters;
}

class AdapterObject final : public COM::Object<IDXGIAdapter1> {
public:
    explicit AdapterObject(Adapter values) : mValues(std::move(values)) {}

    HRESULT GetDesc1(DXGI_ADAPTER_DESC1* description) override {
        if (const auto failure = Calls::Enter("IDXGIAdapter1.GetDesc1", E_FAIL))
            return HRESULT(*failure);
        if (!description)
            return E_INVALIDARG;
        *description = {.VendorId = mValues.vendorId, .DedicatedVideoMemory = mValues.memorySize};
        std::copy_n(mValues.name.data(),
                    std::min(mValues.name.size(), std::size(description->Description) - 1),
                    description->Description);
        return S_OK;
    }

    const Adapter& GetValues() const { return mValues; }

private:
    const Adapter mValues;
    const Calls::Alive mAlive{"DXGI adapter"};
};

class Factory final : public COM::Object<IDXGIFactory1> {
public:
    HRESULT EnumAdapters1(uint32_t index, IDXGIAdapter1** adapter) override {
        if (const auto failure = Calls::Enter("IDXGIFactory1.EnumAdapters1", E_FAIL))
            return HRESULT(*failure);
        if (!adapter)
            return DXGI_ERROR_INVALID_CALL;
        *adapter = nullptr;
        const std::optional<Adapter> values = FindAdapter(index);
        if (!values)
            return DXGI_ERROR_NOT_FOUND;
        *adapter = MakeAdapter(*values).Detach();
        return S_OK;
    }

private:
    const Calls::Alive mAlive{"DXGI factory"};
};

HRESULT CreateDXGIFactory1(const GUID& id, void** factory) {
    if (const auto failure = Calls::Enter("CreateDXGIFactory1", E_FAIL))
        return HRESULT(*failure);
    return COM::Make<Factory>()->QueryInterface(id, factory);
}

} // namespace

void SetAdapters(std::vector<Adapter> values) {
    Adapters& adapters = GetAdapters();
    const std::lock_guard guard(adapters.lock);
    adapters.values = std::move(values);
}

std::optional<Adapter> FindAdapter(size_t index) {
    Adapters& adapters = GetAdapters();
    const std::lock_guard guard(adapters.lock);
    if (index >= adapters.values.size())
        return std::nullopt;
    return adapters.values[index];
}

COM::Ref<IDXGIAdapter1> MakeAdapter(const Adapter& values) {
    return COM::Make<AdapterObject>(values);
}

std::optional<Adapter> GetValues(IDXGIAdapter* adapter) {
    const auto* const object = dynamic_cast<AdapterObject*>(adapter);
    return object ? std::optional(object->GetValues()) : std::nullopt;
}

quoncore::utility::ModuleEntries DXGIEntries() {
    return {{"CreateDXGIFactory1", reinterpret_cast<void*>(&CreateDXGIFactory1)}};
}

} // namespace Direct3D
