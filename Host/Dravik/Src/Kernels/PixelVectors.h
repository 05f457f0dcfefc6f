// Pixels of B, G, R and A, as vectors of four floats.
#pragma once

#include "HalfFloatVectors.h"

#include <array>
#include <cstddef>

namespace Dravik {

// A 3 × 3 matrix of R, G and B, row by row, whose results are pixels. Alpha becomes 0.
class PixelMatrix {
public:
    explicit PixelMatrix(const std::array<float, 9>& rows)
        : mRed(_mm_setr_ps(rows[6], rows[3], rows[0], 0)),
          mGreen(_mm_setr_ps(rows[7], rows[4], rows[1], 0)),
          mBlue(_mm_setr_ps(rows[8], rows[5], rows[2], 0)) {}

    __m128 Apply(__m128 red, __m128 green, __m128 blue) const { // each four times the same
        return _mm_add_ps(_mm_add_ps(_mm_mul_ps(mRed, red), _mm_mul_ps(mGreen, green)),
                          _mm_mul_ps(mBlue, blue));
    }

private:
    __m128 mRed, mGreen, mBlue;
};

inline constexpr size_t GetPixelBytes(bool half) {
    return half ? 8 : 16;
}

inline void StorePixel(std::byte* row, uint32_t x, __m128 pixel, bool half) {
    std::byte* to = row + x * GetPixelBytes(half);
    if (half)
        StoreHalves(to, FloatToHalf(pixel));
    else
        _mm_storeu_ps(reinterpret_cast<float*>(to), pixel);
}

} // namespace Dravik
