// The forms for processors with AVX-512: 32 levels at a time.
//
// Only the code between the two pragmas is made for AVX-512, so that nothing else which the linker
// may share with other files runs on a processor without it.
#include "Encoder/LevelCoder.h"

#include "Encoder/BookShapes.h"

#include <bit>

using ProResEncoder::NonzeroLevels;
using ProResEncoder::PlaneLevels;

namespace {

// Twice the logarithm of numbers below 128, and of 128 times as much.
struct alignas(64) Logarithms {
    uint8_t low[128];
    uint8_t high[128];
};
constexpr Logarithms kTwiceLog2 = [] {
    Logarithms logarithms{};
    for (uint32_t i = 1; i < 128; ++i) {
        logarithms.low[i] = uint8_t(2 * (std::bit_width(i) - 1));
        logarithms.high[i] = uint8_t(logarithms.low[i] + 2 * 7);
    }
    return logarithms;
}();

struct alignas(64) WordIndices {
    uint16_t words[32];
};
constexpr WordIndices kWordIndices = [] {
    WordIndices indices{};
    for (uint16_t i = 0; i < 32; ++i)
        indices.words[i] = i;
    return indices;
}();

} // namespace

#include <Processor/AVX512Intrinsics.h>
#include <Processor/BeginAVX512.h>

#include "Encoder/LevelCoderPasses.h"

namespace {

struct ThirtyTwoWords {
    using Vector = __m512i;
    static constexpr uint32_t kCount = 32;

    static Vector Load(const void* source) { return _mm512_loadu_si512(source); }
    static void Store(void* target, Vector a) { _mm512_store_si512(target, a); }
    static void StoreAnywhere(void* target, Vector a) { _mm512_storeu_si512(target, a); }
    static Vector Spread(int value) { return _mm512_set1_epi16(int16_t(value)); }
    static Vector Spread64(int64_t value) { return _mm512_set1_epi64(value); }

    static Vector Or(Vector a, Vector b) { return _mm512_or_si512(a, b); }
    static Vector And(Vector a, Vector b) { return _mm512_and_si512(a, b); }
    static Vector Add(Vector a, Vector b) { return _mm512_add_epi16(a, b); }
    static Vector Subtract(Vector a, Vector b) { return _mm512_sub_epi16(a, b); }
    static Vector MinUnsigned(Vector a, Vector b) { return _mm512_min_epu16(a, b); }
    static Vector Max(Vector a, Vector b) { return _mm512_max_epi16(a, b); }
    static Vector Abs(Vector a) { return _mm512_abs_epi16(a); }
    static Vector Xor(Vector a, Vector b) { return _mm512_xor_si512(a, b); }
    static Vector Signs(Vector a) { return _mm512_srai_epi16(a, 15); }
    static Vector ShiftRightUnsigned(Vector a, int bits) {
        return _mm512_srli_epi16(a, uint32_t(bits));
    }
    static Vector ShiftRightUnsigned64(Vector a, int bits) {
        return _mm512_srli_epi64(a, uint32_t(bits));
    }
    static Vector ShiftLeft32(Vector a, Vector bits) { return _mm512_sllv_epi32(a, bits); }
    static Vector ShiftLeft64(Vector a, Vector bits) { return _mm512_sllv_epi64(a, bits); }

    static Vector InterleaveLower(Vector a, Vector b) { return _mm512_unpacklo_epi16(a, b); }
    static Vector InterleaveUpper(Vector a, Vector b) { return _mm512_unpackhi_epi16(a, b); }
    static Vector JoinLower(Vector a, Vector b) { return _mm512_unpacklo_epi64(a, b); }
    static Vector JoinUpper(Vector a, Vector b) { return _mm512_unpackhi_epi64(a, b); }
    static Vector PickBytes(const uint8_t (&table)[16], Vector index) {
        const __m128i bytes = _mm_load_si128(reinterpret_cast<const __m128i*>(table));
        return _mm512_shuffle_epi8(_mm512_broadcast_i32x4(bytes), index);
    }

    static __mmask32 IsGreater(Vector a, Vector b) { return _mm512_cmpgt_epi16_mask(a, b); }
    static bool IsAnyGreater(Vector a, Vector b) { return IsGreater(a, b) != 0; }
    static Vector CountGreater(Vector sum, Vector a, Vector b) {
        return _mm512_mask_sub_epi16(sum, IsGreater(a, b), sum, Spread(-1));
    }
    static Vector Select(__mmask32 condition, Vector a, Vector b) {
        return _mm512_mask_blend_epi16(condition, b, a);
    }
    static Vector Before(uint32_t count) {
        return _mm512_movm_epi16(IsGreater(Spread(int(count)), Load(kWordIndices.words)));
    }

    // Of numbers below 2^14. An index has seven bits: from the lower byte of a word come bits 0 to
    // 6, then bits 7 to 13.
    static constexpr int kLog2Excess = 0;
    static Vector TwiceLog2(Vector a) {
        constexpr __mmask64 kLowerBytes = 0x5555555555555555;
        const Vector low = _mm512_maskz_permutex2var_epi8(kLowerBytes, Load(kTwiceLog2.low), a,
                                                          Load(kTwiceLog2.low + 64));
        const Vector high =
            _mm512_maskz_permutex2var_epi8(kLowerBytes, Load(kTwiceLog2.high),
                                           ShiftRightUnsigned(a, 7), Load(kTwiceLog2.high + 64));
        return Max(low, high);
    }

    static uint32_t Sum(Vector words) {
        return uint32_t(_mm512_reduce_add_epi32(_mm512_madd_epi16(words, Spread(1))));
    }
};

void GatherLevels(const PlaneLevels& plane, NonzeroLevels& levels) {
    levels.Start(plane.blocks);
    uint32_t next = NonzeroLevels::kFirst;
    uint32_t wanted = uint32_t(~uint64_t{0} << plane.blocks); // not the DC levels
    __m512i positions = ThirtyTwoWords::Load(kWordIndices.words);
    for (uint32_t start = 0; start < 64 * plane.blocks; start += 32, wanted = ~0u) {
        const __m512i all = ThirtyTwoWords::Load(plane.levels + start);
        const __mmask32 mask = _mm512_test_epi16_mask(all, all) & wanted;
        _mm512_storeu_si512(levels.values + next, _mm512_maskz_compress_epi16(mask, all));
        _mm512_storeu_si512(levels.positions + next, _mm512_maskz_compress_epi16(mask, positions));
        next += uint32_t(__builtin_popcount(mask));
        positions = _mm512_add_epi16(positions, ThirtyTwoWords::Spread(32));
    }
    levels.count = next - NonzeroLevels::kFirst;
}

using Form = ProResEncoder::LevelCoderForm<ThirtyTwoWords>;

} // namespace

#include <Processor/EndAVX2.h>

const ProResEncoder::LevelCoder ProResEncoder::kLevelCoderAVX512 = {Form::CodeDc, GatherLevels,
                                                                    Form::Measure, Form::Write};
