// The forms for processors with AVX2: twice as many blocks at a time, in the same steps.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Encoder/ForwardTransform.h"

#include "Common/VectorPixels.h"
#include "Encoder/TransformWeights.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

#include "Encoder/TransformPasses.h"

namespace {

// Each 128-bit lane carries its own block, since AVX2 shuffles, packs and interleaves within
// lanes. The steps written for one lane therefore work on two without crossing between them.
struct TwoLanes {
    using Vector = __m256i;
    static constexpr uint32_t kBlocks = 16;

    static Vector Load(const int16_t* words) {
        return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(words));
    }
    static void Store(int16_t* words, Vector a) {
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(words), a);
    }
    // Block 0 goes to the lower lane and block 8 to the upper one, so eight more entries must
    // follow the one `blocks` points at.
    static Vector LoadRow(const ProResEncoder::TransformedBlock* blocks, int offset) {
        return _mm256_inserti128_si256(
            _mm256_castsi128_si256(Load16Bytes(blocks[0].samples + offset)),
            Load16Bytes(blocks[8].samples + offset), 1);
    }
    // The lanes go to separate addresses, because only the coefficients of one half of the blocks,
    // eight words, are sure to stand side by side.
    static void StoreHalves(int16_t* lower, int16_t* upper, Vector a) {
        Store16Bytes(lower, _mm256_castsi256_si128(a));
        Store16Bytes(upper, _mm256_extracti128_si256(a, 1));
    }
    static Vector Spread(const void* lane) {
        return _mm256_broadcastsi128_si256(Load16Bytes(lane));
    }

    static Vector Words(int value) { return _mm256_set1_epi16(int16_t(value)); }
    static Vector Halves(int16_t lower, int16_t upper) {
        return _mm256_inserti128_si256(Words(lower), _mm_set1_epi16(upper), 1);
    }
    // The value leads each lane: 5 gives the double words 5, 0, 0, 0, 5, 0, 0, 0.
    static Vector DoubleWordBeforeZeros(int32_t value) {
        return _mm256_broadcastsi128_si256(_mm_cvtsi32_si128(value));
    }
    static Vector AddSaturated(Vector a, Vector b) { return _mm256_adds_epi16(a, b); }
    static Vector SubtractSaturated(Vector a, Vector b) { return _mm256_subs_epi16(a, b); }
    static Vector Add(Vector a, Vector b) { return _mm256_add_epi16(a, b); }
    static Vector Subtract(Vector a, Vector b) { return _mm256_sub_epi16(a, b); }
    static Vector MultiplyHigh(Vector a, Vector b) { return _mm256_mulhi_epi16(a, b); }
    static Vector Min(Vector a, Vector b) { return _mm256_min_epi16(a, b); }
    static Vector SignBits(Vector a) { return _mm256_srli_epi16(a, 15); }
    template<int Bits>
    static Vector ShiftWords(Vector a) {
        return _mm256_srai_epi16(a, Bits);
    }

    static Vector MultiplyAdd(Vector a, Vector b) { return _mm256_madd_epi16(a, b); }
    static Vector AddDoubleWords(Vector a, Vector b) { return _mm256_add_epi32(a, b); }
    template<int Bits>
    static Vector ShiftDoubleWords(Vector a) {
        return _mm256_srai_epi32(a, Bits);
    }
    // Packs within lanes, which restores the order that InterleaveLower and InterleaveUpper split:
    // they yield words 0 to 3 with 8 to 11, and 4 to 7 with 12 to 15, and packing their sums gives
    // 0 to 15 again.
    static Vector Pack(Vector a, Vector b) { return _mm256_packs_epi32(a, b); }

    // The byte indices run down in pairs, so the words of a lane change order but the two bytes of
    // a word don't.
    static Vector Mirror(Vector row) {
        return _mm256_shuffle_epi8(row, _mm256_broadcastsi128_si256(_mm_setr_epi8(
                                            14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1)));
    }
    // Bytes 0 and 1 of a lane, low byte first, are picked for each of its words, so each lane
    // repeats its own first word.
    static Vector RepeatFirstWord(Vector a) {
        return _mm256_shuffle_epi8(a, _mm256_set1_epi16(0x0100));
    }
    static Vector EvenPairs(Vector a) { return _mm256_shuffle_epi32(a, _MM_SHUFFLE(2, 0, 2, 0)); }
    static Vector OddPairs(Vector a) { return _mm256_shuffle_epi32(a, _MM_SHUFFLE(3, 1, 3, 1)); }
    static Vector JoinLower(Vector a, Vector b) { return _mm256_unpacklo_epi64(a, b); }
    static Vector InterleaveLower(Vector a, Vector b) { return _mm256_unpacklo_epi16(a, b); }
    static Vector InterleaveUpper(Vector a, Vector b) { return _mm256_unpackhi_epi16(a, b); }

    static Vector Or(Vector a, Vector b) { return _mm256_or_si256(a, b); }
    static Vector Xor(Vector a, Vector b) { return _mm256_xor_si256(a, b); }
    static Vector And(Vector a, Vector b) { return _mm256_and_si256(a, b); }
    static Vector AndNot(Vector a, Vector b) { return _mm256_andnot_si256(a, b); }
    // Both 64-bit halves must be zero. With only the lower one zero, the masks -1, 0 and their
    // swap 0, -1 combine to 0, 0.
    static Vector FindZeroLanes(Vector a) {
        const Vector halves = _mm256_cmpeq_epi64(a, _mm256_setzero_si256());
        return _mm256_and_si256(halves, _mm256_shuffle_epi32(halves, _MM_SHUFFLE(1, 0, 3, 2)));
    }
    static bool IsAll(Vector lanes) { return _mm256_movemask_epi8(lanes) == -1; }

    static void QuantiseNarrower(const int16_t* coefficients, uint32_t blocks,
                                 const int16_t* reciprocals, int16_t* levels) {
        ProResEncoder::kBlockKernelsSSE2.quantise(coefficients, blocks, reciprocals, levels);
    }
};

} // namespace

#include <Processor/EndAVX2.h>

// Defined outside the AVX2 region because the table exists on every processor; what it points at
// may run only where AVX2 is available.
const ProResEncoder::BlockKernels ProResEncoder::kBlockKernelsAVX2 =
    ProResTransform::ForwardTransformForm<TwoLanes>::kKernels;
