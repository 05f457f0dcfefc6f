/*
 * Computes the weights for reducing a line of samples and applies them along columns or rows.
 * Contributions works out, for each target sample, where its source samples start, how many there
 * are and their weights in fixed point. The filters multiply, add up, round and clamp to a byte.
 * The scalar and the SSE2 versions use the same weights, but the vector ones work on whole groups
 * and so rely on padded rows.
 */
#include "Scaling/ResampleFilters.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <emmintrin.h>

namespace JexJPEG::Impl {

namespace {

// The weights' 1.0. It is 2 to the 14th, which matches the shifts by 14, and fits into int16_t
// with room for weights somewhat above 1.
constexpr int32_t kOne = 16384;

// Keys' kernel with a = -0.75.
double Kernel(double x) {
    // The kernel is 1 at 0 and falls to 0 at 1 and 2. In between it goes below zero, to about
    // -0.094 at 1.5, so sums can leave the range of a byte.
    x = std::abs(x);
    if (x < 1)
        return 1.25 * x * x * x - 2.25 * x * x + 1;
    if (x < 2)
        return -0.75 * x * x * x + 3.75 * x * x - 6 * x + 3;
    return 0;
}

// The source samples under the kernel.
struct Reach {
    double center;
    uint32_t first, end;

    // Sample i has its centre at i + 0.5. Halving 100 samples with scale 2 puts target 5 at centre
    // 11, with samples 7 to 14; target 0 is at centre 1 and is cut to samples 0 to 4. The end is
    // exclusive.
    Reach(uint32_t target, uint32_t targetSize, uint32_t sourceSize, double scale)
        : center((target + 0.5) / targetSize * sourceSize),
          first(uint32_t(std::max(center - 2 * scale + 0.5, 0.0))),
          end(uint32_t(std::min(center + 2 * scale + 0.5, double(sourceSize)))) {}
};

uint8_t Round(int32_t sum) {
    return uint8_t(std::clamp((sum + kOne / 2) >> 14, 0, 255));
}

uint8_t FilterSample(const uint8_t* samples, ptrdiff_t step, const Contribution& contribution) {
    int32_t sum = 0;
    for (uint32_t i = 0; i < contribution.count; ++i)
        sum += samples[i * step] * contribution.weights[i];
    return Round(sum);
}

// Doesn't clamp: the saturating packs that follow in the callers do that.
__m128i Round(__m128i sums) {
    return _mm_srai_epi32(_mm_add_epi32(sums, _mm_set1_epi32(kOne / 2)), 14);
}

__m128i LoadGroup(const void* from) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

} // namespace

Contributions::Contributions(uint32_t sourceSize, uint32_t targetSize, double scale)
    : mTapCount(0), mEntries(targetSize) {
    // A first pass only finds the widest reach, rounded up to groups of eight: 9 samples need 16
    // weights. All targets get that many, so their weights lie at equal distances.
    for (uint32_t i = 0; i < targetSize; ++i) {
        const Reach reach(i, targetSize, sourceSize, scale);
        mTapCount = std::max(mTapCount, (reach.end - reach.first + 7) / 8 * 8);
    }
    mWeights = DataArray<int16_t>(uint64_t{mTapCount} * targetSize);
    // The last start from which a full set of taps still fits into a padded row.
    const uint32_t lastStart = PaddedRowSize(sourceSize) - mTapCount;
    for (uint32_t i = 0; i < targetSize; ++i) {
        const Reach reach(i, targetSize, sourceSize, scale);
        const auto weight = [&](uint32_t sample) {
            return Kernel((sample + 0.5 - reach.center) * (1 / scale));
        };
        double sum = 0;
        for (uint32_t sample = reach.first; sample < reach.end; ++sample)
            sum += weight(sample);
        // Dividing by the sum keeps the brightness, also at the edges, where part of the kernel is
        // cut off.
        const double factor = sum == 0 ? kOne : kOne / sum;

        // Near the right edge the start moves left. The weights are stored relative to it, so each
        // still meets its own sample. Those that aren't written here must be zero, since
        // FilterRowVector multiplies by all mTapCount of them.
        const uint32_t start = std::min(reach.first, lastStart);
        int16_t* weights = mWeights.data() + size_t{mTapCount} * i;
        for (uint32_t sample = reach.first; sample < reach.end; ++sample)
            weights[sample - start] = int16_t(weight(sample) * factor + 0.5);
        // The count stops at the last real sample, so the column filters never go beyond the last
        // source row.
        mEntries[i] = {start, reach.end - start, weights};
    }
}

void FilterColumnsScalar(uint8_t* out, const uint8_t* rows, ptrdiff_t rowStep,
                         const Contribution& contribution, uint32_t width) {
    for (uint32_t x = 0; x < width; ++x)
        out[x] = FilterSample(rows + x, rowStep, contribution);
}

void FilterColumnsVector(uint8_t* out, const uint8_t* rows, ptrdiff_t rowStep,
                         const Contribution& contribution, uint32_t width) {
    const __m128i zero = _mm_setzero_si128();
    // Reads and writes 16 samples at a time, so the rows and the output must have room up to the
    // next multiple of 16.
    for (uint32_t x = 0; x < width; x += 16) {
        __m128i sums[4] = {zero, zero, zero, zero};
        const uint8_t* column = rows + x;
        // Two rows at a time; a last single one is paired with nothing.
        for (uint32_t i = 0; i < contribution.count; i += 2, column += 2 * rowStep) {
            const bool paired = i + 1 < contribution.count;
            const __m128i upper = LoadGroup(column);
            const __m128i lower = paired ? LoadGroup(column + rowStep) : zero;
            const auto lowerWeight = uint32_t(paired ? contribution.weights[i + 1] : 0);
            // Each 32-bit lane holds this row's weight in its low half and the next row's in its
            // high half. The cast to uint16_t keeps the sign bits of a negative weight out of the
            // high half: -1 and 2 give 0x0002FFFF.
            const __m128i weights =
                _mm_set1_epi32(int32_t(lowerWeight << 16 | uint16_t(contribution.weights[i])));
            // Interleaving puts the samples of both rows side by side, so that madd weights and
            // adds each pair in one lane.
            const __m128i left = _mm_unpacklo_epi8(upper, lower);
            const __m128i right = _mm_unpackhi_epi8(upper, lower);
            const __m128i pairs[4] = {_mm_unpacklo_epi8(left, zero), _mm_unpackhi_epi8(left, zero),
                                      _mm_unpacklo_epi8(right, zero),
                                      _mm_unpackhi_epi8(right, zero)};
            for (int k = 0; k < 4; ++k)
                sums[k] = _mm_add_epi32(sums[k], _mm_madd_epi16(pairs[k], weights));
        }
        // Packing saturates first to 16 bits and then to 0 to 255, which gives the same result as
        // the clamp of the scalar code.
        const __m128i left = _mm_packs_epi32(Round(sums[0]), Round(sums[1]));
        const __m128i right = _mm_packs_epi32(Round(sums[2]), Round(sums[3]));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + x), _mm_packus_epi16(left, right));
    }
}

