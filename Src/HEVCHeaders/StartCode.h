// Finds the units of H.264 and HEVC in streams that have start codes before them, not lengths.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace Wendrix::MfxHwH265Encode {

inline constexpr size_t kStartCodeBytes = 3; // 0, 0, 1

// Where the next one begins, at `from` or behind it. The size of `bytes` when there is none.
size_t FindStartCode(std::span<const uint8_t> bytes, size_t from = 0);

} // namespace Wendrix::MfxHwH265Encode
