// Row converters for processors with AVX-512: sixteen pixels at a time, in the same steps.
#include "Common/RoundingMode.h"
#include "Common/VectorPixels.h"
#include "Stores/RgbStores.h"
#include "Stores/SampleRow.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cstring>

#include <Processor/AVX512Intrinsics.h>

#ifdef __clang__
#pragma clang attribute push(__attribute__((target("avx512f,avx512bw,avx512dq"))),                 \
                             apply_to = function)
#else
#pragma GCC push_options
#pragma GCC target("avx512f,avx512bw,avx512dq")
#endif

#include "Stores/RgbStoresPasses.h"

namespace {

struct FourLanes {
    using Floats = __m512;
    using Integers = uint32_t __attribute__((vector_size(64)));
    static constexpr int32_t kCount = 4;

    static Floats Spread(float value) { return _mm512_set1_ps(value); }
    static Floats Clamp(Floats a, float highest) {
        return _mm512_min_ps(_mm512_max_ps(a, _mm512_setzero_ps()), _mm512_set1_ps(highest));
    }
    // Follows the rounding mode of the calling thread.
    static Integers Round(Floats a) { return Integers(_mm512_cvtps_epi32(a)); }
    // Reads the values as signed, which the negative sums of ReadDoubledChroma need.
    static Floats ToFloats(Integers a) { return _mm512_cvtepi32_ps(__m512i(a)); }

    static Integers WidenWords(const uint8_t* words) {
        return Integers(
            _mm512_cvtepu16_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(words))));
    }
    static Integers WidenBytes(const uint8_t* bytes) {
        return Integers(_mm512_cvtepu8_epi32(Load16Bytes(bytes)));
    }

    struct Chroma {
        Integers cb;
        Integers cr;
    };
    // The pair's own chroma and its neighbour's, side by side, become the terms of each pixel's
    // sum.
    static Chroma ReadDoubledChroma(const uint8_t* pairs) {
        const __m512i own = _mm512_loadu_si512(pairs);
        // Six bytes are three words: word 1, luma in `own`, is replaced by word 4, the next pair's
        // Cb, and word 3 by word 6, its Cr. The load ends at byte 70, so 6 bytes after the sixteen
        // pixels have to be readable.
        const __m512i neighbours = _mm512_loadu_si512(pairs + 6); // where `own` has luma
        // Flipping the top bit takes 32768 from each code, so that 0x8000 becomes 0 and the signed
        // multiply-add below reads the words rightly.
        const __m512i both = _mm512_xor_si512(_mm512_mask_blend_epi16(0xAAAAAAAA, own, neighbours),
                                              _mm512_set1_epi16(INT16_MIN));
        // For pairs 0 and 1 this picks Cb0 Cb0, Cb0 Cb1, Cb1 Cb1, Cb1 Cb2. The left pixel gets
        // twice its own chroma, the right one the sum with its neighbour's: 100 and 300 give 200
        // and 400.
        const __m512i cb =
            InEachLane(_mm_setr_epi8(0, 1, 0, 1, 0, 1, 2, 3, 8, 9, 8, 9, 8, 9, 10, 11));
        const __m512i cr =
            InEachLane(_mm_setr_epi8(4, 5, 4, 5, 4, 5, 6, 7, 12, 13, 12, 13, 12, 13, 14, 15));
        const __m512i ones = _mm512_set1_epi16(1);
        return {Integers(_mm512_madd_epi16(_mm512_shuffle_epi8(both, cb), ones)),
                Integers(_mm512_madd_epi16(_mm512_shuffle_epi8(both, cr), ones))};
    }
    static __m512i InEachLane(__m128i lane) { return _mm512_broadcast_i32x4(lane); }

    static Integers InterleaveLower(Integers a, Integers b) {
        return Integers(_mm512_unpacklo_epi32(__m512i(a), __m512i(b)));
    }
    static Integers InterleaveUpper(Integers a, Integers b) {
        return Integers(_mm512_unpackhi_epi32(__m512i(a), __m512i(b)));
    }
    static Integers SwapBytesOfWords(Integers a) {
        return Integers(_mm512_shuffle_epi8(
            __m512i(a),
            InEachLane(_mm_setr_epi8(1, 0, 3, 2, 5, 4, 7, 6, 9, 8, 11, 10, 13, 12, 15, 14))));
    }
    static Integers PackBytes(Integers first, Integers second, Integers third, Integers fourth) {
        // Packing cuts values to 0 to 255 and leaves four bytes of each input in turn in a lane;
        // the shuffle deals them out as one byte of each input for every pixel.
        const __m512i bytes =
            _mm512_packus_epi16(_mm512_packs_epi32(__m512i(first), __m512i(second)),
                                _mm512_packs_epi32(__m512i(third), __m512i(fourth)));
        return Integers(_mm512_shuffle_epi8(
            bytes,
            InEachLane(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15))));
    }

    template<bool Streams>
    static void Store(uint8_t* dst, int32_t laneBytes, Integers a) {
        // Only ordinary stores exist here; asking for streaming stops the compilation.
        static_assert(!Streams);
        if (laneBytes == 16) {
            _mm512_storeu_si512(dst, __m512i(a));
            return;
        }
        // With `laneBytes` of 32 the lanes start at 0, 32, 64 and 96, which leaves gaps of 16
        // bytes for a second vector.
        Store16Bytes(dst, _mm512_extracti32x4_epi32(__m512i(a), 0));
        Store16Bytes(dst + laneBytes, _mm512_extracti32x4_epi32(__m512i(a), 1));
        Store16Bytes(dst + 2 * laneBytes, _mm512_extracti32x4_epi32(__m512i(a), 2));
        Store16Bytes(dst + 3 * laneBytes, _mm512_extracti32x4_epi32(__m512i(a), 3));
    }
};

} // namespace

#ifdef __clang__
#pragma clang attribute pop
#else
#pragma GCC pop_options
#endif

namespace ProResDecoder {
namespace {

using namespace ProResPixelFormat;

template<RgbLayout Layout, bool HasAlpha = false>
constexpr RowConverter* kConverter = RgbForm<FourLanes>::ConvertV216RowsToRgb<Layout, HasAlpha>;

// The flag has to agree with the converter's own alpha argument. The last three formats are listed
// without alpha only.
constexpr RowConverterMember kMembers[] = {
    {kArgb8, true, kConverter<kArgbLayout, true>}, {kArgb8, false, kConverter<kArgbLayout>},
    {kBGRA, true, kConverter<kBgraLayout, true>},  {kBGRA, false, kConverter<kBgraLayout>},
    {kB64a, true, kConverter<kB64aLayout, true>},  {kB64a, false, kConverter<kB64aLayout>},
    {kR10k, false, kConverter<kR10kLayout>},       {kR210, false, kConverter<kR210Layout>},
    {kN302, false, kConverter<kN302Layout>},
};

} // namespace

constinit const std::span<const RowConverterMember> kRgbRowConvertersAVX512 = kMembers;

} // namespace ProResDecoder
