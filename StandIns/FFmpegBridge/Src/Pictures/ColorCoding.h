// Between the numbers of one colour coding and those of another.
#pragma once

#include "FFmpegBridge/Picture.h"

#include <optional>

namespace FFmpegBridge {

// output[i] = sum of factors[i][j] * input[j] + offsets[i], in whole steps of each side's depth.
struct SampleMatrix {
    std::array<std::array<double, 3>, 3> factors{};
    std::array<double, 3> offsets{};
};

// Of RGB formats the coding isn't read. Empty where a matrix is needed that has no numbers.
std::optional<SampleMatrix> MatrixBetween(const PictureFormat& from, const YCbCrCoding& fromCoding,
                                          const PictureFormat& to, const YCbCrCoding& toCoding);

// Whether each component depends on itself alone.
bool IsSameMatrix(ColorMatrix first, ColorMatrix second);

} // namespace FFmpegBridge
