#pragma once

#include "NvidiaVideoSDK/EncodeLibrary.h"

namespace NvidiaVideoSDK {

inline constexpr const char* kDecodeLibraryName = "nvcuvid.dll";

// For InstallModule. Drivers of generation 12 know neither 4:2:2 nor 10-bit H.264.
__attribute__((visibility("default"))) quoncore::utility::ModuleEntries
DecodeLibraryEntries(DriverGeneration driver);

} // namespace NvidiaVideoSDK
