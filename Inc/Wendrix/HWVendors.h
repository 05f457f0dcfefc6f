// Which graphics hardware is there, and what the user allows. All functions may be called from any
// thread; preferences and debug switches are read anew with every call.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"

#include <cstdint>
#include <functional>
#include <string>

namespace Wendrix {

WENDRIX_API bool IsAMDDriverAvailable();
WENDRIX_API bool IsIntelDriverAvailable();
WENDRIX_API bool IsNvidiaDriverAvailable();
WENDRIX_API bool IsQualcommDriverAvailable();
WENDRIX_API uint64_t GetNumberOfAvailableHWVendors(); // 0 to 4

// An evaluator that answers true makes its vendor's driver count as available without a device. The
// first one of a vendor stays. It runs under the registry's lock: it must not ask for drivers
// itself.
WENDRIX_API void RegisterHWDriverEvaluator(CodecVendor vendor, std::function<bool()> evaluator);

// The vendor's decode preference and its driver.
WENDRIX_API bool IsAMDHWDecodeEnabled();
WENDRIX_API bool IsIntelHWDecodeEnabled();
WENDRIX_API bool IsNvidiaHWDecodeEnabled();
WENDRIX_API bool IsQualcommHWDecodeEnabled();

// GPU acceleration and the vendor's export switch.
WENDRIX_API bool IsAMDHWEncodeEnabled();
WENDRIX_API bool IsNvidiaHWEncodeEnabled();

// The preference for hardware encoding; takes over and stores the value of an older preference.
WENDRIX_API bool IsHardwareEncodePrefEnabled();

WENDRIX_API bool IsAMDHWIntegrated();
WENDRIX_API bool IsHEVC10BitEncodeAllowedOnAMDDriver();
WENDRIX_API bool IsNvidia10bit420DecodeSupported();
WENDRIX_API bool IsNvidia10bit422DecodeSupported();

// Whether any vendor's driver is available; the tooltip, when given, receives its text then.
WENDRIX_API bool AllowPrefsEnableh264Acceleration(std::string* tooltip);

// Never on this platform.
WENDRIX_API bool AllowPrefsEnablehProResHardwareEncode();
WENDRIX_API bool IsSystemAppleSilicon();
WENDRIX_API bool IsSystemiMacPro();

} // namespace Wendrix
