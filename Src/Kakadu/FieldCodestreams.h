// An interlaced frame is two codestreams, one after the other.
#pragma once

#include <cstdint>
#include <span>

namespace Wendrix::Kakadu {

// Whether the frame's first codestream has no more than a field's rows of a picture this high.
bool HoldsFields(std::span<const uint8_t> frame, int pictureHeight);

// Empty when the first codestream isn't whole, or nothing follows it.
std::span<const uint8_t> FindSecondCodestream(std::span<const uint8_t> frame);

} // namespace Wendrix::Kakadu
