/*
 * Smooths the chroma of even pixels along each row and copies everything else. The integer formats
 * share FilterRow, which gets its averaging type and pixel size as template arguments and the
 * place of the chroma as a mask. Float pixels have a loop of their own that sums in double
 * precision. Rows are independent of each other, and beyond both ends the outermost pixel counts
 * as its own neighbour.
 */
#include "Sources/ChromaFilters.h"

#include "Common/RoundingMode.h"
#include "Common/VectorPixels.h"

#include <algorithm>
#include <cstring>

namespace ProResEncoder {
namespace {

// (a + b) / 2, rounded half up: the instruction; rounded down: without the odd half.
struct Average8 {
    __m128i operator()(__m128i a, __m128i b) const { return _mm_avg_epu8(a, b); }
    __m128i RoundedDown(__m128i a, __m128i b) const {
        // The instruction rounds up just when the sum is odd, which is when the lowest bits
        // differ: 3 and 6 give 5, less 1 is 4.
        return _mm_sub_epi8((*this)(a, b), _mm_and_si128(_mm_xor_si128(a, b), _mm_set1_epi8(1)));
    }
};

struct Average16 {
    __m128i operator()(__m128i a, __m128i b) const { return _mm_avg_epu16(a, b); }
    __m128i RoundedDown(__m128i a, __m128i b) const {
        return _mm_sub_epi16((*this)(a, b), _mm_and_si128(_mm_xor_si128(a, b), _mm_set1_epi16(1)));
    }
};

// Averaging twice equals (left + 2 * pixel + right + 2) >> 2 when the first one rounds down.
template<typename Average>
__m128i FilterPixels(const uint8_t* pixels, int32_t bytesPerPixel, __m128i evenPixelsChroma) {
    // For left 1, pixel 2 and right 4, the neighbours give 2 and the result is 2, as is (1 + 4 + 4
    // + 2) >> 2. Had the first average rounded up to 3, the result would be 3.
    const Average average;
    const __m128i center = Load16Bytes(pixels);
    const __m128i neighbors = average.RoundedDown(Load16Bytes(pixels - bytesPerPixel),
                                                  Load16Bytes(pixels + bytesPerPixel));
    return _mm_or_si128(_mm_and_si128(evenPixelsChroma, average(neighbors, center)),
                        _mm_andnot_si128(evenPixelsChroma, center));
}

// Odd pixels never change, so every neighbour still has its own value when `dst` is `src`.
template<typename Average, int32_t BytesPerPixel>
void FilterRow(const uint8_t* src, uint8_t* dst, int32_t width, __m128i evenPixelsChroma) {
    // Four or two pixels, an even number, so a vector always starts at an even pixel and one mask
    // fits all of them.
    constexpr int32_t step = 16 / BytesPerPixel;
    for (int32_t x = 0; x < width; x += step) {
        const uint8_t* pixels = src + x * BytesPerPixel;
        // Only here do both neighbours of every pixel in the vector exist. The load one pixel to
        // the right ends with pixel x + step, which must still be in the row.
        if (x > 0 && x + step < width) {
            Store16Bytes(dst + x * BytesPerPixel,
                         FilterPixels<Average>(pixels, BytesPerPixel, evenPixelsChroma));
            continue;
        }
        // The outermost pixels repeat beyond the row's ends.
        uint8_t window[16 + 2 * BytesPerPixel];
        // The window starts one pixel early. With a width of 5 and x = 4 it takes pixels 3, 4, 4,
        // 4, 4 and 4.
        for (int32_t i = 0; i < step + 2; ++i)
            std::memcpy(window + i * BytesPerPixel,
                        src + std::clamp(x + i - 1, 0, width - 1) * BytesPerPixel, BytesPerPixel);
        uint8_t filtered[16];
        Store16Bytes(filtered, FilterPixels<Average>(window + BytesPerPixel, BytesPerPixel,
                                                     evenPixelsChroma));
        // The last vector may be partly filled, so no more than the row's own pixels are written.
        std::memcpy(dst + x * BytesPerPixel, filtered,
                    size_t(std::min(step, width - x) * BytesPerPixel));
    }
}

__m128 LoadFloatPixel(const uint8_t* src) {
    return _mm_castsi128_ps(Load16Bytes(src));
}

// The upper two floats of a pixel are its chroma.
__m128d ChromaOfPixel(__m128 pixel) {
    return _mm_cvtps_pd(_mm_movehl_ps(pixel, pixel));
}

void StoreFloatPixel(uint8_t* dst, __m128 pixel, __m128d chromaSum) {
    // `chromaSum` has the weights 1, 2 and 1 in it, which a quarter brings back to 1. The lower
    // two floats stay as they are.
    const __m128 chroma = _mm_cvtpd_ps(_mm_mul_pd(chromaSum, _mm_set1_pd(0.25)));
    Store16Bytes(dst, _mm_castps_si128(_mm_movelh_ps(pixel, chroma)));
}

void FilterFloatRow(const uint8_t* src, uint8_t* dst, int32_t width) {
    constexpr int32_t pixelBytes = 16;
    // The first pixel stands in for its missing left neighbour. For chroma 0.2, 0.4 and 0.8, pixel
    // 0 becomes (0.2 + 0.4 + 0.4) / 4 = 0.25.
    __m128d left = ChromaOfPixel(LoadFloatPixel(src));
    for (; width >= 2; width -= 2, src += 2 * pixelBytes, dst += 2 * pixelBytes) {
        const __m128 pixel = LoadFloatPixel(src);
        const __m128 next = LoadFloatPixel(src + pixelBytes);
        const __m128d chroma = ChromaOfPixel(pixel);
        const __m128d right = ChromaOfPixel(next);
        StoreFloatPixel(dst, pixel,
                        _mm_add_pd(_mm_add_pd(_mm_add_pd(chroma, chroma), left), right));
        Store16Bytes(dst + pixelBytes, _mm_castps_si128(next));
        // The odd pixel is the left neighbour of the next even one. It is carried over in a
        // register rather than loaded again.
        left = right;
    }
    // An odd width ends with an even pixel that has no right neighbour, so it counts three times:
    // 0.8 after 0.4 becomes (2.4 + 0.4) / 4 = 0.7.
    if (width > 0) {
        const __m128 pixel = LoadFloatPixel(src);
        StoreFloatPixel(dst, pixel,
                        _mm_add_pd(_mm_mul_pd(ChromaOfPixel(pixel), _mm_set1_pd(3)), left));
    }
}

} // namespace

void FilterChroma8(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                   int32_t width, int32_t rows, uint32_t) {
    // Bytes 2 and 3 of pixels 0 and 2, of the four in a vector.
    const __m128i chroma = _mm_setr_epi32(int32_t(0xFFFF0000), 0, int32_t(0xFFFF0000), 0);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows, [&](const uint8_t* from, uint8_t* to) {
        FilterRow<Average8, 4>(from, to, width, chroma);
    });
}

