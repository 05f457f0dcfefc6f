/*
 * Scales 'vuyx' pixels to video range in place, four at a time with SSE2: bytes are widened to 16
 * bits, multiplied, divided by 255, shifted by an offset and packed again.
 */
#include "JPEG/VideoRange.h"

#include <emmintrin.h>

namespace Wendrix::JPEG {

namespace {

// Two pixels in 16-bit lanes. Rounds value * scale / 255 exactly, for products up to 255 * 255.
__m128i ScalePixels(__m128i pixels, __m128i scale, __m128i offset) {
    // For luma 255: 255 * 219 + 128 = 55973; adding its own 218 gives 56191, whose high byte is
    // 219, and the offset makes it 235.
    const __m128i product = _mm_add_epi16(_mm_mullo_epi16(pixels, scale), _mm_set1_epi16(128));
    const __m128i quotient = _mm_srli_epi16(_mm_add_epi16(product, _mm_srli_epi16(product, 8)), 8);
    return _mm_add_epi16(quotient, offset);
}

} // namespace

void ScaleToVideoRange(uint8_t* pixels, size_t count) {
    constexpr int16_t kChroma = 224, kLuma = 219, kKeep = 255, kBlack = 16;
    // Arguments run from the highest lane down. The fourth byte's 255 / 255 with offset 0 leaves
    // it unchanged.
    const __m128i scale =
        _mm_set_epi16(kKeep, kLuma, kChroma, kChroma, kKeep, kLuma, kChroma, kChroma);
    const __m128i offset = _mm_set_epi16(0, kBlack, kBlack, kBlack, 0, kBlack, kBlack, kBlack);
    const __m128i zero = _mm_setzero_si128();

    const auto scaleFour = [&](__m128i four) {
        return _mm_packus_epi16(ScalePixels(_mm_unpacklo_epi8(four, zero), scale, offset),
                                ScalePixels(_mm_unpackhi_epi8(four, zero), scale, offset));
    };
    size_t i = 0;
    for (; i + 4 <= count; i += 4) {
        auto* four = reinterpret_cast<__m128i*>(pixels + 4 * i);
        _mm_storeu_si128(four, scaleFour(_mm_loadu_si128(four)));
    }
    // Up to three pixels remain; they go singly, so nothing behind the last is touched.
    for (; i < count; ++i) {
        uint8_t* one = pixels + 4 * i;
        int value;
        __builtin_memcpy(&value, one, 4);
        value = _mm_cvtsi128_si32(scaleFour(_mm_cvtsi32_si128(value)));
        __builtin_memcpy(one, &value, 4);
    }
}

} // namespace Wendrix::JPEG
