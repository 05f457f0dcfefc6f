#include "ImmediateContext.h"

#include "Messages.h"

namespace Direct3D {

// Lasts as long as a call into the context.
class ImmediateContext::Use {
public:
    explicit Use(ImmediateContext& context) : mContext(context) {
        if (context.mIsProtected)
            mGuard = std::unique_lock(context.mLock);
        if (context.mUsers++ > 0)
            Report("Two threads use an immediate context that isn't protected.");
    }
    ~Use() { --mContext.mUsers; }
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;

private:
    ImmediateContext& mContext;
    std::unique_lock<std::recursive_mutex> mGuard;
};

namespace {

struct Subresource {
    Storage* storage = nullptr; // null when there is no such subresource
    uint32_t index = 0;
    DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN; // buffers have none

    bool IsMapped() const { return storage->IsMapped(index); }
    Picture GetPicture() const { return storage->GetPicture(index); }
};

Subresource FindSubresource(ID3D11Resource* resource, uint32_t index) {
    auto* const storage = dynamic_cast<Storage*>(resource);
    if (!storage || index >= storage->PictureCount())
        return {};
    const auto* const texture = dynamic_cast<Texture*>(resource);
    return {storage, index, texture ? texture->GetFormat() : DXGI_FORMAT_UNKNOWN};
}

void Copy(const Subresource& to, uint32_t toX, uint32_t toY, const Subresource& from,
          const D3D11_BOX* box) {
    if (!to.storage || !from.storage)
        return Report("A copy names a subresource that doesn't exist.");
    if (to.format != from.format)
        return Report("A copy has two formats.");
    if (to.IsMapped() || from.IsMapped())
        return Report("A copy uses a mapped resource.");
    const Picture source = from.GetPicture();
    const Rectangle rectangle = box ? Rectangle{box->left, box->top, box->right, box->bottom}
                                    : Rectangle{0, 0, source.layout.width, source.layout.height};
    if (!CopyPixels(to.GetPicture(), toX, toY, source, rectangle))
        Report("A copy reaches beyond a picture, or cuts a group of pixels.");
}

} // namespace

HRESULT ImmediateContext::QueryInterface(const GUID& id, void** object) {
    if (const auto failure = Calls::Enter("ID3D11DeviceContext.QueryInterface", E_NOINTERFACE))
        return HRESULT(*failure);
    return Object::QueryInterface(id, object);
}

void ImmediateContext::GetDevice(ID3D11Device** device) {
    *device = COM::Ref<ID3D11Device>::Share(&mDevice).Detach();
}

int32_t ImmediateContext::SetMultithreadProtected(int32_t isProtected) {
    return mIsProtected.exchange(isProtected != 0);
}

HRESULT ImmediateContext::Map(ID3D11Resource* resource, uint32_t subresource, D3D11_MAP access,
                              uint32_t, D3D11_MAPPED_SUBRESOURCE* mapped) {
    const Use use(*this);
    if (const auto failure = Calls::Enter("ID3D11DeviceContext.Map", DXGI_ERROR_DEVICE_REMOVED))
        return HRESULT(*failure);
    if (mHasLostCopy.exchange(false))
        return DXGI_ERROR_DEVICE_REMOVED;
    const Subresource found = FindSubresource(resource, subresource);
    if (!found.storage || !mapped || !found.storage->Allows(access) || found.IsMapped())
        return E_INVALIDARG;
    found.storage->SetMapped(subresource, true);
    const Picture picture = found.GetPicture();
    *mapped = {picture.address, uint32_t(picture.rowPitch),
               uint32_t(picture.rowPitch * picture.layout.Rows())};
    return S_OK;
}

void ImmediateContext::Unmap(ID3D11Resource* resource, uint32_t subresource) {
    const Use use(*this);
    const Subresource found = FindSubresource(resource, subresource);
    if (!found.storage || !found.IsMapped())
        return Report("A resource is unmapped that isn't mapped.");
    found.storage->SetMapped(subresource, false);
}

// A copy has no answer: that it failed shows when the processor next maps something.
void ImmediateContext::CopySubresourceRegion(ID3D11Resource* to, uint32_t toSubresource,
                                             uint32_t toX, uint32_t toY, uint32_t,
                                             ID3D11Resource* from, uint32_t fromSubresource,
                                             const D3D11_BOX* box) {
    const Use use(*this);
    const bool isLost = Calls::Enter("ID3D11DeviceContext.CopySubresourceRegion").has_value();
    if (isLost)
        mHasLostCopy = true;
    else
        Copy(FindSubresource(to, toSubresource), toX, toY, FindSubresource(from, fromSubresource),
             box);
}

void ImmediateContext::CopyResource(ID3D11Resource* to, ID3D11Resource* from) {
    const Use use(*this);
    const bool isLost = Calls::Enter("ID3D11DeviceContext.CopyResource").has_value();
    const auto* const source = dynamic_cast<Storage*>(from);
    const auto* const target = dynamic_cast<Storage*>(to);
    if (isLost)
        mHasLostCopy = true;
    else if (!source || !target || source->PictureCount() != target->PictureCount() ||
             source->GetPicture(0).layout.width != target->GetPicture(0).layout.width ||
             source->GetPicture(0).layout.height != target->GetPicture(0).layout.height)
        Report("Two resources of different sizes are copied as a whole.");
    else
        for (uint32_t i = 0; i < source->PictureCount(); ++i)
            Copy(FindSubresource(to, i), 0, 0, FindSubresource(from, i), nullptr);
}

} // namespace Direct3D
