// A context that several threads use.
#pragma once

#include "NvidiaVideoSDK/nvcuvid.h"

#include <Calls/Calls.h>

#include <mutex>

struct CUvideoctxlock_st {
    explicit CUvideoctxlock_st(CUcontext ofCard) : context(ofCard) {}

    Calls::Alive alive{"context lock"};
    const CUcontext context;
    std::recursive_mutex mutex;
};

namespace NvidiaVideoSDK {

// Makes a lock's context this thread's current one. The lock stays free: the card decodes while
// programs use the context. Without a lock nothing changes.
class ScopedContext {
public:
    explicit ScopedContext(CUvideoctxlock lock)
        : mIsPushed(lock && cuCtxPushCurrent_v2(lock->context) == CUDA_SUCCESS) {}
    ~ScopedContext() {
        if (mIsPushed)
            cuCtxPopCurrent_v2(nullptr);
    }
    ScopedContext(const ScopedContext&) = delete;
    ScopedContext& operator=(const ScopedContext&) = delete;

private:
    const bool mIsPushed;
};

} // namespace NvidiaVideoSDK
