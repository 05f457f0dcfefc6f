#include "CUDA/Driver.h"

#include <Calls/Calls.h>
#include <Dravik/Device.h>
#include <quoncore/neverdestroyed.h>

#include <cstring>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <optional>

struct CUctx_st {
    std::optional<Calls::Alive> alive; // of those that programs make
};

namespace {

constexpr size_t kPitchAlignment = 512;

struct Free {
    void operator()(void* memory) const { ::operator delete(memory, kAlignment); }
    static constexpr std::align_val_t kAlignment{kPitchAlignment};
};

struct Allocation {
    CUcontext context;
    std::unique_ptr<void, Free> memory;
    Calls::Alive alive{"CUDA memory"};
};

// Contexts and memory belong to the process: any thread may free them.
struct State {
    std::mutex lock;
    std::map<CUcontext, std::unique_ptr<CUctx_st>> contexts;
    std::map<CUdeviceptr, Allocation> allocations;
};

State& GetState() {
    static quoncore::NeverDestroyed<State> state;
    return *state;
}

// Without a destructor: static objects may still use the driver when this thread's objects have
// gone.
class ContextStack {
public:
    bool IsEmpty() const { return mCount == 0; }
    CUcontext Top() const { return mContexts[mCount - 1]; }
    bool Push(CUcontext context) {
        if (mCount == std::size(mContexts))
            return false;
        mContexts[mCount++] = context;
        return true;
    }
    void Pop() { --mCount; }

private:
    CUcontext mContexts[64] = {};
    size_t mCount = 0;
};

constinit thread_local ContextStack tStack;

bool IsAlive(CUcontext context) {
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    return state.contexts.contains(context);
}

std::shared_ptr<Dravik::Device> FindCard() {
    for (size_t i = 0; i < Dravik::Detail::GetDeviceCount(); ++i) {
        auto device = Dravik::Detail::GetDevice(i);
        if (device && device->GetVendor() == Dravik::DeviceVendor::NVIDIA)
            return device;
    }
    return nullptr;
}

} // namespace

bool CUDA::HasCurrentContext() {
    return !tStack.IsEmpty() && IsAlive(tStack.Top());
}

#define ENTER(entry)                                                                               \
    if (const auto failure = Calls::Enter(entry, CUDA_ERROR_UNKNOWN))                              \
    return CUresult(*failure)

CUresult cuInit(uint32_t flags) {
    ENTER("cuInit");
    if (flags != 0)
        return CUDA_ERROR_INVALID_VALUE;
    return FindCard() ? CUDA_SUCCESS : CUDA_ERROR_NO_DEVICE;
}

CUresult cuDeviceGetCount(int* count) {
    ENTER("cuDeviceGetCount");
    if (!count)
        return CUDA_ERROR_INVALID_VALUE;
    *count = FindCard() ? 1 : 0;
    return CUDA_SUCCESS;
}

CUresult cuDeviceGet(CUdevice* device, int ordinal) {
    ENTER("cuDeviceGet");
    if (!device)
        return CUDA_ERROR_INVALID_VALUE;
    if (ordinal != 0 || !FindCard())
        return CUDA_ERROR_INVALID_DEVICE;
    *device = 0;
    return CUDA_SUCCESS;
}

CUresult cuDeviceComputeCapability(int* major, int* minor, CUdevice device) {
    ENTER("cuDeviceComputeCapability");
    if (!major || !minor)
        return CUDA_ERROR_INVALID_VALUE;
    const auto card = FindCard();
    if (device != 0 || !card)
        return CUDA_ERROR_INVALID_DEVICE;
    const int tenths = int(card->GetComputeCapability() * 10 + 0.5);
    *major = tenths / 10;
    *minor = tenths % 10;
    return CUDA_SUCCESS;
}

CUresult cuCtxCreate_v2(CUcontext* context, uint32_t, CUdevice device) {
    ENTER("cuCtxCreate_v2");
    if (!context)
        return CUDA_ERROR_INVALID_VALUE;
    if (device != 0 || !FindCard())
        return CUDA_ERROR_INVALID_DEVICE;
    auto created = std::make_unique<CUctx_st>();
    created->alive.emplace("CUDA context");
    if (!tStack.Push(created.get()))
        return CUDA_ERROR_OUT_OF_MEMORY;
    *context = created.get();
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    state.contexts.emplace(created.get(), std::move(created));
    return CUDA_SUCCESS;
}

CUresult cuCtxDestroy_v2(CUcontext context) {
    const auto failure = Calls::Enter("cuCtxDestroy_v2", CUDA_ERROR_UNKNOWN);
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    if (state.contexts.erase(context) == 0) // also when it fails: nobody can try again
        return CUDA_ERROR_INVALID_CONTEXT;
    std::erase_if(state.allocations,
                  [&](const auto& entry) { return entry.second.context == context; });
    if (!tStack.IsEmpty() && tStack.Top() == context)
        tStack.Pop();
    return CUresult(failure.value_or(CUDA_SUCCESS));
}

