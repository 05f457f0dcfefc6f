#pragma once

#include "DNxSDK/DNxSDK.h"

#include <optional>
#include <span>

namespace DNxSDK {

// Empty when the bytes don't begin a frame.
std::optional<DNX_FrameInfo> ReadFrameHeader(std::span<const uint8_t> frame);

} // namespace DNxSDK
