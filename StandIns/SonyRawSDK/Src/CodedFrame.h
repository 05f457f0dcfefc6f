// A frame: its mark and type, where each strip of rows ends, then the strips. Numbers have 32 bits,
// the lowest byte first.
#pragma once

#include "SonyRawSDK/Camera.h"

#include <RawCamera/Mosaic.h>

#include <optional>
#include <span>
#include <vector>

namespace SonyRawSDK {

inline constexpr int32_t kBits = 12;      // of a sample
inline constexpr int32_t kStripRows = 64; // even, so that strips begin with red

struct CodedFrame {
    uint32_t type = 0;
    PictureSize size;
    std::vector<std::span<const uint8_t>> strips;
};

// Empty when the data are no whole frame of a known type.
std::optional<CodedFrame> ReadFrame(std::span<const uint8_t> data);

std::vector<uint8_t> WriteFrame(const RawCamera::MosaicRows& mosaic, uint32_t type);

} // namespace SonyRawSDK
