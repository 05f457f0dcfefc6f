// Alpha is coded losslessly as pairs: the difference to the previous value, then how often the new
// value repeats. Depth is 8 or 16 bits; the previous value starts at the largest of the depth.
#pragma once

#include "Syntax/Codebooks.h"

#include <cstdint>

namespace ProResCodec {

enum AlphaType : uint32_t { kNoAlpha = 0, kAlpha8 = 1, kAlpha16 = 2 };

inline constexpr uint32_t kShortRunBits = 4;
inline constexpr uint32_t kLongRunBits = 11;

// A difference is coded as a 0 with a short difference, or as a 1 with the difference modulo
// 2^Depth. A short difference is its magnitude less 1, then its sign.
template<uint32_t Depth>
inline constexpr uint32_t kShortDifferenceBits = Depth == 8 ? 4 : 7;

constexpr int32_t ShortDifference(uint32_t code) {
    const int32_t magnitude = int32_t(code >> 1) + 1;
    return code & 1 ? -magnitude : magnitude;
}

template<uint32_t Depth>
constexpr Codeword EncodeAlphaDifference(int32_t difference) {
    const uint32_t magnitude = uint32_t(difference < 0 ? -difference : difference);
    if (magnitude <= 1u << (kShortDifferenceBits<Depth> - 1))
        return {(magnitude - 1) << 1 | uint32_t(difference < 0), 1 + kShortDifferenceBits<Depth>};
    return {1u << Depth | (uint32_t(difference) & ((1u << Depth) - 1)), 1 + Depth};
}

constexpr Codeword EncodeAlphaRun(uint32_t repetitions) {
    if (repetitions == 0)
        return {1, 1};
    if (repetitions < 1u << kShortRunBits)
        return {repetitions, 1 + kShortRunBits};
    return {repetitions, 1 + kShortRunBits + kLongRunBits};
}

} // namespace ProResCodec
