#include "Dravik/Device.h"

#include "Dravik/SoftwareDevice.h"
#include "Pelmora/Pelmora.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace Dravik {

namespace {

struct DeviceList {
    std::mutex mutex;
    std::vector<std::shared_ptr<Device>> devices;
};

// Never destroyed: codecs may still ask while the process ends.
DeviceList& GetDeviceList() {
    static DeviceList& list = *new DeviceList;
    return list;
}

uint64_t MakeIdentity() {
    static std::atomic<uint64_t> last{0};
    return ++last;
}

} // namespace

Device::Device(DeviceValues values)
    : mUsable(values.usable), mShuttingDown(values.shuttingDown), mValues(std::move(values)),
      mIdentity(MakeIdentity()) {}

Device::~Device() = default;

std::shared_ptr<SoftwareDevice> SoftwareDevice::Register(DeviceValues values) {
    const std::shared_ptr<SoftwareDevice> device(new SoftwareDevice(std::move(values)));
    DeviceList& list = GetDeviceList();
    const std::scoped_lock lock(list.mutex);
    list.devices.push_back(device);
    Pelmora::SetGPUDevicesPresent(true);
    return device;
}

void SoftwareDevice::Unregister() {
    DeviceList& list = GetDeviceList();
    std::shared_ptr<Device> last; // may be the last reference: destroyed after the lock is gone
    const std::scoped_lock lock(list.mutex);
    const auto found = std::ranges::find(list.devices, this, &std::shared_ptr<Device>::get);
    if (found == list.devices.end())
        return;
    last = std::move(*found);
    list.devices.erase(found);
    Pelmora::SetGPUDevicesPresent(!list.devices.empty());
}

bool IsInitialized() {
    return Detail::GetDeviceCount() > 0;
}

namespace Detail {

size_t GetDeviceCount() {
    DeviceList& list = GetDeviceList();
    const std::scoped_lock lock(list.mutex);
    return list.devices.size();
}

std::shared_ptr<Device> GetDevice(size_t index) {
    DeviceList& list = GetDeviceList();
    const std::scoped_lock lock(list.mutex);
    return index < list.devices.size() ? list.devices[index] : nullptr;
}

std::shared_ptr<Device> GetPrimaryDevice(DeviceFramework framework) {
    DeviceList& list = GetDeviceList();
    const std::scoped_lock lock(list.mutex);
    for (const std::shared_ptr<Device>& device : list.devices)
        if (device->GetFramework() == framework && device->IsUsable())
            return device;
    return nullptr;
}

bool IsFrameworkSupported(DeviceFramework framework) {
    return GetPrimaryDevice(framework) != nullptr;
}

} // namespace Detail
} // namespace Dravik
