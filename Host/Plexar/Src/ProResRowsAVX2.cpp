// Two groups at a time.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "ProResRows.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace {

__m128i Load(const void* from) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

void ToFloats(const uint8_t* words, ptrdiff_t groups, const Plexar::WordLevels& levels,
              uint8_t* floats) {
    const __m128i order = levels.isReversed
                              ? _mm_setr_epi8(6, 7, 4, 5, 2, 3, 0, 1, 14, 15, 12, 13, 10, 11, 8, 9)
                              : _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
    const __m128i ofOne = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(levels.setBits));
    const __m128i setBits = _mm_unpacklo_epi64(ofOne, ofOne);
    const __m256 scale = _mm256_set_m128(_mm_loadu_ps(levels.scale), _mm_loadu_ps(levels.scale));
    const __m256 bias = _mm256_set_m128(_mm_loadu_ps(levels.bias), _mm_loadu_ps(levels.bias));
    ptrdiff_t i = 0;
    for (; i + 2 <= groups; i += 2) {
        const __m128i two = _mm_or_si128(_mm_shuffle_epi8(Load(words + 8 * i), order), setBits);
        const __m256 values = _mm256_cvtepi32_ps(_mm256_cvtepu16_epi32(two));
        _mm256_storeu_ps(reinterpret_cast<float*>(floats + 16 * i),
                         _mm256_add_ps(_mm256_mul_ps(values, scale), bias));
    }
    Plexar::kProResRowsSSE2.toFloats(words + 8 * i, groups - i, levels, floats + 16 * i);
}

// The first and the last 8 samples of both groups.
__m256i LoadTwo(const uint8_t* words) {
    const __m256i samples =
        _mm256_inserti128_si256(_mm256_castsi128_si256(Load(words)), Load(words + 24), 1);
    return _mm256_and_si256(samples, _mm256_set1_epi16(1023));
}

void ToV210(const uint8_t* words, ptrdiff_t groups, uint8_t* packed) {
    // The first two samples of each word side by side, and the third alone: of the words 0 and 1
    // from the samples 0 to 7, of the words 2 and 3 from the samples 4 to 11.
    const __m256i lowPairs = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(0, 1, 2, 3, 6, 7, 8, 9, -1, -1, -1, -1, -1, -1, -1, -1));
    const __m256i highPairs = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, 4, 5, 6, 7, 10, 11, 12, 13));
    const __m256i lowThirds = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(4, 5, -1, -1, 10, 11, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
    const __m256i highThirds = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, 8, 9, -1, -1, 14, 15, -1, -1));
    ptrdiff_t i = 0;
    for (; i + 2 <= groups; i += 2) {
        const __m256i low = LoadTwo(words + 24 * i), high = LoadTwo(words + 24 * i + 8);
        const __m256i pairs = _mm256_or_si256(_mm256_shuffle_epi8(low, lowPairs),
                                              _mm256_shuffle_epi8(high, highPairs));
        const __m256i thirds = _mm256_or_si256(_mm256_shuffle_epi8(low, lowThirds),
                                               _mm256_shuffle_epi8(high, highThirds));
        const __m256i joined = _mm256_madd_epi16(pairs, _mm256_set1_epi32(1 << 26 | 1));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(packed + 16 * i),
                            _mm256_or_si256(joined, _mm256_slli_epi32(thirds, 20)));
    }
    Plexar::kProResRowsSSE2.toV210(words + 24 * i, groups - i, packed + 16 * i);
}

} // namespace

#include <Processor/EndAVX2.h>

constinit const Plexar::ProResRows Plexar::kProResRowsAVX2 = {ToFloats, ToV210};
