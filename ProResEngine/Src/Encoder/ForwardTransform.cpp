#include "Encoder/ForwardTransform.h"

#include "Encoder/TransformPasses.h"
#include <Processor/InstructionSet.h>

using namespace ProResTransform;

namespace {

__m128i TransformRow(__m128i row, const RowPairWeights& weights, int32_t firstRounding) {
    const __m128i mirrored =
        _mm_shuffle_epi32(_mm_shufflehi_epi16(_mm_shufflelo_epi16(row, _MM_SHUFFLE(0, 1, 2, 3)),
                                              _MM_SHUFFLE(0, 1, 2, 3)),
                          _MM_SHUFFLE(1, 0, 3, 2));
    const __m128i sumsAndDifferences =
        _mm_unpacklo_epi64(_mm_adds_epi16(row, mirrored), _mm_subs_epi16(row, mirrored));
    const __m128i pair01 = _mm_shuffle_epi32(sumsAndDifferences, _MM_SHUFFLE(2, 0, 2, 0));
    const __m128i pair23 = _mm_shuffle_epi32(sumsAndDifferences, _MM_SHUFFLE(3, 1, 3, 1));

    const __m128i low = _mm_add_epi32(_mm_madd_epi16(pair01, Load16Bytes(weights.low01)),
                                      _mm_madd_epi16(pair23, Load16Bytes(weights.low23)));
    const __m128i high = _mm_add_epi32(_mm_madd_epi16(pair01, Load16Bytes(weights.high01)),
                                       _mm_madd_epi16(pair23, Load16Bytes(weights.high23)));
    const __m128i lowRounding = _mm_setr_epi32(firstRounding, kHalf, kHalf, kHalf);
    return _mm_packs_epi32(_mm_srai_epi32(_mm_add_epi32(low, lowRounding), kRowShift),
                           _mm_srai_epi32(_mm_add_epi32(high, _mm_set1_epi32(kHalf)), kRowShift));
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
    for (int v = 0; v < 8; ++v)
        Store16Bytes(destination + 8 * v,
                     TransformRow(rows[v], kRowPairWeights[kRowClass[v]], kFirstRounding[v]));
}

void Quantise(const int16_t* coefficients, int16_t* levels, const int16_t* reciprocal) {
    const __m128i zero = _mm_setzero_si128();
    for (int i = 0; i < 64; i += 8) {
        const __m128i value = Load16Bytes(coefficients + i);
        // Four times the magnitude has to saturate: extreme chroma would change its sign. Negative
        // numbers reach one further.
        const __m128i negated = _mm_min_epi16(value, _mm_sub_epi16(zero, value));
        const __m128i twice = _mm_adds_epi16(negated, negated);
        const __m128i k = Load16Bytes(reciprocal + i);
        const __m128i product = _mm_mulhi_epi16(_mm_adds_epi16(twice, twice), _mm_adds_epi16(k, k));
        const __m128i level = _mm_srai_epi16(_mm_add_epi16(product, _mm_set1_epi16(1)), 1);
        const __m128i sign =
            _mm_andnot_si128(_mm_cmpeq_epi16(level, zero), _mm_srli_epi16(value, 15));
        Store16Bytes(levels + i, _mm_sub_epi16(sign, _mm_add_epi16(level, level)));
    }
}

} // namespace

const ProResEncoder::BlockKernels ProResEncoder::kBlockKernelsSSE2 = {Transform, Quantise};

const ProResEncoder::BlockKernels& ProResEncoder::GetBlockKernels() {
    static const BlockKernels& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2 ? kBlockKernelsAVX2
                                                                                : kBlockKernelsSSE2;
    return chosen;
}

void ProResEncoder::ForwardDct8x8(const int16_t* source, int16_t* destination) {
    GetBlockKernels().transform(source, destination);
}

void ProResEncoder::QuantiseBlock(const int16_t* coefficients, int16_t* levels,
                                  const int16_t* reciprocal) {
    GetBlockKernels().quantise(coefficients, levels, reciprocal);
}
