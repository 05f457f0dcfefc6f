// What compressor and decompressor share.
#pragma once

#include "DNxHD/DNxHDCodecParams.h"

#include <DNxSDK/DNxSDK.h>
#include <quoncore/allocator.h>

#include <cstdint>
#include <memory>

namespace Wendrix {

namespace DNxHDCodec {

// Counted: the SDK is there from the first codec object to the last.
void InitializeSDK();
void FinalizeSDK();

} // namespace DNxHDCodec

namespace DNxHD {

inline constexpr char kTraceCategory[] = "DNxHDCodec";

// The first member of whoever holds something of the SDK.
struct SDKUse {
    SDKUse() { DNxHDCodec::InitializeSDK(); }
    ~SDKUse() { DNxHDCodec::FinalizeSDK(); }
    SDKUse(const SDKUse&) = delete;
    SDKUse& operator=(const SDKUse&) = delete;
};

// Sides have 16 bits in a frame.
constexpr bool IsFrameSize(int width, int height) {
    return width > 0 && width <= UINT16_MAX && height > 0 && height <= UINT16_MAX;
}

// The wanted count where the process has as many processors, else half of them.
int32_t CountThreads(int32_t wanted);

// Null without memory.
inline uint8_t* BytesOf(const std::shared_ptr<quoncore::allocator::RecycledMemory>& memory) {
    return memory ? reinterpret_cast<uint8_t*>(memory->Data()) : nullptr;
}

} // namespace DNxHD

} // namespace Wendrix
