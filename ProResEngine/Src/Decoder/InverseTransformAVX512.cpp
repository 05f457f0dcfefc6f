// The forms for processors with AVX-512: the blocks of a macroblock's luma at a time, in the same
// steps.
//
// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Decoder/InverseTransform.h"

#include "Common/VectorPixels.h"
#include "Decoder/InverseTransformWeights.h"

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

#include "Decoder/InverseTransformPasses.h"

namespace {

// Each lane holds the same row of another block, and nothing between Load and Store moves samples
// from one lane to another. JoinLower and JoinUpper, which Transform4 calls, aren't here, so
// Transform8x8 and Transform8x4 can be instantiated with these lanes, but Transform4 and kForms
// can't.
struct FourLanes {
    using Vector = __m512i;
    static constexpr uint32_t kCount = 4;

    // Lane i comes from samples + i * laneSamples. For blocks of 8x8 laneSamples is 64, so row 1
    // is read from the offsets 8, 72, 136 and 200.
    static Vector Load(const int16_t* samples, int laneSamples) {
        const auto join = [&](const int16_t* two) {
            return _mm256_inserti128_si256(_mm256_castsi128_si256(Load16Bytes(two)),
                                           Load16Bytes(two + laneSamples), 1);
        };
        return _mm512_inserti64x4(_mm512_castsi256_si512(join(samples)),
                                  join(samples + 2 * laneSamples), 1);
    }
    static void Store(int16_t* samples, int laneSamples, Vector a) {
        Store16Bytes(samples, _mm512_castsi512_si128(a));
        Store16Bytes(samples + laneSamples, _mm512_extracti32x4_epi32(a, 1));
        Store16Bytes(samples + 2 * laneSamples, _mm512_extracti32x4_epi32(a, 2));
        Store16Bytes(samples + 3 * laneSamples, _mm512_extracti32x4_epi32(a, 3));
    }
    // The blocks share one matrix and one set of weights, so each lane gets the same 16 bytes.
    static Vector Spread(const void* lane) { return _mm512_broadcast_i32x4(Load16Bytes(lane)); }

    static Vector Words(int value) { return _mm512_set1_epi16(int16_t(value)); }
    static Vector AddSaturated(Vector a, Vector b) { return _mm512_adds_epi16(a, b); }
    static Vector SubtractSaturated(Vector a, Vector b) { return _mm512_subs_epi16(a, b); }
    static Vector MultiplyHigh(Vector a, Vector b) { return _mm512_mulhi_epi16(a, b); }
    static Vector MultiplyLow(Vector a, Vector b) { return _mm512_mullo_epi16(a, b); }
    // The count goes through a register because it can depend on outputBits, which is known only
    // at run time. The shift keeps the sign and rounds down: -15 by 1 gives -8.
    static Vector ShiftWords(Vector a, uint32_t bits) {
        return _mm512_sra_epi16(a, _mm_cvtsi32_si128(int(bits)));
    }

    static Vector DoubleWords(int32_t value) { return _mm512_set1_epi32(value); }
    static Vector MultiplyAdd(Vector a, Vector b) { return _mm512_madd_epi16(a, b); }
    static Vector AddDoubleWords(Vector a, Vector b) { return _mm512_add_epi32(a, b); }
    static Vector SubtractDoubleWords(Vector a, Vector b) { return _mm512_sub_epi32(a, b); }
    static Vector ShiftDoubleWords(Vector a, uint32_t bits) {
        return _mm512_sra_epi32(a, _mm_cvtsi32_si128(int(bits)));
    }
    static Vector Pack(Vector a, Vector b) { return _mm512_packs_epi32(a, b); }

    // Index * 0x55 writes the two-bit index four times: 2 becomes 0xAA, which fills each lane with
    // its own pair 2.
    template<int Index>
    static Vector Repeat(Vector pairs) {
        return _mm512_shuffle_epi32(pairs, _MM_PERM_ENUM(Index * 0x55));
    }
    // Within each lane the words 0 to 7 come out as 0 2 1 3 4 6 5 7.
    static Vector EvenBeforeOddPairs(Vector row) {
        return _mm512_shuffle_epi8(row, _mm512_broadcast_i32x4(_mm_setr_epi8(
                                            0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15)));
    }
    static Vector MirrorUpperHalf(Vector row) {
        return _mm512_shufflehi_epi16(row, _MM_SHUFFLE(0, 1, 2, 3));
    }

    static Vector Or(Vector a, Vector b) { return _mm512_or_si512(a, b); }
    // The shuffle swaps the halves of each lane, so both 64-bit elements of a lane in `both` hold
    // the OR of all of it. They are 0 together or not at all, and the lane becomes all ones or all
    // zeros.
    static Vector IsZeroLane(Vector a) {
        const Vector both = _mm512_or_si512(a, _mm512_shuffle_epi32(a, _MM_PERM_BADC));
        return _mm512_movm_epi64(_mm512_testn_epi64_mask(both, both));
    }
    static bool IsNone(Vector lanes) { return _mm512_movepi64_mask(lanes) == 0; }
    // Two mask bits for each of the four lanes make 0xFF.
    static bool IsAll(Vector lanes) { return _mm512_movepi64_mask(lanes) == 0xFF; }
    // The blend takes its second vector where a mask bit is set, so b goes first.
    static Vector Select(Vector lanes, Vector a, Vector b) {
        return _mm512_mask_blend_epi64(_mm512_movepi64_mask(lanes), b, a);
    }
};

using Form = ProResTransform::InverseTransformForm<FourLanes>;

} // namespace

void ProResDecoder::InverseTransform8x8AVX512(const int16_t* coefficients, int16_t* samples,
                                              uint32_t outputBits, const uint16_t* matrix,
                                              uint32_t blockCount) {
    // Four blocks are taken a turn, so blockCount has to be a multiple of 4.
    Form::Transform8x8(coefficients, samples, outputBits, matrix, blockCount);
}

void ProResDecoder::InverseTransform8x4AVX512(const int16_t* coefficients, int16_t* samples,
                                              uint32_t outputBits, const uint16_t* matrix,
                                              uint32_t blockCount) {
    Form::Transform8x4(coefficients, samples, outputBits, matrix, blockCount);
}

#include <Processor/EndAVX2.h>
