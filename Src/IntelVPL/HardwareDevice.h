#pragma once

#include "Wendrix/D3DFunctionLoader.h"

#include <COM/Ref.h>
#include <vpl/mfxvideo.h>

#include <cstdint>
#include <memory>
#include <utility>

namespace Wendrix {

// The GPU, as libvpl's sessions take it.
class CHWDevice {
public:
    explicit CHWDevice(std::shared_ptr<D3DFunctionLoader> functions)
        : mFunctions(std::move(functions)) {}
    virtual ~CHWDevice() = default;
    CHWDevice(const CHWDevice&) = delete;
    CHWDevice& operator=(const CHWDevice&) = delete;

    virtual mfxStatus Init(void* window, uint16_t viewCount, uint32_t adapter) = 0;
    virtual mfxStatus Reset() = 0;
    virtual mfxStatus GetHandle(mfxHandleType type, mfxHDL* handle) = 0; // stays this object's

protected:
    const std::shared_ptr<D3DFunctionLoader> mFunctions;
};

// The Direct3D 11 device of the host's best Intel GPU: pictures then lie where the host's own GPU
// code and the copies through OpenCL find them.
class CD3D11Device final : public CHWDevice {
public:
    using CHWDevice::CHWDevice;

    // Nothing is shown in a window, and the host has chosen the adapter: all three are ignored.
    mfxStatus Init(void* window, uint16_t viewCount, uint32_t adapter) override;
    mfxStatus Reset() override { return MFX_ERR_NONE; }
    mfxStatus GetHandle(mfxHandleType type, mfxHDL* handle) override;

private:
    COM::Ref<ID3D11Device> mDevice; // empty until Init succeeds
};

} // namespace Wendrix
