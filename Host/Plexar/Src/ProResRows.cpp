/*
 * Turns rows of 16-bit words into floats or v210 with SSE2, and picks between these functions and
 * the AVX2 ones. Callers get a table of two function pointers from GetProResRows and pass whole
 * groups. The AVX2 functions hand their odd last group to the table here, so both must give the
 * same layout.
 */
#include "ProResRows.h"

#include "Vectors.h"

#include <Processor/InstructionSet.h>

namespace Plexar {

namespace {

void ToFloats(const uint8_t* words, ptrdiff_t groups, const WordLevels& levels, uint8_t* floats) {
    const __m128i setBits = LoadBytes8(levels.setBits);
    const __m128 scale = _mm_loadu_ps(levels.scale), bias = _mm_loadu_ps(levels.bias);
    for (ptrdiff_t i = 0; i < groups; ++i) {
        __m128i group = LoadBytes8(words + 8 * i);
        if (levels.isReversed)
            group = _mm_shufflelo_epi16(group, _MM_SHUFFLE(0, 1, 2, 3));
        // Bits are set after the turn, so setBits is indexed like the output. Interleaving with
        // zeros widens the words without a sign, which keeps 65535 positive.
        group = _mm_unpacklo_epi16(_mm_or_si128(group, setBits), _mm_setzero_si128());
        _mm_storeu_ps(reinterpret_cast<float*>(floats + 16 * i),
                      _mm_add_ps(_mm_mul_ps(_mm_cvtepi32_ps(group), scale), bias));
    }
}

// Twelve samples become four words of three, the first one lowest.
__m128i PackGroup(const uint8_t* samples) {
    const auto loadFour = [&](int first) { return LoadBytes8(samples + first * 2); };
    // Of the four samples in each half, the first two share a sum, the third has its own.
    const auto addPairs = [](__m128i words) {
        // The mask drops stray high bits that would spill into the neighbouring sample. Samples 1,
        // 2, 3 become 1 + 2 * 1024 + 3 * 1048576 = 3147777.
        const __m128i tenBits = _mm_and_si128(words, _mm_set1_epi16(1023));
        return _mm_castsi128_ps(
            _mm_madd_epi16(tenBits, _mm_setr_epi16(1, 1 << 10, 1, 0, 1, 1 << 10, 1, 0)));
    };
    // Loading from 0 and from 3 puts samples 0 1 2 3 and 3 4 5 6 side by side; the factor 0
    // removes the surplus fourth.
    const __m128 sums01 = addPairs(_mm_unpacklo_epi64(loadFour(0), loadFour(3)));
    // The group ends with sample 11.
    const __m128 sums23 =
        addPairs(_mm_unpacklo_epi64(loadFour(6), _mm_srli_epi64(loadFour(8), 16)));
    const __m128i lowest =
        _mm_castps_si128(_mm_shuffle_ps(sums01, sums23, _MM_SHUFFLE(2, 0, 2, 0)));
    const __m128i third = _mm_castps_si128(_mm_shuffle_ps(sums01, sums23, _MM_SHUFFLE(3, 1, 3, 1)));
    return _mm_or_si128(lowest, _mm_slli_epi32(third, 20));
}

void ToV210(const uint8_t* words, ptrdiff_t groups, uint8_t* packed) {
    for (ptrdiff_t i = 0; i < groups; ++i)
        StoreBytes16(packed + 16 * i, PackGroup(words + 24 * i));
}

} // namespace

constinit const ProResRows kProResRowsSSE2 = {ToFloats, ToV210};

const ProResRows& GetProResRows() {
    // The choice is made once, on the first call, and kept.
    static const ProResRows& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2 ? kProResRowsAVX2
                                                                                : kProResRowsSSE2;
    return chosen;
}

} // namespace Plexar
