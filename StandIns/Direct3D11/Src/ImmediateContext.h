#pragma once

#include "Resources.h"

#include <mutex>

namespace Direct3D {

// A part of its device, which counts the references of both.
class ImmediateContext final
    : public COM::Object<ID3D11DeviceContext, ID3D11VideoContext, ID3D10Multithread> {
public:
    explicit ImmediateContext(ID3D11Device& device) : mDevice(device) {}

    HRESULT QueryInterface(const GUID& id, void** object) override;
    uint32_t AddRef() override { return mDevice.AddRef(); }
    uint32_t Release() override { return mDevice.Release(); }

    void GetDevice(ID3D11Device** device) override;
    HRESULT Map(ID3D11Resource* resource, uint32_t subresource, D3D11_MAP access, uint32_t flags,
                D3D11_MAPPED_SUBRESOURCE* mapped) override;
    void Unmap(ID3D11Resource* resource, uint32_t subresource) override;
    void CopySubresourceRegion(ID3D11Resource* to, uint32_t toSubresource, uint32_t toX,
                               uint32_t toY, uint32_t toZ, ID3D11Resource* from,
                               uint32_t fromSubresource, const D3D11_BOX* box) override;
    void CopyResource(ID3D11Resource* to, ID3D11Resource* from) override;

    void Enter() override { mLock.lock(); }
    void Leave() override { mLock.unlock(); }
    int32_t SetMultithreadProtected(int32_t isProtected) override;
    int32_t GetMultithreadProtected() override { return mIsProtected; }

private:
    class Use;

    ID3D11Device& mDevice;
    std::recursive_mutex mLock;
    std::atomic<bool> mIsProtected = false;
    std::atomic<int32_t> mUsers = 0;
    std::atomic<bool> mHasLostCopy = false;
};

} // namespace Direct3D
