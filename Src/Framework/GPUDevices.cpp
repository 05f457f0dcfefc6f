#include "Framework/GPUDevices.h"

#include <Pelmora/Pelmora.h>

namespace Wendrix {

std::shared_ptr<Dravik::Device> GetPrimaryDeviceForFramework(Dravik::DeviceFramework framework) {
    return Pelmora::IsGPUAccelerationAvailable() ? Dravik::Detail::GetPrimaryDevice(framework)
                                                 : nullptr;
}

} // namespace Wendrix
