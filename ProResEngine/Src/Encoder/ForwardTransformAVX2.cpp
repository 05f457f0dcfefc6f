// The forms for processors with AVX2: two rows of the row pass at a time, and sixteen levels.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Encoder/ForwardTransform.h"

#include "Encoder/TransformPasses.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace {

using namespace ProResTransform;

__m256i LoadTwice(const int16_t* source) {
    return _mm256_broadcastsi128_si256(Load16Bytes(source));
}

// Two rows with the same weights.
inline void TransformRows(const __m128i (&columns)[8], int first, int second,
                          int16_t* destination) {
    const __m256i rows =
        _mm256_inserti128_si256(_mm256_castsi128_si256(columns[first]), columns[second], 1);
    const __m256i mirrored =
        _mm256_shuffle_epi8(rows, _mm256_broadcastsi128_si256(_mm_setr_epi8(
                                      14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1)));
    const __m256i sumsAndDifferences =
        _mm256_unpacklo_epi64(_mm256_adds_epi16(rows, mirrored), _mm256_subs_epi16(rows, mirrored));
    const __m256i pair01 = _mm256_shuffle_epi32(sumsAndDifferences, _MM_SHUFFLE(2, 0, 2, 0));
    const __m256i pair23 = _mm256_shuffle_epi32(sumsAndDifferences, _MM_SHUFFLE(3, 1, 3, 1));

    const RowPairWeights& weights = kRowPairWeights[kRowClass[first]];
    const __m256i low = _mm256_add_epi32(_mm256_madd_epi16(pair01, LoadTwice(weights.low01)),
                                         _mm256_madd_epi16(pair23, LoadTwice(weights.low23)));
    const __m256i high = _mm256_add_epi32(_mm256_madd_epi16(pair01, LoadTwice(weights.high01)),
                                          _mm256_madd_epi16(pair23, LoadTwice(weights.high23)));
    const __m256i lowRounding = _mm256_setr_epi32(kFirstRounding[first], kHalf, kHalf, kHalf,
                                                  kFirstRounding[second], kHalf, kHalf, kHalf);
    const __m256i result = _mm256_packs_epi32(
        _mm256_srai_epi32(_mm256_add_epi32(low, lowRounding), kRowShift),
        _mm256_srai_epi32(_mm256_add_epi32(high, _mm256_set1_epi32(kHalf)), kRowShift));
    Store16Bytes(destination + 8 * first, _mm256_castsi256_si128(result));
    Store16Bytes(destination + 8 * second, _mm256_extracti128_si256(result, 1));
}

void Transform(const int16_t* source, int16_t* destination) {
    __m128i rows[8];
    for (int v = 0; v < 8; ++v)
        rows[v] = Load16Bytes(source + 8 * v);
    if (IsFlat(rows)) {
        StoreFlat(source[0], destination);
        return;
    }
    TransformColumns(rows);
    TransformRows(rows, 0, 4, destination);
    TransformRows(rows, 1, 7, destination);
    TransformRows(rows, 2, 6, destination);
    TransformRows(rows, 3, 5, destination);
}

__m256i Load(const int16_t* source) {
    return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(source));
}

// The SSE2 form tells the reasons.
void Quantise(const int16_t* coefficients, int16_t* levels, const int16_t* reciprocal) {
    const __m256i zero = _mm256_setzero_si256();
    for (int i = 0; i < 64; i += 16) {
        const __m256i value = Load(coefficients + i);
        const __m256i negated = _mm256_min_epi16(value, _mm256_sub_epi16(zero, value));
        const __m256i twice = _mm256_adds_epi16(negated, negated);
        const __m256i k = Load(reciprocal + i);
        const __m256i product =
            _mm256_mulhi_epi16(_mm256_adds_epi16(twice, twice), _mm256_adds_epi16(k, k));
        const __m256i level = _mm256_srai_epi16(_mm256_add_epi16(product, _mm256_set1_epi16(1)), 1);
        const __m256i sign =
            _mm256_andnot_si256(_mm256_cmpeq_epi16(level, zero), _mm256_srli_epi16(value, 15));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(levels + i),
                            _mm256_sub_epi16(sign, _mm256_add_epi16(level, level)));
    }
}

} // namespace

#include <Processor/EndAVX2.h>

const ProResEncoder::BlockKernels ProResEncoder::kBlockKernelsAVX2 = {Transform, Quantise};
