#pragma once

#include <quoncore/modules.h>

namespace NvidiaVideoSDK {

// Of the installed driver. Generation 12 refuses the version words of 13 and has no 10-bit H.264;
// 13 speaks both.
enum class DriverGeneration { V12 = 12, V13 = 13 };

inline constexpr const char* kEncodeLibraryName = "nvEncodeAPI64.dll";

// Among the entries that tests count and fail stands one that no program calls: the card's own work
// on a picture.
inline constexpr const char* kCodePicture = "NVENC codes a picture";

// For InstallModule.
__attribute__((visibility("default"))) quoncore::utility::ModuleEntries
EncodeLibraryEntries(DriverGeneration driver);

} // namespace NvidiaVideoSDK
