#pragma once

#include "Pictures.h"

#include <Calls/Calls.h>
#include <COM/Object.h>

#include <memory>
#include <new>
#include <vector>

namespace Direct3D {

// What textures and buffers have in common: pictures in host memory, and which of them the
// processor has mapped.
class Storage {
public:
    Storage(const Layout& layout, size_t rowPitch, uint32_t pictures, uint32_t processorAccess);
    virtual ~Storage() = default;
    Storage(const Storage&) = delete;
    Storage& operator=(const Storage&) = delete;

    bool HasMemory() const { return mMemory != nullptr; }
    uint32_t PictureCount() const { return uint32_t(mIsMapped.size()); }
    Picture GetPicture(uint32_t subresource) const;
    bool Allows(D3D11_MAP access) const;

    // Changed by the immediate context alone.
    bool IsMapped(uint32_t subresource) const { return mIsMapped[subresource]; }
    void SetMapped(uint32_t subresource, bool isMapped) { mIsMapped[subresource] = isMapped; }

private:
    struct Free {
        static constexpr std::align_val_t kAlignment{256};
        void operator()(std::byte* memory) const { ::operator delete(memory, kAlignment); }
    };

    const Layout mLayout;
    const size_t mRowPitch;
    const uint32_t mProcessorAccess;
    std::vector<bool> mIsMapped;
    std::unique_ptr<std::byte, Free> mMemory; // as it comes: a card doesn't clear its memory either
};

template<class Interface, class Description>
class Resource : public COM::Object<Interface>, public Storage {
public:
    void GetDevice(ID3D11Device** device) override { *device = COM::Ref(mDevice).Detach(); }
    void GetDesc(Description* description) override { *description = mDescription; }

protected:
    Resource(ID3D11Device* device, const Description& description, const Layout& layout,
             size_t rowPitch, uint32_t pictures)
        : Storage(layout, rowPitch, pictures, description.CPUAccessFlags),
          mDevice(COM::Ref<ID3D11Device>::Share(device)), mDescription(description) {}

    const COM::Ref<ID3D11Device> mDevice;
    const Description mDescription;
};

class Texture final : public Resource<ID3D11Texture2D, D3D11_TEXTURE2D_DESC> {
public:
    // Answers S_OK for a description that a texture can have.
    static HRESULT Check(const D3D11_TEXTURE2D_DESC& description);

    Texture(ID3D11Device* device, const D3D11_TEXTURE2D_DESC& description);

    DXGI_FORMAT GetFormat() const { return mDescription.Format; }

private:
    const Calls::Alive mAlive{"Direct3D 11 texture"};
};

class Buffer final : public Resource<ID3D11Buffer, D3D11_BUFFER_DESC> {
public:
    static HRESULT Check(const D3D11_BUFFER_DESC& description);

    Buffer(ID3D11Device* device, const D3D11_BUFFER_DESC& description);

private:
    const Calls::Alive mAlive{"Direct3D 11 buffer"};
};

} // namespace Direct3D
