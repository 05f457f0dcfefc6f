#include "IntelVPL/D3D11FrameAllocator.h"

#include "Framework/Trace.h"
#include "IntelVPL/BusyWait.h"
#include "IntelVPL/ConsolePrint.h"
#include "IntelVPL/MappedFrameData.h"

#include <algorithm>
#include <iterator>

namespace Wendrix {

namespace {

constexpr struct {
    uint32_t fourCC;
    DXGI_FORMAT format;
} kFormats[] = {
    {MFX_FOURCC_NV12, DXGI_FORMAT_NV12},
    {MFX_FOURCC_YUY2, DXGI_FORMAT_YUY2},
    {MFX_FOURCC_RGB4, DXGI_FORMAT_B8G8R8A8_UNORM},
    {MFX_FOURCC_P8_TEXTURE, DXGI_FORMAT_P8},
    {MFX_FOURCC_P010, DXGI_FORMAT_P010},
    {MFX_FOURCC_P016, DXGI_FORMAT_P016},
    {MFX_FOURCC_A2RGB10, DXGI_FORMAT_R10G10B10A2_UNORM},
    {MFX_FOURCC_AYUV, DXGI_FORMAT_AYUV},
    {MFX_FOURCC_Y210, DXGI_FORMAT_Y210},
    {MFX_FOURCC_Y216, DXGI_FORMAT_Y216},
    {MFX_FOURCC_Y410, DXGI_FORMAT_Y410},
    {MFX_FOURCC_Y416, DXGI_FORMAT_Y416},
};

DXGI_FORMAT FindFormat(uint32_t fourCC) {
    for (const auto& entry : kFormats)
        if (entry.fourCC == fourCC)
            return entry.format;
    return DXGI_FORMAT_UNKNOWN;
}

uint32_t ChooseBindFlags(uint32_t requestType, DXGI_FORMAT format) {
    if (format == DXGI_FORMAT_P8)
        return 0;
    if ((requestType & MFX_MEMTYPE_FROM_VPPIN && format == DXGI_FORMAT_YUY2) ||
        format == DXGI_FORMAT_B8G8R8A8_UNORM || format == DXGI_FORMAT_R10G10B10A2_UNORM ||
        requestType & (MFX_MEMTYPE_FROM_VPPOUT | MFX_MEMTYPE_DXVA2_PROCESSOR_TARGET))
        return D3D11_BIND_RENDER_TARGET;
    return D3D11_BIND_DECODER;
}

D3D11_MAP ChooseAccess(const ReadWriteMemId& use) {
    if (!use.IsWrite())
        return D3D11_MAP_READ;
    return use.IsRead() ? D3D11_MAP_READ_WRITE : D3D11_MAP_WRITE;
}

} // namespace

mfxStatus D3D11FrameAllocator::Init(mfxAllocatorParams* parameters) {
    const auto* const given = dynamic_cast<const D3D11AllocatorParams*>(parameters);
    if (!given || !given->device)
        return MFX_ERR_NOT_INITIALIZED;
    mDevice = COM::Ref<ID3D11Device>::Share(given->device);
    mUseSingleTexture = given->useSingleTexture;
    mSkipStagingBuffers = given->skipStagingBuffers;
    mMiscFlags = given->miscFlags;
    mDevice->GetImmediateContext(mContext.Receive());
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::Close() {
    const mfxStatus status = BaseFrameAllocator::Close();
    const std::lock_guard guard(mResourcesLock);
    mResources.clear();
    mContext = {};
    mDevice = {};
    return status;
}

mfxStatus D3D11FrameAllocator::CheckRequestType(const mfxFrameAllocRequest* request) const {
    if (const mfxStatus status = BaseFrameAllocator::CheckRequestType(request))
        return status;
    constexpr uint32_t kTargets =
        MFX_MEMTYPE_DXVA2_DECODER_TARGET | MFX_MEMTYPE_DXVA2_PROCESSOR_TARGET;
    return request->Type & kTargets ? MFX_ERR_NONE : MFX_ERR_UNSUPPORTED;
}

mfxStatus D3D11FrameAllocator::AllocImpl(const mfxFrameAllocRequest& request,
                                         mfxFrameAllocResponse* response) {
    if (!mContext)
        return MFX_ERR_NOT_INITIALIZED;
    TextureResource resource;
    const mfxStatus status = request.Info.FourCC == MFX_FOURCC_P8
                                 ? CreateBuffer(request, resource)
                                 : CreateTextures(request, resource);
    if (status != MFX_ERR_NONE)
        return status;

    const uint32_t count = request.NumFrameSuggested;
    const std::lock_guard guard(mResourcesLock);
    resource.firstId =
        mResources.empty() ? 1 : mResources.back().firstId + mResources.back().staging.size();
    std::vector<mfxMemId> ids(count);
    for (uint32_t i = 0; i < count; ++i)
        ids[i] = mfxMemId(resource.firstId + i);
    const auto known = mMemoryIds.try_emplace({resource.firstId, count}, std::move(ids)).first;
    mResources.push_back(std::move(resource));
    response->mids = known->second.data();
    response->NumFrameActual = uint16_t(count);
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::CreateBuffer(const mfxFrameAllocRequest& request,
                                            TextureResource& resource) {
    const D3D11_BUFFER_DESC description{.ByteWidth =
                                            uint32_t(request.Info.Width) * request.Info.Height,
                                        .Usage = D3D11_USAGE_STAGING,
                                        .CPUAccessFlags = D3D11_CPU_ACCESS_READ};
    COM::Ref<ID3D11Buffer> buffer;
    if (FAILED(mDevice->CreateBuffer(&description, nullptr, buffer.Receive())))
        return MFX_ERR_MEMORY_ALLOC;
    resource.description.Format = DXGI_FORMAT_P8;
    resource.textures.push_back(std::move(buffer));
    resource.staging.resize(request.NumFrameSuggested);
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::CreateTextures(const mfxFrameAllocRequest& request,
                                              TextureResource& resource) {
    const DXGI_FORMAT format = FindFormat(request.Info.FourCC);
    if (format == DXGI_FORMAT_UNKNOWN)
        return MFX_ERR_UNSUPPORTED;
    const uint32_t count = request.NumFrameSuggested;
    resource.description = {.Width = request.Info.Width,
                            .Height = request.Info.Height,
                            .MipLevels = 1,
                            .ArraySize = mUseSingleTexture ? count : 1,
                            .Format = format,
                            .SampleDesc = {1, 0},
                            .Usage = D3D11_USAGE_DEFAULT,
                            .BindFlags = ChooseBindFlags(request.Type, format),
                            .CPUAccessFlags = 0,
                            .MiscFlags = mMiscFlags};
    if (resource.description.BindFlags == D3D11_BIND_RENDER_TARGET &&
        resource.description.ArraySize > 2)
        return MFX_ERR_MEMORY_ALLOC;

    for (size_t i = 0; i < count / resource.description.ArraySize; ++i) {
        COM::Ref<ID3D11Texture2D> texture;
        const HRESULT result =
            mDevice->CreateTexture2D(&resource.description, nullptr, texture.Receive());
        if (FAILED(result)) {
            SamplePrintW(L"CreateTexture2D(%zu) failed, hr = 0x%08x\n", i, uint32_t(result));
            return MFX_ERR_MEMORY_ALLOC;
        }
        resource.textures.push_back(std::move(texture));
    }

    resource.hasStaging = true;
    resource.staging.resize(count);
    if (mSkipStagingBuffers) {
        WENDRIX_TRACE(6, "IntelVPLAllocator", "Skipping allocation of staging buffers");
        return MFX_ERR_NONE;
    }
    WENDRIX_TRACE(6, "IntelVPLAllocator", "Allocating staging buffers");
    for (size_t i = 0; i < count; ++i) {
        resource.staging[i] = CreateStaging(resource.description, i);
        if (!resource.staging[i])
            return MFX_ERR_MEMORY_ALLOC;
    }
    return MFX_ERR_NONE;
}

// For both directions: decoders' pictures are read, encoders' written.
COM::Ref<ID3D11Texture2D> D3D11FrameAllocator::CreateStaging(const D3D11_TEXTURE2D_DESC& texture,
                                                             size_t index) {
    D3D11_TEXTURE2D_DESC description = texture;
    description.ArraySize = 1;
    description.Usage = D3D11_USAGE_STAGING;
    description.BindFlags = 0;
    description.CPUAccessFlags = D3D11_CPU_ACCESS_READ | D3D11_CPU_ACCESS_WRITE;
    description.MiscFlags = 0;
    COM::Ref<ID3D11Texture2D> staging;
    const HRESULT result = mDevice->CreateTexture2D(&description, nullptr, staging.Receive());
    if (FAILED(result))
        SamplePrintW(L"Create staging texture(%zu) failed hr = 0x%X\n", index, uint32_t(result));
    return staging;
}

D3D11FrameAllocator::Picture D3D11FrameAllocator::FindPicture(mfxMemId plainId, Staging staging) {
    const std::lock_guard guard(mResourcesLock);
    const auto id = uintptr_t(plainId);
    const auto next = std::ranges::upper_bound(mResources, id, {}, &TextureResource::firstId);
    if (next == mResources.begin())
        return {};
    TextureResource& resource = *std::prev(next);
    const size_t index = id - resource.firstId;
    if (resource.textures.empty() || index >= resource.staging.size())
        return {};

    COM::Ref<ID3D11Texture2D>& own = resource.staging[index];
    if (resource.hasStaging && !own && staging == Staging::Create)
        own = CreateStaging(resource.description, index);
    const size_t textureCount = resource.textures.size();
    return {resource.textures[index % textureCount], uint32_t(index / textureCount),
            resource.description, resource.hasStaging, own};
}

HRESULT D3D11FrameAllocator::Map(const Picture& picture, const ReadWriteMemId& use,
                                 D3D11_MAPPED_SUBRESOURCE& mapped) {
    if (!picture.hasStaging)
        return mContext->Map(picture.texture.Get(), picture.subresource, D3D11_MAP_READ,
                             D3D11_MAP_FLAG_DO_NOT_WAIT, &mapped);
    IntelVPL::BusyWait busy;
    HRESULT result = S_OK;
    do
        result = mContext->Map(picture.staging.Get(), 0, ChooseAccess(use),
                               D3D11_MAP_FLAG_DO_NOT_WAIT, &mapped);
    while (result == DXGI_ERROR_WAS_STILL_DRAWING && busy.Wait());
    if (FAILED(result))
        SamplePrintW(L"ERROR: m_pDeviceContext->Map = 0x%08x\n", uint32_t(result));
    return result;
}

mfxStatus D3D11FrameAllocator::LockFrame(mfxMemId id, mfxFrameData* data) {
    const ReadWriteMemId use = ReadWriteMemId::Read(id);
    const Picture picture = FindPicture(use.GetPlainId(), Staging::Create);
    const IntelVPL::Channels* const channels = IntelVPL::FindChannels(picture.description.Format);
    if (!picture.CanBeMapped() || !data || !channels)
        return MFX_ERR_LOCK_MEMORY;

    if (picture.hasStaging) {
        WENDRIX_TRACE(6, "IntelVPLAllocator",
                      "D3D11FrameAllocator::LockFrame() mid = "
                          << id << " isRead() is " << (use.IsRead() ? "TRUE." : "FALSE."));
        if (use.IsRead())
            mContext->CopySubresourceRegion(picture.staging.Get(), 0, 0, 0, 0,
                                            picture.texture.Get(), picture.subresource, nullptr);
    }
    D3D11_MAPPED_SUBRESOURCE mapped{};
    if (FAILED(Map(picture, use, mapped)))
        return MFX_ERR_LOCK_MEMORY;
    IntelVPL::SetFrameData(*data, mapped, *channels, picture.description.Height);
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::UnlockFrame(mfxMemId id, mfxFrameData* data) {
    const ReadWriteMemId use = ReadWriteMemId::Read(id);
    const Picture picture = FindPicture(use.GetPlainId(), Staging::AsItIs);
    if (!picture.CanBeMapped())
        return MFX_ERR_LOCK_MEMORY;

    if (picture.hasStaging) {
        mContext->Unmap(picture.staging.Get(), 0);
        WENDRIX_TRACE(6, "IntelVPLAllocator",
                      "D3D11FrameAllocator::UnlockFrame() mid = "
                          << id << " isWrite() is " << (use.IsWrite() ? "TRUE." : "FALSE."));
        if (use.IsWrite())
            mContext->CopySubresourceRegion(picture.texture.Get(), picture.subresource, 0, 0, 0,
                                            picture.staging.Get(), 0, nullptr);
    } else {
        mContext->Unmap(picture.texture.Get(), picture.subresource);
    }
    if (data)
        IntelVPL::ClearFrameData(*data);
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::GetFrameHDL(mfxMemId id, mfxHDL* handle) {
    const Picture picture = FindPicture(ReadWriteMemId::Read(id).GetPlainId(), Staging::AsItIs);
    if (!handle || !picture.texture)
        return MFX_ERR_INVALID_HANDLE;
    auto* const pair = reinterpret_cast<mfxHDLPair*>(handle);
    pair->first = picture.texture.Get();
    pair->second = mfxHDL(uintptr_t(picture.subresource));
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::ReleaseResponse(mfxFrameAllocResponse* response) {
    if (!response)
        return MFX_ERR_NULL_PTR;
    if (!response->mids || response->NumFrameActual == 0)
        return MFX_ERR_NONE;
    const std::lock_guard guard(mResourcesLock);
    const auto found =
        std::ranges::find(mResources, uintptr_t(response->mids[0]), &TextureResource::firstId);
    if (found == mResources.end() || found->textures.empty())
        return MFX_ERR_NULL_PTR;
    found->textures.clear();
    std::ranges::fill(found->staging, nullptr);
    if (std::ranges::all_of(mResources, [](const auto& other) { return other.textures.empty(); }))
        mResources.clear(); // ids start at 1 again
    return MFX_ERR_NONE;
}

mfxStatus D3D11FrameAllocator::CopyFrameFrom(mfxFrameSurface1* destination,
                                             mfxFrameSurface1* source,
                                             MFXFrameAllocator& sourceAllocator) {
    auto* const other = dynamic_cast<D3D11FrameAllocator*>(&sourceAllocator);
    if (!other || !destination || !source)
        return MFX_ERR_INVALID_HANDLE;
    const auto find = [](D3D11FrameAllocator& allocator, const mfxFrameSurface1& surface) {
        return allocator.FindPicture(ReadWriteMemId::Read(surface.Data.MemId).GetPlainId(),
                                     Staging::AsItIs);
    };
    const Picture to = find(*this, *destination), from = find(*other, *source);
    // A copy between two kinds of pictures would do nothing, without a word. Buffers aren't copied.
    if (!to.hasStaging || !from.hasStaging || other->mDevice != mDevice ||
        to.description.Format != from.description.Format ||
        to.description.Width < from.description.Width ||
        to.description.Height < from.description.Height)
        return MFX_ERR_INVALID_HANDLE;
    mContext->CopySubresourceRegion(to.texture.Get(), to.subresource, 0, 0, 0, from.texture.Get(),
                                    from.subresource, nullptr);
    return MFX_ERR_NONE;
}

} // namespace Wendrix
