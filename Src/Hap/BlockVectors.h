// Steps that the block decoders share. Eight pixels, two rows of a block, fill a vector of 16-bit
// lanes.
#pragma once

#include <cstdint>
#include <cstring>

#include <emmintrin.h>

namespace Wendrix::Hap {

// In the byte order of the file, which is ours.
template<typename T>
inline T LoadLittleEndian(const uint8_t* bytes) {
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return value;
}

// Eight indices of 3 bits. A multiplication moves each lane's index to the same place.
inline __m128i SpreadThreeBitIndices(uint32_t bits) {
    const __m128i rows = _mm_cvtsi32_si128(int((bits & 0xFFF) | (bits & 0xFFF000) << 4));
    const __m128i lanes =
        _mm_shuffle_epi32(_mm_unpacklo_epi16(rows, rows), _MM_SHUFFLE(1, 1, 0, 0));
    const __m128i moved = _mm_mullo_epi16(lanes, _mm_setr_epi16(512, 64, 8, 1, 512, 64, 8, 1));
    return _mm_and_si128(_mm_srli_epi16(moved, 9), _mm_set1_epi16(7));
}

// Index 0 names the first endpoint, 1 the second, the others the steps on the way from first to
// second: how many steps that is.
inline __m128i CountSteps(__m128i indices, int steps) {
    const __m128i one = _mm_set1_epi16(1);
    return _mm_or_si128(
        _mm_subs_epu16(indices, one),
        _mm_and_si128(_mm_cmpeq_epi16(indices, one), _mm_set1_epi16(int16_t(steps))));
}

// The values of a single-channel block, one byte a pixel: two endpoints, then the indices. The
// quotient by kSteps is exact for sums up to 255 * kSteps + kSteps - 1.
template<int kSteps, int kRounding>
inline __m128i InterpolateValues(const uint8_t* block) {
    const int first = block[0], second = block[1];
    const __m128i start = _mm_set1_epi16(int16_t(kSteps * first + kRounding));
    const __m128i difference = _mm_set1_epi16(int16_t(second - first));
    const __m128i reciprocal = _mm_set1_epi16(int16_t(65536 / kSteps + 1));
    const auto interpolate = [&](uint32_t bits) {
        const __m128i steps = CountSteps(SpreadThreeBitIndices(bits), kSteps);
        return _mm_mulhi_epu16(_mm_add_epi16(start, _mm_mullo_epi16(steps, difference)),
                               reciprocal);
    };
    const uint64_t bits = LoadLittleEndian<uint64_t>(block) >> 16;
    return _mm_packus_epi16(interpolate(uint32_t(bits)), interpolate(uint32_t(bits >> 24)));
}

inline void StoreRow(uint8_t* row, __m128i pixels) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(row), pixels);
}

} // namespace Wendrix::Hap
