// Pictures and tables that kernels look values up in.
#pragma once

#include "Dravik/Device.h"
#include "quonmediatypes/PixelFormat.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

namespace Dravik {

// Where a texture's values lie: row after row, without padding.
struct TextureBinding {
    const std::byte* address = nullptr;
    size_t texelBytes = 0;
    size_t texelCount = 0;
};

// A name in a program's source that memory is bound to. Copies are the same texture. One thread at
// a time, from binding to launch.
class Texture {
public:
    explicit operator bool() const { return mBinding != nullptr; }
    const TextureBinding& GetBinding() const { return *mBinding; }

private:
    friend QUON_API Texture LoadTexture(const std::shared_ptr<Device>&, std::string_view,
                                        std::string_view, int32_t, int32_t, uint32_t);
    friend QUON_API int32_t BindTexture(const std::shared_ptr<Device>&, const Texture&,
                                        const std::shared_ptr<void>&, size_t, size_t, uint32_t,
                                        uint32_t, const quonmediatypes::PixelFormat&, uint32_t);

    std::shared_ptr<TextureBinding> mBinding;
};

// Empty when the program has no such texture. Kernels read texels at their centres, where address
// and filter mode make no difference; the flags are 0.
QUON_API Texture LoadTexture(const std::shared_ptr<Device>& device, std::string_view program,
                             std::string_view name, int32_t addressMode, int32_t filterMode,
                             uint32_t flags);

// 0, or a negative value for an empty texture, no memory, or rows that aren't exactly as long as
// their texels. The memory has to stay until the last kernel launched with this binding is done.
// The flags are 0.
QUON_API int32_t BindTexture(const std::shared_ptr<Device>& device, const Texture& texture,
                             const std::shared_ptr<void>& memory, size_t offset, size_t rowBytes,
                             uint32_t width, uint32_t height,
                             const quonmediatypes::PixelFormat& format, uint32_t flags);

} // namespace Dravik
