// What the vector forms have in common. `Lanes` has the instructions for vectors of one or more
// lanes of 16 bytes; a lane holds a component of four pixels.
#pragma once

#include "Common/RoundingMode.h"
#include "Stores/RgbStores.h"
#include "Stores/SampleRow.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace ProResDecoder {

template<typename Lanes>
struct RgbForm {
    using Floats = typename Lanes::Floats;
    using Integers = typename Lanes::Integers; // unsigned, 32 bits each
    static constexpr int32_t kPixels = 4 * Lanes::kCount;

    struct Pixels {
        Floats red;
        Floats green;
        Floats blue;
    };

    struct Weights {
        explicit Weights(const RgbCoefficients& coefficients)
            : luma(Lanes::Spread(coefficients.luma)), redOfCr(Lanes::Spread(coefficients.redOfCr)),
              greenOfCr(Lanes::Spread(coefficients.greenOfCr)),
              greenOfCb(Lanes::Spread(coefficients.greenOfCb)),
              blueOfCb(Lanes::Spread(coefficients.blueOfCb)) {}
        Floats luma;
        Floats redOfCr;
        Floats greenOfCr;
        Floats greenOfCb;
        Floats blueOfCb;
    };

    // ---- Writing pixels ----

    // The highest value of a component. A table takes 12 bits and gives 8.
    template<RgbLayout Layout, bool HasTable>
    static constexpr int32_t kWhite = HasTable ? 4095 : (1 << Layout.bits) - 1;

    template<RgbLayout Layout, bool HasTable>
    static Integers Round(Floats component, const uint8_t* table) {
        if constexpr (Layout.bits == 8 && !HasTable)
            return Lanes::Round(component); // clamped when they become bytes
        const Integers value =
            Lanes::Round(Lanes::Clamp(component, float(kWhite<Layout, HasTable>)));
        if constexpr (!HasTable)
            return value;
        uint32_t values[kPixels];
        std::memcpy(values, &value, sizeof(values));
        for (uint32_t& entry : values)
            entry = table[entry];
        return Read(values);
    }

    static Integers Read(const void* bytes) {
        Integers integers;
        std::memcpy(&integers, bytes, sizeof(integers));
        return integers;
    }

    template<RgbLayout Layout, bool HasAlpha>
    static Integers ReadAlpha(const uint8_t* samples) {
        if constexpr (!HasAlpha)
            return Integers{} + ((1u << Layout.bits) - 1);
        else if constexpr (Layout.bits == 16)
            return Lanes::WidenWords(samples);
        else
            return Lanes::WidenBytes(samples);
    }

    template<RgbLayout Layout, bool HasAlpha, bool HasTable, bool Streams>
    static void Write(uint8_t* dst, const Pixels& pixels, const uint8_t* alphaSamples,
                      const uint8_t* table) {
        const Integers red = Round<Layout, HasTable>(pixels.red, table);
        const Integers green = Round<Layout, HasTable>(pixels.green, table);
        const Integers blue = Round<Layout, HasTable>(pixels.blue, table);
        if constexpr (Layout.bits == 16) {
            const Integers alpha = ReadAlpha<Layout, HasAlpha>(alphaSamples);
            const Integers alphaRed = Lanes::SwapBytesOfWords(alpha | red << 16);
            const Integers greenBlue = Lanes::SwapBytesOfWords(green | blue << 16);
            Lanes::template Store<Streams>(dst, 32, Lanes::InterleaveLower(alphaRed, greenBlue));
            Lanes::template Store<Streams>(dst + 16, 32,
                                           Lanes::InterleaveUpper(alphaRed, greenBlue));
        } else if constexpr (Layout.bits == 8) {
            const Integers alpha = ReadAlpha<Layout, HasAlpha>(alphaSamples);
            Lanes::template Store<Streams>(dst, 16,
                                           Layout.isBigEndian
                                               ? Lanes::PackBytes(alpha, red, green, blue)
                                               : Lanes::PackBytes(blue, green, red, alpha));
        } else {
            Integers words = red << Layout.red | green << Layout.green | blue << Layout.blue;
            if constexpr (Layout.isBigEndian) {
                words = Lanes::SwapBytesOfWords(words);
                words = words << 16 | words >> 16;
            }
            Lanes::template Store<Streams>(dst, 16, words);
        }
    }

