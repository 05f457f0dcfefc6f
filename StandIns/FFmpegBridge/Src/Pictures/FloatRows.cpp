#include "Pictures/FloatRows.h"

#include <algorithm>
#include <cstddef>
#include <emmintrin.h>

namespace FFmpegBridge {
namespace {

constexpr int kStep = 8;

// Eight samples as numbers
struct Eight {
    __m128 low;
    __m128 high;
};

Eight Load(const uint16_t* from) {
    const __m128i words = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
    const __m128i zero = _mm_setzero_si128();
    return {_mm_cvtepi32_ps(_mm_unpacklo_epi16(words, zero)),
            _mm_cvtepi32_ps(_mm_unpackhi_epi16(words, zero))};
}

__m128i Round(__m128 values, __m128 largest) {
    const __m128 rounded = _mm_max_ps(_mm_add_ps(values, _mm_set1_ps(0.5f)), _mm_setzero_ps());
    return _mm_cvttps_epi32(_mm_min_ps(rounded, largest));
}

// SSE2 packs signed words only.
void Store(const Eight& values, uint16_t* to, __m128 largest) {
    const __m128i middle = _mm_set1_epi32(0x8000);
    const __m128i words = _mm_packs_epi32(_mm_sub_epi32(Round(values.low, largest), middle),
                                          _mm_sub_epi32(Round(values.high, largest), middle));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to),
                     _mm_xor_si128(words, _mm_set1_epi16(int16_t(0x8000))));
}

uint16_t Round(float value, float largest) {
    return uint16_t(std::min(std::max(value + 0.5f, 0.0f), largest));
}

__m128 Scaled(__m128 values, const RowLevel& level) {
    return _mm_add_ps(_mm_mul_ps(values, _mm_set1_ps(level.factor)), _mm_set1_ps(level.offset));
}

__m128 Mixed(__m128 first, __m128 second, __m128 third, const std::array<float, 4>& factors) {
    const __m128 sum = _mm_add_ps(_mm_mul_ps(first, _mm_set1_ps(factors[0])),
                                  _mm_mul_ps(second, _mm_set1_ps(factors[1])));
    return _mm_add_ps(_mm_add_ps(sum, _mm_mul_ps(third, _mm_set1_ps(factors[2]))),
                      _mm_set1_ps(factors[3]));
}

} // namespace

void ScaleRow(const uint16_t* from, uint16_t* to, int count, const RowLevel& level, float largest) {
    const __m128 limit = _mm_set1_ps(largest);
    int at = 0;
    for (; at + kStep <= count; at += kStep) {
        const Eight values = Load(from + at);
        Store({Scaled(values.low, level), Scaled(values.high, level)}, to + at, limit);
    }
    for (; at < count; ++at)
        to[at] = Round(float(from[at]) * level.factor + level.offset, largest);
}

void MultiplyRows(const std::array<const uint16_t*, 3>& from, const std::array<uint16_t*, 3>& to,
                  int count, const MatrixFactors& factors, float largest) {
    const __m128 limit = _mm_set1_ps(largest);
    int at = 0;
    for (; at + kStep <= count; at += kStep) {
        const Eight first = Load(from[0] + at), second = Load(from[1] + at),
                    third = Load(from[2] + at);
        for (size_t output = 0; output < 3; ++output)
            Store({Mixed(first.low, second.low, third.low, factors[output]),
                   Mixed(first.high, second.high, third.high, factors[output])},
                  to[output] + at, limit);
    }
    for (; at < count; ++at) {
        const float first = from[0][at], second = from[1][at], third = from[2][at];
        for (size_t output = 0; output < 3; ++output) {
            const auto [a, b, c, offset] = factors[output];
            to[output][at] = Round(first * a + second * b + third * c + offset, largest);
        }
    }
}

} // namespace FFmpegBridge
