// The GPUs of the machine.
#pragma once

#include "quoncore/Export.h"
#include "quoncore/threads.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct CUctx_st;
struct _cl_platform_id;
struct _cl_device_id;
struct _cl_context;
struct _cl_command_queue;
struct ID3D11Device;
struct ID3D11DeviceContext;

namespace Dravik {

class CommandQueue;
class ReleaseRequests;

enum class DeviceFramework : int32_t { CUDA = 0, OpenCL = 1, Metal = 2, Fourth = 3 };
enum class DeviceVendor : int32_t { Other = 0, AMD = 1, Intel = 2, NVIDIA = 3, Qualcomm = 7 };

// What the device is to the drivers' libraries; empty where it has no such side. The device holds
// them until it is destroyed.
struct DeviceHandles {
    std::shared_ptr<CUctx_st> cudaContext;

    _cl_platform_id* openCLPlatform = nullptr; // the driver's own
    _cl_device_id* openCLDevice = nullptr;
    std::shared_ptr<_cl_context> openCLContext;
    std::shared_ptr<_cl_command_queue> openCLQueue;

    std::shared_ptr<ID3D11Device> d3d11Device;
    std::shared_ptr<ID3D11DeviceContext> d3d11ImmediateContext;
    bool mayUseD3D11Device = true; // whether others than the host may decode and encode on it
};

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
    uint32_t rowAlignment = 1; // rows are padded so that those of one channel have such a size
    DeviceHandles handles = {};
};

// What a device can refuse.
enum class DeviceCall : int32_t { Allocate, Map, Unmap, BindTexture, Launch };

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
    const DeviceHandles& GetHandles() const { return mValues.handles; }
    uint32_t GetRowAlignment() const { return mValues.rowAlignment; }

    CommandQueue& GetCommandQueue() { return *mCommandQueue; }
    size_t GetAllocatedMemory() const; // bytes in use

    // A device that leaves waits until every reservation is released, by whatever thread. Later
    // ones can keep it: ask IsShuttingDown before and behind the reservation. The flag is false.
    void AcquireReservation(bool);
    void ReleaseReservation(bool);
    const std::shared_ptr<ReleaseRequests>& GetReleaseRequests() const { return mReleaseRequests; }

    // The device for one thread alone, which may take it several times. The name tells others who
    // it is: it shows in the report of a thread that waits for long.
    void AcquireExclusiveAccess(std::string_view name);
    void ReleaseExclusiveAccess();
    bool CurrentThreadHasExclusiveAccess() const;
    std::string GetExclusiveAccessName() const; // the last one that this thread took

    // For this library.
    virtual bool Accepts(DeviceCall) { return true; }
    struct DeviceMemoryUse& GetMemoryUse() {
        return *mMemoryUse;
    }

protected:
    explicit Device(DeviceValues values);

    // Nobody gets it any more; returns when nobody needs it.
    void ShutDown();

    std::atomic<bool> mUsable;
    std::atomic<bool> mShuttingDown;

private:
    const DeviceValues mValues;
    const uint64_t mIdentity;
    const std::shared_ptr<struct ImmediateContext> mImmediateContext;
    const std::shared_ptr<ReleaseRequests> mReleaseRequests;
    const std::unique_ptr<class Reservations> mReservations;
    const std::unique_ptr<struct DeviceMemoryUse> mMemoryUse;
    const std::unique_ptr<CommandQueue> mCommandQueue;

    quoncore::threads::RecursiveMutex mExclusiveAccess{"Dravik device"};
    std::atomic<uint64_t> mAccessOwner{0}; // a thread id
    std::vector<std::string> mAccessNames; // the owner's
};

class ScopedExclusiveAccess {
public:
    ScopedExclusiveAccess(std::shared_ptr<Device> device, std::string_view name)
        : mDevice(std::move(device)) {
        mDevice->AcquireExclusiveAccess(name);
    }
    ~ScopedExclusiveAccess() { mDevice->ReleaseExclusiveAccess(); }
    ScopedExclusiveAccess(const ScopedExclusiveAccess&) = delete;
    ScopedExclusiveAccess& operator=(const ScopedExclusiveAccess&) = delete;

private:
    const std::shared_ptr<Device> mDevice;
};

class ScopedReservation {
public:
    explicit ScopedReservation(std::shared_ptr<Device> device) : mDevice(std::move(device)) {
        mDevice->AcquireReservation(false);
    }
    ~ScopedReservation() { mDevice->ReleaseReservation(false); }
    ScopedReservation(const ScopedReservation&) = delete;
    ScopedReservation& operator=(const ScopedReservation&) = delete;

private:
    const std::shared_ptr<Device> mDevice;
};

// Whether the list of devices is known.
QUON_API bool IsInitialized();

namespace Detail {

QUON_API size_t GetDeviceCount();
QUON_API std::shared_ptr<Device> GetDevice(size_t index); // empty past the end
// The first usable one of the framework that doesn't leave, or empty.
QUON_API std::shared_ptr<Device> GetPrimaryDevice(DeviceFramework framework);
QUON_API bool IsFrameworkSupported(DeviceFramework framework);

} // namespace Detail
} // namespace Dravik
