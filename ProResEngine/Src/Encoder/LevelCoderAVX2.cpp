// The forms for processors with AVX2: sixteen levels at a time.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Encoder/LevelCoder.h"

#include "Encoder/BookShapes.h"

#include <immintrin.h>

using ProResEncoder::NonzeroLevels;
using ProResEncoder::PlaneLevels;

namespace {

// Byte shuffles that bring the words named by a mask to the front.
struct Compactions {
    alignas(16) uint8_t shuffles[256][16];
};
constexpr Compactions kCompactions = [] {
    Compactions compactions{};
    for (int mask = 0; mask < 256; ++mask) {
        int next = 0;
        for (int word = 0; word < 8; ++word)
            if (mask >> word & 1) {
                compactions.shuffles[mask][next++] = uint8_t(2 * word);
                compactions.shuffles[mask][next++] = uint8_t(2 * word + 1);
            }
    }
    return compactions;
}();

} // namespace

#include <Processor/BeginAVX2.h>

#include "Encoder/LevelCoderPasses.h"

namespace {

struct SixteenWords {
    using Vector = __m256i;
    static constexpr uint32_t kCount = 16;

    static Vector Load(const void* source) {
        return _mm256_loadu_si256(static_cast<const __m256i*>(source));
    }
    static void Store(void* target, Vector a) {
        _mm256_store_si256(static_cast<__m256i*>(target), a);
    }
    static void StoreAnywhere(void* target, Vector a) {
        _mm256_storeu_si256(static_cast<__m256i*>(target), a);
    }
    static Vector Spread(int value) { return _mm256_set1_epi16(int16_t(value)); }
    static Vector Spread64(int64_t value) { return _mm256_set1_epi64x(value); }

    static Vector Or(Vector a, Vector b) { return _mm256_or_si256(a, b); }
    static Vector And(Vector a, Vector b) { return _mm256_and_si256(a, b); }
    static Vector Add(Vector a, Vector b) { return _mm256_add_epi16(a, b); }
    static Vector Subtract(Vector a, Vector b) { return _mm256_sub_epi16(a, b); }
    static Vector MinUnsigned(Vector a, Vector b) { return _mm256_min_epu16(a, b); }
    static Vector Max(Vector a, Vector b) { return _mm256_max_epi16(a, b); }
    static Vector Abs(Vector a) { return _mm256_abs_epi16(a); }
    static Vector Xor(Vector a, Vector b) { return _mm256_xor_si256(a, b); }
    static Vector Signs(Vector a) { return _mm256_srai_epi16(a, 15); }
    static Vector ShiftRightUnsigned(Vector a, int bits) { return _mm256_srli_epi16(a, bits); }
    static Vector ShiftRightUnsigned64(Vector a, int bits) { return _mm256_srli_epi64(a, bits); }
    static Vector ShiftLeft32(Vector a, Vector bits) { return _mm256_sllv_epi32(a, bits); }
    static Vector ShiftLeft64(Vector a, Vector bits) { return _mm256_sllv_epi64(a, bits); }

    static Vector InterleaveLower(Vector a, Vector b) { return _mm256_unpacklo_epi16(a, b); }
    static Vector InterleaveUpper(Vector a, Vector b) { return _mm256_unpackhi_epi16(a, b); }
    static Vector JoinLower(Vector a, Vector b) { return _mm256_unpacklo_epi64(a, b); }
    static Vector JoinUpper(Vector a, Vector b) { return _mm256_unpackhi_epi64(a, b); }
    static Vector PickBytes(const uint8_t (&table)[16], Vector index) {
        const __m128i bytes = _mm_load_si128(reinterpret_cast<const __m128i*>(table));
        return _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(bytes), index);
    }

