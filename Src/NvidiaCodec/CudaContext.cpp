/*
 * Sets up a CUDA context on device 0 and tears it down. Create goes through its steps in order and
 * stops at the first that fails; the half-made object then cleans up through its own destructor.
 * Create leaves the context current on no thread, so the destructor has to push it before it can
 * wait for the work.
 */
#include "NvidiaCodec/CudaContext.h"

namespace Wendrix::NvidiaCodec {

std::shared_ptr<CudaContext> CudaContext::Create(Failure& failure) {
    std::shared_ptr<CudaContext> context(new CudaContext);
    CudaDriver& driver = context->mDriver;
    const auto fail = [&](Step step, CUresult result) {
        failure = {step, result};
        return nullptr;
    };

    if (const CUresult result = driver.Load(); result != CUDA_SUCCESS)
        return fail(Step::Driver, result);
    // An error alone decides nothing: the next step shows whether there is a card.
    int count = 0;
    if (const CUresult result = driver.cuDeviceGetCount(&count);
        result != CUDA_SUCCESS && count < 0)
        return fail(Step::DeviceCount, result);
    if (const CUresult result = driver.cuDeviceGet(&context->mDevice, 0); result != CUDA_SUCCESS)
        return fail(Step::Device, result);
    if (const CUresult result = driver.cuCtxCreate(&context->mContext, 0, context->mDevice);
        result != CUDA_SUCCESS)
        return fail(Step::Context, result);
    // cuCtxCreate leaves the new context current on this thread; popping it restores the one
    // before.
    if (const CUresult result = driver.cuCtxPopCurrent(nullptr); result != CUDA_SUCCESS)
        return fail(Step::Pop, result);
    return context;
}

CudaContext::~CudaContext() {
    if (!mContext)
        return;
    if (const ScopedContext current(*this); current.PushResult() == CUDA_SUCCESS)
        mDriver.cuCtxSynchronize();
    mDriver.cuCtxDestroy(mContext);
}

} // namespace Wendrix::NvidiaCodec
