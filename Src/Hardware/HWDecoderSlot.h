// A decoder's place among the hardware decoders that run at once.
#pragma once

#include "Wendrix/HWDecoderLimits.h"

#include <cstdint>
#include <optional>

namespace Wendrix {

// Without a limit; a count never falls below 0.
void IncrementHWDecoderCount(CodecVendor vendor, bool isUHD);
void DecrementHWDecoderCount(CodecVendor vendor, bool isUHD);

namespace Hardware {

// Gives back exactly what it took, once.
class HWDecoderSlot {
public:
    HWDecoderSlot() = default;
    HWDecoderSlot(HWDecoderSlot&& other) noexcept;
    HWDecoderSlot& operator=(HWDecoderSlot&& other) noexcept;
    ~HWDecoderSlot() { Release(); }

    // Empty when the count has reached the limit. Some decoders count for more than one.
    static std::optional<HWDecoderSlot> TryTake(CodecVendor vendor, bool isUHD, int limit,
                                                int amount = 1);
    // Counts without a limit.
    static HWDecoderSlot Take(CodecVendor vendor, bool isUHD, int amount = 1);

    void Release();

private:
    HWDecoderSlot(CodecVendor vendor, bool isUHD, int amount)
        : mVendor(vendor), mIsUHD(isUHD), mAmount(amount) {}

    CodecVendor mVendor = CodecVendor::Software;
    bool mIsUHD = false;
    int mAmount = 0; // 0: holds nothing
};

} // namespace Hardware

} // namespace Wendrix
