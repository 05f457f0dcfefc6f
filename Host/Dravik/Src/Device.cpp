#include "Dravik/Device.h"

#include "DeviceMemoryUse.h"
#include "Dravik/CommandQueue.h"
#include "Dravik/ReleaseRequests.h"
#include "Dravik/SoftwareDevice.h"
#include "ImmediateContext.h"
#include "Pelmora/Pelmora.h"
#include "quoncore/neverdestroyed.h"
#include "Reservations.h"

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

DeviceList& GetDeviceList() {
    static quoncore::NeverDestroyed<DeviceList> list;
    return *list;
}

uint64_t MakeIdentity() {
    static std::atomic<uint64_t> last{0};
    return ++last;
}

} // namespace

Device::Device(DeviceValues values)
    : mUsable(values.usable), mShuttingDown(values.shuttingDown), mValues(std::move(values)),
      mIdentity(MakeIdentity()), mImmediateContext(ShareImmediateContext(mValues.handles)),
      mReleaseRequests(std::make_shared<ReleaseRequests>()),
      mReservations(std::make_unique<Reservations>()),
      mMemoryUse(std::make_unique<DeviceMemoryUse>()),
      mCommandQueue(std::make_unique<CommandQueue>(*this)) {}

Device::~Device() = default;

size_t Device::GetAllocatedMemory() const {
    return *mMemoryUse->allocated;
}

void Device::AcquireReservation(bool) {
    mReservations->Acquire();
}

void Device::ReleaseReservation(bool) {
    mReservations->Release();
}

void Device::ShutDown() {
    mShuttingDown = true;
    mReleaseRequests->Call(ReleaseRequests::kEverything);
    mReservations->WaitUntilNone();
}

void Device::AcquireExclusiveAccess(std::string_view name) {
    std::string holder(name);
    mExclusiveAccess.Lock(holder.c_str(), quoncore::threads::RecursiveMutex::kDefaultTimeout);
    mAccessOwner = quoncore::threads::GetCurrentThreadID();
    mAccessNames.push_back(std::move(holder));
}

void Device::ReleaseExclusiveAccess() {
    mAccessNames.pop_back();
    if (mAccessNames.empty())
        mAccessOwner = 0;
    mExclusiveAccess.Unlock();
}

bool Device::CurrentThreadHasExclusiveAccess() const {
    return mAccessOwner == quoncore::threads::GetCurrentThreadID();
}

std::string Device::GetExclusiveAccessName() const {
    return CurrentThreadHasExclusiveAccess() ? mAccessNames.back() : std::string();
}

std::shared_ptr<SoftwareDevice> SoftwareDevice::Register(DeviceValues values) {
    const std::shared_ptr<SoftwareDevice> device(new SoftwareDevice(std::move(values)));
    DeviceList& list = GetDeviceList();
    const std::scoped_lock lock(list.mutex);
    list.devices.push_back(device);
    Pelmora::SetGPUDevicesPresent(true);
    return device;
}

void SoftwareDevice::Unregister() {
    ShutDown();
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

void SoftwareDevice::Fail(DeviceCall call, int afterCalls) {
    const std::scoped_lock lock(mFailuresMutex);
    mFailures[call] = afterCalls;
}

bool SoftwareDevice::Accepts(DeviceCall call) {
    const std::scoped_lock lock(mFailuresMutex);
    const auto failure = mFailures.find(call);
    if (failure == mFailures.end() || failure->second-- > 0)
        return true;
    mFailures.erase(failure);
    return false;
}

void SoftwareDevice::HoldQueue() {
    GetCommandQueue().Hold();
}

void SoftwareDevice::ReleaseQueue() {
    GetCommandQueue().Release();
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
        if (device->GetFramework() == framework && device->IsUsable() && !device->IsShuttingDown())
            return device;
    return nullptr;
}

bool IsFrameworkSupported(DeviceFramework framework) {
    return GetPrimaryDevice(framework) != nullptr;
}

} // namespace Detail
} // namespace Dravik
