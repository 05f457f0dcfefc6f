#include "Wendrix/D3DFunctionLoader.h"

namespace {

using quoncore::utility::Module;

std::shared_ptr<Module> LoadShared(std::u16string_view name) {
    return {quoncore::utility::OS_LoadModule(name), quoncore::utility::OS_UnloadModule};
}

template<typename Function>
Function FindEntry(const std::shared_ptr<Module>& module, const char* name) {
    return reinterpret_cast<Function>(
        quoncore::utility::GetFunctionPointerFromModuleImpl(module.get(), name));
}

} // namespace

D3DFunctionLoader::D3DFunctionLoader()
    : m_pD3D11Module(LoadShared(u"d3d11.dll")), m_pDXGIModule(LoadShared(u"dxgi.dll")) {
    const auto createDevice =
        FindEntry<PFN_D3D11_CREATE_DEVICE>(m_pD3D11Module, "D3D11CreateDevice");
    const auto createFactory =
        FindEntry<PFN_CREATE_DXGI_FACTORY1>(m_pDXGIModule, "CreateDXGIFactory1");
    if (!createDevice || !createFactory)
        return;
    m_pD3D11CreateDevice = createDevice;
    m_pCreateDXGIFactory1 = createFactory;
    m_bUsingD3D11 = true;
    m_bValid = true;
}