    static Vector IsGreater(Vector a, Vector b) { return _mm256_cmpgt_epi16(a, b); }
    static bool IsAnyGreater(Vector a, Vector b) {
        const Vector greater = IsGreater(a, b);
        return !_mm256_testz_si256(greater, greater);
    }
    static Vector CountGreater(Vector sum, Vector a, Vector b) {
        return _mm256_sub_epi16(sum, IsGreater(a, b));
    }
    static Vector Select(Vector condition, Vector a, Vector b) {
        return _mm256_blendv_epi8(b, a, condition);
    }
    static Vector Before(uint32_t count) {
        return IsGreater(Spread(int(count)),
                         _mm256_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15));
    }

    // The logarithm is the exponent of the number as a float, less 127.
    static constexpr int kLog2Excess = 2 * 127;
    static Vector TwiceLog2(Vector a) {
        const Vector zero = _mm256_setzero_si256();
        const Vector low = _mm256_castps_si256(_mm256_cvtepi32_ps(_mm256_unpacklo_epi16(a, zero)));
        const Vector high = _mm256_castps_si256(_mm256_cvtepi32_ps(_mm256_unpackhi_epi16(a, zero)));
        const Vector exponent =
            _mm256_packus_epi32(_mm256_srli_epi32(low, 23), _mm256_srli_epi32(high, 23));
        return Add(exponent, exponent);
    }

    static uint32_t Sum(Vector words) {
        const Vector pairs = _mm256_madd_epi16(words, Spread(1));
        __m128i sum =
            _mm_add_epi32(_mm256_castsi256_si128(pairs), _mm256_extracti128_si256(pairs, 1));
        sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, _MM_SHUFFLE(1, 0, 3, 2)));
        sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, _MM_SHUFFLE(2, 3, 0, 1)));
        return uint32_t(_mm_cvtsi128_si32(sum));
    }
};

// Bit i stands for level i.
uint32_t FindNonzero(const int16_t* levels) {
    const __m256i bytes =
        _mm256_packs_epi16(SixteenWords::Load(levels), SixteenWords::Load(levels + 16));
    const __m256i ordered = _mm256_permute4x64_epi64(bytes, _MM_SHUFFLE(3, 1, 2, 0));
    return ~uint32_t(_mm256_movemask_epi8(_mm256_cmpeq_epi8(ordered, _mm256_setzero_si256())));
}

// Appends those of eight levels that the mask names and returns their number.
inline uint32_t GatherEight(const int16_t* all, uint32_t position, uint32_t mask,
                            NonzeroLevels& levels, uint32_t next) {
    const __m128i shuffle =
        _mm_load_si128(reinterpret_cast<const __m128i*>(kCompactions.shuffles[mask]));
    const __m128i values = _mm_loadu_si128(reinterpret_cast<const __m128i*>(all + position));
    const __m128i positions =
        _mm_add_epi16(_mm_set1_epi16(int16_t(position)), _mm_setr_epi16(0, 1, 2, 3, 4, 5, 6, 7));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(levels.values + next),
                     _mm_shuffle_epi8(values, shuffle));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(levels.positions + next),
                     _mm_shuffle_epi8(positions, shuffle));
    return uint32_t(__builtin_popcount(mask));
}

void GatherLevels(const PlaneLevels& plane, NonzeroLevels& levels) {
    levels.Start(plane.blocks);
    uint32_t next = NonzeroLevels::kFirst;
    uint32_t wanted = uint32_t(~uint64_t{0} << plane.blocks); // not the DC levels
    for (uint32_t start = 0; start < 64 * plane.blocks; start += 32, wanted = ~0u)
        if (uint32_t mask = FindNonzero(plane.levels + start) & wanted)
            for (uint32_t i = start; i < start + 32; i += 8, mask >>= 8)
                next += GatherEight(plane.levels, i, mask & 255, levels, next);
    levels.count = next - NonzeroLevels::kFirst;
}

using Form = ProResEncoder::LevelCoderForm<SixteenWords>;

} // namespace

#include <Processor/EndAVX2.h>

const ProResEncoder::LevelCoder ProResEncoder::kLevelCoderAVX2 = {Form::CodeDc, GatherLevels,
                                                                  Form::Measure, Form::Write};
