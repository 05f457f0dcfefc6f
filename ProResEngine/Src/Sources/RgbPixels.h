// How the RGB layouts are read, four pixels at a time, and what turns them into Y'CbCr.
#pragma once

#include "Common/VectorPixels.h"
#include "Syntax/ColorMatrix.h"

#include <algorithm>
#include <cstring>
#include <xmmintrin.h>

namespace ProResEncoder {

struct RgbPixels { // four
    __m128 red;
    __m128 green;
    __m128 blue;
};

// Every layout states its bytes per pixel and its range, black to white.

enum class ByteOrder { Little, Big };

// A word of 32 bits; each channel is named by its lowest bit.
template<ByteOrder Order, int Bits, int Red, int Green, int Blue>
struct PackedRgbLayout {
    static constexpr int32_t kBytesPerPixel = 4;
    static constexpr double kRange = (1 << Bits) - 1;
    static RgbPixels Read(const uint8_t* src) {
        __m128i pixels = Load16Bytes(src);
        if constexpr (Order == ByteOrder::Big) {
            pixels = SwapBytesOfWords(pixels);
            pixels = _mm_or_si128(_mm_slli_epi32(pixels, 16), _mm_srli_epi32(pixels, 16));
        }
        return {Channel<Red>(pixels), Channel<Green>(pixels), Channel<Blue>(pixels)};
    }

private:
    template<int LowestBit>
    static __m128 Channel(__m128i pixels) {
        return _mm_cvtepi32_ps(
            _mm_and_si128(_mm_srli_epi32(pixels, LowestBit), _mm_set1_epi32((1 << Bits) - 1)));
    }
};

using Argb8Layout = PackedRgbLayout<ByteOrder::Little, 8, 8, 16, 24>;
using R10kLayout = PackedRgbLayout<ByteOrder::Big, 10, 22, 12, 2>;
using R210Layout = PackedRgbLayout<ByteOrder::Big, 10, 20, 10, 0>;
using N302Layout = PackedRgbLayout<ByteOrder::Little, 10, 22, 12, 2>;

// Big-endian A, R, G and B. What lies outside the range goes on as it is.
template<int Black, int White>
struct Argb16Layout {
    static constexpr int32_t kBytesPerPixel = 8;
    static constexpr double kRange = White - Black;
    static RgbPixels Read(const uint8_t* src) {
        const WordComponents pixels = SplitWordComponents(SwapBytesOfWords(Load16Bytes(src)),
                                                          SwapBytesOfWords(Load16Bytes(src + 16)));
        const __m128i zero = _mm_setzero_si128();
        return {Convert(_mm_unpackhi_epi16(pixels.first, zero)),
                Convert(_mm_unpacklo_epi16(pixels.second, zero)),
                Convert(_mm_unpackhi_epi16(pixels.second, zero))};
    }

private:
    static __m128 Convert(__m128i values) {
        return _mm_cvtepi32_ps(_mm_sub_epi32(values, _mm_set1_epi32(Black)));
    }
};

using B64aLayout = Argb16Layout<0, 65535>;
using B64vLayout = Argb16Layout<4096, 60160>;

struct RgbToYCbCrCoefficients {
    float y[3]; // for R, G and B
    float cb[3];
    float cr[3];
};

// `lumaScale` spans black to white, `chromaScale` half of the chroma range.
constexpr RgbToYCbCrCoefficients MakeCoefficients(uint32_t matrixCoefficients, double lumaScale,
                                                  double chromaScale) {
    const ProResCodec::LumaWeights weights = ProResCodec::SelectLumaWeights(matrixCoefficients);
    const double red = weights.red, green = weights.Green(), blue = weights.blue;
    return {
        {float(red * lumaScale), float(green * lumaScale), float(blue * lumaScale)},
        {float(-red / (1 - blue) * chromaScale), float(-green / (1 - blue) * chromaScale),
         float(chromaScale)},
        {float(chromaScale), float(-green / (1 - red) * chromaScale),
         float(-blue / (1 - red) * chromaScale)},
    };
}

// The factors for samples of 8 + `ExtraBits` bits, the chroma divided by `ChromaDivisor`.
template<typename Layout, int ExtraBits, int ChromaDivisor>
const RgbToYCbCrCoefficients& SelectCoefficients(uint32_t matrixCoefficients) {
    constexpr double codeValue = double(1 << ExtraBits) / Layout::kRange;
    constexpr double luma = 219 * codeValue;
    constexpr double chroma = 0.5 * 224 * codeValue / ChromaDivisor;
    static constexpr RgbToYCbCrCoefficients bt601 =
        MakeCoefficients(ProResCodec::kMatrixBt601, luma, chroma);
    static constexpr RgbToYCbCrCoefficients bt709 =
        MakeCoefficients(ProResCodec::kMatrixBt709, luma, chroma);
    static constexpr RgbToYCbCrCoefficients bt2020 =
        MakeCoefficients(ProResCodec::kMatrixBt2020, luma, chroma);
    switch (matrixCoefficients) {
    case ProResCodec::kMatrixBt709:
        return bt709;
    case ProResCodec::kMatrixBt2020:
        return bt2020;
    default:
        return bt601;
    }
}

// Fills a group from its first `count` pixels; the last of them repeats.
template<typename Layout, size_t Bytes>
void CompleteGroup(uint8_t (&group)[Bytes], const uint8_t* src, int32_t count) {
    constexpr int32_t pixelBytes = Layout::kBytesPerPixel;
    for (int32_t i = 0; i < int32_t(Bytes) / pixelBytes; ++i)
        std::memcpy(group + i * pixelBytes, src + std::min(i, count - 1) * pixelBytes, pixelBytes);
}

// One output component of four pixels. The order of the sums is part of the result.
class RgbWeights {
public:
    explicit RgbWeights(const float (&factors)[3])
        : mRed(_mm_set1_ps(factors[0])), mGreen(_mm_set1_ps(factors[1])),
          mBlue(_mm_set1_ps(factors[2])) {}

    __m128 Apply(const RgbPixels& pixels) const {
        return _mm_add_ps(
            _mm_add_ps(_mm_mul_ps(pixels.red, mRed), _mm_mul_ps(pixels.green, mGreen)),
            _mm_mul_ps(pixels.blue, mBlue));
    }

private:
    __m128 mRed;
    __m128 mGreen;
    __m128 mBlue;
};

} // namespace ProResEncoder
