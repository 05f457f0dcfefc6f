// The card's context, in which decoders and encoders allocate and copy.
#pragma once

#include "NvidiaCodec/NvidiaLibraries.h"

namespace Wendrix::NvidiaCodec {

// Any thread may use it. Nobody's current context changes but between a ScopedContext's two ends.
class CudaContext {
public:
    enum class Step { Driver, DeviceCount, Device, Context, Pop };
    struct Failure {
        Step step;
        CUresult result;
    };

    // On the first card. Null when a step fails; then nothing stays behind.
    static std::shared_ptr<CudaContext> Create(Failure& failure);
    // Waits for the card's work.
    ~CudaContext();
    CudaContext(const CudaContext&) = delete;
    CudaContext& operator=(const CudaContext&) = delete;

    const CudaDriver& Driver() const { return mDriver; }
    CUcontext Handle() const { return mContext; }
    CUdevice Device() const { return mDevice; }

private:
    CudaContext() = default;

    CudaDriver mDriver;
    CUdevice mDevice = 0;
    CUcontext mContext = nullptr;
};

// Makes the context this thread's current one while it lives.
class ScopedContext {
public:
    explicit ScopedContext(const CudaContext& context)
        : mDriver(context.Driver()), mPushed(mDriver.cuCtxPushCurrent(context.Handle())),
          mIsCurrent(mPushed == CUDA_SUCCESS) {}
    ~ScopedContext() { Pop(); }
    ScopedContext(const ScopedContext&) = delete;
    ScopedContext& operator=(const ScopedContext&) = delete;

    CUresult PushResult() const { return mPushed; }
    // For callers that want to know; success when it had ended before.
    CUresult Pop() {
        if (!mIsCurrent)
            return CUDA_SUCCESS;
        mIsCurrent = false;
        return mDriver.cuCtxPopCurrent(nullptr);
    }

private:
    const CudaDriver& mDriver;
    CUresult mPushed;
    bool mIsCurrent;
};

} // namespace Wendrix::NvidiaCodec
