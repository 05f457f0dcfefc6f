// A colour matrix on pixels of four floats.
#pragma once

#include "ColorMatrix.h"

#include <emmintrin.h>

namespace Plexar {

class PixelMatrix {
public:
    explicit PixelMatrix(const ColorMatrix& matrix)
        : mFirst(Column(matrix, 0)), mSecond(Column(matrix, 1)), mThird(Column(matrix, 2)) {}

    // The fourth lane becomes 0.
    __m128 Apply(__m128 pixel) const {
        const __m128 a = _mm_mul_ps(_mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(0, 0, 0, 0)), mFirst);
        const __m128 b = _mm_mul_ps(_mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(1, 1, 1, 1)), mSecond);
        const __m128 c = _mm_mul_ps(_mm_shuffle_ps(pixel, pixel, _MM_SHUFFLE(2, 2, 2, 2)), mThird);
        return _mm_add_ps(_mm_add_ps(a, b), c);
    }

private:
    static __m128 Column(const ColorMatrix& matrix, int i) {
        return _mm_setr_ps(float(matrix.rows[0][i]), float(matrix.rows[1][i]),
                           float(matrix.rows[2][i]), 0);
    }

    // What each sample adds to the new ones.
    __m128 mFirst, mSecond, mThird;
};

} // namespace Plexar
