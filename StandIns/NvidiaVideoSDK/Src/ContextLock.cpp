#include "ContextLock.h"

#include <new>

CUresult cuvidCtxLockCreate(CUvideoctxlock* lock, CUcontext context) {
    if (const auto failure = Calls::Enter("cuvidCtxLockCreate", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!lock || !context)
        return CUDA_ERROR_INVALID_VALUE;
    *lock = new (std::nothrow) CUvideoctxlock_st(context);
    return *lock ? CUDA_SUCCESS : CUDA_ERROR_OUT_OF_MEMORY;
}

CUresult cuvidCtxLockDestroy(CUvideoctxlock lock) {
    const auto failure = Calls::Enter("cuvidCtxLockDestroy", CUDA_ERROR_UNKNOWN);
    delete lock; // nobody can try again
    return CUresult(failure.value_or(CUDA_SUCCESS));
}

CUresult cuvidCtxLock(CUvideoctxlock lock, uint32_t) {
    if (const auto failure = Calls::Enter("cuvidCtxLock", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!lock)
        return CUDA_ERROR_INVALID_VALUE;
    lock->mutex.lock();
    const CUresult result = cuCtxPushCurrent_v2(lock->context);
    if (result != CUDA_SUCCESS)
        lock->mutex.unlock();
    return result;
}

CUresult cuvidCtxUnlock(CUvideoctxlock lock, uint32_t) {
    if (const auto failure = Calls::Enter("cuvidCtxUnlock", CUDA_ERROR_UNKNOWN))
        return CUresult(*failure);
    if (!lock)
        return CUDA_ERROR_INVALID_VALUE;
    const CUresult result = cuCtxPopCurrent_v2(nullptr);
    lock->mutex.unlock();
    return result;
}
