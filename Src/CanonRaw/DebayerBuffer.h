// Where the SDK's second stage puts its pixels, and how they come back to the processor.
#pragma once

#include "CanonRaw/CanonSDKRuntime.h"
#include "CanonRaw/StageSettings.h"

#include <Dravik/DeviceMemory.h>
#include <quoncore/allocator.h>

#include <optional>

namespace Wendrix::CanonRaw {

class DebayerBuffer {
public:
    // On the device that the runtime debayers on, or in the processor's memory where there is none
    // or it has no room.
    DebayerBuffer(const CanonSDKRuntime& runtime, int width, int height, const SDKPixels& pixels);

    bool HasMemory() const { return Address() != nullptr; }
    CrmDeviceKind DeviceKind() const { return mDeviceKind; }

    void* Address() const; // for the SDK
    uint32_t RowBytes() const { return mRowBytes; }
    uint32_t Size() const { return mRowBytes * uint32_t(mHeight); }

    // After the SDK's call, whatever it answered: waits until nothing uses the memory any more.
    // False when the pixels didn't come back.
    bool FinishDevice(uint32_t writtenBytes, bool hasSucceeded);

    // The top row, for the processor. Null when there is no picture.
    const uint8_t* MapRows();

private:
    bool FitsSDK() const; // which has sizes of 32 bits
    void AllocateOnDevice(const std::shared_ptr<Dravik::Device>& device, CrmDeviceKind kind);
    bool CopyFromDevice(uint32_t writtenBytes);

    const CanonSdkState& mState;
    const int mHeight;
    const uint32_t mUsedRowBytes;
    uint32_t mRowBytes;
    CrmDeviceKind mDeviceKind = CRM_DEVICE_CPU;
    std::optional<Dravik::ScopedRecordedCUDAMemory> mCUDAMemory;
    std::optional<Dravik::ScopedRecordedHostMemory> mHostMemory;
    std::shared_ptr<quoncore::allocator::RecycledMemory> mMemory;
};

} // namespace Wendrix::CanonRaw
