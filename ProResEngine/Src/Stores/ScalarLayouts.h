// The Y'CbCr layouts a component at a time, for blocks of any shape. The smallest blocks leave
// nothing to vectorise and are stored this way; for the others it is the reference.
#pragma once

#include "Stores/SampleRow.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

namespace ProResDecoder {

template<typename Row>
int32_t LumaSample(const Row& row, int32_t pixel) {
    const int32_t inRight = pixel - Row::kBlockWidth;
    return inRight < 0 ? row.LeftLuma()[pixel] : row.RightLuma()[inRight];
}

// Both pixels of a 4:2:2 pair have the same.
template<typename Row>
int32_t ChromaSample(const Row& row, ChromaComponent component, int32_t pixel) {
    if constexpr (Row::kIs444) {
        const int32_t inRight = pixel - Row::kBlockWidth;
        return inRight < 0 ? row.LeftChroma(component)[pixel] : row.RightChroma(component)[inRight];
    } else {
        return row.LeftChroma(component)[pixel / 2];
    }
}

template<typename T, typename Row>
T AlphaSample(const Row& row, int32_t pixel, T opaque) {
    if constexpr (Row::kHasAlpha)
        std::memcpy(&opaque, row.Alpha() + pixel * Row::kAlphaStep * int32_t(sizeof(T)), sizeof(T));
    return opaque;
}

inline uint8_t ByteCode(int32_t sample) {
    return uint8_t(std::clamp(sample + 128, 0, 255));
}

// 0 and 255 synchronise SDI.
inline uint8_t ByteCodeWithoutSync(int32_t sample) {
    return uint8_t(std::clamp(sample + 128, 1, 254));
}

inline uint16_t WordCodeOf13Bits(int32_t sample) {
    return uint16_t(std::clamp(sample, -4096, 4095) * 8 + 32768);
}

inline uint16_t WordCodeOf10Bits(int32_t sample) {
    return uint16_t(std::clamp(sample, -508, 507) * 64 + 32768);
}

inline uint16_t LowWordCodeOf10Bits(int32_t sample) {
    return uint16_t(std::clamp(sample, -508, 507) + 512);
}

// Layout::Pixel() gives a pixel's components in their order.
template<typename Layout>
struct ScalarLayout {
    static constexpr uint32_t kFormat = Layout::kFormat;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        for (int32_t pixel = 0; pixel < Row::kPixels; ++pixel) {
            const auto components = Layout::Pixel(row, pixel);
            std::memcpy(dst + pixel * int32_t(sizeof(components)), &components, sizeof(components));
        }
    }
};

// The left pixel of a pair holds Cb, the right one Cr, both of the left pixel.
template<uint32_t Format, typename T, T (*Code)(int32_t sample)>
struct ScalarPacked422 {
    static constexpr uint32_t kFormat = Format;

    template<typename Row>
    static std::array<T, 2> Pixel(const Row& row, int32_t pixel) {
        const ChromaComponent component = pixel % 2 == 0 ? kCb : kCr;
        return {Code(ChromaSample(row, component, pixel / 2 * 2)), Code(LumaSample(row, pixel))};
    }
};

using Scalar2vuy = ScalarPacked422<ProResPixelFormat::k2vuy, uint8_t, ByteCodeWithoutSync>;
using ScalarV216 = ScalarPacked422<ProResPixelFormat::kV216, uint16_t, WordCodeOf13Bits>;
using ScalarW216 = ScalarPacked422<ProResPixelFormat::kW216, uint16_t, WordCodeOf10Bits>;
using ScalarW210 = ScalarPacked422<ProResPixelFormat::kW210, uint16_t, LowWordCodeOf10Bits>;

// A, Y', Cb, Cr. `Black` is what luma of 16 is stored as.
template<uint32_t Format, int32_t Black>
struct ScalarAlphaFirst {
    static constexpr uint32_t kFormat = Format;

    template<typename Row>
    static std::array<uint8_t, 4> Pixel(const Row& row, int32_t pixel) {
        const int32_t luma = ByteCode(LumaSample(row, pixel)) - 16 + Black;
        return {AlphaSample<uint8_t>(row, pixel, 255), uint8_t(std::max(luma, 0)),
                ByteCode(ChromaSample(row, kCb, pixel)), ByteCode(ChromaSample(row, kCr, pixel))};
    }
};

using ScalarR408 = ScalarAlphaFirst<ProResPixelFormat::kR408, 0>;
using ScalarY408 = ScalarAlphaFirst<ProResPixelFormat::kY408, 16>;

// Cb, Y', Cr, A; the alpha has the range of luma.
struct ScalarV408 {
    static constexpr uint32_t kFormat = ProResPixelFormat::kV408;

    template<typename Row>
    static std::array<uint8_t, 4> Pixel(const Row& row, int32_t pixel) {
        return {ByteCodeWithoutSync(ChromaSample(row, kCb, pixel)),
                ByteCodeWithoutSync(LumaSample(row, pixel)),
                ByteCodeWithoutSync(ChromaSample(row, kCr, pixel)),
                AlphaSample<uint8_t>(row, pixel, 235)};
    }
};

// The pixel whose chroma counts half: the deep layouts put the right pixel of a 4:2:2 pair halfway
// between its neighbours. The last one's neighbour is in the next macroblock.
template<typename Row>
int32_t ChromaNeighbour(int32_t pixel) {
    return Row::kIs444 || pixel % 2 == 0 ? pixel : std::min(pixel + 1, Row::kPixels - 1);
}

// A, Y', Cb, Cr.
struct ScalarY416 {
    static constexpr uint32_t kFormat = ProResPixelFormat::kY416;

    template<typename Row>
    static std::array<uint16_t, 4> Pixel(const Row& row, int32_t pixel) {
        const auto chroma = [&](ChromaComponent component) {
            const int32_t neighbour = ChromaNeighbour<Row>(pixel);
            return uint16_t((WordCodeOf13Bits(ChromaSample(row, component, pixel)) +
                             WordCodeOf13Bits(ChromaSample(row, component, neighbour)) + 1) >>
                            1);
        };
        return {AlphaSample<uint16_t>(row, pixel, 65535), WordCodeOf13Bits(LumaSample(row, pixel)),
                chroma(kCb), chroma(kCr)};
    }
};

// A, Y', Cb, Cr: 1 is 255 in 8 bits, and luma of 16 is 0.
struct ScalarR4fl {
    static constexpr uint32_t kFormat = ProResPixelFormat::kR4fl;

    template<typename Row>
    static std::array<float, 4> Pixel(const Row& row, int32_t pixel) {
        const auto scale = [](int32_t sample, int32_t zero) {
            return float(std::clamp(sample, -4096, 4064) - zero) * (1.0f / 8160);
        };
        const auto chroma = [&](ChromaComponent component) {
            const int32_t neighbour = ChromaNeighbour<Row>(pixel);
            return (scale(ChromaSample(row, component, pixel), -4096) +
                    scale(ChromaSample(row, component, neighbour), -4096)) *
                   0.5f;
        };
        return {AlphaSample<float>(row, pixel, 1.0f), scale(LumaSample(row, pixel), -3584),
                chroma(kCb), chroma(kCr)};
    }
};

} // namespace ProResDecoder
