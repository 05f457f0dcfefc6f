#include "Sources/RowPreparation.h"

#include "Common/RoundingMode.h"
#include "Sources/RgbPixels.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>

namespace ProResEncoder {
namespace {

using namespace ProResPixelFormat;

struct Preparation {
    uint32_t pixelFormat;
    uint32_t preparedFormat;
    RowConverter* convert;
};

// For 4:2:2 pictures. All others are fetched as they are.
constexpr Preparation kPreparations[] = {
    {kV210, kV216, UnpackV210Rows},        {kArgb8, kV216, ConvertArgb8BandToV216},
    {kR10k, kV216, ConvertR10kBandToV216}, {kR210, kV216, ConvertR210BandToV216},
    {kB64a, kV216, ConvertB64aBandToV216}, {kB64v, kV216, ConvertB64vBandToV216},
    {kY408, kY408, FilterChroma8},         {kR408, kR408, FilterChroma8},
    {kV408, kV408, FilterChromaV408},      {kY416, kY416, FilterChroma16},
    {kR4fl, kR4fl, FilterChromaFloat},
};

const Preparation* FindPreparation(uint32_t pixelFormat, uint32_t chromaFormat) {
    if (chromaFormat != ProResCodec::kChroma422)
        return nullptr;
    for (const Preparation& preparation : kPreparations)
        if (preparation.pixelFormat == pixelFormat)
            return &preparation;
    return nullptr;
}

// (a + b) / 2, rounded half up: the instruction; rounded down: without the odd half.
struct Average8 {
    __m128i operator()(__m128i a, __m128i b) const { return _mm_avg_epu8(a, b); }
    __m128i RoundedDown(__m128i a, __m128i b) const {
        return _mm_sub_epi8((*this)(a, b), _mm_and_si128(_mm_xor_si128(a, b), _mm_set1_epi8(1)));
    }
};

struct Average16 {
    __m128i operator()(__m128i a, __m128i b) const { return _mm_avg_epu16(a, b); }
    __m128i RoundedDown(__m128i a, __m128i b) const {
        return _mm_sub_epi16((*this)(a, b), _mm_and_si128(_mm_xor_si128(a, b), _mm_set1_epi16(1)));
    }
};

// Averaging twice equals (left + 2 * pixel + right + 2) >> 2 when the first one rounds down.
template<typename Average>
__m128i FilterPixels(const uint8_t* pixels, int32_t bytesPerPixel, __m128i evenPixelsChroma) {
    const Average average;
    const __m128i centre = Load16Bytes(pixels);
    const __m128i neighbours = average.RoundedDown(Load16Bytes(pixels - bytesPerPixel),
                                                   Load16Bytes(pixels + bytesPerPixel));
    return _mm_or_si128(_mm_and_si128(evenPixelsChroma, average(neighbours, centre)),
                        _mm_andnot_si128(evenPixelsChroma, centre));
}

// Odd pixels never change, so every neighbour still has its own value when `dst` is `src`.
template<typename Average, int32_t BytesPerPixel>
void FilterRow(const uint8_t* src, uint8_t* dst, int32_t width, __m128i evenPixelsChroma) {
    constexpr int32_t step = 16 / BytesPerPixel;
    for (int32_t x = 0; x < width; x += step) {
        const uint8_t* pixels = src + x * BytesPerPixel;
        if (x > 0 && x + step < width) {
            Store16Bytes(dst + x * BytesPerPixel,
                         FilterPixels<Average>(pixels, BytesPerPixel, evenPixelsChroma));
            continue;
        }
        // The outermost pixels repeat beyond the row's ends.
        uint8_t window[16 + 2 * BytesPerPixel];
        for (int32_t i = 0; i < step + 2; ++i)
            std::memcpy(window + i * BytesPerPixel,
                        src + std::clamp(x + i - 1, 0, width - 1) * BytesPerPixel, BytesPerPixel);
        uint8_t filtered[16];
        Store16Bytes(filtered, FilterPixels<Average>(window + BytesPerPixel, BytesPerPixel,
                                                     evenPixelsChroma));
        std::memcpy(dst + x * BytesPerPixel, filtered,
                    size_t(std::min(step, width - x) * BytesPerPixel));
    }
}

__m128 LoadFloatPixel(const uint8_t* src) {
    return _mm_castsi128_ps(Load16Bytes(src));
}

__m128d ChromaOfPixel(__m128 pixel) {
    return _mm_cvtps_pd(_mm_movehl_ps(pixel, pixel));
}

void StoreFloatPixel(uint8_t* dst, __m128 pixel, __m128d chromaSum) {
    const __m128 chroma = _mm_cvtpd_ps(_mm_mul_pd(chromaSum, _mm_set1_pd(0.25)));
    Store16Bytes(dst, _mm_castps_si128(_mm_movelh_ps(pixel, chroma)));
}

void FilterFloatRow(const uint8_t* src, uint8_t* dst, int32_t width) {
    constexpr int32_t pixelBytes = 16;
    __m128d left = ChromaOfPixel(LoadFloatPixel(src));
    for (; width >= 2; width -= 2, src += 2 * pixelBytes, dst += 2 * pixelBytes) {
        const __m128 pixel = LoadFloatPixel(src);
        const __m128 next = LoadFloatPixel(src + pixelBytes);
        const __m128d chroma = ChromaOfPixel(pixel);
        const __m128d right = ChromaOfPixel(next);
        StoreFloatPixel(dst, pixel,
                        _mm_add_pd(_mm_add_pd(_mm_add_pd(chroma, chroma), left), right));
        Store16Bytes(dst + pixelBytes, _mm_castps_si128(next));
        left = right;
    }
    if (width > 0) {
        const __m128 pixel = LoadFloatPixel(src);
        StoreFloatPixel(dst, pixel,
                        _mm_add_pd(_mm_mul_pd(ChromaOfPixel(pixel), _mm_set1_pd(3)), left));
    }
}

struct SixPixels {
    __m128i first;  // eight samples
    __m128i second; // four
};

// Each word holds three samples, the first one lowest; they become the upper 10 bits of 16.
SixPixels UnpackV210Group(const uint8_t* src) {
    const __m128i words = Load16Bytes(src);
    const __m128i sample0 = _mm_and_si128(_mm_slli_epi32(words, 6), _mm_set1_epi32(0xFFC0));
    const __m128i sample1 = _mm_slli_epi32(_mm_srli_epi32(words, 10), 22);
    const __m128i sample2 = _mm_and_si128(_mm_srli_epi32(words, 14), _mm_set1_epi32(0xFFC0));
    const __m128i samples01 = _mm_or_si128(sample0, sample1);
    // Three samples and an empty one for every word; the shifts close the gaps.
    const auto joinWords = [](__m128i triples) {
        const __m128i upper = _mm_unpackhi_epi64(_mm_setzero_si128(), triples);
        return _mm_or_si128(_mm_move_epi64(triples), _mm_srli_si128(upper, 2));
    };
    const __m128i lower = joinWords(_mm_unpacklo_epi32(samples01, sample2));
    const __m128i upper = joinWords(_mm_unpackhi_epi32(samples01, sample2));
    return {_mm_or_si128(lower, _mm_slli_si128(upper, 12)), _mm_srli_si128(upper, 4)};
}

void UnpackV210Row(const uint8_t* src, uint8_t* dst, int32_t width) {
    for (; width >= 6; width -= 6, src += 16, dst += 24) {
        const SixPixels pixels = UnpackV210Group(src);
        Store16Bytes(dst, pixels.first);
        Store8Bytes(dst + 16, pixels.second);
    }
    if (width > 0) {
        const SixPixels pixels = UnpackV210Group(src);
        uint8_t group[32];
        Store16Bytes(group, pixels.first);
        Store16Bytes(group + 16, pixels.second);
        std::memcpy(dst, group, size_t(width + 1) / 2 * 8);
    }
}

// Converts rows of RGB pixels, four at a time, and filters their chroma on the way.
template<typename Layout>
class V216Converter {
public:
    explicit V216Converter(uint32_t matrixCoefficients)
        : V216Converter(SelectCoefficients<Layout, 8, 4>(matrixCoefficients)) {}