    // ---- 4:4:4 macroblocks ----

    // The order of the sums is part of the result; rows have another.
    static Pixels Convert(const Weights& weights, const int16_t* luma, const int16_t* cb,
                          const int16_t* cr) {
        constexpr int16_t black = 16 * 32 - 4096; // code 16 of 8 bits
        const Floats y = Lanes::ReadSamples(luma, -black) * weights.luma;
        const Floats u = Lanes::ReadSamples(cb, 0), v = Lanes::ReadSamples(cr, 0);
        return {v * weights.redOfCr + y, v * weights.greenOfCr + (u * weights.greenOfCb + y),
                u * weights.blueOfCb + y};
    }

    template<RgbLayout Layout, bool HasAlpha, bool HasTable, bool Streams>
    static void StoreRows(uint8_t* dst, const int16_t* blocks, int32_t dstStride, int32_t rows,
                          const uint8_t* alpha, uint32_t alphaStride, uint32_t matrix,
                          const uint8_t* table) {
        constexpr int32_t pixelBytes = Layout.BytesPerPixel(), alphaBytes = Layout.bits / 8;
        const ScopedRoundToNearest rounding;
        const Weights weights(SelectRgbCoefficients<32, 32, kWhite<Layout, HasTable>>(matrix));
        for (int32_t row = 0; row < rows; ++row) {
            const SampleRow<ProResCodec::kChroma444, HasAlpha, 8, 8> samples(blocks, alpha,
                                                                             alphaStride, row);
            uint8_t* dstRow = dst + ptrdiff_t{row} * dstStride;
            for (int32_t x = 0; x < 16; x += kPixels) {
                const bool isLeft = x < 8;
                const int16_t* luma = isLeft ? samples.LeftLuma() : samples.RightLuma();
                const int16_t* cb = isLeft ? samples.LeftChroma(kCb) : samples.RightChroma(kCb);
                const int16_t* cr = isLeft ? samples.LeftChroma(kCr) : samples.RightChroma(kCr);
                Write<Layout, HasAlpha, HasTable, Streams>(
                    dstRow + x * pixelBytes, Convert(weights, luma + x % 8, cb + x % 8, cr + x % 8),
                    HasAlpha ? samples.Alpha() + x * alphaBytes : nullptr, table);
            }
        }
    }

    template<RgbLayout Layout, bool HasAlpha, bool Streams>
    static void Store444ToRgb(uint8_t* dst, const int16_t* blocks, int32_t dstStride, int32_t rows,
                              const uint8_t* alpha, uint32_t alphaStride, uint32_t matrix,
                              const uint8_t* table) {
        constexpr bool takesTable = Layout.bits == 8;
        const auto store = takesTable && table ? StoreRows<Layout, HasAlpha, takesTable, Streams>
                                               : StoreRows<Layout, HasAlpha, false, Streams>;
        store(dst, blocks, dstStride, rows, alpha, alphaStride, matrix, table);
    }

    // ---- 4:2:2 rows ----

    // Every pair of pixels has Cb, Y', Cr and Y' of 16 bits. `pairs` holds one pair more than are
    // converted: odd pixels take the mean of the chroma on both sides. All chroma is doubled here,
    // and its weights are halved, so that the mean needs no rounding.
    static Pixels ConvertPairs(const Weights& weights, const uint8_t* pairs) {
        const auto [cb, cr] = Lanes::ReadDoubledChroma(pairs);
        const Floats u = Lanes::ToFloats(cb), v = Lanes::ToFloats(cr);
        const Floats y = Lanes::ToFloats((Read(pairs) >> 16) - 4096) * weights.luma;
        return {v * weights.redOfCr + y, (u * weights.greenOfCb + v * weights.greenOfCr) + y,
                u * weights.blueOfCb + y};
    }

