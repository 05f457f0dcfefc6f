// A frame's colour-matrix code and the luma weights behind it.
#pragma once

#include <cstdint>

namespace ProResCodec {

struct LumaWeights {
    double red;
    double blue;
    constexpr double Green() const { return 1.0 - red - blue; }
};

enum ColorMatrix : uint32_t { kMatrixBt709 = 1, kMatrixBt601 = 6, kMatrixBt2020 = 9 };

// The code that a frame is coded with: where a caller or stream names no known one, its height
// tells.
constexpr uint32_t CodedMatrix(uint32_t matrixCoefficients, uint32_t height) {
    switch (matrixCoefficients) {
    case kMatrixBt709:
    case kMatrixBt601:
    case kMatrixBt2020:
        return matrixCoefficients;
    default:
        return height < 720 ? kMatrixBt601 : kMatrixBt709;
    }
}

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
