#include "Plexar/Convert.h"

#include <array>
#include <cmath>
#include <emmintrin.h>
#include <memory>

namespace {

// 1 is white; the curve ends far above it.
double DecodeCanonLog3(double code) {
    constexpr double kStep = 0.36726845, kGain = 14.98325, kWhite = 0.9;
    if (code < 0.097465473)
        return -kWhite * (std::pow(10, (0.12783901 - code) / kStep) - 1) / kGain;
    if (code <= 0.15277891)
        return kWhite * (code - 0.12512219) / 1.9754798;
    return kWhite * (std::pow(10, (code - 0.12240537) / kStep) - 1) / kGain;
}

double EncodeRec709(double light) {
    const double size = std::abs(light);
    const double code = size < 0.018 ? 4.5 * size : 1.099 * std::pow(size, 0.45) - 0.099;
    return std::copysign(code, light);
}

using WordTable = std::array<float, 65536>;

const WordTable& CanonLog3ToRec709() {
    static const WordTable table = [] {
        WordTable made;
        for (size_t word = 0; word < made.size(); ++word)
            made[word] = float(EncodeRec709(DecodeCanonLog3(double(word) / 65535)));
        return made;
    }();
    return table;
}

template<typename Pixel>
int32_t ConvertPixels(const void* from, int32_t fromRowBytes, int32_t fromPixelBytes, void* to,
                      int32_t toRowBytes, int32_t toPixelBytes, int32_t width, int32_t height,
                      const Pixel& convert) {
    if (!from || !to || fromRowBytes == 0 || toRowBytes == 0 || width < 1 || height < 1)
        return kPlexar_Failed;
    for (ptrdiff_t y = 0; y < height; ++y) {
        const auto* source = static_cast<const uint8_t*>(from) + y * fromRowBytes;
        auto* target = static_cast<uint8_t*>(to) + y * toRowBytes;
        for (int32_t x = 0; x < width; ++x, source += fromPixelBytes, target += toPixelBytes)
            convert(source, target);
    }
    return kPlexar_Success;
}

} // namespace

int32_t Plexar_ConvertRGB_444_8uToBGRA_4444_8u(const void* from, int32_t fromRowBytes, void* to,
                                               int32_t toRowBytes, int32_t width, int32_t height) {
    return ConvertPixels(from, fromRowBytes, 3, to, toRowBytes, 4, width, height,
                         [](const uint8_t* rgb, uint8_t* bgra) {
                             bgra[0] = rgb[2];
                             bgra[1] = rgb[1];
                             bgra[2] = rgb[0];
                             bgra[3] = 255;
                         });
}

int32_t Plexar_Convert_16uARGB_To_32fBGRX_Remove_CanonLog3_Apply_709(const void* from,
                                                                     int32_t fromRowBytes, void* to,
                                                                     int32_t toRowBytes,
                                                                     int32_t width, int32_t height,
                                                                     bool isCanonLog3) {
    const auto convertAll = [&](const auto& toFloats) {
        return ConvertPixels(from, fromRowBytes, 8, to, toRowBytes, 16, width, height,
                             [&](const uint8_t* argb, uint8_t* bgrx) {
                                 _mm_storeu_ps(reinterpret_cast<float*>(bgrx), toFloats(argb));
                             });
    };
    if (!isCanonLog3)
        return convertAll([](const uint8_t* argb) {
            const __m128i words = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(argb));
            const __m128i bgra = _mm_shufflelo_epi16(words, _MM_SHUFFLE(0, 1, 2, 3));
            const __m128 values = _mm_cvtepi32_ps(_mm_unpacklo_epi16(bgra, _mm_setzero_si128()));
            return _mm_mul_ps(values, _mm_set1_ps(1 / 65535.f));
        });
    const WordTable& table = CanonLog3ToRec709();
    return convertAll([&](const uint8_t* argb) {
        const __m128i words = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(argb));
        return _mm_setr_ps(table[size_t(_mm_extract_epi16(words, 3))],
                           table[size_t(_mm_extract_epi16(words, 2))],
                           table[size_t(_mm_extract_epi16(words, 1))], 1);
    });
}
