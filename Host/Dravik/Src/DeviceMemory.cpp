#include "Dravik/DeviceMemory.h"

#include "DeviceMemoryUse.h"
#include "quoncore/allocator.h"
#include "Results.h"

#include <utility>

namespace Dravik {

std::shared_ptr<void> AllocateDeviceMemory(const std::shared_ptr<Device>& device, size_t size,
                                           uint32_t) {
    if (!device || size == 0 || !device->Accepts(DeviceCall::Allocate))
        return nullptr;
    auto memory = quoncore::allocator::RecycledMemory::Create(size);
    if (!memory || !memory->Data())
        return nullptr;
    const std::shared_ptr<std::atomic<size_t>> allocated = device->GetMemoryUse().allocated;
    *allocated += size;
    return {static_cast<void*>(memory->Data()), [memory, allocated, size](void*) mutable {
                memory.reset();
                *allocated -= size;
            }};
}

int32_t LoadDeviceMemory(const std::shared_ptr<Device>& device, const FillDeviceMemory& fill,
                         std::shared_ptr<void>& memory, size_t size, int32_t assetType,
                         const quoncore::utility::Guid& guid,
                         const DeviceMemoryAllocator& allocate) {
    memory = nullptr;
    if (!device || !fill || !allocate)
        return kResult_Failed;
    const bool hasName = guid != quoncore::utility::Guid();
    DeviceMemoryUse& use = device->GetMemoryUse();
    if (hasName) {
        const std::scoped_lock lock(use.mutex);
        const DeviceMemoryUse::Asset& last = use.assets[assetType];
        if (last.memory && last.guid == guid && last.size == size) {
            memory = last.memory;
            return kResult_Success;
        }
    }
    std::shared_ptr<void> loaded = allocate(device, size);
    if (!loaded)
        return kResult_NoMemory;
    fill(loaded.get(), size);
    memory = loaded;
    if (hasName) {
        const std::scoped_lock lock(use.mutex);
        std::swap(use.assets[assetType].memory, loaded); // the old one goes after the lock
        use.assets[assetType].guid = guid;
        use.assets[assetType].size = size;
    }
    return kResult_Success;
}

ScopedRecordedHostMemory::ScopedRecordedHostMemory(std::shared_ptr<Device> device, size_t size,
                                                   uint32_t flags)
    : mDevice(std::move(device)), mMemory(AllocateDeviceMemory(mDevice, size, flags)), mSize(size) {
}

ScopedRecordedHostMemory::~ScopedRecordedHostMemory() = default;

int32_t ScopedRecordedHostMemory::Map() {
    if (!mMemory || !mDevice->Accepts(DeviceCall::Map))
        return kResult_NoMemory;
    mMapping = mMemory.get();
    return kResult_Success;
}

int32_t ScopedRecordedHostMemory::Unmap() {
    const bool isMapped = std::exchange(mMapping, nullptr) != nullptr;
    return isMapped && mDevice->Accepts(DeviceCall::Unmap) ? kResult_Success : kResult_Failed;
}

} // namespace Dravik
