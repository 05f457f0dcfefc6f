// The runtime library that programs link: streams whose work runs beside the caller, events between
// them, and host memory that streams may copy from and to.
#pragma once

#include <cstddef>
#include <cstdint>

#define CUDART_API __attribute__((visibility("default")))

enum cudaError_t : int32_t {
    cudaSuccess = 0,
    cudaErrorInvalidValue = 1,
    cudaErrorMemoryAllocation = 2,
    cudaErrorInvalidDevice = 101,
    cudaErrorInvalidResourceHandle = 400,
    cudaErrorNotReady = 600,
    cudaErrorUnknown = 999,
};

enum cudaMemcpyKind : uint32_t {
    cudaMemcpyHostToHost = 0,
    cudaMemcpyHostToDevice = 1,
    cudaMemcpyDeviceToHost = 2,
    cudaMemcpyDeviceToDevice = 3,
};

constexpr uint32_t cudaEventDisableTiming = 2;

// A null stream is one that all threads share.
using cudaStream_t = struct CUstream_st*;
using cudaEvent_t = struct CUevent_st*;

extern "C" {

CUDART_API cudaError_t cudaSetDevice(int device); // 0 is the only one

CUDART_API cudaError_t cudaHostAlloc(void** memory, size_t bytes, uint32_t flags);
CUDART_API cudaError_t cudaFreeHost(void* memory); // null is fine

// Returns at once. The bytes have to stay until the stream is done with them.
CUDART_API cudaError_t cudaMemcpyAsync(void* target, const void* source, size_t bytes,
                                       cudaMemcpyKind kind, cudaStream_t stream);

CUDART_API cudaError_t cudaStreamCreate(cudaStream_t* stream);
CUDART_API cudaError_t cudaStreamDestroy(cudaStream_t stream);     // after its last work
CUDART_API cudaError_t cudaStreamSynchronize(cudaStream_t stream); // waits for its last work

// The stream calls the function on its own thread, in its turn. The function may not call this
// library.
using cudaHostFn_t = void (*)(void* userData);
CUDART_API cudaError_t cudaLaunchHostFunc(cudaStream_t stream, cudaHostFn_t function,
                                          void* userData);

CUDART_API cudaError_t cudaEventCreate(cudaEvent_t* event);
CUDART_API cudaError_t cudaEventCreateWithFlags(cudaEvent_t* event, uint32_t flags);
// Done once the stream has done what it was given before. An event that was never recorded is done.
CUDART_API cudaError_t cudaEventRecord(cudaEvent_t event, cudaStream_t stream);
CUDART_API cudaError_t cudaEventQuery(cudaEvent_t event); // cudaErrorNotReady: not yet
CUDART_API cudaError_t cudaEventSynchronize(cudaEvent_t event);
CUDART_API cudaError_t cudaEventDestroy(cudaEvent_t event); // also while its stream still works

} // extern "C"
