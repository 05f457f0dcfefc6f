#include "Common/VectorPixels.h"
#include "Stores/RgbStoresPasses.h"

#include <emmintrin.h>

namespace {

struct OneLane {
    using Floats = __m128;
    using Integers = uint32_t __attribute__((vector_size(16)));
    static constexpr int32_t kCount = 1;

    static Floats Spread(float value) { return _mm_set1_ps(value); }
    static Floats Clamp(Floats a, float highest) {
        return _mm_min_ps(_mm_max_ps(a, _mm_setzero_ps()), _mm_set1_ps(highest));
    }
    static Integers Round(Floats a) { return Integers(_mm_cvtps_epi32(a)); }
    static Floats ToFloats(Integers a) { return _mm_cvtepi32_ps(__m128i(a)); }

    // The sum wraps in 16 bits.
    static Floats ReadSamples(const int16_t* samples, int16_t offset) {
        const __m128i words = _mm_add_epi16(Load8Bytes(samples), _mm_set1_epi16(offset));
        return _mm_cvtepi32_ps(_mm_srai_epi32(_mm_unpacklo_epi16(words, words), 16));
    }
    static Integers WidenWords(const uint8_t* words) {
        return Integers(_mm_unpacklo_epi16(Load8Bytes(words), _mm_setzero_si128()));
    }
    static Integers WidenBytes(const uint8_t* bytes) {
        int32_t four;
        std::memcpy(&four, bytes, sizeof(four));
        const __m128i words = _mm_unpacklo_epi8(_mm_cvtsi32_si128(four), _mm_setzero_si128());
        return Integers(_mm_unpacklo_epi16(words, _mm_setzero_si128()));
    }

    struct Chroma {
        Integers cb;
        Integers cr;
    };
    static Chroma ReadDoubledChroma(const uint8_t* pairs) {
        const Integers own = (Integers(Load16Bytes(pairs)) & 0xFFFF) - 32768;
        const Integers next = (Integers(Load16Bytes(pairs + 8)) & 0xFFFF) - 32768;
        const Integers even = own + own, odd = own + next;
        const Integers first = InterleaveLower(even, odd), second = InterleaveUpper(even, odd);
        return {Integers(_mm_unpacklo_epi64(__m128i(first), __m128i(second))),
                Integers(_mm_unpackhi_epi64(__m128i(first), __m128i(second)))};
    }

    static Integers InterleaveLower(Integers a, Integers b) {
        return Integers(_mm_unpacklo_epi32(__m128i(a), __m128i(b)));
    }
    static Integers InterleaveUpper(Integers a, Integers b) {
        return Integers(_mm_unpackhi_epi32(__m128i(a), __m128i(b)));
    }
    static Integers JoinLower(Integers a, Integers b) {
        return Integers(_mm_unpacklo_epi64(__m128i(a), __m128i(b)));
    }
    static Integers JoinUpper(Integers a, Integers b) {
        return Integers(_mm_unpackhi_epi64(__m128i(a), __m128i(b)));
    }
    static Integers SwapBytesOfWords(Integers a) {
        return Integers(::SwapBytesOfWords(__m128i(a)));
    }

    // One byte of each, with saturation, for every pixel.
    static Integers PackBytes(Integers first, Integers second, Integers third, Integers fourth) {
        const __m128i bytes = _mm_packus_epi16(_mm_packs_epi32(__m128i(first), __m128i(third)),
                                               _mm_packs_epi32(__m128i(second), __m128i(fourth)));
        const __m128i pairs = _mm_unpacklo_epi8(bytes, _mm_unpackhi_epi64(bytes, bytes));
        return Integers(_mm_unpacklo_epi16(pairs, _mm_unpackhi_epi64(pairs, pairs)));
    }

    template<bool Streams>
    static void Store(uint8_t* dst, int32_t, Integers a) {
        if constexpr (Streams)
            _mm_stream_si128(reinterpret_cast<__m128i*>(dst), __m128i(a));
        else
            Store16Bytes(dst, __m128i(a));
    }

private:
    static __m128i Load8Bytes(const void* src) {
        return _mm_loadl_epi64(static_cast<const __m128i*>(src));
    }
};

} // namespace

const ProResDecoder::RgbStores ProResDecoder::kRgbStoresSSE2 = RgbForm<OneLane>::kStores;
