#pragma once

#include <Dravik/Device.h>

#include <memory>

namespace Wendrix {

// Empty without one, and where the user has switched GPU acceleration off.
std::shared_ptr<Dravik::Device> GetPrimaryDeviceForFramework(Dravik::DeviceFramework framework);

} // namespace Wendrix
