// What stands in the tags before a sample's first band.
#pragma once

#include "CFHDDecoder/CFHDDecoder.h"

#include <cstdint>
#include <optional>
#include <span>

namespace CFHDDecoder {

// Empty when the bytes name no size.
std::optional<CFHD_SampleHeader> ReadSampleHeader(std::span<const uint8_t> sample);

} // namespace CFHDDecoder
