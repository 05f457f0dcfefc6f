// From the rows of a RAW decoder to those of a GPU frame.
#pragma once

#include "Dravik/Device.h"
#include "quoncore/guid.h"
#include "quonmediatypes/PixelFormat.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

namespace Dravik {

struct ColorConvertParams {
    std::array<float, 9> matrix{1, 0, 0, 0, 1, 0, 0, 0, 1}; // of R, G and B, row by row
    int32_t sourceBits = 0; // of a sample; the functions below take 32 alone
};

// Floats, of one or three channels a pixel, into a GPU frame with four; alpha becomes 1. The source
// has its top row first and the frame its bottom row. Without parameters the colours stay.
//
// Answers 0 when the device has the work in its queue, before it is done. A negative value for null
// addresses, sizes below 1, short rows, formats other than four floats or half floats, and without
// a device. The GUID of the renderer has no effect.
QUON_API int32_t SwizzleMonochrome32ftoBGRA32f(
    const std::shared_ptr<Device>& device, const void* from, size_t fromPitch, int32_t width,
    int32_t height, void* to, const quonmediatypes::PixelFormat& format, int32_t toRowBytes,
    const std::shared_ptr<ColorConvertParams>& params, const quoncore::utility::Guid& renderer);
QUON_API int32_t SwizzleRGB32ftoBGRA32f(const std::shared_ptr<Device>& device, const void* from,
                                        size_t fromPitch, int32_t width, int32_t height, void* to,
                                        const quonmediatypes::PixelFormat& format,
                                        int32_t toRowBytes,
                                        const std::shared_ptr<ColorConvertParams>& params,
                                        const quoncore::utility::Guid& renderer);

} // namespace Dravik
