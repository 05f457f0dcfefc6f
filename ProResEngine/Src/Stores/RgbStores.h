// Kernels that turn decoded Y'CbCr into full-range R'G'B' pixels: 4:4:4 by the macroblock, 4:2:2 by
// the row. The selections of StoreTables.h hand them out.
#pragma once

#include "Stores/StoreTables.h"
#include "Syntax/ColorMatrix.h"

#include <cstdint>

namespace ProResDecoder {

struct RgbLayout {
    int32_t bits; // of a component; 8 and 16 have alpha before red
    bool isBigEndian;
    // The lowest bit in the word that holds components of 10 bits.
    int32_t red = 0;
    int32_t green = 0;
    int32_t blue = 0;
    constexpr int32_t BytesPerPixel() const { return bits == 16 ? 8 : 4; }
};

inline constexpr RgbLayout kArgbLayout = {8, true};
inline constexpr RgbLayout kBgraLayout = {8, false};
inline constexpr RgbLayout kR10kLayout = {10, true, 22, 12, 2};
inline constexpr RgbLayout kR210Layout = {10, true, 20, 10, 0};
inline constexpr RgbLayout kN302Layout = {10, false, 22, 12, 2};
inline constexpr RgbLayout kB64aLayout = {16, true};

struct RgbKernels {
    PixelStore* store;
    PixelStore* alignedStore; // streams
    RowConverter* convertRows;
};
struct RgbStores {
    RgbKernels argbAlpha, argb, bgraAlpha, bgra, b64aAlpha, b64a, r10k, r210, n302;
};
extern const RgbStores kRgbStoresSSE2;
extern const RgbStores kRgbStoresAVX2;
extern const std::span<const RowConverterMember> kRgbRowConvertersAVX512;

// What a step of each component adds to the output.
struct RgbCoefficients {
    float luma;
    float redOfCr;
    float greenOfCr;
    float greenOfCb;
    float blueOfCb;
};

// A step of an 8-bit code is `lumaSteps` or `chromaSteps` of the samples; `white` is the output's
// highest value.
constexpr RgbCoefficients MakeRgbCoefficients(uint32_t matrix, double lumaSteps, double chromaSteps,
                                              double white) {
    const ProResCodec::LumaWeights weights = ProResCodec::SelectLumaWeights(matrix);
    const double chroma = white / (224 * chromaSteps);
    const double red = 2 * (1 - weights.red), blue = 2 * (1 - weights.blue);
    return {
        float(white / (219 * lumaSteps)),
        float(red * chroma),
        float(-red * weights.red / weights.Green() * chroma),
        float(-blue * weights.blue / weights.Green() * chroma),
        float(blue * chroma),
    };
}

template<int32_t LumaSteps, int32_t ChromaSteps, int32_t White>
const RgbCoefficients& SelectRgbCoefficients(uint32_t matrix) {
    using namespace ProResCodec;
    static constexpr RgbCoefficients bt601 =
        MakeRgbCoefficients(kMatrixBt601, LumaSteps, ChromaSteps, White);
    static constexpr RgbCoefficients bt709 =
        MakeRgbCoefficients(kMatrixBt709, LumaSteps, ChromaSteps, White);
    static constexpr RgbCoefficients bt2020 =
        MakeRgbCoefficients(kMatrixBt2020, LumaSteps, ChromaSteps, White);
    return matrix == kMatrixBt709 ? bt709 : matrix == kMatrixBt2020 ? bt2020 : bt601;
}

} // namespace ProResDecoder
