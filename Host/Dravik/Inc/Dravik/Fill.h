#pragma once

#include "Dravik/Device.h"
#include "quonmediatypes/PixelFormat.h"

#include <array>
#include <cstdint>
#include <memory>

namespace Dravik {

// Enqueues a picture of one colour, given as R, G, B and alpha from 0 to 1. The two numbers are 0.
// 0, or a negative value for a null address, sizes below 1, formats that no colour can be written
// in, short rows, and without a device.
QUON_API int32_t FillWithColor(const std::shared_ptr<Device>& device, void* address,
                               int32_t rowBytes, const quonmediatypes::PixelFormat& format, int32_t,
                               int32_t, int32_t width, int32_t height,
                               const std::array<float, 4>& color);

} // namespace Dravik
