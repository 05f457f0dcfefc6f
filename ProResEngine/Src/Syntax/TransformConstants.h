// Constants of the 8-point transform. Row weights carry the scale factors that leave only tangents
// and one cosine to the column pass; forward and inverse transform share them.
#pragma once

#include <cstdint>

namespace ProResTransform {

// Rows v and 8 - v share their weights, and so do rows 0 and 4.
inline constexpr uint8_t kRowClass[8] = {0, 1, 2, 3, 0, 3, 2, 1};

// [class][k] = 16384 * f * sqrt(2) * cos(k * pi / 16), and 16384 * f for k = 0 and 4.
// f is 1 for class 0 and sqrt(2) * cos(class * pi / 16) for the others.
inline constexpr int16_t kRowWeights[4][8] = {
    {16384, 22725, 21407, 19266, 16384, 12873, 8867, 4520},
    {22725, 31521, 29692, 26722, 22725, 17855, 12299, 6270},
    {21407, 29692, 27969, 25172, 21407, 16819, 11585, 5906},
    {19266, 26722, 25172, 22654, 19266, 15137, 10426, 5315},
};

// In 65536ths. Values above one half are held less 1, and the operand is added back.
inline constexpr int16_t kTan1 = 13036;       // tan(pi / 16)
inline constexpr int16_t kTan2 = 27146;       // tan(pi / 8)
inline constexpr int16_t kTan3Less1 = -21746; // tan(3 * pi / 16) - 1
inline constexpr int16_t kCos4Less1 = -19195; // cos(pi / 4) - 1
inline constexpr int16_t kHalfCos4 = 23170;   // cos(pi / 4) / 2

} // namespace ProResTransform
