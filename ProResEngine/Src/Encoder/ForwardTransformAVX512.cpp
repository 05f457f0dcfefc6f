// The forms for processors with AVX-512: four times as many blocks at a time, in the same steps.
//
// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Encoder/ForwardTransform.h"

#include "Common/VectorPixels.h"
#include "Encoder/TransformWeights.h"

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

#include "Encoder/TransformPasses.h"

namespace {

// Each of the four lanes has the row of another block; shuffles, packs and interleaves stay within
// a lane as in the narrower forms, so the shared steps need no change. The word operations and
// byte shuffles here need the BW extension, and the moves between masks and vectors the DQ one,
// not just the AVX-512 foundation.
struct FourLanes {
    using Vector = __m512i;
    static constexpr uint32_t kBlocks = 32;

    static Vector Load(const int16_t* words) { return _mm512_loadu_si512(words); }
    static void Store(int16_t* words, Vector a) { _mm512_storeu_si512(words, a); }
    // The lanes hold blocks 0, 8, 16 and 24 in this order, so `blocks` must have at least 25
    // entries from here.
    static Vector LoadRow(const ProResEncoder::TransformedBlock* blocks, int offset) {
        const auto join = [&](const ProResEncoder::TransformedBlock* two) {
            return _mm256_inserti128_si256(
                _mm256_castsi128_si256(Load16Bytes(two[0].samples + offset)),
                Load16Bytes(two[8].samples + offset), 1);
        };
        return _mm512_inserti64x4(_mm512_castsi256_si512(join(blocks)), join(blocks + 16), 1);
    }
    // The lower 256 bits are lanes 0 and 1, sixteen words, and go to one address; lanes 2 and 3 go
    // to another.
    static void StoreHalves(int16_t* lower, int16_t* upper, Vector a) {
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(lower), _mm512_castsi512_si256(a));
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(upper), _mm512_extracti64x4_epi64(a, 1));
    }
    static Vector Spread(const void* lane) { return _mm512_broadcast_i32x4(Load16Bytes(lane)); }

    static Vector Words(int value) { return _mm512_set1_epi16(int16_t(value)); }
    static Vector Halves(int16_t lower, int16_t upper) {
        return _mm512_inserti64x4(Words(lower), _mm256_set1_epi16(upper), 1);
    }
    static Vector DoubleWordBeforeZeros(int32_t value) {
        return _mm512_broadcast_i32x4(_mm_cvtsi32_si128(value));
    }
    static Vector AddSaturated(Vector a, Vector b) { return _mm512_adds_epi16(a, b); }
    static Vector SubtractSaturated(Vector a, Vector b) { return _mm512_subs_epi16(a, b); }
    static Vector Add(Vector a, Vector b) { return _mm512_add_epi16(a, b); }
    static Vector Subtract(Vector a, Vector b) { return _mm512_sub_epi16(a, b); }
    static Vector MultiplyHigh(Vector a, Vector b) { return _mm512_mulhi_epi16(a, b); }
    static Vector Min(Vector a, Vector b) { return _mm512_min_epi16(a, b); }
    static Vector SignBits(Vector a) { return _mm512_srli_epi16(a, 15); }
    template<int Bits>
    static Vector ShiftWords(Vector a) {
        return _mm512_srai_epi16(a, Bits);
    }

    static Vector MultiplyAdd(Vector a, Vector b) { return _mm512_madd_epi16(a, b); }
    static Vector AddDoubleWords(Vector a, Vector b) { return _mm512_add_epi32(a, b); }
    template<int Bits>
    static Vector ShiftDoubleWords(Vector a) {
        return _mm512_srai_epi32(a, Bits);
    }
    static Vector Pack(Vector a, Vector b) { return _mm512_packs_epi32(a, b); }

    // The indices count from the start of each lane, so one 16-byte pattern serves all four and no
    // row gets words of another block.
    static Vector Mirror(Vector row) {
        return _mm512_shuffle_epi8(row, _mm512_broadcast_i32x4(_mm_setr_epi8(
                                            14, 15, 12, 13, 10, 11, 8, 9, 6, 7, 4, 5, 2, 3, 0, 1)));
    }
    static Vector RepeatFirstWord(Vector a) {
        return _mm512_shuffle_epi8(a, _mm512_set1_epi16(0x0100));
    }
    // The letters name double words from the highest place down, A being number 0: CACA gives 0,
    // 2, 0, 2 in each lane.
    static Vector EvenPairs(Vector a) { return _mm512_shuffle_epi32(a, _MM_PERM_CACA); }
    static Vector OddPairs(Vector a) { return _mm512_shuffle_epi32(a, _MM_PERM_DBDB); }
    static Vector JoinLower(Vector a, Vector b) { return _mm512_unpacklo_epi64(a, b); }
    static Vector InterleaveLower(Vector a, Vector b) { return _mm512_unpacklo_epi16(a, b); }
    static Vector InterleaveUpper(Vector a, Vector b) { return _mm512_unpackhi_epi16(a, b); }

    static Vector Or(Vector a, Vector b) { return _mm512_or_si512(a, b); }
    static Vector Xor(Vector a, Vector b) { return _mm512_xor_si512(a, b); }
    static Vector And(Vector a, Vector b) { return _mm512_and_si512(a, b); }
    static Vector AndNot(Vector a, Vector b) { return _mm512_andnot_si512(a, b); }
    static Vector FindZeroLanes(Vector a) {
        // Joining each half with its neighbour first lets one 64-bit test speak for the whole
        // lane. Halves of 0 and 5 both become 5, so neither counts as zero and the lane's mask is
        // 0.
        const Vector both = _mm512_or_si512(a, _mm512_shuffle_epi32(a, _MM_PERM_BADC));
        return _mm512_movm_epi64(_mm512_testn_epi64_mask(both, both));
    }
    // One sign bit for each 64-bit half, two to a lane, so 0xFF means all four lanes.
    static bool IsAll(Vector lanes) { return _mm512_movepi64_mask(lanes) == 0xFF; }

    // Planes too narrow for this form step down one width; the AVX2 form has the same exit to the
    // SSE2 one.
    static void QuantiseNarrower(const int16_t* coefficients, uint32_t blocks,
                                 const int16_t* reciprocals, int16_t* levels) {
        ProResEncoder::kBlockKernelsAVX2.quantise(coefficients, blocks, reciprocals, levels);
    }
};

} // namespace

#include <Processor/EndAVX2.h>

// Its functions may run only where AVX-512 is available, which GetBlockKernels checks before it
// picks this table.
const ProResEncoder::BlockKernels ProResEncoder::kBlockKernelsAVX512 =
    ProResTransform::ForwardTransformForm<FourLanes>::kKernels;
