// What stands in the tags before a sample's first band.
#pragma once

#include "CFHDDecoder/CFHDDecoder.h"

#include <cstdint>
#include <optional>
#include <span>

namespace CFHDDecoder {

// Empty when the bytes name no size.
std::optional<CFHD_SampleHeader> ReadSampleHeader(std::span<const uint8_t> sample);

// Bits of the pixels' components; 0 when the sample doesn't tell.
uint32_t ReadPrecision(std::span<const uint8_t> sample);

// False for a sample that has been cut. The decoder behind this library would fill up what is
// missing from the sample before it.
bool HoldsAllChannels(std::span<const uint8_t> sample);

} // namespace CFHDDecoder
