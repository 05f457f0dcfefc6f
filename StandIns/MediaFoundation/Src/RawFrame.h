// A camera's frame: mark, size, metadata, where each strip of rows ends, then the strips. Numbers
// have 32 bits, the lowest byte first.
#pragma once

#include "MediaFoundation/ProResRaw.h"

#include <RawCamera/Mosaic.h>

#include <optional>
#include <span>
#include <vector>

namespace MediaFoundation {

inline constexpr int32_t kSensorBits = 12;
inline constexpr int32_t kFinerBits = 16 - kSensorBits; // what decoded samples have besides
inline constexpr int32_t kStripRows = 64;               // even, so that strips begin with red

struct RawFrame {
    int32_t width = 0, height = 0;
    ProResRaw::FrameMetadata metadata;
    std::vector<std::span<const uint8_t>> strips;
};

// Empty when the data are no whole frame.
std::optional<RawFrame> ReadRawFrame(std::span<const uint8_t> data);

std::vector<uint8_t> WriteRawFrame(const RawCamera::MosaicRows& mosaic,
                                   const ProResRaw::FrameMetadata& metadata);

} // namespace MediaFoundation