    void ConvertRow(const uint8_t* src, uint8_t* dst, int32_t width) const {
        constexpr int32_t groupBytes = 4 * Layout::kBytesPerPixel;
        uint8_t group[groupBytes];
        RepeatPixels(group, src, 1);
        __m128 left = ChromaPairs(Layout::Read(group)).odd;
        for (; width >= 4; width -= 4, src += groupBytes, dst += 16)
            Store16Bytes(dst, ConvertGroup(Layout::Read(src), left));
        if (width > 0) {
            RepeatPixels(group, src, width);
            const __m128i pairs = ConvertGroup(Layout::Read(group), left);
            if (width == 3)
                Store16Bytes(dst, pairs);
            else
                Store8Bytes(dst, pairs);
        }
    }

private:
    // Cb and Cr of the pixels 0 and 2, and of the pixels 1 and 3.
    struct Chroma {
        __m128 even;
        __m128 odd;
    };

    explicit V216Converter(const RgbToYCbCrCoefficients& factors)
        : mY(factors.y), mCb(factors.cb), mCr(factors.cr) {}

    // Fills a group from its first `count` pixels.
    static void RepeatPixels(uint8_t* group, const uint8_t* src, int32_t count) {
        for (int32_t i = 0; i < 4; ++i)
            std::memcpy(group + i * Layout::kBytesPerPixel,
                        src + std::min(i, count - 1) * Layout::kBytesPerPixel,
                        Layout::kBytesPerPixel);
    }

    Chroma ChromaPairs(const RgbPixels& pixels) const {
        const __m128 cb = mCb.Apply(pixels);
        const __m128 cr = mCr.Apply(pixels);
        const __m128 pixels01 = _mm_unpacklo_ps(cb, cr);
        const __m128 pixels23 = _mm_unpackhi_ps(cb, cr);
        return {_mm_movelh_ps(pixels01, pixels23), _mm_movehl_ps(pixels23, pixels01)};
    }

