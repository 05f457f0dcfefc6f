// The forms for processors with AVX2: twice as many blocks at a time, in the same steps.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Decoder/InverseTransform.h"

#include "Common/VectorPixels.h"
#include "Decoder/InverseTransformWeights.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

#include "Decoder/InverseTransformPasses.h"

namespace {

// The operations from which the shared passes are built, on two lanes of 16 bytes each. Shuffles,
// packs and unpacks stay within a lane, so each lane goes through the same steps as a single
// 128-bit vector would.
struct TwoLanes {
    using Vector = __m256i;
    static constexpr uint32_t kCount = 2;

    // The lanes needn't be neighbours in memory; laneSamples is the distance between them in
    // samples. With 64 they hold the same row of two successive 8x8 blocks.
    static Vector Load(const int16_t* samples, int laneSamples) {
        return _mm256_inserti128_si256(_mm256_castsi128_si256(Load16Bytes(samples)),
                                       Load16Bytes(samples + laneSamples), 1);
    }
    static void Store(int16_t* samples, int laneSamples, Vector a) {
        Store16Bytes(samples, _mm256_castsi256_si128(a));
        Store16Bytes(samples + laneSamples, _mm256_extracti128_si256(a, 1));
    }
    static Vector Spread(const void* lane) {
        return _mm256_broadcastsi128_si256(Load16Bytes(lane));
    }

    static Vector Words(int value) { return _mm256_set1_epi16(int16_t(value)); }
    static Vector AddSaturated(Vector a, Vector b) { return _mm256_adds_epi16(a, b); }
    static Vector SubtractSaturated(Vector a, Vector b) { return _mm256_subs_epi16(a, b); }
    static Vector MultiplyHigh(Vector a, Vector b) { return _mm256_mulhi_epi16(a, b); }
    static Vector MultiplyLow(Vector a, Vector b) { return _mm256_mullo_epi16(a, b); }
    // The count is known only at run time, so it is passed in a vector register.
    static Vector ShiftWords(Vector a, uint32_t bits) {
        return _mm256_sra_epi16(a, _mm_cvtsi32_si128(int(bits)));
    }

    static Vector DoubleWords(int32_t value) { return _mm256_set1_epi32(value); }
    static Vector MultiplyAdd(Vector a, Vector b) { return _mm256_madd_epi16(a, b); }
    static Vector AddDoubleWords(Vector a, Vector b) { return _mm256_add_epi32(a, b); }
    static Vector SubtractDoubleWords(Vector a, Vector b) { return _mm256_sub_epi32(a, b); }
    static Vector ShiftDoubleWords(Vector a, uint32_t bits) {
        return _mm256_sra_epi32(a, _mm_cvtsi32_si128(int(bits)));
    }
    // Saturates to 16 bits. In each lane the lower half comes from a and the upper half from b.
    static Vector Pack(Vector a, Vector b) { return _mm256_packs_epi32(a, b); }

    template<int Index>
    static Vector Repeat(Vector pairs) {
        // The factor 0x55 repeats the two-bit index in all four fields: index 2 becomes 0xAA,
        // which copies pair 2 over its whole lane.
        return _mm256_shuffle_epi32(pairs, Index * 0x55);
    }
    // Words 0 1 2 3 4 5 6 7 of a lane become 0 2 1 3 4 6 5 7, so that MultiplyAdd sums products of
    // two even or two odd places.
    static Vector EvenBeforeOddPairs(Vector row) {
        return _mm256_shuffle_epi8(row, _mm256_broadcastsi128_si256(_mm_setr_epi8(
                                            0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15)));
    }
    // Words 4 5 6 7 of a lane become 7 6 5 4; the lower four stay.
    static Vector MirrorUpperHalf(Vector row) {
        return _mm256_shufflehi_epi16(row, _MM_SHUFFLE(0, 1, 2, 3));
    }
    static Vector JoinLower(Vector a, Vector b) { return _mm256_unpacklo_epi64(a, b); }
    static Vector JoinUpper(Vector a, Vector b) { return _mm256_unpackhi_epi64(a, b); }

    static Vector Or(Vector a, Vector b) { return _mm256_or_si256(a, b); }
    // Compares halves of 64 bits, then joins each with its neighbour, so a lane is all ones only
    // when both its halves are zero.
    static Vector IsZeroLane(Vector a) {
        const Vector halves = _mm256_cmpeq_epi64(a, _mm256_setzero_si256());
        return _mm256_and_si256(halves, _mm256_shuffle_epi32(halves, _MM_SHUFFLE(1, 0, 3, 2)));
    }
    static bool IsNone(Vector lanes) { return _mm256_testz_si256(lanes, lanes); }
    static bool IsAll(Vector lanes) { return _mm256_movemask_epi8(lanes) == -1; }
    // The blend goes by the top bit of each byte, so lanes must be a mask of all ones or all
    // zeros, as IsZeroLane gives it. Ones choose a.
    static Vector Select(Vector lanes, Vector a, Vector b) {
        return _mm256_blendv_epi8(b, a, lanes);
    }
};

} // namespace

#include <Processor/EndAVX2.h>

// Stands behind the AVX2 part, so that setting up this table needs no such processor.
const ProResDecoder::InverseTransforms ProResDecoder::kInverseTransformsAVX2 =
    ProResTransform::InverseTransformForm<TwoLanes>::kForms;
