#include "TexturePool.h"

namespace {

TexturePool& PoolOf(mfxHDL self) {
    return *static_cast<TexturePool*>(self);
}

DXGI_FORMAT FormatOf(mfxU32 fourCC) {
    switch (fourCC) {
    case MFX_FOURCC_NV12:
        return DXGI_FORMAT_NV12;
    case MFX_FOURCC_P010:
        return DXGI_FORMAT_P010;
    case MFX_FOURCC_RGB4:
        return DXGI_FORMAT_B8G8R8A8_UNORM;
    default:
        return DXGI_FORMAT_Y210;
    }
}

} // namespace

mfxStatus TexturePool::Allocate(const mfxFrameAllocRequest& request,
                                mfxFrameAllocResponse& response) {
    const D3D11_TEXTURE2D_DESC description{.Width = request.Info.Width,
                                           .Height = request.Info.Height,
                                           .MipLevels = 1,
                                           .ArraySize = 1,
                                           .Format = FormatOf(request.Info.FourCC),
                                           .SampleDesc = {.Count = 1},
                                           .BindFlags = D3D11_BIND_DECODER};
    const bool isShared = request.Type & MFX_MEMTYPE_FROM_DECODE && !mIds.empty();
    std::vector<mfxMemId>& ids = isShared ? mIds.front() : mIds.emplace_back();
    while (ids.size() < request.NumFrameSuggested) {
        COM::Ref<ID3D11Texture2D> texture;
        if (FAILED(mDevice->CreateTexture2D(&description, nullptr, texture.Receive())))
            return MFX_ERR_MEMORY_ALLOC;
        mTextures.push_back(std::move(texture));
        ids.push_back(reinterpret_cast<mfxMemId>(mTextures.size()));
    }
    response = {.mids = ids.data(), .NumFrameActual = mfxU16(ids.size())};
    ++mUsers;
    return MFX_ERR_NONE;
}

mfxFrameAllocator TexturePool::Callbacks() {
    mfxFrameAllocator callbacks{};
    callbacks.pthis = this;
    callbacks.Alloc = [](mfxHDL self, mfxFrameAllocRequest* request,
                         mfxFrameAllocResponse* response) {
        return PoolOf(self).Allocate(*request, *response);
    };
    callbacks.GetHDL = [](mfxHDL self, mfxMemId id, mfxHDL* handle) {
        *reinterpret_cast<mfxHDLPair*>(handle) = {PoolOf(self).Texture(id).Get(), nullptr};
        return MFX_ERR_NONE;
    };
    callbacks.Free = [](mfxHDL self, mfxFrameAllocResponse*) {
        --PoolOf(self).mUsers;
        return MFX_ERR_NONE;
    };
    return callbacks;
}
