#include "Decoding/Upsampling.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

struct Pair {
    int16_t first, second;
};

struct EightPairs {
    __m128i first, second;
};

__m128i Load(const int16_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

// Each filter gives the two samples that replace one, seen with its neighbours; alone or eight at a
// time.
struct RepeatFilter {
    static Pair Expand(int, int sample, int) { return {int16_t(sample), int16_t(sample)}; }
    static EightPairs Expand(__m128i, __m128i samples, __m128i) { return {samples, samples}; }
};

struct AverageFilter {
    static Pair Expand(int, int sample, int next) {
        return {int16_t(sample), int16_t((sample + next + 1) >> 1)};
    }
    static EightPairs Expand(__m128i, __m128i samples, __m128i next) {
        // The unsigned average is the signed one of samples with the sign bit turned over.
        const __m128i sign = _mm_set1_epi16(-32768);
        const __m128i mean = _mm_avg_epu16(_mm_xor_si128(samples, sign), _mm_xor_si128(next, sign));
        return {samples, _mm_xor_si128(mean, sign)};
    }
};

struct SlopeFilter {
    static Pair Expand(int previous, int sample, int next) {
        const int before = sample - previous, after = next - sample;
        int slope = 0;
        if (before > 0 && after > 0)
            slope = (std::min(std::max(before, after), 2 * std::min(before, after)) + 2) >> 2;
        else if (before < 0 && after < 0)
            slope = (std::max(std::min(before, after), 2 * std::max(before, after)) + 2) >> 2;
        return {int16_t(sample - slope), int16_t(sample + slope)};
    }
    static EightPairs Expand(__m128i previous, __m128i samples, __m128i next) {
        const __m128i zero = _mm_setzero_si128(), two = _mm_set1_epi16(2);
        const __m128i before = _mm_sub_epi16(samples, previous);
        const __m128i after = _mm_sub_epi16(next, samples);
        const __m128i smaller = _mm_min_epi16(before, after);
        const __m128i larger = _mm_max_epi16(before, after);
        const __m128i up = _mm_min_epi16(larger, _mm_add_epi16(smaller, smaller));
        const __m128i down = _mm_max_epi16(smaller, _mm_add_epi16(larger, larger));
        const __m128i rises = _mm_cmpgt_epi16(smaller, zero), falls = _mm_cmpgt_epi16(zero, larger);
        const __m128i slope =
            _mm_or_si128(_mm_and_si128(rises, _mm_srai_epi16(_mm_add_epi16(up, two), 2)),
                         _mm_and_si128(falls, _mm_srai_epi16(_mm_add_epi16(down, two), 2)));
        return {_mm_sub_epi16(samples, slope), _mm_add_epi16(samples, slope)};
    }
};

template<class Filter>
void ExpandTwofold(int16_t* out, const int16_t* samples, uint32_t count, int16_t left,
                   int16_t right) {
    const auto expand = [&](uint32_t i) {
        const int16_t previous = i == 0 ? left : samples[i - 1];
        const int16_t next = i + 1 == count ? right : samples[i + 1];
        const Pair pair = Filter::Expand(previous, samples[i], next);
        out[2 * size_t{i}] = pair.first;
        out[2 * size_t{i} + 1] = pair.second;
    };
    if (count == 0)
        return;
    expand(0);
    uint32_t i = 1;
    for (; i + 8 < count; i += 8) {
        const EightPairs pairs =
            Filter::Expand(Load(samples + i - 1), Load(samples + i), Load(samples + i + 1));
        auto* to = reinterpret_cast<__m128i*>(out + 2 * size_t{i});
        _mm_storeu_si128(to, _mm_unpacklo_epi16(pairs.first, pairs.second));
        _mm_storeu_si128(to + 1, _mm_unpackhi_epi16(pairs.first, pairs.second));
    }
    for (; i < count; ++i)
        expand(i);
}

} // namespace

void UpsampleRow(int16_t* out, const int16_t* samples, uint32_t count, uint32_t ratio,
                 UpsamplingMode mode, int16_t left, int16_t right) {
    if (ratio == 1)
        std::copy_n(samples, count, out);
    else if (ratio != 2)
        for (uint32_t i = 0; i < count; ++i)
            out = std::fill_n(out, ratio, samples[i]);
    else if (mode == UpsamplingMode::Average)
        ExpandTwofold<AverageFilter>(out, samples, count, left, right);
    else if (mode == UpsamplingMode::Slope)
        ExpandTwofold<SlopeFilter>(out, samples, count, left, right);
    else
        ExpandTwofold<RepeatFilter>(out, samples, count, left, right);
}

} // namespace JexJPEG::Impl
