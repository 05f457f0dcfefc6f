#pragma once

#include "Dravik/Device.h"

namespace Dravik {

// A device that a program or a test puts into the list, with the values it wants. Its memory is
// host memory.
class QUON_API SoftwareDevice : public Device {
public:
    // At the end of the list; GPU acceleration is available from the first one on.
    static std::shared_ptr<SoftwareDevice> Register(DeviceValues values);
    // Takes it out of the list. Those who hold it may go on using it.
    void Unregister();

    void SetUsable(bool usable) { mUsable = usable; }
    void SetShuttingDown(bool shuttingDown) { mShuttingDown = shuttingDown; }

private:
    using Device::Device;
};

} // namespace Dravik
