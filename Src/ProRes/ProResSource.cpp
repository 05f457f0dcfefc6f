#include "ProRes/ProResSource.h"

#include <Plexar/Convert.h>
#include <Plexar/Format.h>

#include <bit>
#include <cstring>

namespace Wendrix {

using namespace quonmediatypes;

namespace {

constexpr uint32_t EngineLayout(const char (&text)[5]) {
    return std::endian::native == std::endian::little ? __builtin_bswap32(FourCharacterCode(text))
                                                      : FourCharacterCode(text);
}

constexpr uint32_t k2vuy = EngineLayout("2vuy");
constexpr uint32_t kYuvs = EngineLayout("yuvs");
constexpr uint32_t kV210 = EngineLayout("v210");
constexpr uint32_t kR10k = EngineLayout("R10k");
constexpr uint32_t kY416 = EngineLayout("y416");
constexpr uint32_t kR4fl = EngineLayout("r4fl");
constexpr uint32_t kB64a = EngineLayout("b64a");

uint32_t BitsPerChannel(const PixelFormat& format) {
    constexpr uint32_t kBits[8] = {8, 10, 16, 16, 24, 32, 0, 0};
    return format.IsDescribed() ? kBits[uint32_t(format.Depth())] : 0;
}

// The same matrix, so that nothing but order and range changes.
PixelFormat WithMatrixOf(const PixelFormat& format, PixelFormat bt601, PixelFormat bt709) {
    return format.Matrix() == YCbCrMatrix::BT601 ? bt601 : bt709;
}

// B G R A in little-endian words is A R G B in big-endian words, read backwards.
void ReversePixels(uint8_t* row, uint32_t width) {
    for (uint32_t x = 0; x < width; ++x) {
        uint64_t pixel;
        std::memcpy(&pixel, row + 8 * size_t(x), 8);
        pixel = __builtin_bswap64(pixel);
        std::memcpy(row + 8 * size_t(x), &pixel, 8);
    }
}

// V U Y A with chroma around 0 becomes A Y U V with white at 219/255 and neutral chroma at 128/255.
void ToEngineFloats(uint8_t* row, uint32_t width) {
    constexpr float kLuma = 219.0f / 255, kChroma = 224.0f / 255, kNeutral = 128.0f / 255;
    for (uint32_t x = 0; x < width; ++x) {
        float in[4];
        std::memcpy(in, row + 16 * size_t(x), 16);
        const float out[4] = {in[3], in[2] * kLuma, in[1] * kChroma + kNeutral,
                              in[0] * kChroma + kNeutral};
        std::memcpy(row + 16 * size_t(x), out, 16);
    }
}

} // namespace

ProResSourceRoad FindProResSourceRoad(const PixelFormat& format) {
    const uint32_t bits = BitsPerChannel(format);
    if (bits == 0 || format.IsPlanar())
        return {};
    if (format.Chroma() == ChromaSampling::Half422) {
        if (bits == 8)
            return {(format.properties & 0x2000) ? kYuvs : k2vuy, {}, 0};
        if (bits == 10 && format.IsYCbCr() && !format.IsFloat() &&
            format.Alpha() == AlphaType::None)
            return {kV210, {}, 0};
        return {};
    }
    if (format.Chroma() != ChromaSampling::Full)
        return {};
    if (bits == 10 && format.Alpha() == AlphaType::None)
        return {kR10k, {}, 0};
    if (format.IsYCbCr() && bits <= 16)
        return {kY416, WithMatrixOf(format, kPixelFormat_y416, kPixelFormat_y417), 8};
    if (format.IsYCbCr() && bits == 32)
        return {kR4fl, WithMatrixOf(format, kPixelFormat_VUya, kPixelFormat_vUYa), 16};
    if (!format.IsYCbCr() && bits == 16)
        return {kB64a, kPixelFormat_BgrA, 8};
    return {};
}

const uint8_t* ProResSourceBuffer::Fill(const ProResSourceRoad& road, const PixelFormat& format,
                                        const void* pixels, int rowBytes, uint32_t width,
                                        uint32_t height) {
    const size_t targetRowBytes = size_t(road.bytesPerPixel) * width;
    mPixels.resize(targetRowBytes * height);
    if (Plexar_Convert(pixels, rowBytes, Plexar_QUONPixelFormatToPlexarPixelFormat(format),
                       mPixels.data(), int32_t(targetRowBytes),
                       Plexar_QUONPixelFormatToPlexarPixelFormat(road.convertTo), int32_t(width),
                       int32_t(height), 4) != 0)
        return nullptr;
    if (road.engineLayout != kY416)
        for (uint32_t y = 0; y < height; ++y)
            (road.engineLayout == kB64a ? ReversePixels : ToEngineFloats)(
                mPixels.data() + targetRowBytes * y, width);
    return mPixels.data();
}

} // namespace Wendrix
