#pragma once

#include "Wendrix/Decoder.h"

#include <memory>

namespace Wendrix::GPUDecoder {

// The device's decoder, which the table gives up; empty when it has none.
std::shared_ptr<Decoder> TakeDeviceDecoder(const Dravik::Device& device);

} // namespace Wendrix::GPUDecoder
