#include "CanonRaw/DebayerBuffer.h"

#include <Dravik/Device.h>

#include <limits>

namespace Wendrix::CanonRaw {

namespace {

// Rows are padded to whole groups of pixels.
uint32_t PadRow(uint32_t bytes, uint32_t channels, uint32_t alignment) {
    const uint32_t group = channels * alignment;
    return alignment > 1 ? (bytes + group - 1) / group * group : bytes;
}

} // namespace

DebayerBuffer::DebayerBuffer(const CanonSDKRuntime& runtime, int width, int height,
                             const SDKPixels& pixels)
    : mState(runtime.State()), mHeight(height),
      mUsedRowBytes(uint32_t(width) * pixels.BytesPerPixel()), mRowBytes(mUsedRowBytes) {
    if (const auto device = runtime.FindDebayerDevice()) {
        mRowBytes = PadRow(mUsedRowBytes, pixels.channels, device->GetRowAlignment());
        if (FitsSDK())
            AllocateOnDevice(device, mState.mode);
        if (HasMemory())
            return;
        mCUDAMemory.reset();
        mHostMemory.reset();
        mRowBytes = mUsedRowBytes;
        mDeviceKind = CRM_DEVICE_CPU;
    }
    if (FitsSDK())
        mMemory = quoncore::allocator::RecycledMemory::Create(Size());
}

bool DebayerBuffer::FitsSDK() const {
    return uint64_t(mRowBytes) * uint64_t(mHeight) <= std::numeric_limits<uint32_t>::max();
}

void DebayerBuffer::AllocateOnDevice(const std::shared_ptr<Dravik::Device>& device,
                                     CrmDeviceKind kind) {
    const Dravik::ScopedExclusiveAccess access(device, "CanonRawDebayer");
    mDeviceKind = kind;
    if (kind == CRM_DEVICE_CUDA)
        mCUDAMemory.emplace(device, Size());
    mHostMemory.emplace(device, Size());
}

void* DebayerBuffer::Address() const {
    if (mMemory)
        return mMemory->Data();
    if (!mHostMemory || !mHostMemory->GetDeviceAddress())
        return nullptr;
    return mCUDAMemory ? mCUDAMemory->GetDeviceAddress() : mHostMemory->GetDeviceAddress();
}

bool DebayerBuffer::FinishDevice(uint32_t writtenBytes, bool hasSucceeded) {
    const uint32_t rowBytes = writtenBytes / uint32_t(mHeight);
    if (hasSucceeded && rowBytes >= mUsedRowBytes && rowBytes <= mRowBytes &&
        (!mCUDAMemory || CopyFromDevice(writtenBytes))) {
        mRowBytes = rowBytes; // the SDK may leave the padding out
        return true;
    }
    if (mCUDAMemory)
        cudaStreamSynchronize(mState.cudaStream);
    return false;
}

bool DebayerBuffer::CopyFromDevice(uint32_t writtenBytes) {
    return cudaMemcpyAsync(mHostMemory->GetDeviceAddress(), mCUDAMemory->GetDeviceAddress(),
                           writtenBytes, cudaMemcpyDeviceToHost,
                           mState.cudaStream) == cudaSuccess &&
           cudaEventRecord(mState.cudaEvent, mState.cudaStream) == cudaSuccess &&
           cudaEventSynchronize(mState.cudaEvent) == cudaSuccess;
}

const uint8_t* DebayerBuffer::MapRows() {
    if (mMemory)
        return reinterpret_cast<const uint8_t*>(mMemory->Data());
    return mHostMemory->Map() == 0 ? static_cast<const uint8_t*>(mHostMemory->GetHostAddress())
                                   : nullptr;
}

} // namespace Wendrix::CanonRaw
