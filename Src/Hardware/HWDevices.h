// The GPU library's devices, as the vendor queries and decoder limits walk them.
#pragma once

#include "Wendrix/CodecTypes.h"

#include <Dravik/Device.h>

#include <memory>

namespace Wendrix {

// Whether the vendor's driver works: its evaluator says so, or a usable device is there.
bool IsHardwareDriverAvailable(Dravik::DeviceVendor vendor);

namespace Hardware {

// Empty without GPU acceleration or without such a device.
std::shared_ptr<Dravik::Device> FindFirstUsableDevice(Dravik::DeviceVendor vendor);

} // namespace Hardware

} // namespace Wendrix
