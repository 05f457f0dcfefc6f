// The conversion from Y'CbCr with sixteen pixels in one register.
#include "Kernels/Rows.h"

#include <algorithm>
#include <cstring>
#include <immintrin.h>

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx2"))), apply_to = function)
#else
#pragma GCC push_options
#pragma GCC target("avx2")
#endif

#include "Kernels/RowGroups.h"

namespace JexJPEG::Impl {

namespace {

__m256i LoadSixteen(const int16_t* from) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from));
}

__m256i LoadChroma(const int16_t* from) {
    const __m256i c = LoadSixteen(from);
    const __m256i counts = _mm256_cmpgt_epi16(_mm256_abs_epi16(c), _mm256_set1_epi16(4));
    return _mm256_slli_epi16(_mm256_and_si256(c, counts), 3);
}

__m256i MultiplyHigh(__m256i a, int16_t factor) {
    return _mm256_mulhi_epi16(a, _mm256_set1_epi16(factor));
}

Samples Round(__m256i wide) {
    const __m256i rounded = _mm256_srli_epi16(_mm256_add_epi16(wide, _mm256_set1_epi16(32)), 6);
    const __m256i counts = _mm256_cmpgt_epi16(wide, _mm256_set1_epi16(63));
    const __m256i words = _mm256_and_si256(rounded, counts);
    return _mm_packus_epi16(_mm256_castsi256_si128(words), _mm256_extracti128_si256(words, 1));
}

template<class Output>
void ConvertYCbCrToRGB(const RowConversion& rows) {
    const int16_t* const* components = rows.components;
    ConvertToColors<Output>(rows, ConvertRowsYCbCrToRGB, 3, [&](ptrdiff_t at, Samples* colors) {
        const __m256i luma = _mm256_add_epi16(_mm256_slli_epi16(LoadSixteen(components[0] + at), 3),
                                              _mm256_set1_epi16(8192));
        const __m256i b = LoadChroma(components[1] + at), r = LoadChroma(components[2] + at);
        const __m256i red = _mm256_add_epi16(r, MultiplyHigh(r, 26345));
        const __m256i green =
            _mm256_add_epi16(_mm256_sub_epi16(r, MultiplyHigh(r, 18734)), MultiplyHigh(b, 22554));
        const __m256i blue = _mm256_sub_epi16(_mm256_add_epi16(b, b), MultiplyHigh(b, 14942));
        colors[0] = Round(_mm256_add_epi16(luma, red));
        colors[1] = Round(_mm256_sub_epi16(luma, green));
        colors[2] = Round(_mm256_add_epi16(luma, blue));
    });
}

} // namespace

void ConvertRowsYCbCrToRGBVectorAVX2(const RowConversion& rows) {
    ConvertYCbCrToRGB<InterleavedOutput>(rows);
}

void ConvertRowsYCbCrToRGBVectorPlanarAVX2(const RowConversion& rows) {
    ConvertYCbCrToRGB<PlanarOutput>(rows);
}

} // namespace JexJPEG::Impl

#ifdef __clang__
#pragma clang attribute pop
#else
#pragma GCC pop_options
#endif
