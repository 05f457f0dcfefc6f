#pragma once

#include "IntelVPL/FrameAllocator.h"

#include <COM/Ref.h>
#include <Direct3D11/D3D11.h>

#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace Wendrix {

struct D3D11AllocatorParams : mfxAllocatorParams {
    ID3D11Device* device = nullptr;
    bool useSingleTexture = false;   // a request's pictures are the slices of one texture
    bool skipStagingBuffers = false; // until a picture is locked
    uint32_t miscFlags = 0;          // D3D11_RESOURCE_MISC_FLAG, of the pictures' textures
};

// Surfaces are textures that only the GPU sees. Each can have a staging texture beside it, which
// the processor reads and writes in its place.
class D3D11FrameAllocator final : public BaseFrameAllocator {
public:
    ~D3D11FrameAllocator() override { D3D11FrameAllocator::Close(); }

    mfxStatus Init(mfxAllocatorParams* parameters) override;
    mfxStatus Close() override;
    mfxStatus LockFrame(mfxMemId id, mfxFrameData* data) override;
    mfxStatus UnlockFrame(mfxMemId id, mfxFrameData* data) override;
    mfxStatus GetFrameHDL(mfxMemId id, mfxHDL* handle) override;
    mfxStatus CopyFrameFrom(mfxFrameSurface1* destination, mfxFrameSurface1* source,
                            MFXFrameAllocator& sourceAllocator) override;

    ID3D11Device* GetD3D11Device() const { return mDevice.Get(); }

protected:
    mfxStatus CheckRequestType(const mfxFrameAllocRequest* request) const override;
    mfxStatus ReleaseResponse(mfxFrameAllocResponse* response) override;
    mfxStatus AllocImpl(const mfxFrameAllocRequest& request,
                        mfxFrameAllocResponse* response) override;

private:
    // Of one request. Memory ids are numbers from 1 on; a request's follow each other.
    struct TextureResource {
        uintptr_t firstId = 0;
        D3D11_TEXTURE2D_DESC description{};
        std::vector<COM::Ref<ID3D11Resource>> textures; // empty once they are released
        std::vector<COM::Ref<ID3D11Texture2D>> staging; // a place for each picture
        bool hasStaging = false;                        // a P8 buffer is mapped itself
    };
    struct Picture {
        COM::Ref<ID3D11Resource> texture; // empty when there is no such picture
        uint32_t subresource = 0;
        D3D11_TEXTURE2D_DESC description{};
        bool hasStaging = false;
        COM::Ref<ID3D11Texture2D> staging;

        bool CanBeMapped() const { return texture && (!hasStaging || staging); }
    };
    enum class Staging { AsItIs, Create };

    mfxStatus CreateTextures(const mfxFrameAllocRequest& request, TextureResource& resource);
    mfxStatus CreateBuffer(const mfxFrameAllocRequest& request, TextureResource& resource);
    COM::Ref<ID3D11Texture2D> CreateStaging(const D3D11_TEXTURE2D_DESC& texture, size_t index);
    Picture FindPicture(mfxMemId plainId, Staging staging);
    HRESULT Map(const Picture& picture, const ReadWriteMemId& use,
                D3D11_MAPPED_SUBRESOURCE& mapped);

    COM::Ref<ID3D11Device> mDevice;
    COM::Ref<ID3D11DeviceContext> mContext;
    bool mUseSingleTexture = false;
    bool mSkipStagingBuffers = false;
    uint32_t mMiscFlags = 0;

    std::mutex mResourcesLock;
    std::vector<TextureResource> mResources; // in the order of their ids
    // By first id and count. They outlive the textures: callers may still ask about a response that
    // they have freed.
    std::map<std::pair<uintptr_t, uint32_t>, std::vector<mfxMemId>> mMemoryIds;
};

} // namespace Wendrix
