// Arithmetic on rows of samples. Results don't depend on a row's length or address.
#pragma once

#include <array>
#include <cstdint>

namespace FFmpegBridge {

struct RowLevel {
    float factor = 1;
    float offset = 0;
};

using MatrixFactors = std::array<std::array<float, 4>, 3>; // the offset last

// Rounded, and kept within 0 and `largest`.
void ScaleRow(const uint16_t* from, uint16_t* to, int count, const RowLevel& level, float largest);
void MultiplyRows(const std::array<const uint16_t*, 3>& from, const std::array<uint16_t*, 3>& to,
                  int count, const MatrixFactors& factors, float largest);

} // namespace FFmpegBridge
