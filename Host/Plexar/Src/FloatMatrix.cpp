/*
 * Multiplies rows of float pixels by a colour matrix and stores them as four planes of bytes or
 * words, kPlaneBytes apart. The constructor folds the target's scale into the matrix, so that Mix
 * needs one multiplication per factor and then adds the bias. Apply picks the version of Mix for
 * the sample size. Work goes in blocks of 8 pixels, so both rows need room up to the next multiple
 * of 8.
 */
#include "FloatMatrix.h"

#include "IntegerRows.h"
#include "IntegerSamples.h"

namespace Plexar {

FloatMatrix::FloatMatrix(const ColorMatrix& matrix, const Levels& levels, int sampleBytes)
    : mSampleBytes(sampleBytes), mLevels(levels) {
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            mFactors[row][column] = float(matrix.rows[row][column] * levels.scale[row]);
}

template<typename Samples>
void FloatMatrix::Mix(const float* from, int width, uint8_t* to) const {
    const __m128i high = _mm_set1_epi16(int16_t(mLevels.high[3]));
    // Limits before converting, because a float too large for an integer would turn into the most
    // negative one. _mm_max_ps returns its second operand for NaN, which therefore ends up as the
    // low level.
    const auto limit = [&](__m128 value, int plane) {
        const __m128 bounded = _mm_max_ps(value, _mm_set1_ps(mLevels.low[plane]));
        return _mm_cvtps_epi32(_mm_min_ps(bounded, _mm_set1_ps(mLevels.high[plane])));
    };
    for (int x = 0; x < width; x += kPixels) {
        __m128i samples[4][2];
        for (int half = 0; half < 2; ++half) {
            const float* pixels = from + 4 * (x + 4 * half);
            __m128 first = _mm_loadu_ps(pixels);
            __m128 second = _mm_loadu_ps(pixels + 4);
            __m128 third = _mm_loadu_ps(pixels + 8);
            __m128 alpha = _mm_loadu_ps(pixels + 12);
            // Turns four pixels of four samples into four registers of one sample each, so that a
            // matrix row applies to four pixels at once.
            _MM_TRANSPOSE4_PS(first, second, third, alpha);
            for (int plane = 0; plane < 3; ++plane) {
                const __m128 a = _mm_mul_ps(first, _mm_set1_ps(mFactors[plane][0]));
                const __m128 b = _mm_mul_ps(second, _mm_set1_ps(mFactors[plane][1]));
                const __m128 c = _mm_mul_ps(third, _mm_set1_ps(mFactors[plane][2]));
                const __m128 bias = _mm_set1_ps(mLevels.bias[plane]);
                samples[plane][half] =
                    limit(_mm_add_ps(_mm_add_ps(a, b), _mm_add_ps(c, bias)), plane);
            }
            samples[3][half] = limit(_mm_mul_ps(alpha, _mm_set1_ps(mLevels.scale[3])), 3);
        }
        for (int plane = 0; plane < 4; ++plane)
            Samples::Store(to + plane * kPlaneBytes + x * Samples::kSize,
                           _mm_packs_epi32(samples[plane][0], samples[plane][1]), high);
    }
}

void FloatMatrix::Apply(const float* from, int width, uint8_t* to) const {
    mSampleBytes == 1 ? Mix<Bytes>(from, width, to) : Mix<Words>(from, width, to);
}

} // namespace Plexar
