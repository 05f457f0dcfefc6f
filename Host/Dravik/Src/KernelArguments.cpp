#include "Dravik/KernelArguments.h"

#include "Dravik/Texture.h"
#include "Results.h"

#include <bit>

namespace Dravik {

KernelArguments::KernelArguments(size_t expectedCount) {
    mArguments.reserve(expectedCount);
    mBytes.reserve(expectedCount * sizeof(void*));
}

int32_t KernelArguments::Push(const void* value, size_t size, size_t alignment) {
    if (!value || size == 0 || !std::has_single_bit(alignment))
        return mStatus = kResult_Failed;
    const size_t offset = (mBytes.size() + alignment - 1) & ~(alignment - 1);
    const auto* bytes = static_cast<const std::byte*>(value);
    mBytes.resize(offset);
    mBytes.insert(mBytes.end(), bytes, bytes + size);
    mArguments.push_back({offset, size});
    return kResult_Success;
}

int32_t KernelArguments::PushBuffer(const void* deviceAddress) {
    if (!deviceAddress)
        return mStatus = kResult_Failed;
    return Push(&deviceAddress, sizeof(deviceAddress), alignof(const void*));
}

int32_t KernelArguments::PushTexture(const Texture& texture) {
    if (!texture || !texture.GetBinding().address)
        return mStatus = kResult_Failed;
    return Push(&texture.GetBinding(), sizeof(TextureBinding), alignof(TextureBinding));
}

std::span<const std::byte> KernelArguments::Get(size_t index) const {
    if (index >= mArguments.size())
        return {};
    return std::span(mBytes).subspan(mArguments[index].offset, mArguments[index].size);
}

} // namespace Dravik
