// The GPUs of the machine.
#pragma once

#include "quoncore/Export.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <set>
#include <string>

namespace Dravik {

enum class DeviceFramework : int32_t { CUDA = 0, OpenCL = 1, Metal = 2, Fourth = 3 };
enum class DeviceVendor : int32_t { Other = 0, AMD = 1, Intel = 2, NVIDIA = 3, Qualcomm = 7 };

struct DeviceValues {
    DeviceFramework framework = DeviceFramework::CUDA;
    int32_t index = 0; // 0 to 3, within the framework
    DeviceVendor vendor = DeviceVendor::Other;
    bool usable = true;
    bool shuttingDown = false;
    bool integrated = false; // shares the processor's memory
    uint64_t memorySize = 0;
    std::string name = {};
    std::set<std::string> extensions = {};
    double computeCapability = 0;
    uint32_t computeUnits = 0;
};

// Any thread may ask. Whether it is usable and shutting down can change during its life.
class QUON_API Device {
public:
    virtual ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    DeviceFramework GetFramework() const { return mValues.framework; }
    int32_t GetIndex() const { return mValues.index; }
    DeviceVendor GetVendor() const { return mValues.vendor; }
    bool IsUsable() const { return mUsable; }
    bool IsShuttingDown() const { return mShuttingDown; }
    bool IsIntegrated() const { return mValues.integrated; }
    uint64_t GetMemorySize() const { return mValues.memorySize; }
    const std::string& GetName() const { return mValues.name; }
    const std::set<std::string>& GetExtensions() const { return mValues.extensions; }
    double GetComputeCapability() const { return mValues.computeCapability; }
    uint32_t GetComputeUnits() const { return mValues.computeUnits; }
    uint64_t GetIdentity() const { return mIdentity; } // no two devices of a process share it

protected:
    explicit Device(DeviceValues values);

    std::atomic<bool> mUsable;
    std::atomic<bool> mShuttingDown;

private:
    const DeviceValues mValues;
    const uint64_t mIdentity;
};

// Whether the list of devices is known.
QUON_API bool IsInitialized();

namespace Detail {

QUON_API size_t GetDeviceCount();
QUON_API std::shared_ptr<Device> GetDevice(size_t index); // empty past the end
// The first usable one of the framework, or empty.
QUON_API std::shared_ptr<Device> GetPrimaryDevice(DeviceFramework framework);
QUON_API bool IsFrameworkSupported(DeviceFramework framework);

} // namespace Detail
} // namespace Dravik