    template<RgbLayout Layout, bool HasAlpha, bool HasTable>
    static void ConvertRow(const Weights& weights, const uint8_t* src, const uint8_t* alpha,
                           uint8_t* dst, int32_t width, const uint8_t* table) {
        constexpr int32_t pixelBytes = Layout.BytesPerPixel(), alphaBytes = Layout.bits / 8;
        for (; width > kPixels; width -= kPixels) {
            Write<Layout, HasAlpha, HasTable, false>(dst, ConvertPairs(weights, src), alpha, table);
            src += 4 * kPixels;
            dst += pixelBytes * kPixels;
            if constexpr (HasAlpha)
                alpha += alphaBytes * kPixels;
        }

        // The last pair repeats.
        uint8_t pairs[4 * kPixels + 8], lastAlpha[alphaBytes * kPixels] = {};
        for (int32_t pair = 0; pair <= kPixels / 2; ++pair)
            std::memcpy(pairs + 8 * pair, src + 8 * std::min(pair, (width - 1) / 2), 8);
        if constexpr (HasAlpha)
            std::memcpy(lastAlpha, alpha, size_t(alphaBytes * width));
        uint8_t pixels[pixelBytes * kPixels];
        Write<Layout, HasAlpha, HasTable, false>(pixels, ConvertPairs(weights, pairs), lastAlpha,
                                                 table);
        std::memcpy(dst, pixels, size_t(pixelBytes * width));
    }

    template<RgbLayout Layout, bool HasAlpha, bool HasTable>
    static void ConvertRows(const uint8_t* src, int32_t srcStride, const uint8_t* alpha,
                            int32_t alphaStride, uint8_t* dst, int32_t dstStride, int32_t width,
                            int32_t rows, uint32_t matrix, const uint8_t* table) {
        const ScopedRoundToNearest rounding;
        const Weights weights(SelectRgbCoefficients<256, 512, kWhite<Layout, HasTable>>(matrix));
        for (int32_t row = 0; row < rows; ++row)
            ConvertRow<Layout, HasAlpha, HasTable>(weights, src + ptrdiff_t{row} * srcStride,
                                                   HasAlpha ? alpha + ptrdiff_t{row} * alphaStride
                                                            : nullptr,
                                                   dst + ptrdiff_t{row} * dstStride, width, table);
    }

    template<RgbLayout Layout, bool HasAlpha>
    static void ConvertV216RowsToRgb(const uint8_t* src, int32_t srcStride, const uint8_t* alpha,
                                     int32_t alphaStride, uint8_t* dst, int32_t dstStride,
                                     int32_t width, int32_t rows, uint32_t matrix,
                                     const uint8_t* table) {
        if (width < 1)
            return;
        constexpr bool takesTable = Layout.bits == 8;
        const auto convert = takesTable && table ? ConvertRows<Layout, HasAlpha, takesTable>
                                                 : ConvertRows<Layout, HasAlpha, false>;
        convert(src, srcStride, alpha, alphaStride, dst, dstStride, width, rows, matrix, table);
    }

    // ---- The tables ----

    template<RgbLayout Layout, bool HasAlpha = false>
    static constexpr RgbKernels kKernels = {Store444ToRgb<Layout, HasAlpha, false>,
                                            Store444ToRgb<Layout, HasAlpha, true>,
                                            ConvertV216RowsToRgb<Layout, HasAlpha>};

    static constexpr RgbStores kStores = {
        .argbAlpha = kKernels<kArgbLayout, true>,
        .argb = kKernels<kArgbLayout>,
        .bgraAlpha = kKernels<kBgraLayout, true>,
        .bgra = kKernels<kBgraLayout>,
        .b64aAlpha = kKernels<kB64aLayout, true>,
        .b64a = kKernels<kB64aLayout>,
        .r10k = kKernels<kR10kLayout>,
        .r210 = kKernels<kR210Layout>,
        .n302 = kKernels<kN302Layout>,
    };
};

} // namespace ProResDecoder
