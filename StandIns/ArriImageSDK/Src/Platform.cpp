#include "ArriImageSDK/Platform.h"

#include "Object.h"

#include <CUDA/Runtime.h>
#include <Dravik/DeviceMemory.h>
#include <quoncore/allocator.h>

#include <memory>
#include <utility>

namespace ArriImageSdk::Platform {

const UUID& Cpu::platformId() {
    static constexpr UUID kId("0d0c8b6e-31a0-4f0a-9c7b-6a0a5f2f1a01");
    return kId;
}
const UUID& Cuda::platformId() {
    static constexpr UUID kId("0d0c8b6e-31a0-4f0a-9c7b-6a0a5f2f1a02");
    return kId;
}
const UUID& Metal::platformId() {
    static constexpr UUID kId("0d0c8b6e-31a0-4f0a-9c7b-6a0a5f2f1a03");
    return kId;
}
const UUID& OpenCl::platformId() {
    static constexpr UUID kId("0d0c8b6e-31a0-4f0a-9c7b-6a0a5f2f1a04");
    return kId;
}

namespace {

using GPU = std::shared_ptr<Dravik::Device>; // empty for the processors

class MemoryBlock final : public Object<IMemoryBlock> {
public:
    MemoryBlock(const UUID& platform, std::shared_ptr<void> memory, size_t size)
        : Object("ARRI memory block"), mPlatform(platform), mMemory(std::move(memory)),
          mSize(size) {}

    UUID platformId() const override { return mPlatform; }
    size_t size() const override { return mSize; }
    void* data() const override { return mMemory.get(); }

private:
    const UUID mPlatform;
    const std::shared_ptr<void> mMemory;
    const size_t mSize;
};

class MemoryAllocator final : public Object<IMemoryAllocator> {
public:
    MemoryAllocator(const UUID& platform, GPU gpu)
        : Object("ARRI allocator"), mPlatform(platform), mGPU(std::move(gpu)) {}

    UUID platformId() const override { return mPlatform; }

    Result allocate(size_t size, SharedPtr<IMemoryBlock>& block) override {
        ARRI_IMAGE_ENTER("IMemoryAllocator.allocate");
        std::shared_ptr<void> memory = Allocate(size);
        if (!memory)
            return Result("Out of memory");
        block = makeShared<MemoryBlock>(mPlatform, std::move(memory), size);
        return Result::success();
    }
    Result allocatePitched(size_t width, size_t height, size_t& pitch,
                           SharedPtr<IMemoryBlock>& block) override {
        size_t size = 0;
        if (__builtin_mul_overflow(width, height, &size))
            return {ErrorCode::InvalidSize, "Too large"};
        pitch = width;
        return allocate(size, block);
    }
    Result operation3() override { return Unsupported(); }
    Result free(IMemoryBlock*) override { return Unsupported(); }
    Result operation6() override { return Unsupported(); }

private:
    static Result Unsupported() { return {ErrorCode::Unsupported, "No such operation"}; }

    std::shared_ptr<void> Allocate(size_t size) const {
        if (mGPU)
            return Dravik::AllocateDeviceMemory(mGPU, size);
        const auto memory = quoncore::allocator::RecycledMemory::Create(size);
        return memory && memory->Data() ? std::shared_ptr<void>(memory, memory->Data()) : nullptr;
    }

    const UUID mPlatform;
    const GPU mGPU;
};

class CommandQueueProvider final : public Object<ICommandQueueProvider> {
public:
    explicit CommandQueueProvider(const UUID& platform)
        : Object("ARRI command queue"), mPlatform(platform) {}

    UUID platformId() const override { return mPlatform; }

private:
    const UUID mPlatform;
};

class CudaCommandQueueProvider final : public Object<ICudaCommandQueueProvider> {
public:
    explicit CudaCommandQueueProvider(cudaStream_t stream)
        : Object("ARRI command queue"), mStream(stream) {}
    ~CudaCommandQueueProvider() override { cudaStreamDestroy(mStream); }

    UUID interfaceId() const override { return kInterfaceId; }
    UUID platformId() const override { return Cuda::platformId(); }
    CUstream_st* stream() const override { return mStream; }
    int32_t device() const override { return 0; }

private:
    const cudaStream_t mStream;
};

class ComputeDevice final : public Object<IComputeDevice> {
public:
    ComputeDevice(const UUID& platform, GPU gpu)
        : Object("ARRI compute device"), mPlatform(platform), mGPU(std::move(gpu)) {}

    UUID platformId() const override { return mPlatform; }
    std::string name() const override { return mGPU ? mGPU->GetName() : "Processors"; }

    Result allocator(uint32_t, SharedPtr<IMemoryAllocator>& allocator) override {
        ARRI_IMAGE_ENTER("IComputeDevice.allocator");
        allocator = makeShared<MemoryAllocator>(mPlatform, mGPU);
        return Result::success();
    }
    // Here all memory is the host's, so every device reads it.
    Result transferAllocator(uint32_t, SharedPtr<IMemoryAllocator>& allocator) override {
        ARRI_IMAGE_ENTER("IComputeDevice.transferAllocator");
        allocator = makeShared<MemoryAllocator>(Cpu::platformId(), nullptr);
        return Result::success();
    }
    Result commandQueueProvider(SharedPtr<ICommandQueueProvider>& provider) override {
        ARRI_IMAGE_ENTER("IComputeDevice.commandQueueProvider");
        if (mPlatform != Cuda::platformId()) {
            provider = makeShared<CommandQueueProvider>(mPlatform);
            return Result::success();
        }
        cudaStream_t stream = nullptr;
        if (cudaStreamCreate(&stream) != cudaSuccess)
            return Result("No CUDA stream");
        provider = makeShared<CudaCommandQueueProvider>(stream);
        return Result::success();
    }

private:
    const UUID mPlatform;
    const GPU mGPU;
};

class ComputeDeviceManager final : public IComputeDeviceManager {
public:
    size_t deviceCount(const UUID& platform) const override {
        if (platform == Cpu::platformId())
            return 1;
        size_t count = 0;
        while (FindGPU(platform, count))
            ++count;
        return count;
    }
    Result device(const UUID& platform, size_t index, SharedPtr<IComputeDevice>& device) override {
        ARRI_IMAGE_ENTER("IComputeDeviceManager.device");
        const bool isCpu = platform == Cpu::platformId();
        GPU gpu = isCpu ? nullptr : FindGPU(platform, index);
        if (isCpu ? index > 0 : !gpu)
            return {ErrorCode::InvalidArgument, "No such device"};
        device = makeShared<ComputeDevice>(platform, std::move(gpu));
        return Result::success();
    }

private:
    static GPU FindGPU(const UUID& platform, size_t index) {
        const bool isCuda = platform == Cuda::platformId();
        if (!isCuda && platform != OpenCl::platformId())
            return nullptr;
        const auto framework =
            isCuda ? Dravik::DeviceFramework::CUDA : Dravik::DeviceFramework::OpenCL;
        for (size_t i = 0; i < Dravik::Detail::GetDeviceCount(); ++i) {
            GPU gpu = Dravik::Detail::GetDevice(i);
            if (gpu && gpu->GetFramework() == framework && gpu->IsUsable() && index-- == 0)
                return gpu;
        }
        return nullptr;
    }
};

} // namespace

IComputeDeviceManager& deviceManager() {
    static ComputeDeviceManager manager;
    return manager;
}

} // namespace ArriImageSdk::Platform
