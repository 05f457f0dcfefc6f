// The graphics driver's library, "nvcuda.dll": contexts, memory and copies. Device memory is memory
// of this machine, and so are its addresses. Programs find the entries by name; the declarations
// give their types.
//
// Each thread has a stack of up to 64 contexts, which works until the process ends. Memory belongs
// to the one on top, without which its entries answer CUDA_ERROR_INVALID_CONTEXT.
#pragma once

#include <quoncore/modules.h>

#include <cstddef>
#include <cstdint>
#include <memory>

#define CUDA_API __attribute__((visibility("default")))

enum CUresult : int32_t {
    CUDA_SUCCESS = 0,
    CUDA_ERROR_INVALID_VALUE = 1,
    CUDA_ERROR_OUT_OF_MEMORY = 2,
    CUDA_ERROR_NOT_INITIALIZED = 3,
    CUDA_ERROR_NO_DEVICE = 100,
    CUDA_ERROR_INVALID_DEVICE = 101,
    CUDA_ERROR_INVALID_CONTEXT = 201,
    CUDA_ERROR_UNKNOWN = 999,
};

using CUdevice = int32_t;
using CUdeviceptr = uint64_t;
struct CUctx_st;
using CUcontext = CUctx_st*;

enum CUmemorytype : uint32_t { CU_MEMORYTYPE_HOST = 1, CU_MEMORYTYPE_DEVICE = 2 };

// Of each side only the address of its kind of memory is read.
struct CUDA_MEMCPY2D {
    CUmemorytype srcMemoryType;
    const void* srcHost;
    CUdeviceptr srcDevice;
    size_t srcPitch; // bytes from row to row, at least the width
    CUmemorytype dstMemoryType;
    void* dstHost;
    CUdeviceptr dstDevice;
    size_t dstPitch;
    size_t WidthInBytes;
    size_t Height;
};

extern "C" {

// CUDA_ERROR_NO_DEVICE on a machine without a card of this vendor.
CUDA_API CUresult cuInit(uint32_t flags);
CUDA_API CUresult cuDeviceGetCount(int* count);
CUDA_API CUresult cuDeviceGet(CUdevice* device, int ordinal);
CUDA_API CUresult cuDeviceComputeCapability(int* major, int* minor, CUdevice device);

// The new context goes on top of the thread's stack.
CUDA_API CUresult cuCtxCreate_v2(CUcontext* context, uint32_t flags, CUdevice device);
// Frees what was allocated in it, and takes it from the top of this thread's stack.
CUDA_API CUresult cuCtxDestroy_v2(CUcontext context);
CUDA_API CUresult cuCtxPushCurrent_v2(CUcontext context);
CUDA_API CUresult cuCtxPopCurrent_v2(CUcontext* context); // null: the context isn't wanted
CUDA_API CUresult cuCtxSynchronize();

// Rows are padded to 512 bytes.
CUDA_API CUresult cuMemAllocPitch_v2(CUdeviceptr* address, size_t* pitch, size_t widthInBytes,
                                     size_t height, uint32_t elementBytes);
CUDA_API CUresult cuMemFree_v2(CUdeviceptr address);
CUDA_API CUresult cuMemcpy2D_v2(const CUDA_MEMCPY2D* copy);

} // extern "C"

namespace CUDA {

// For the driver's other libraries: whether this thread has a context that still exists.
CUDA_API bool HasCurrentContext();

// For Dravik::DeviceHandles: the context in which a host works on its card.
CUDA_API std::shared_ptr<CUctx_st> MakeCardContext();

// For InstallModule.
CUDA_API quoncore::utility::ModuleEntries DriverEntries();

} // namespace CUDA
