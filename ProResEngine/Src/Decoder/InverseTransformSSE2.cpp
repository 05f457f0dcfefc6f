/*
 * Turns quantised coefficients into samples with vectors of 16 bytes. OneLane supplies the
 * instructions for the shared passes, which handle blocks of 8x8, 8x4, 4x8 and 4x4, and
 * kInverseTransformsSSE2 hands them out as a table. The smallest blocks have functions of their
 * own, because one or two whole blocks fit into a single vector. They still dequantise through
 * Form with steps closed up by BlockSteps, and take sums of 32 bits for the rows before the
 * columns.
 */
#include "Decoder/InverseTransform.h"

#include "Common/VectorPixels.h"
#include "Decoder/InverseTransformPasses.h"

#include <emmintrin.h>

namespace {

// With a single lane the distance between lanes doesn't matter, so Load and Store ignore it.
struct OneLane {
    using Vector = __m128i;
    static constexpr uint32_t kCount = 1;

    static Vector Load(const int16_t* samples, int) { return Load16Bytes(samples); }
    static void Store(int16_t* samples, int, Vector a) { Store16Bytes(samples, a); }
    static Vector Spread(const void* lane) { return Load16Bytes(lane); }

    static Vector Words(int value) { return _mm_set1_epi16(int16_t(value)); }
    static Vector AddSaturated(Vector a, Vector b) { return _mm_adds_epi16(a, b); }
    static Vector SubtractSaturated(Vector a, Vector b) { return _mm_subs_epi16(a, b); }
    static Vector MultiplyHigh(Vector a, Vector b) { return _mm_mulhi_epi16(a, b); }
    static Vector MultiplyLow(Vector a, Vector b) { return _mm_mullo_epi16(a, b); }
    static Vector ShiftWords(Vector a, uint32_t bits) {
        return _mm_sra_epi16(a, _mm_cvtsi32_si128(int(bits)));
    }

    static Vector DoubleWords(int32_t value) { return _mm_set1_epi32(value); }
    static Vector MultiplyAdd(Vector a, Vector b) { return _mm_madd_epi16(a, b); }
    static Vector AddDoubleWords(Vector a, Vector b) { return _mm_add_epi32(a, b); }
    static Vector SubtractDoubleWords(Vector a, Vector b) { return _mm_sub_epi32(a, b); }
    static Vector ShiftDoubleWords(Vector a, uint32_t bits) {
        return _mm_sra_epi32(a, _mm_cvtsi32_si128(int(bits)));
    }
    static Vector Pack(Vector a, Vector b) { return _mm_packs_epi32(a, b); }

    template<int Index>
    static Vector Repeat(Vector pairs) {
        return _mm_shuffle_epi32(pairs, Index * 0x55);
    }
    // Swaps the middle words of each half: 0 to 7 come out as 0 2 1 3 4 6 5 7.
    static Vector EvenBeforeOddPairs(Vector row) {
        return _mm_shufflehi_epi16(_mm_shufflelo_epi16(row, _MM_SHUFFLE(3, 1, 2, 0)),
                                   _MM_SHUFFLE(3, 1, 2, 0));
    }
    static Vector MirrorUpperHalf(Vector row) {
        return _mm_shufflehi_epi16(row, _MM_SHUFFLE(0, 1, 2, 3));
    }
    static Vector JoinLower(Vector a, Vector b) { return _mm_unpacklo_epi64(a, b); }
    static Vector JoinUpper(Vector a, Vector b) { return _mm_unpackhi_epi64(a, b); }

    static Vector Or(Vector a, Vector b) { return _mm_or_si128(a, b); }
    // The mask is 0xFFFF only if all 16 bytes are 0. The negated comparison is then -1, which sets
    // every bit; otherwise it is 0.
    static Vector IsZeroLane(Vector a) {
        const Vector zero = _mm_cmpeq_epi8(a, _mm_setzero_si128());
        return _mm_set1_epi32(-(_mm_movemask_epi8(zero) == 0xFFFF));
    }
    // All four double words are equal, so the lowest one tells enough.
    static bool IsNone(Vector lanes) { return _mm_cvtsi128_si32(lanes) == 0; }
    static bool IsAll(Vector lanes) { return !IsNone(lanes); }
    // Transform8x8 gets here only when IsNone was false, and then the only lane is one to be
    // replaced.
    static Vector Select(Vector, Vector a, Vector) { return a; } // never asked for none
};

using Form = ProResTransform::InverseTransformForm<OneLane>;

// The column pass of two rows.
__m128i SumAndDifference(__m128i top, __m128i bottom, uint32_t shift) {
    // Sums go to the lower four words, differences to the upper four. The rounding has to be in
    // `top` already, from where it reaches both.
    return _mm_packs_epi32(OneLane::ShiftDoubleWords(_mm_add_epi32(top, bottom), shift),
                           OneLane::ShiftDoubleWords(_mm_sub_epi32(top, bottom), shift));
}

} // namespace

