// The driver's libraries, which a machine may lack: entries by name, all of them or none.
#pragma once

#include "NvidiaDriver/DecoderLibrary.h"

#include <CUDA/Driver.h>
#include <quoncore/modules.h>

#include <memory>
#include <string_view>

namespace Wendrix {

namespace NvidiaCodec {

struct ModuleUnloader {
    void operator()(quoncore::utility::Module* module) const {
        quoncore::utility::OS_UnloadModule(module);
    }
};
using ModuleOwner = std::unique_ptr<quoncore::utility::Module, ModuleUnloader>;

// "nvcuda.dll"
struct CudaDriver {
    ModuleOwner module;
    decltype(&::cuInit) cuInit = nullptr;
    decltype(&::cuDeviceGetCount) cuDeviceGetCount = nullptr;
    decltype(&::cuDeviceGet) cuDeviceGet = nullptr;
    decltype(&::cuDeviceComputeCapability) cuDeviceComputeCapability = nullptr;
    decltype(&::cuCtxCreate_v2) cuCtxCreate = nullptr;
    decltype(&::cuCtxDestroy_v2) cuCtxDestroy = nullptr;
    decltype(&::cuCtxPushCurrent_v2) cuCtxPushCurrent = nullptr;
    decltype(&::cuCtxPopCurrent_v2) cuCtxPopCurrent = nullptr;
    decltype(&::cuCtxSynchronize) cuCtxSynchronize = nullptr;
    decltype(&::cuMemAllocPitch_v2) cuMemAllocPitch = nullptr;
    decltype(&::cuMemFree_v2) cuMemFree = nullptr;
    decltype(&::cuMemcpy2D_v2) cuMemcpy2D = nullptr;

    // Also starts the driver. CUDA_ERROR_UNKNOWN when the library or an entry is missing; nothing
    // stays loaded after a failure.
    CUresult Load();
};

using NvidiaDriver::DecoderLibrary;

} // namespace NvidiaCodec

// Null when the driver lacks it or an entry. The first call decides until somebody forgets: drivers
// come and go between two sessions of the host. Any thread may call both.
std::shared_ptr<const NvidiaCodec::DecoderLibrary> LoadNvidiaDecoderLibrary();
void ForgetNvidiaDecoderLibrary();

} // namespace Wendrix