void FilterRowScalar(uint8_t* out, const uint8_t* row, const Contributions& contributions) {
    for (uint32_t x = 0; x < contributions.Size(); ++x)
        out[x] = FilterSample(row + contributions[x].first, 1, contributions[x]);
}

void FilterRowVector(uint8_t* out, const uint8_t* row, const Contributions& contributions) {
    const __m128i zero = _mm_setzero_si128();
    const uint32_t tapCount = contributions.TapCount(), size = contributions.Size();
    uint32_t x = 0;
    for (; x + 4 <= size; x += 4) {
        __m128i sums[4]; // each in four parts
        for (int k = 0; k < 4; ++k) {
            const Contribution& contribution = contributions[x + k];
            const uint8_t* samples = row + contribution.first;
            sums[k] = zero;
            // Goes over all taps, not just the contribution's count, and so may read the padding
            // after the row.
            for (uint32_t i = 0; i < tapCount; i += 8) {
                const __m128i eight =
                    _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples + i));
                sums[k] =
                    _mm_add_epi32(sums[k], _mm_madd_epi16(_mm_unpacklo_epi8(eight, zero),
                                                          LoadGroup(contribution.weights + i)));
            }
        }
        // Adds lanes 0 and 2, and 1 and 3, of both sums and interleaves the results. After the
        // second step below, each lane of the result holds the full sum of one target sample.
        const auto addHalves = [](__m128i a, __m128i b) {
            return _mm_add_epi32(_mm_unpacklo_epi32(a, b), _mm_unpackhi_epi32(a, b));
        };
        const __m128i first = addHalves(sums[0], sums[1]), second = addHalves(sums[2], sums[3]);
        const __m128i four = Round(
            _mm_add_epi32(_mm_unpacklo_epi64(first, second), _mm_unpackhi_epi64(first, second)));
        const __m128i words = _mm_packs_epi32(four, four);
        const int32_t bytes = _mm_cvtsi128_si32(_mm_packus_epi16(words, words));
        // Writes exactly four bytes and needs no alignment of the output.
        std::memcpy(out + x, &bytes, 4);
    }
    // The last one to three samples go one by one, so nothing is written past the end of the
    // output.
    for (; x < size; ++x)
        out[x] = FilterSample(row + contributions[x].first, 1, contributions[x]);
}

} // namespace JexJPEG::Impl
