// The forms for processors with AVX2: eight pixels at a time, in the same steps.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Common/RoundingMode.h"
#include "Common/VectorPixels.h"
#include "Stores/RgbStores.h"
#include "Stores/SampleRow.h"

#include <algorithm>
#include <cstring>
#include <immintrin.h>

#include <Processor/BeginAVX2.h>

#include "Stores/RgbStoresPasses.h"

namespace {

struct TwoLanes {
    using Floats = __m256;
    using Integers = uint32_t __attribute__((vector_size(32)));
    static constexpr int32_t kCount = 2;

    static Floats Spread(float value) { return _mm256_set1_ps(value); }
    static Floats Clamp(Floats a, float highest) {
        return _mm256_min_ps(_mm256_max_ps(a, _mm256_setzero_ps()), _mm256_set1_ps(highest));
    }
    static Integers Round(Floats a) { return Integers(_mm256_cvtps_epi32(a)); }
    static Floats ToFloats(Integers a) { return _mm256_cvtepi32_ps(__m256i(a)); }

    static Floats ReadSamples(const int16_t* samples, int16_t offset) {
        return _mm256_cvtepi32_ps(
            _mm256_cvtepi16_epi32(_mm_add_epi16(Load16Bytes(samples), _mm_set1_epi16(offset))));
    }
    static Integers WidenWords(const uint8_t* words) {
        return Integers(_mm256_cvtepu16_epi32(Load16Bytes(words)));
    }
    static Integers WidenBytes(const uint8_t* bytes) {
        return Integers(
            _mm256_cvtepu8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(bytes))));
    }

    struct Chroma {
        Integers cb;
        Integers cr;
    };
    // The pair's own chroma and its neighbour's, side by side, become the terms of each pixel's
    // sum.
    static Chroma ReadDoubledChroma(const uint8_t* pairs) {
        const __m256i own = Load(pairs);
        const __m256i neighbours = Load(pairs + 6); // in the odd words, where `own` has luma
        const __m256i both = _mm256_xor_si256(_mm256_blend_epi16(own, neighbours, 0xAA),
                                              _mm256_set1_epi16(INT16_MIN));
        const __m256i cb = _mm256_broadcastsi128_si256(
            _mm_setr_epi8(0, 1, 0, 1, 0, 1, 2, 3, 8, 9, 8, 9, 8, 9, 10, 11));
        const __m256i cr = _mm256_broadcastsi128_si256(
            _mm_setr_epi8(4, 5, 4, 5, 4, 5, 6, 7, 12, 13, 12, 13, 12, 13, 14, 15));
        const __m256i ones = _mm256_set1_epi16(1);
        return {Integers(_mm256_madd_epi16(_mm256_shuffle_epi8(both, cb), ones)),
                Integers(_mm256_madd_epi16(_mm256_shuffle_epi8(both, cr), ones))};
    }
    static __m256i Load(const uint8_t* bytes) {
        return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(bytes));
    }

    static Integers InterleaveLower(Integers a, Integers b) {
        return Integers(_mm256_unpacklo_epi32(__m256i(a), __m256i(b)));
    }
    static Integers InterleaveUpper(Integers a, Integers b) {
        return Integers(_mm256_unpackhi_epi32(__m256i(a), __m256i(b)));
    }
    static Integers JoinLower(Integers a, Integers b) {
        return Integers(_mm256_unpacklo_epi64(__m256i(a), __m256i(b)));
    }
    static Integers JoinUpper(Integers a, Integers b) {
        return Integers(_mm256_unpackhi_epi64(__m256i(a), __m256i(b)));
    }
    static Integers SwapBytesOfWords(Integers a) {
        return Integers(_mm256_shuffle_epi8(
            __m256i(a), _mm256_broadcastsi128_si256(
                            _mm_setr_epi8(1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14))));
    }

    static Integers PackBytes(Integers first, Integers second, Integers third, Integers fourth) {
        const __m256i bytes =
            _mm256_packus_epi16(_mm256_packs_epi32(__m256i(first), __m256i(second)),
                                _mm256_packs_epi32(__m256i(third), __m256i(fourth)));
        return Integers(
            _mm256_shuffle_epi8(bytes, _mm256_broadcastsi128_si256(_mm_setr_epi8(
                                           0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15))));
    }

    template<bool Streams>
    static void Store(uint8_t* dst, int32_t laneBytes, Integers a) {
        if (!Streams && laneBytes == 16) {
            _mm256_storeu_si256(reinterpret_cast<__m256i*>(dst), __m256i(a));
            return;
        }
        const __m128i lower = _mm256_castsi256_si128(__m256i(a));
        const __m128i upper = _mm256_extracti128_si256(__m256i(a), 1);
        if constexpr (Streams) { // only 16 bytes are known to be aligned
            _mm_stream_si128(reinterpret_cast<__m128i*>(dst), lower);
            _mm_stream_si128(reinterpret_cast<__m128i*>(dst + laneBytes), upper);
        } else {
            Store16Bytes(dst, lower);
            Store16Bytes(dst + laneBytes, upper);
        }
    }
};

} // namespace

#include <Processor/EndAVX2.h>

const ProResDecoder::RgbStores ProResDecoder::kRgbStoresAVX2 =
    ProResDecoder::RgbForm<TwoLanes>::kStores;
