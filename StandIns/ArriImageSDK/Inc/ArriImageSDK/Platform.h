// Where transforms run, and the memory that they share.
#pragma once

#include "ArriImageSDK/Types.h"

struct CUstream_st;

namespace ArriImageSdk::Platform {

using Types::UUID;

namespace Cpu {
ARRI_IMAGE_API const UUID& platformId();
}
namespace Cuda {
ARRI_IMAGE_API const UUID& platformId();
}
namespace Metal {
ARRI_IMAGE_API const UUID& platformId();
}
namespace OpenCl {
ARRI_IMAGE_API const UUID& platformId();
}

class IMemoryBlock : public IInterfaceObject {
public:
    virtual UUID platformId() const = 0;
    virtual size_t size() const = 0;
    virtual void* data() const = 0;
};

class IMemoryAllocator : public IInterfaceObject {
public:
    virtual UUID platformId() const = 0;
    virtual Result allocate(size_t size, SharedPtr<IMemoryBlock>& block) = 0;
    virtual Result operation3() = 0;
    virtual Result allocatePitched(size_t width, size_t height, size_t& pitch,
                                   SharedPtr<IMemoryBlock>& block) = 0;
    virtual Result free(IMemoryBlock* block) = 0; // blocks free themselves
    virtual Result operation6() = 0;
};

// Work of one queue is done in its order.
class ICommandQueueProvider : public IInterfaceObject {
public:
    virtual UUID platformId() const = 0;
};

// What a provider of the CUDA platform is. Its interfaceId says so.
class ICudaCommandQueueProvider : public ICommandQueueProvider {
public:
    static constexpr UUID kInterfaceId{"bf142919-b65c-4dea-b74a-958e92b56514"};

    virtual CUstream_st* stream() const = 0; // its own
    virtual int32_t device() const = 0;
};

enum class TaskStatus : int32_t { Pending = 0, Complete = 2, Failed = 4 };

// Work that goes on after the call that began it.
class ITaskFuture : public IInterfaceObject {
public:
    virtual TaskStatus isReady() const = 0;
    virtual Result result() const = 0;
    virtual TaskStatus wait() const = 0;
};

// Of device memory, and of memory that the host writes for the device. The flags are 0xC0000000 and
// 0x60000000.
class IComputeDevice : public IInterfaceObject {
public:
    virtual UUID platformId() const = 0;
    virtual std::string name() const = 0;
    virtual Result allocator(uint32_t flags, SharedPtr<IMemoryAllocator>& allocator) = 0;
    virtual Result transferAllocator(uint32_t flags, SharedPtr<IMemoryAllocator>& allocator) = 0;
    virtual Result commandQueueProvider(SharedPtr<ICommandQueueProvider>& provider) = 0;
};

class IComputeDeviceManager {
public:
    virtual size_t deviceCount(const UUID& platform) const = 0;
    virtual Result device(const UUID& platform, size_t index,
                          SharedPtr<IComputeDevice>& device) = 0;

protected:
    ~IComputeDeviceManager() = default;
};

// Lives as long as the process. The processors are always there; CUDA and OpenCL as often as the
// host has usable devices.
ARRI_IMAGE_API IComputeDeviceManager& deviceManager();

} // namespace ArriImageSdk::Platform