CUresult cuCtxPushCurrent_v2(CUcontext context) {
    ENTER("cuCtxPushCurrent_v2");
    if (!IsAlive(context))
        return CUDA_ERROR_INVALID_CONTEXT;
    return tStack.Push(context) ? CUDA_SUCCESS : CUDA_ERROR_OUT_OF_MEMORY;
}

CUresult cuCtxPopCurrent_v2(CUcontext* context) {
    ENTER("cuCtxPopCurrent_v2");
    if (tStack.IsEmpty())
        return CUDA_ERROR_INVALID_CONTEXT;
    if (context)
        *context = tStack.Top();
    tStack.Pop();
    return CUDA_SUCCESS;
}

// Everything in this driver has ended when its call returns.
CUresult cuCtxSynchronize() {
    ENTER("cuCtxSynchronize");
    return CUDA::HasCurrentContext() ? CUDA_SUCCESS : CUDA_ERROR_INVALID_CONTEXT;
}

CUresult cuMemAllocPitch_v2(CUdeviceptr* address, size_t* pitch, size_t widthInBytes, size_t height,
                            uint32_t elementBytes) {
    ENTER("cuMemAllocPitch_v2");
    if (!address || !pitch || widthInBytes == 0 || height == 0 ||
        widthInBytes > SIZE_MAX - kPitchAlignment ||
        (elementBytes != 4 && elementBytes != 8 && elementBytes != 16))
        return CUDA_ERROR_INVALID_VALUE;
    if (!CUDA::HasCurrentContext())
        return CUDA_ERROR_INVALID_CONTEXT;
    const size_t rowBytes =
        (widthInBytes + kPitchAlignment - 1) / kPitchAlignment * kPitchAlignment;
    size_t bytes = 0;
    if (__builtin_mul_overflow(rowBytes, height, &bytes))
        return CUDA_ERROR_OUT_OF_MEMORY;
    std::unique_ptr<void, Free> memory(::operator new(bytes, Free::kAlignment, std::nothrow));
    if (!memory)
        return CUDA_ERROR_OUT_OF_MEMORY;
    *address = CUdeviceptr(memory.get());
    *pitch = rowBytes;
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    state.allocations.emplace(*address, Allocation{tStack.Top(), std::move(memory)});
    return CUDA_SUCCESS;
}

CUresult cuMemFree_v2(CUdeviceptr address) {
    ENTER("cuMemFree_v2");
    if (!CUDA::HasCurrentContext())
        return CUDA_ERROR_INVALID_CONTEXT;
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    return state.allocations.erase(address) > 0 ? CUDA_SUCCESS : CUDA_ERROR_INVALID_VALUE;
}

CUresult cuMemcpy2D_v2(const CUDA_MEMCPY2D* copy) {
    ENTER("cuMemcpy2D_v2");
    if (!CUDA::HasCurrentContext())
        return CUDA_ERROR_INVALID_CONTEXT;
    if (!copy)
        return CUDA_ERROR_INVALID_VALUE;
    const auto* from = static_cast<const uint8_t*>(
        copy->srcMemoryType == CU_MEMORYTYPE_DEVICE ? reinterpret_cast<const void*>(copy->srcDevice)
                                                    : copy->srcHost);
    auto* to = static_cast<uint8_t*>(copy->dstMemoryType == CU_MEMORYTYPE_DEVICE
                                         ? reinterpret_cast<void*>(copy->dstDevice)
                                         : copy->dstHost);
    if (!from || !to || copy->srcPitch < copy->WidthInBytes || copy->dstPitch < copy->WidthInBytes)
        return CUDA_ERROR_INVALID_VALUE;
    for (size_t row = 0; row < copy->Height; ++row)
        std::memcpy(to + row * copy->dstPitch, from + row * copy->srcPitch, copy->WidthInBytes);
    return CUDA_SUCCESS;
}

std::shared_ptr<CUctx_st> CUDA::MakeCardContext() {
    auto created = std::make_unique<CUctx_st>();
    const CUcontext context = created.get();
    State& state = GetState();
    const std::lock_guard guard(state.lock);
    state.contexts.emplace(context, std::move(created));
    return {context, [](CUcontext ended) {
                State& owner = GetState();
                const std::lock_guard ownerGuard(owner.lock);
                owner.contexts.erase(ended);
            }};
}

quoncore::utility::ModuleEntries CUDA::DriverEntries() {
#define ENTRY(name)                                                                                \
    { #name, reinterpret_cast < void*>(&name) }
    return {
        ENTRY(cuInit),
        ENTRY(cuDeviceGetCount),
        ENTRY(cuDeviceGet),
        ENTRY(cuDeviceComputeCapability),
        ENTRY(cuCtxCreate_v2),
        ENTRY(cuCtxDestroy_v2),
        ENTRY(cuCtxPushCurrent_v2),
        ENTRY(cuCtxPopCurrent_v2),
        ENTRY(cuCtxSynchronize),
        ENTRY(cuMemAllocPitch_v2),
        ENTRY(cuMemFree_v2),
        ENTRY(cuMemcpy2D_v2),
    };
#undef ENTRY
}