    // The upper half of `left` is the chroma of the pixel before the group; it moves on with it.
    __m128i ConvertGroup(const RgbPixels& pixels, __m128& left) const {
        const Chroma chroma = ChromaPairs(pixels);
        const __m128 before = _mm_shuffle_ps(left, chroma.odd, _MM_SHUFFLE(1, 0, 3, 2));
        left = chroma.odd;
        // The factors hold the filter's division by 4.
        const __m128 filtered =
            _mm_add_ps(_mm_add_ps(chroma.even, chroma.even), _mm_add_ps(chroma.odd, before));
        // Both kinds are centred for the signed saturation: 4096 is black, 32768 no colour.
        const __m128 luma = _mm_add_ps(mY.Apply(pixels), _mm_set1_ps(4096 - 32768));
        const __m128i samples = _mm_packs_epi32(_mm_cvtps_epi32(filtered), _mm_cvtps_epi32(luma));
        const __m128i pairs = _mm_unpacklo_epi16(samples, _mm_unpackhi_epi64(samples, samples));
        return _mm_xor_si128(pairs, _mm_set1_epi16(INT16_MIN));
    }

    RgbWeights mY;
    RgbWeights mCb;
    RgbWeights mCr;
};

template<typename Row>
void ForEachRow(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                int32_t rows, const Row& convert) {
    for (int32_t row = 0; row < rows; ++row)
        convert(src + ptrdiff_t(row) * srcRowBytes, dst + ptrdiff_t(row) * dstRowBytes);
}

template<typename Layout>
void ConvertRgbBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                          int32_t dstRowBytes, int32_t width, int32_t rows,
                          uint32_t matrixCoefficients) {
    if (width < 1)
        return;
    const ScopedRoundToNearest rounding;
    const V216Converter<Layout> converter(matrixCoefficients);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows,
               [&](const uint8_t* from, uint8_t* to) { converter.ConvertRow(from, to, width); });
}

} // namespace

uint32_t PreparedPixelFormat(uint32_t pixelFormat, uint32_t chromaFormat) {
    const Preparation* preparation = FindPreparation(pixelFormat, chromaFormat);
    return preparation ? preparation->preparedFormat : pixelFormat;
}

ProResSourceFrame PrepareRows(const ProResSourceFrame& rows, uint32_t chromaFormat,
                              uint32_t matrixCoefficients, AlignedBuffer<uint8_t>& strip) {
    const Preparation* preparation = FindPreparation(rows.pixelFormat, chromaFormat);
    if (!preparation)
        return rows;
    // Whole vectors, which also leave room for the pair that an odd width ends with.
    const size_t rowBytes =
        (size_t(rows.width) * Find(preparation->preparedFormat)->bytesPerPixel + 15) / 16 * 16;
    strip.Reserve(rowBytes * ProResCodec::kMacroblockSize);
    preparation->convert(rows.pixels, rows.rowBytes, strip.Data(), int32_t(rowBytes),
                         int32_t(rows.width), int32_t(rows.height), matrixCoefficients);
    return {strip.Data(), int32_t(rowBytes), preparation->preparedFormat, rows.width, rows.height};
}

void FilterChroma8(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                   int32_t width, int32_t rows, uint32_t) {
    const __m128i chroma = _mm_setr_epi32(int32_t(0xFFFF0000), 0, int32_t(0xFFFF0000), 0);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows, [&](const uint8_t* from, uint8_t* to) {
        FilterRow<Average8, 4>(from, to, width, chroma);
    });
}

void FilterChromaV408(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                      int32_t width, int32_t rows, uint32_t) {
    const __m128i chroma = _mm_setr_epi32(0x00FF00FF, 0, 0x00FF00FF, 0);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows, [&](const uint8_t* from, uint8_t* to) {
        FilterRow<Average8, 4>(from, to, width, chroma);
    });
}

void FilterChroma16(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                    int32_t width, int32_t rows, uint32_t) {
    const __m128i chroma = _mm_setr_epi32(0, -1, 0, 0);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows, [&](const uint8_t* from, uint8_t* to) {
        FilterRow<Average16, 8>(from, to, width, chroma);
    });
}

void FilterChromaFloat(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                       int32_t width, int32_t rows, uint32_t) {
    if (width < 1)
        return;
    const ScopedRoundToNearest rounding;
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows,
               [&](const uint8_t* from, uint8_t* to) { FilterFloatRow(from, to, width); });
}

void UnpackV210Rows(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                    int32_t width, int32_t rows, uint32_t) {
    if (std::abs(int64_t(srcRowBytes)) < MinRowBytes(kV210, uint32_t(width)))
        return;
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows,
               [&](const uint8_t* from, uint8_t* to) { UnpackV210Row(from, to, width); });
}

void ConvertArgb8BandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                            int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    ConvertRgbBandToV216<Argb8Layout>(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertR10kBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    ConvertRgbBandToV216<R10kLayout>(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertR210BandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    ConvertRgbBandToV216<R210Layout>(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertB64aBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    ConvertRgbBandToV216<B64aLayout>(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertB64vBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    ConvertRgbBandToV216<B64vLayout>(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

} // namespace ProResEncoder
