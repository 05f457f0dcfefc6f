// The Direct3D 11 device of the host's Intel GPU, for libvpl's sessions.
#pragma once

#include "Wendrix/D3DFunctionLoader.h"
#include "Wendrix/Export.h"

#include <vpl/mfxvideo.h>

#include <memory>

namespace Wendrix {

class CHWDevice;
class MFXFrameAllocator;

enum MemType : uint32_t { SYSTEM_MEMORY = 0, D3D9_MEMORY = 1, D3D11_MEMORY = 2 };

} // namespace Wendrix

// Settled when it is made; ask Valid before anything else. Copies share the device.
class WENDRIX_API IntelD3D11Context {
public:
    // Loads the functions itself when it gets none.
    explicit IntelD3D11Context(std::shared_ptr<D3DFunctionLoader> functions = nullptr);
    IntelD3D11Context(const IntelD3D11Context&) = default;
    IntelD3D11Context& operator=(const IntelD3D11Context&) = default;
    ~IntelD3D11Context();

    bool UsingD3D11() const { return m_MemType == Wendrix::D3D11_MEMORY; }
    bool Valid() const { return m_bValid; } // there is a GPU, and codecs may use its device

    const std::shared_ptr<D3DFunctionLoader>& GetD3DFuncs() const { return m_pD3DFuncs; }
    ID3D11Device* GetD3D11Device() const; // stays the context's; null without one
    // What a session wants to know. After a failure both are as they were.
    mfxStatus GetDeviceHandleAndType(mfxHandleType& type, mfxHDL& handle);
    mfxStatus ResetDevice();

    // Surfaces on this device; empty without one. With skipStagingBuffers a picture gets the memory
    // that the processor sees only when it is first locked.
    std::shared_ptr<Wendrix::MFXFrameAllocator> CreateAllocator(bool skipStagingBuffers) const;

private:
    mfxStatus CreateHWDevice();

    std::shared_ptr<D3DFunctionLoader> m_pD3DFuncs;
    std::shared_ptr<Wendrix::CHWDevice> m_pHWDevice;
    Wendrix::MemType m_MemType = Wendrix::SYSTEM_MEMORY;
    bool m_bValid = false;
};
