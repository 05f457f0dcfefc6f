#pragma once

#include <Dravik/Device.h>
#include <Tarvel/Frames.h>

#include <array>
#include <cstdint>
#include <memory>

namespace Wendrix::GPUDecoder {

// Enqueues what a GPU frame shows in place of a picture: a kernel's blue in NV12 frames of CUDA
// devices, the colour (R, G, B and alpha) in all others. 0, or a negative value: no such kernel, or
// the device takes no work. Throws NullPtrException for a frame that isn't in a GPU's memory.
int32_t FillFrame(const std::shared_ptr<Dravik::Device>& device, const Tarvel::VideoFrameRef& frame,
                  const std::array<float, 4>& color);

} // namespace Wendrix::GPUDecoder
