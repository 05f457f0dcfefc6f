// Memory that kernels read and write. Device addresses are addresses of this process.
#pragma once

#include "Dravik/Device.h"
#include "quoncore/guid.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

namespace Dravik {

// Undefined bytes, freed with the last pointer. Null without memory, for size 0 and without a
// device. The flags are 0.
QUON_API std::shared_ptr<void> AllocateDeviceMemory(const std::shared_ptr<Device>& device,
                                                    size_t size, uint32_t flags = 0);

using FillDeviceMemory = std::function<void(void* address, size_t size)>;
using DeviceMemoryAllocator =
    std::function<std::shared_ptr<void>(const std::shared_ptr<Device>& device, size_t size)>;

// Memory with contents that many frames share, such as a look-up table. The device keeps the last
// of each type and hands it out again for the same GUID and size. For the null GUID it keeps
// nothing. 0, or a negative value and an empty pointer.
QUON_API int32_t LoadDeviceMemory(const std::shared_ptr<Device>& device,
                                  const FillDeviceMemory& fill, std::shared_ptr<void>& memory,
                                  size_t size, int32_t assetType,
                                  const quoncore::utility::Guid& guid,
                                  const DeviceMemoryAllocator& allocate);

// Memory of a device that the processor can reach between Map and Unmap. It has to live until the
// kernels that use it are done.
class QUON_API ScopedRecordedHostMemory {
public:
    ScopedRecordedHostMemory(std::shared_ptr<Device> device, size_t size, uint32_t flags = 0);
    ~ScopedRecordedHostMemory();
    ScopedRecordedHostMemory(const ScopedRecordedHostMemory&) = delete;
    ScopedRecordedHostMemory& operator=(const ScopedRecordedHostMemory&) = delete;

    void* GetDeviceAddress() const { return mMemory.get(); } // null without memory
    size_t GetSize() const { return mSize; }

    int32_t Map();                                    // 0, or 0xa00f0006
    void* GetHostAddress() const { return mMapping; } // null unless mapped
    int32_t Unmap();                                  // 0, or a negative value

private:
    const std::shared_ptr<Device> mDevice;
    const std::shared_ptr<void> mMemory;
    const size_t mSize;
    void* mMapping = nullptr;
};

// Memory of a CUDA device that only the device reaches.
class QUON_API ScopedRecordedCUDAMemory {
public:
    ScopedRecordedCUDAMemory(const std::shared_ptr<Device>& device, size_t size)
        : mMemory(AllocateDeviceMemory(device, size)) {}

    void* GetDeviceAddress() const { return mMemory.get(); } // null without memory

private:
    const std::shared_ptr<void> mMemory;
};

} // namespace Dravik
