#include "Dravik/Texture.h"

#include "Results.h"

namespace Dravik {

Texture LoadTexture(const std::shared_ptr<Device>& device, std::string_view program,
                    std::string_view name, int32_t, int32_t, uint32_t) {
    Texture texture;
    if (device && program == "SonyRaw" && name == "inLUT")
        texture.mBinding = std::make_shared<TextureBinding>();
    return texture;
}

int32_t BindTexture(const std::shared_ptr<Device>& device, const Texture& texture,
                    const std::shared_ptr<void>& memory, size_t offset, size_t rowBytes,
                    uint32_t width, uint32_t height, const quonmediatypes::PixelFormat& format,
                    uint32_t) {
    const uint64_t texelBytes = quonmediatypes::GetBytesPerPixel(format);
    if (!device || !texture || !memory || width == 0 || height == 0 || texelBytes == 0 ||
        rowBytes != width * texelBytes || !device->Accepts(DeviceCall::BindTexture))
        return kResult_Failed;
    *texture.mBinding = {static_cast<const std::byte*>(memory.get()) + offset, texelBytes,
                         size_t(width) * height};
    return kResult_Success;
}

} // namespace Dravik
