// Headers that tell players how to show a film, for streams whose encoder hasn't written them.
#pragma once

#include <MainConceptSDK/SettingsRecords.h>

#include <cstdint>
#include <span>
#include <vector>

namespace Wendrix::H26x {

// An H.264 sequence parameter set that names these colours. Both begin with a start code of three
// bytes, and the last byte isn't 0. Empty where the set says it already, and where it can't be
// read.
std::vector<uint8_t> NameColors(std::span<const uint8_t> sequenceSet,
                                const mc_color_description& colors);

// HEVC's messages about mastering display and light levels, with their start code. Empty when
// nobody has filled the record.
std::vector<uint8_t> DisplayMessages(const mc_mastering_display& display);

} // namespace Wendrix::H26x