void FilterChromaV408(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                      int32_t width, int32_t rows, uint32_t) {
    // Here the chroma is in bytes 0 and 2 of a pixel, on either side of a byte that stays.
    const __m128i chroma = _mm_setr_epi32(0x00FF00FF, 0, 0x00FF00FF, 0);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows, [&](const uint8_t* from, uint8_t* to) {
        FilterRow<Average8, 4>(from, to, width, chroma);
    });
}

void FilterChroma16(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                    int32_t width, int32_t rows, uint32_t) {
    // A vector has two pixels of four words. The mask takes the last two words of the first pixel.
    const __m128i chroma = _mm_setr_epi32(0, -1, 0, 0);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows, [&](const uint8_t* from, uint8_t* to) {
        FilterRow<Average16, 8>(from, to, width, chroma);
    });
}

void FilterChromaFloat(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                       int32_t width, int32_t rows, uint32_t) {
    // FilterFloatRow loads the first pixel before it looks at the width, so an empty row must not
    // get there.
    if (width < 1)
        return;
    // Sums and the conversion back to float follow the thread's rounding mode, unlike the integer
    // averages.
    const ScopedRoundToNearest rounding;
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows,
               [&](const uint8_t* from, uint8_t* to) { FilterFloatRow(from, to, width); });
}

} // namespace ProResEncoder