namespace ProResDecoder {

using namespace ProResTransform;

// OneLane has internal linkage, so other files can't name Form and take the table from here.
const InverseTransforms kInverseTransformsSSE2 = Form::kForms;

void InverseTransform4x2(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                         const uint16_t* matrix, uint32_t blockCount) {
    const BlockSteps<4, 2> steps(matrix);
    // Both passes are shifted at once, by 28 - outputBits, and this is half of that unit: 1 << 17
    // for a shift of 18 with 10 output bits.
    const __m128i rounding = _mm_set1_epi32(1 << (27 - outputBits));
    for (uint32_t i = 0; i < 8 * blockCount; i += 8) {
        const __m128i rows = Form::Dequantise(Load16Bytes(coefficients + i), steps.values);
        // A block of 4x2 is one vector, with row 0 in its lower half and row 1 in its upper. Both
        // use row class 0, and only the top sum gets the rounding.
        const __m128i top = _mm_add_epi32(Form::SumRow4<0>(rows, 0), rounding);
        Store16Bytes(samples + i,
                     SumAndDifference(top, Form::SumRow4<1>(rows, 0), 28 - outputBits));
    }
}

void InverseTransform2x4(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                         const uint16_t* matrix, uint32_t blockCount) {
    // The rows 0 and 2 have class 0 in kInverseRowPasses<4>, the rows 1 and 3 class 2, so a and b
    // take turns in pairs of words.
    constexpr int16_t a = kRowWeights[0][0], b = kRowWeights[2][0];
    const __m128i sum = _mm_setr_epi16(a, a, b, b, a, a, b, b);
    const __m128i difference = _mm_setr_epi16(a, -a, b, -b, a, -a, b, -b);
    constexpr const InverseRowPass(&passes)[4] = kInverseRowPasses<4>;
    // Each 32-bit sum belongs to another row, so each has its own rounding.
    const __m128i rounding = _mm_setr_epi32(passes[0].rounding, passes[1].rounding,
                                            passes[2].rounding, passes[3].rounding);
    const BlockSteps<2, 4> steps(matrix);
    for (uint32_t i = 0; i < 8 * blockCount; i += 8) {
        const __m128i rows = Form::Dequantise(Load16Bytes(coefficients + i), steps.values);
        const __m128i left = _mm_add_epi32(_mm_madd_epi16(rows, sum), rounding);
        const __m128i right = _mm_add_epi32(_mm_madd_epi16(rows, difference), rounding);
        // Words 0 to 3 are the left samples of the rows 0 to 3, words 4 to 7 the right ones. The
        // shifts below bring each row in turn to the words 0 and 4.
        const __m128i columns = _mm_packs_epi32(_mm_srai_epi32(left, kInverseRowShift),
                                                _mm_srai_epi32(right, kInverseRowShift));
        // The words 0 and 4 hold a row; the others are ballast.
        __m128i x[4] = {columns, _mm_srli_epi64(columns, 16), _mm_srli_epi64(columns, 32),
                        _mm_srli_epi64(columns, 48)};
        Form::TransformColumns(x, outputBits);
        // Gathers the useful words: the left samples of rows 0 and 1 come from word 0, the right
        // ones from word 4.
        const __m128i left01 = _mm_unpacklo_epi16(x[0], x[1]),
                      right01 = _mm_unpackhi_epi16(x[0], x[1]);
        const __m128i left23 = _mm_unpacklo_epi16(x[2], x[3]),
                      right23 = _mm_unpackhi_epi16(x[2], x[3]);
        // Interleaving left and right gives the samples row by row again: left 0, right 0, left 1,
        // right 1, then rows 2 and 3.
        Store16Bytes(samples + i, _mm_unpacklo_epi64(_mm_unpacklo_epi16(left01, right01),
                                                     _mm_unpacklo_epi16(left23, right23)));
    }
}

// Two blocks at a time.
void InverseTransform2x2(const int16_t* coefficients, int16_t* samples, uint32_t outputBits,
                         const uint16_t* matrix, uint32_t blockCount) {
    // In each double word the lower word is 1 and the upper -1, so a row of 5 and 3 gives 8 with
    // `sum` and 2 with `difference`.
    const __m128i sum = _mm_set1_epi16(1), difference = _mm_set1_epi32(int32_t(0xFFFF0001));
    // The rows have no weights here, so only the shift of the column pass, 14 - outputBits, is
    // left to round for.
    const __m128i rounding = _mm_set1_epi32((1 << (14 - outputBits)) >> 1);
    const BlockSteps<2, 2> steps(matrix);
    // With an odd blockCount the last turn reads and writes one block more, so both buffers need
    // room for it.
    for (uint32_t i = 0; i < 4 * blockCount; i += 8) {
        const __m128i rows = Form::Dequantise(Load16Bytes(coefficients + i), steps.values);
        const __m128i left = _mm_madd_epi16(rows, sum), right = _mm_madd_epi16(rows, difference);
        const __m128i first = _mm_unpacklo_epi32(left, right);
        const __m128i second = _mm_unpackhi_epi32(left, right);
        // `top` has row 0 of both blocks, `bottom` row 1 of both.
        const __m128i top = _mm_add_epi32(_mm_unpacklo_epi64(first, second), rounding);
        const __m128i bottom = _mm_unpackhi_epi64(first, second);
        const __m128i result = SumAndDifference(top, bottom, 14 - outputBits);
        // The result has both upper rows, then both lower ones; swapping the middle double words
        // closes up each block.
        Store16Bytes(samples + i, _mm_shuffle_epi32(result, _MM_SHUFFLE(3, 1, 2, 0)));
    }
}

} // namespace ProResDecoder
