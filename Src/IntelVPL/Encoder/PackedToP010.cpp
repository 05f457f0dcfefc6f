/*
 * Converts float pixels to P010 in blocks of two by two. Each block gives four luma samples and
 * one chroma pair, the mean of its pixels. Both kinds go through ToSamples, which scales, limits
 * and shifts them.
 */
#include "IntelVPL/Encoder/PackedToP010.h"

#include <emmintrin.h>

#include <cstring>

namespace Wendrix::IntelVPL {

namespace {

constexpr size_t kPixelBytes = 16, kSampleBytes = 2;

__m128 Load(const uint8_t* pixel) {
    return _mm_loadu_ps(reinterpret_cast<const float*>(pixel));
}

// To whole steps of 10 bits, cut and not rounded, in the high end of 16.
__m128i ToSamples(__m128 value, float scale, float lowest, float highest) {
    // Luma 0.5 gives 0.5 * 876 + 64 = 502, stored as 502 << 6 = 32128.
    const __m128 steps = _mm_add_ps(_mm_mul_ps(value, _mm_set1_ps(scale)), _mm_set1_ps(lowest));
    // The limits come before the conversion to integers, which can't represent huge floats.
    // _mm_max_ps returns its second operand for NaN, so NaN ends as the lowest sample.
    const __m128 limited = _mm_min_ps(_mm_max_ps(steps, _mm_set1_ps(lowest)), _mm_set1_ps(highest));
    return _mm_slli_epi32(_mm_cvttps_epi32(limited), 6);
}

void StoreTwo(uint8_t* to, int first, int second) {
    // The largest sample, 960 << 6 = 61440, fits into 16 bits, so the halves don't mix. The first
    // lands at the lower address.
    const uint32_t samples = uint32_t(first) | uint32_t(second) << 16;
    std::memcpy(to, &samples, sizeof(samples));
}

// Two by two pixels.
void ConvertBlock(const uint8_t* upper, const uint8_t* lower, uint8_t* upperLuma,
                  uint8_t* lowerLuma, uint8_t* chroma) {
    const __m128 pixels[]{Load(upper), Load(upper + kPixelBytes), Load(lower),
                          Load(lower + kPixelBytes)};
    // unpackhi puts Y Y A A of two pixels together and movelh joins the lower halves: upper left,
    // upper right, lower left, lower right.
    const __m128 luma =
        _mm_movelh_ps(_mm_unpackhi_ps(pixels[0], pixels[1]), _mm_unpackhi_ps(pixels[2], pixels[3]));
    alignas(16) int samples[4];
    _mm_store_si128(reinterpret_cast<__m128i*>(samples), ToSamples(luma, 876, 64, 940));
    StoreTwo(upperLuma, samples[0], samples[1]);
    StoreTwo(lowerLuma, samples[2], samples[3]);

    const __m128 sum =
        _mm_add_ps(_mm_add_ps(_mm_add_ps(pixels[0], pixels[1]), pixels[2]), pixels[3]);
    // Adding 0.5 moves chroma to 0 to 1, so that no colour, 0, becomes 0.5 * 896 + 64 = 512.
    const __m128 middle = _mm_add_ps(_mm_mul_ps(sum, _mm_set1_ps(0.25f)), _mm_set1_ps(0.5f));
    _mm_store_si128(reinterpret_cast<__m128i*>(samples), ToSamples(middle, 896, 64, 960));
    // The pixel has V before U, but P010 wants U first.
    StoreTwo(chroma, samples[1], samples[0]);
}

} // namespace

void PackedToP010(const uint8_t* from, ptrdiff_t fromStep, uint8_t* luma, uint8_t* chroma,
                  ptrdiff_t step, size_t width, size_t height) {
    for (ptrdiff_t y = 0; y + 1 < ptrdiff_t(height); y += 2)
        for (size_t x = 0; x + 1 < width; x += 2) {
            const uint8_t* const pixels = from + y * fromStep + x * kPixelBytes;
            uint8_t* const samples = luma + y * step + x * kSampleBytes;
            ConvertBlock(pixels, pixels + fromStep, samples, samples + step,
                         chroma + y / 2 * step + x * kSampleBytes);
        }
}

} // namespace Wendrix::IntelVPL
