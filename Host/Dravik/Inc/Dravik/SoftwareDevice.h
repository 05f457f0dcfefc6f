#pragma once

#include "Dravik/Device.h"

#include <map>
#include <memory>
#include <mutex>
#include <utility>

namespace Dravik {

// A device that a program or a test puts into the list, with the values it wants. Its memory is
// host memory, and it does its work during the calls that enqueue it.
class QUON_API SoftwareDevice : public Device {
public:
    // At the end of the list; GPU acceleration is available from the first one on.
    static std::shared_ptr<SoftwareDevice> Register(DeviceValues values);
    // Shuts it down, which asks everybody to release what they hold of it and waits for
    // reservations, and takes it out of the list. Those who hold it may go on using it.
    void Unregister();

    void SetUsable(bool usable) { mUsable = usable; }
    void SetShuttingDown(bool shuttingDown) { mShuttingDown = shuttingDown; }

    // For tests: the call after so many others of its kind fails, once.
    void Fail(DeviceCall call, int afterCalls = 0);
    // For tests: work that is enqueued waits until as many calls of Release have come; the last one
    // does it.
    void HoldQueue();
    void ReleaseQueue();

    bool Accepts(DeviceCall call) override;

private:
    using Device::Device;

    std::mutex mFailuresMutex;
    std::map<DeviceCall, int> mFailures; // calls that still succeed before it
};

// The queue held while this lives.
class ScopedHeldQueue {
public:
    explicit ScopedHeldQueue(std::shared_ptr<SoftwareDevice> device) : mDevice(std::move(device)) {
        mDevice->HoldQueue();
    }
    ~ScopedHeldQueue() { mDevice->ReleaseQueue(); }
    ScopedHeldQueue(const ScopedHeldQueue&) = delete;
    ScopedHeldQueue& operator=(const ScopedHeldQueue&) = delete;

private:
    const std::shared_ptr<SoftwareDevice> mDevice;
};

} // namespace Dravik
