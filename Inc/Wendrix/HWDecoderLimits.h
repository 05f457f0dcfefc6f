// How many hardware decoders run at once, by vendor and size. Vendors without hardware have no
// count: nothing can be reserved for them. All functions may be called from any thread.
#pragma once

#include "Wendrix/CodecTypes.h"
#include "Wendrix/Export.h"

#include <cstdint>

namespace Wendrix {

WENDRIX_API bool IsUHDResolution(int width, int height);

WENDRIX_API int GetHWDecoderCount(CodecVendor vendor, bool isUHD);

// Whether one more decoder is within the limit now. To take the place use
// TryIncrementHWDecoderCount.
WENDRIX_API bool CheckInstanceLimit(bool isUHD, CodecVendor vendor, int uhdLimit, int hdLimit);

// Takes a place if, and only if, the count is below the limit.
WENDRIX_API bool TryIncrementHWDecoderCount(CodecVendor vendor, bool isUHD, uint32_t uhdLimit,
                                            uint32_t hdLimit);

// How many UHD decoders the vendor's installed hardware should run at once; 0 means none.
WENDRIX_API int GetMaxNumberOfUHDInstanceToUse(CodecVendor vendor);

} // namespace Wendrix
