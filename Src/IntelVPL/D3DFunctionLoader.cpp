/*
 * Loads the Direct3D 11 and DXGI libraries and looks up one creation function in each; the
 * pointers and the flags are set just when both lookups succeed.
 */
#include "Wendrix/D3DFunctionLoader.h"

namespace {

using namespace quoncore::utility;

std::shared_ptr<Module> LoadShared(std::u16string_view name) {
    // The deleter unloads the library when its last owner goes.
    return {OS_LoadModule(name), OS_UnloadModule};
}

} // namespace

D3DFunctionLoader::D3DFunctionLoader()
    : m_pD3D11Module(LoadShared(u"d3d11.dll")), m_pDXGIModule(LoadShared(u"dxgi.dll")) {
    PFN_D3D11_CREATE_DEVICE createDevice;
    PFN_CREATE_DXGI_FACTORY1 createFactory;
    if (!FindEntry(m_pD3D11Module.get(), "D3D11CreateDevice", createDevice) ||
        !FindEntry(m_pDXGIModule.get(), "CreateDXGIFactory1", createFactory))
        return;
    m_pD3D11CreateDevice = createDevice;
    m_pCreateDXGIFactory1 = createFactory;
    m_bUsingD3D11 = true;
    m_bValid = true;
}
