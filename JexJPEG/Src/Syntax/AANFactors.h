#pragma once

#include <array>

namespace JexJPEG::Impl {

// The fast transforms leave out this factor of each frequency, across and down, so the tables of
// quantisers carry it: cos(k * pi / 16) * sqrt(2) for k above 0.
inline constexpr double kAANScale[8] = {1.0, 1.387039845, 1.306562965, 1.175875602,
                                        1.0, 0.785694958, 0.5411951,   0.275899379};

// By coefficient, in natural order.
inline constexpr auto kAANFactors = [] {
    std::array<float, 64> factors{};
    for (int k = 0; k < 64; ++k)
        factors[k] = float(kAANScale[k / 8] * kAANScale[k % 8]);
    return factors;
}();

} // namespace JexJPEG::Impl
