// The samples of a row of pixels in vectors: bytes for the 8-bit layouts; words for the deeper
// ones, which know full-size blocks only.
#pragma once

#include "Common/VectorPixels.h"
#include "Stores/SampleRow.h"

#include <cstdint>
#include <cstring>
#include <emmintrin.h>

namespace ProResDecoder {

// ---- Bytes: code values, the first pixel's in the lowest byte ----

template<int32_t Width>
__m128i LoadSamples(const int16_t* samples) {
    static_assert(Width == 2 || Width == 4 || Width == 8);
    if constexpr (Width == 8) {
        return Load16Bytes(samples);
    } else if constexpr (Width == 4) {
        return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples));
    } else {
        int32_t pair;
        std::memcpy(&pair, samples, sizeof(pair));
        return _mm_cvtsi32_si128(pair);
    }
}

inline __m128i ByteCodes(__m128i first, __m128i second) {
    return _mm_add_epi8(_mm_packs_epi16(first, second), _mm_set1_epi8(INT8_MIN));
}

// Of two blocks that stand side by side.
template<int32_t Width>
__m128i ByteCodes(const int16_t* left, const int16_t* right) {
    const __m128i first = LoadSamples<Width>(left), second = LoadSamples<Width>(right);
    if constexpr (Width == 8) {
        return ByteCodes(first, second);
    } else {
        const __m128i both =
            Width == 4 ? _mm_unpacklo_epi64(first, second) : _mm_unpacklo_epi32(first, second);
        return ByteCodes(both, both);
    }
}

inline __m128i EvenBytes(__m128i bytes) {
    const __m128i even = _mm_and_si128(bytes, _mm_set1_epi16(255));
    return _mm_packus_epi16(even, even);
}

template<typename Row>
__m128i LumaBytes(const Row& row) {
    return ByteCodes<Row::kBlockWidth>(row.LeftLuma(), row.RightLuma());
}

// One for each pair of pixels: its own in 4:2:2, the left pixel's in 4:4:4.
template<typename Row>
__m128i PairChromaBytes(const Row& row, ChromaComponent component) {
    if constexpr (Row::kIs444) {
        return EvenBytes(
            ByteCodes<Row::kBlockWidth>(row.LeftChroma(component), row.RightChroma(component)));
    } else {
        const __m128i samples = LoadSamples<Row::kBlockWidth>(row.LeftChroma(component));
        return ByteCodes(samples, samples);
    }
}

// One for each pixel; both pixels of a 4:2:2 pair have the same.
template<typename Row>
__m128i PixelChromaBytes(const Row& row, ChromaComponent component) {
    if constexpr (Row::kIs444) {
        return ByteCodes<Row::kBlockWidth>(row.LeftChroma(component), row.RightChroma(component));
    } else {
        const __m128i pairs = PairChromaBytes(row, component);
        return _mm_unpacklo_epi8(pairs, pairs);
    }
}

template<typename Row>
__m128i AlphaBytes(const Row& row, uint8_t opaque) {
    if constexpr (!Row::kHasAlpha) {
        return _mm_set1_epi8(char(opaque));
    } else {
        __m128i bytes = Load16Bytes(row.Alpha());
        for (int32_t step = Row::kAlphaStep; step > 1; step /= 2)
            bytes = EvenBytes(bytes);
        return bytes;
    }
}

// Some layouts keep 0 and 255 free: they synchronise SDI.
inline __m128i WithoutSyncCodes(__m128i bytes) {
    return _mm_min_epu8(_mm_max_epu8(bytes, _mm_set1_epi8(1)), _mm_set1_epi8(char(254)));
}

// ---- Words ----

inline __m128i Clamp(__m128i samples, int16_t lowest, int16_t highest) {
    return _mm_min_epi16(_mm_max_epi16(samples, _mm_set1_epi16(lowest)), _mm_set1_epi16(highest));
}

// 13-bit samples as 16-bit code values.
inline __m128i WordCodes(__m128i samples) {
    return _mm_add_epi16(_mm_slli_epi16(Clamp(samples, -4096, 4095), 3), _mm_set1_epi16(INT16_MIN));
}

// The right pixel of a 4:2:2 pair lies halfway to the next pair, whose chroma this puts in its
// place. The last pair's neighbour is in the next macroblock: until the row is finished it has
// itself.
inline __m128i RightNeighbours(__m128i samples) {
    const __m128i last = _mm_slli_si128(_mm_srli_si128(samples, 14), 14);
    return _mm_or_si128(_mm_srli_si128(samples, 2), last);
}

} // namespace ProResDecoder
