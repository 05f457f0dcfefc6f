// The entries of Direct3D 11 and DXGI, where the machine has them. The library needs neither to
// load.
#pragma once

#include "Wendrix/Export.h"

#include <Direct3D11/D3D11.h>
#include <quoncore/modules.h>

#include <memory>

// Copies share the modules, which stay loaded until the last one is gone.
class WENDRIX_API D3DFunctionLoader {
public:
    D3DFunctionLoader();

    // Null unless Valid.
    PFN_CREATE_DXGI_FACTORY1 CreateDXGIFactory1() const { return m_pCreateDXGIFactory1; }
    PFN_D3D11_CREATE_DEVICE D3D11CreateDevice() const { return m_pD3D11CreateDevice; }

    bool UsingD3D11() const { return m_bUsingD3D11; }
    bool Valid() const { return m_bValid; } // both modules and both entries are there

private:
    std::shared_ptr<quoncore::utility::Module> m_pD3D11Module;
    std::shared_ptr<quoncore::utility::Module> m_pDXGIModule;
    PFN_CREATE_DXGI_FACTORY1 m_pCreateDXGIFactory1 = nullptr;
    PFN_D3D11_CREATE_DEVICE m_pD3D11CreateDevice = nullptr;
    bool m_bUsingD3D11 = false;
    bool m_bValid = false;
};
