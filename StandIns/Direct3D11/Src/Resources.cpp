#include "Resources.h"

#include "Direct3D11/Machine.h"

namespace Direct3D {

namespace {

constexpr uint32_t kMaximumSide = 16384;
constexpr uint32_t kMaximumArraySize = 2048;
constexpr size_t kMaximumBytes = size_t(1) << 31; // of one resource

// Longer than rows that are rounded up to 128 bytes, as hosts have them: whoever takes one length
// for the other finds out.
constexpr size_t RoundUpRow(size_t rowBytes) {
    return (rowBytes + 128 + 255) / 256 * 256;
}

Layout GetLayout(const D3D11_TEXTURE2D_DESC& description) {
    return {FindPlanes(description.Format), description.Width, description.Height};
}

Layout GetLayout(const D3D11_BUFFER_DESC& description) {
    return {FindPlanes(DXGI_FORMAT_P8), description.ByteWidth, 1};
}

// Staging resources belong to the processor and to copies alone, all others to the card alone.
HRESULT CheckUse(D3D11_USAGE usage, uint32_t bindFlags, uint32_t processorAccess,
                 uint32_t miscellaneousFlags) {
    constexpr uint32_t kAccess = D3D11_CPU_ACCESS_READ | D3D11_CPU_ACCESS_WRITE;
    if (processorAccess & ~kAccess)
        return E_INVALIDARG;
    if (usage == D3D11_USAGE_STAGING)
        return processorAccess != 0 && bindFlags == 0 && miscellaneousFlags == 0 ? S_OK
                                                                                 : E_INVALIDARG;
    return usage == D3D11_USAGE_DEFAULT && processorAccess == 0 ? S_OK : E_INVALIDARG;
}

} // namespace

Storage::Storage(const Layout& layout, size_t rowPitch, uint32_t pictures, uint32_t processorAccess)
    : mLayout(layout), mRowPitch(rowPitch), mProcessorAccess(processorAccess), mIsMapped(pictures),
      mMemory(static_cast<std::byte*>(
          ::operator new(layout.Rows() * rowPitch * pictures, Free::kAlignment, std::nothrow))) {}

Picture Storage::GetPicture(uint32_t subresource) const {
    return {mLayout, mMemory.get() + mLayout.Rows() * mRowPitch * subresource, mRowPitch};
}

bool Storage::Allows(D3D11_MAP access) const {
    switch (access) {
    case D3D11_MAP_READ:
        return mProcessorAccess & D3D11_CPU_ACCESS_READ;
    case D3D11_MAP_WRITE:
        return mProcessorAccess & D3D11_CPU_ACCESS_WRITE;
    case D3D11_MAP_READ_WRITE:
        return mProcessorAccess == (D3D11_CPU_ACCESS_READ | D3D11_CPU_ACCESS_WRITE);
    }
    return false;
}

HRESULT Texture::Check(const D3D11_TEXTURE2D_DESC& description) {
    const Layout layout = GetLayout(description);
    if (layout.planes.empty() || layout.width == 0 || layout.height == 0 ||
        layout.width > kMaximumSide || layout.height > kMaximumSide || description.MipLevels != 1 ||
        description.ArraySize == 0 || description.ArraySize > kMaximumArraySize ||
        description.SampleDesc != DXGI_SAMPLE_DESC{1, 0})
        return E_INVALIDARG;
    if (layout.Rows() * RoundUpRow(layout.RowBytes()) * description.ArraySize > kMaximumBytes)
        return E_OUTOFMEMORY;
    return CheckUse(description.Usage, description.BindFlags, description.CPUAccessFlags,
                    description.MiscFlags);
}

Texture::Texture(ID3D11Device* device, const D3D11_TEXTURE2D_DESC& description)
    : Resource(device, description, GetLayout(description),
               RoundUpRow(GetLayout(description).RowBytes()), description.ArraySize) {}

HRESULT Buffer::Check(const D3D11_BUFFER_DESC& description) {
    if (description.ByteWidth == 0)
        return E_INVALIDARG;
    if (description.ByteWidth > kMaximumBytes)
        return E_OUTOFMEMORY;
    return CheckUse(description.Usage, description.BindFlags, description.CPUAccessFlags,
                    description.MiscFlags);
}

Buffer::Buffer(ID3D11Device* device, const D3D11_BUFFER_DESC& description)
    : Resource(device, description, GetLayout(description), description.ByteWidth, 1) {}

PictureMemory TextureMemory(ID3D11Texture2D* texture, uint32_t subresource) {
    const auto* storage = dynamic_cast<Texture*>(texture);
    if (!storage || subresource >= storage->PictureCount())
        return {};
    const Picture picture = storage->GetPicture(subresource);
    return {picture.address, uint32_t(picture.rowPitch), picture.layout.height};
}

} // namespace Direct3D
