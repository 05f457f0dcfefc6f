#pragma once

#include "CanonRawSDK/CrmSdk.h"

namespace CanonRawSDK {

// What the SDK runs on besides the processor.
struct InitializedDevice {
    uint32_t kind = 0;             // 0: not initialized
    CUstream_st* stream = nullptr; // of CUDA
};

InitializedDevice CurrentDevice();

} // namespace CanonRawSDK
