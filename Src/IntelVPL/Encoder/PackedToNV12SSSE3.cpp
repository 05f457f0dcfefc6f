#include "IntelVPL/Encoder/PackedToNV12.h"

#include <tmmintrin.h>

#define SSSE3 __attribute__((target("ssse3")))

namespace Wendrix::IntelVPL {

namespace {

constexpr size_t kPixels = 16;  // a step: four vectors from each of two rows
constexpr size_t kAhead = 1024; // bytes: the processor's own guesses come too late for two rows

SSSE3 __m128i Load(const uint8_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

SSSE3 void Store(uint8_t* to, __m128i bytes) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), bytes);
}

// Four pixels' luma comes first, then nothing.
SSSE3 __m128i GetLuma(const __m128i pixels[4]) {
    const __m128i order =
        _mm_setr_epi8(2, 6, 10, 14, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1);
    return _mm_unpacklo_epi64(
        _mm_unpacklo_epi32(_mm_shuffle_epi8(pixels[0], order), _mm_shuffle_epi8(pixels[1], order)),
        _mm_unpacklo_epi32(_mm_shuffle_epi8(pixels[2], order), _mm_shuffle_epi8(pixels[3], order)));
}

// The average of four neighbours, first of the rows, then of the columns: U V of four pixels at the
// vector's start.
SSSE3 __m128i GetChroma(__m128i upper, __m128i lower) {
    const __m128i order = _mm_setr_epi8(1, 0, 9, 8, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1);
    const __m128i rows = _mm_avg_epu8(upper, lower);
    return _mm_shuffle_epi8(_mm_avg_epu8(rows, _mm_srli_epi64(rows, 32)), order);
}

SSSE3 void ConvertStep(const uint8_t* upper, const uint8_t* lower, uint8_t* upperLuma,
                       uint8_t* lowerLuma, uint8_t* chroma) {
    _mm_prefetch(upper + kAhead, _MM_HINT_T0);
    _mm_prefetch(lower + kAhead, _MM_HINT_T0);
    __m128i above[4], below[4], pairs[4];
    for (size_t i = 0; i < 4; ++i) {
        above[i] = Load(upper + 16 * i);
        below[i] = Load(lower + 16 * i);
        pairs[i] = GetChroma(above[i], below[i]);
    }
    Store(upperLuma, GetLuma(above));
    Store(lowerLuma, GetLuma(below));
    Store(chroma, _mm_unpacklo_epi64(_mm_unpacklo_epi32(pairs[0], pairs[1]),
                                     _mm_unpacklo_epi32(pairs[2], pairs[3])));
}

SSSE3 void Convert(const PackedToNV12Rows& rows) {
    const size_t whole = rows.width / kPixels * kPixels;
    for (ptrdiff_t y = 0; y + 1 < ptrdiff_t(rows.height); y += 2) {
        const uint8_t* const upper = rows.from + y * rows.fromStep;
        uint8_t* const luma = rows.luma + y * rows.step;
        uint8_t* const chroma = rows.chroma + y / 2 * rows.step;
        for (size_t x = 0; x < whole; x += kPixels)
            ConvertStep(upper + 4 * x, upper + rows.fromStep + 4 * x, luma + x,
                        luma + rows.step + x, chroma + x);
    }
    kPackedToNV12({rows.from + 4 * whole, rows.fromStep, rows.luma + whole, rows.chroma + whole,
                   rows.step, rows.width - whole, rows.height});
}

} // namespace

const PackedToNV12Function kPackedToNV12SSSE3 = Convert;

} // namespace Wendrix::IntelVPL
