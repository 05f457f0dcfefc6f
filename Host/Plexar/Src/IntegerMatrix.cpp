/*
 * Converts three integer planes between formats with 16-bit factors and 32-bit sums. The
 * constructor compares the levels and the matrix of both formats and picks the cheapest way that
 * fits: nothing at all, a shift by two bits, or the full matrix. For the matrix it also prepares
 * factors, biases and the number of fraction bits, which Mix then applies to 8 pixels at a time.
 * Rows are therefore read and written up to the next multiple of 8.
 */
#include "IntegerMatrix.h"

#include "ColorMatrix.h"
#include "IntegerRows.h"
#include "IntegerSamples.h"

#include <algorithm>
#include <cmath>

namespace Plexar {

namespace {

template<typename From, typename To, typename Change>
void ForEachVector(const uint8_t* from, uint8_t* to, int width, const Change& change) {
    for (int plane = 0; plane < 3; ++plane)
        for (int x = 0; x < width; x += 8)
            To::Store(to + plane * kPlaneBytes + x * To::kSize,
                      change(From::Load(from + plane * kPlaneBytes + x * From::kSize)),
                      _mm_set1_epi16(1023));
}

} // namespace

IntegerMatrix::IntegerMatrix(const quonmediatypes::PixelFormat& from, int fromSampleBytes,
                             const quonmediatypes::PixelFormat& to, int toSampleBytes)
    : mFromSampleBytes(fromSampleBytes), mToSampleBytes(toSampleBytes) {
    const ColorMatrix matrix = GetColorMatrix(from, to);
    const Levels in = GetLevels(from);
    const Levels out = GetLevels(to);
    // Compares exactly, so a shift is used only if it gives the same levels. Scale 219 with bias
    // 16 against 876 with 64 is a factor of 4, but 255 against 1023 is not and takes the matrix.
    const auto isScaledBy = [&](float factor) {
        for (int i = 0; i < 3; ++i)
            if (out.scale[i] != in.scale[i] * factor || out.bias[i] != in.bias[i] * factor)
                return false;
        return matrix.IsIdentity();
    };
    mKind = isScaledBy(1)       ? Kind::Identity
            : isScaledBy(4)     ? Kind::Widen
            : isScaledBy(0.25f) ? Kind::Narrow
                                : Kind::Mix;

    double factors[3][3];
    double largest = 0;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            // Dividing by the source's scale and multiplying by the target's lets the factor work
            // on raw samples.
            factors[row][column] = matrix.rows[row][column] * out.scale[row] / in.scale[column];
            largest = std::max(largest, std::abs(factors[row][column]));
        }
    // Takes as many fraction bits as still fit the factors into int16_t, which _mm_madd_epi16
    // needs. A largest factor of 1.164 would be 38142 with 15 bits, so 14 are used.
    mFractionBits = 15;
    while (std::ldexp(largest, mFractionBits) > 32766)
        --mFractionBits;

    for (int row = 0; row < 3; ++row) {
        double sum = 0;
        long rounded = 0;
        for (int column = 0; column < 3; ++column) {
            const double factor = std::ldexp(factors[row][column], mFractionBits);
            mFactors[row][column] = int16_t(std::lround(factor));
            sum += factor;
            rounded += mFactors[row][column];
        }
        // Grey must stay grey: equal R, G and B add up to no chroma.
        if (!from.IsYCbCr())
            mFactors[row][1] = int16_t(mFactors[row][1] + std::lround(sum) - rounded);
        // The half makes the later shift round to nearest instead of down. The source's bias is
        // taken off here with the final, rounded factors, so a sample at that bias lands exactly
        // on the target's; this must stay after the grey correction.
        double bias = std::ldexp(out.bias[row] + 0.5, mFractionBits);
        for (int column = 0; column < 3; ++column)
            bias -= mFactors[row][column] * double(in.bias[column]);
        mBiases[row] = int32_t(std::lround(bias));
    }
    mHigh = int16_t(out.high[3]);
}

template<typename From, typename To>
void IntegerMatrix::Mix(const uint8_t* from, uint8_t* to, int width) const {
    const __m128i zero = _mm_setzero_si128();
    const __m128i high = _mm_set1_epi16(mHigh);
    const __m128i shift = _mm_cvtsi32_si128(mFractionBits);
    __m128i first[3], last[3], biases[3];
    for (int i = 0; i < 3; ++i) {
        // Puts two factors side by side in the order in which the samples are interleaved below.
        // The casts to uint16_t keep the sign bits of a negative factor from spilling into its
        // neighbour.
        first[i] = _mm_set1_epi32(
            int32_t(uint32_t(uint16_t(mFactors[i][1])) << 16 | uint16_t(mFactors[i][0])));
        last[i] = _mm_set1_epi32(uint16_t(mFactors[i][2]));
        biases[i] = _mm_set1_epi32(mBiases[i]);
    }
    for (int x = 0; x < width; x += 8) {
        // All three planes are loaded before any is stored, which is what lets both rows be the
        // same.
        __m128i in[3];
        for (int i = 0; i < 3; ++i)
            in[i] = From::Load(from + i * kPlaneBytes + x * From::kSize);
        const __m128i lowPairs = _mm_unpacklo_epi16(in[0], in[1]);
        const __m128i highPairs = _mm_unpackhi_epi16(in[0], in[1]);
        const __m128i lowLast = _mm_unpacklo_epi16(in[2], zero);
        const __m128i highLast = _mm_unpackhi_epi16(in[2], zero);
        for (int i = 0; i < 3; ++i) {
            const auto mix = [&](__m128i pairs, __m128i lasts) {
                const __m128i sum =
                    _mm_add_epi32(_mm_madd_epi16(pairs, first[i]), _mm_madd_epi16(lasts, last[i]));
                return _mm_sra_epi32(_mm_add_epi32(sum, biases[i]), shift);
            };
            To::Store(to + i * kPlaneBytes + x * To::kSize,
                      _mm_packs_epi32(mix(lowPairs, lowLast), mix(highPairs, highLast)), high);
        }
    }
}

// For Identity nothing is written, not even a copy, so callers have to check IsIdentity and
// provide the row themselves. The fourth plane is never touched.
void IntegerMatrix::Apply(const uint8_t* from, uint8_t* to, int width) const {
    switch (mKind) {
    case Kind::Identity:
        break;
    case Kind::Widen:
        ForEachVector<Bytes, Words>(from, to, width,
                                    [](__m128i words) { return _mm_slli_epi16(words, 2); });
        break;
    case Kind::Narrow:
        // Adding 2 before the shift rounds to nearest: 941 becomes 943 >> 2 = 235, and 942 becomes
        // 944 >> 2 = 236.
        ForEachVector<Words, Bytes>(from, to, width, [](__m128i words) {
            return _mm_srli_epi16(_mm_add_epi16(words, _mm_set1_epi16(2)), 2);
        });
        break;
    case Kind::Mix:
        if (mFromSampleBytes == 1)
            mToSampleBytes == 1 ? Mix<Bytes, Bytes>(from, to, width)
                                : Mix<Bytes, Words>(from, to, width);
        else
            mToSampleBytes == 1 ? Mix<Words, Bytes>(from, to, width)
                                : Mix<Words, Words>(from, to, width);
        break;
    }
}

} // namespace Plexar
