// The luma weights behind a frame's colour-matrix code.
#pragma once

#include <cstdint>

namespace ProResCodec {

struct LumaWeights {
    double red;
    double blue;
    constexpr double Green() const { return 1.0 - red - blue; }
};

enum ColourMatrix : uint32_t { kMatrixBt709 = 1, kMatrixBt601 = 6, kMatrixBt2020 = 9 };

// Codes without weights of their own count as BT.601.
constexpr LumaWeights SelectLumaWeights(uint32_t matrixCoefficients) {
    switch (matrixCoefficients) {
    case kMatrixBt709:
        return {0.2126, 0.0722};
    case kMatrixBt2020:
        return {0.2627, 0.0593};
    default:
        return {0.299, 0.114};
    }
}

} // namespace ProResCodec
