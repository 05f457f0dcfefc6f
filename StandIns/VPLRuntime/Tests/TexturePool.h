// The simplest allocator that a program can give to the runtime.
#pragma once

#include <Direct3D11/Machine.h>
#include <vpl/mfx.h>

#include <deque>
#include <vector>

// Who asks for a decoder's surfaces gets the same ones: what the program allocates, the runtime
// shares.
class TexturePool {
public:
    explicit TexturePool(ID3D11Device* device) : mDevice(COM::Ref<ID3D11Device>::Share(device)) {}

    mfxFrameAllocator Callbacks();
    const COM::Ref<ID3D11Texture2D>& Texture(mfxMemId id) const {
        return mTextures[reinterpret_cast<size_t>(id) - 1];
    }
    int Users() const { return mUsers; }

private:
    mfxStatus Allocate(const mfxFrameAllocRequest& request, mfxFrameAllocResponse& response);

    const COM::Ref<ID3D11Device> mDevice;
    std::vector<COM::Ref<ID3D11Texture2D>> mTextures;
    std::deque<std::vector<mfxMemId>> mIds; // of each request
    int mUsers = 0;
};
