/*
 * Provides the SSE2 form of the forward transform and quantiser, and chooses between three forms
 * at run time. OneLane wraps 128-bit instructions under names that a shared template calls; the
 * template supplies the passes and the table of functions. The wider forms plug their own
 * operations into the same template, so a change to what an operation means must be made in all
 * three. GetBlockKernels hands the chosen table to callers.
 */
#include "Encoder/ForwardTransform.h"

#include "Common/VectorPixels.h"
#include "Encoder/TransformPasses.h"
#include <Processor/InstructionSet.h>

#include <emmintrin.h>

namespace {

struct OneLane {
    using Vector = __m128i;
    static constexpr uint32_t kBlocks = 8;

    static Vector Load(const int16_t* words) { return Load16Bytes(words); }
    static void Store(int16_t* words, Vector a) { Store16Bytes(words, a); }
    // One block's row fills the single lane. The wider forms put the rows of blocks 8, 16 and 24
    // into further lanes.
    static Vector LoadRow(const ProResEncoder::TransformedBlock* blocks, int offset) {
        return Load16Bytes(blocks->samples + offset);
    }
    static void StoreHalves(int16_t* lower, int16_t* upper, Vector a) {
        Store8Bytes(lower, a);
        Store8Bytes(upper, _mm_unpackhi_epi64(a, a));
    }
    static Vector Spread(const void* lane) { return Load16Bytes(lane); }

    static Vector Words(int value) { return _mm_set1_epi16(int16_t(value)); }
    static Vector Halves(int16_t lower, int16_t upper) {
        return _mm_unpacklo_epi64(Words(lower), Words(upper));
    }
    static Vector DoubleWordBeforeZeros(int32_t value) { return _mm_cvtsi32_si128(value); }
    static Vector AddSaturated(Vector a, Vector b) { return _mm_adds_epi16(a, b); }
    static Vector SubtractSaturated(Vector a, Vector b) { return _mm_subs_epi16(a, b); }
    static Vector Add(Vector a, Vector b) { return _mm_add_epi16(a, b); }
    static Vector Subtract(Vector a, Vector b) { return _mm_sub_epi16(a, b); }
    static Vector MultiplyHigh(Vector a, Vector b) { return _mm_mulhi_epi16(a, b); }
    static Vector Min(Vector a, Vector b) { return _mm_min_epi16(a, b); }
    // The shift is logical, so a negative word gives 1 and any other 0; an arithmetic one would
    // give -1.
    static Vector SignBits(Vector a) { return _mm_srli_epi16(a, 15); }
    template<int Bits>
    static Vector ShiftWords(Vector a) {
        return _mm_srai_epi16(a, Bits);
    }

    static Vector MultiplyAdd(Vector a, Vector b) { return _mm_madd_epi16(a, b); }
    static Vector AddDoubleWords(Vector a, Vector b) { return _mm_add_epi32(a, b); }
    template<int Bits>
    static Vector ShiftDoubleWords(Vector a) {
        return _mm_srai_epi32(a, Bits);
    }
    static Vector Pack(Vector a, Vector b) { return _mm_packs_epi32(a, b); }

    // SSE2 can't shuffle across all eight words at once, so each half is reversed and then the
    // halves change places: 01234567, 32107654, 76543210.
    static Vector Mirror(Vector row) {
        const Vector halves = _mm_shufflehi_epi16(_mm_shufflelo_epi16(row, _MM_SHUFFLE(0, 1, 2, 3)),
                                                  _MM_SHUFFLE(0, 1, 2, 3));
        return _mm_shuffle_epi32(halves, _MM_SHUFFLE(1, 0, 3, 2));
    }
    static Vector RepeatFirstWord(Vector a) {
        const Vector half = _mm_shufflelo_epi16(a, 0);
        return _mm_unpacklo_epi64(half, half);
    }
    static Vector EvenPairs(Vector a) { return _mm_shuffle_epi32(a, _MM_SHUFFLE(2, 0, 2, 0)); }
    static Vector OddPairs(Vector a) { return _mm_shuffle_epi32(a, _MM_SHUFFLE(3, 1, 3, 1)); }
    static Vector JoinLower(Vector a, Vector b) { return _mm_unpacklo_epi64(a, b); }
    static Vector InterleaveLower(Vector a, Vector b) { return _mm_unpacklo_epi16(a, b); }
    static Vector InterleaveUpper(Vector a, Vector b) { return _mm_unpackhi_epi16(a, b); }

    static Vector Or(Vector a, Vector b) { return _mm_or_si128(a, b); }
    static Vector Xor(Vector a, Vector b) { return _mm_xor_si128(a, b); }
    static Vector And(Vector a, Vector b) { return _mm_and_si128(a, b); }
    static Vector AndNot(Vector a, Vector b) { return _mm_andnot_si128(a, b); }
    // SSE2 has no 64-bit compare, so all 16 bytes are compared with zero; one byte other than 0
    // clears the mask of the whole lane.
    static Vector FindZeroLanes(Vector a) {
        const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(a, _mm_setzero_si128()));
        return _mm_set1_epi32(zeros == 0xFFFF ? -1 : 0);
    }
    // Reading the lowest 32 bits is enough only because FindZeroLanes gives all four double words
    // the same value.
    static bool IsAll(Vector lanes) { return _mm_cvtsi128_si32(lanes) != 0; }

    static void QuantiseNarrower(const int16_t* coefficients, uint32_t blocks,
                                 const int16_t* reciprocals, int16_t* levels);
};

using Form = ProResTransform::ForwardTransformForm<OneLane>;

// Several scan positions to a vector.
void OneLane::QuantiseNarrower(const int16_t* coefficients, uint32_t blocks,
                               const int16_t* reciprocals, int16_t* levels) {
    for (uint32_t i = 0; i < 64 * blocks; i += kBlocks) {
        int16_t spread[kBlocks];
        // With fewer blocks than words in a vector, one vector spans several scan positions and
        // each word needs its own reciprocal. For 2 blocks and i = 8 the positions are 4, 4, 5, 5,
        // 6, 6, 7, 7.
        for (uint32_t word = 0; word < kBlocks; ++word)
            spread[word] = reciprocals[(i + word) / blocks];
        Store(levels + i, Form::QuantiseWords(Load(coefficients + i), Load(spread)));
    }
}

} // namespace

const ProResEncoder::BlockKernels ProResEncoder::kBlockKernelsSSE2 = Form::kKernels;

const ProResEncoder::BlockKernels& ProResEncoder::GetBlockKernels() {
    // Set on the first call and kept. SSE2 is ruled out first, so the last branch can take AVX2
    // for granted.
    static const BlockKernels& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::SSE2 ? kBlockKernelsSSE2
        : Processor::HasFastAVX512() ? kBlockKernelsAVX512
                                     : kBlockKernelsAVX2;
    return chosen;
}
