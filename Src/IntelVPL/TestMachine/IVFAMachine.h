// A machine for the copies through OpenCL, and surfaces on its GPU.
#pragma once

#include "Wendrix/IVFA.h"

#include <Direct3D11/Machine.h>
#include <VPLRuntime/IntelMachine.h>

#include <cstdint>
#include <memory>
#include <optional>

// Ends as it began: no instance of IVFA, no driver check, and nothing alive in the layers.
class IVFAMachine {
public:
    explicit IVFAMachine(const VPLRuntime::IntelMachineSettings& settings = {});
    ~IVFAMachine();

    const std::shared_ptr<Dravik::SoftwareDevice>& GPU() const { return mMachine->GPU(); }
    void SetRuntimeVersion(uint16_t major, uint16_t minor) {
        mMachine->SetRuntimeVersion(major, minor);
    }

private:
    std::optional<VPLRuntime::IntelMachine> mMachine;
};

// A texture with random samples, and its images.
class Surface {
public:
    Surface(const std::shared_ptr<Wendrix::IVFA>& ivfa, DXGI_FORMAT format, int width, int height);
    ~Surface();

    const Wendrix::cl_mem_NV12& Images() const { return mImages; }
    DXGI_FORMAT Format() const { return mFormat; }
    void Clear(); // all samples 0

    // Of a plane: samples, interleaved where they are in memory.
    uint32_t Sample(int plane, int x, int y) const;

private:
    Direct3D::PictureMemory Memory() const { return Direct3D::TextureMemory(mTexture.Get(), 0); }

    DXGI_FORMAT mFormat;
    int mHeight;
    COM::Ref<ID3D11Texture2D> mTexture;
    Wendrix::cl_mem_NV12 mImages;
};
