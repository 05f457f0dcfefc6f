#include "Hap/YCoCgDXT.h"

#include "Hap/BlockVectors.h"

namespace Wendrix::Hap {

namespace {

// Encoders multiply weak chroma, for precision. The code stands in the place of blue in the first
// endpoint; the second one's is not used.
int ScaleCode(uint16_t endpoint) {
    return endpoint & 31;
}

// The high bits fill the low ones, as in the standard blocks.
int Orange(uint16_t endpoint) {
    const int bits = endpoint >> 11;
    return bits << 3 | bits >> 2;
}
int Green(uint16_t endpoint) {
    const int bits = endpoint >> 5 & 63;
    return bits << 2 | bits >> 4;
}

// Turns six times a chroma value into the value less 128, divided by the scale to the nearest. The
// offset is odd, so that no sum is a multiple of the divisor: a rounded reciprocal is exact then.
struct ChromaScale {
    int16_t offset;
    int16_t reciprocal; // of 6 * scale, in 1/65536
};
constexpr auto kChromaScales = [] {
    std::array<ChromaScale, 32> scales;
    for (int code = 0; code < 32; ++code) {
        const int scale = code + 1, divisor = 6 * scale;
        scales[size_t(code)] = {int16_t(scale / 2 * 6 - 6 * 128 + 1),
                                int16_t((65536 + divisor / 2) / divisor)};
    }
    return scales;
}();

// One chroma component of eight pixels.
__m128i InterpolateChroma(__m128i thirds, int first, int second, const ChromaScale& scale) {
    const __m128i start = _mm_set1_epi16(int16_t(6 * first + scale.offset));
    const __m128i third = _mm_set1_epi16(int16_t(2 * (second - first)));
    return _mm_mulhi_epi16(_mm_add_epi16(start, _mm_mullo_epi16(thirds, third)),
                           _mm_set1_epi16(scale.reciprocal));
}

void DecodeYCoCgDXT5Block(const uint8_t* block, uint8_t* pixels, ptrdiff_t step) {
    const __m128i zero = _mm_setzero_si128();
    const __m128i lumaBytes = InterpolateValues<7, 3>(block);
    const __m128i luma[] = {_mm_unpacklo_epi8(lumaBytes, zero), _mm_unpackhi_epi8(lumaBytes, zero)};

    const auto first = LoadLittleEndian<uint16_t>(block + 8);
    const auto second = LoadLittleEndian<uint16_t>(block + 10);
    const ChromaScale& scale = kChromaScales[size_t(ScaleCode(first))];
    const __m128i moveIndex =
        _mm_setr_epi16(1 << 14, 1 << 12, 1 << 10, 1 << 8, 1 << 6, 1 << 4, 4, 1);

    __m128i red[2], green[2], blue[2];
    for (int half = 0; half < 2; ++half) {
        const auto bits = LoadLittleEndian<int16_t>(block + 12 + 2 * half);
        const __m128i indices =
            _mm_srli_epi16(_mm_mullo_epi16(_mm_set1_epi16(bits), moveIndex), 14);
        const __m128i thirds = CountSteps(indices, 3);
        const __m128i co = InterpolateChroma(thirds, Orange(first), Orange(second), scale);
        const __m128i cg = InterpolateChroma(thirds, Green(first), Green(second), scale);
        const __m128i rest = _mm_sub_epi16(luma[half], cg);
        red[half] = _mm_add_epi16(rest, co);
        green[half] = _mm_add_epi16(luma[half], cg);
        blue[half] = _mm_sub_epi16(rest, co);
    }

    const __m128i r = _mm_packus_epi16(red[0], red[1]);
    const __m128i g = _mm_packus_epi16(green[0], green[1]);
    const __m128i b = _mm_packus_epi16(blue[0], blue[1]);
    const __m128i a = _mm_set1_epi8(-1);
    const __m128i upperBG = _mm_unpacklo_epi8(b, g), upperRA = _mm_unpacklo_epi8(r, a);
    const __m128i lowerBG = _mm_unpackhi_epi8(b, g), lowerRA = _mm_unpackhi_epi8(r, a);
    StoreRow(pixels, _mm_unpacklo_epi16(upperBG, upperRA));
    StoreRow(pixels + step, _mm_unpackhi_epi16(upperBG, upperRA));
    StoreRow(pixels + 2 * step, _mm_unpacklo_epi16(lowerBG, lowerRA));
    StoreRow(pixels + 3 * step, _mm_unpackhi_epi16(lowerBG, lowerRA));
}

void DecodeCoCg_YBlock(const uint8_t* block, uint8_t* pixels, ptrdiff_t step) {
    uint8_t decoded[64];
    DecodeYBlock(block, decoded);
    DecodeCoCgBlock(block, decoded);
    for (int y = 0; y < 4; ++y)
        std::memcpy(pixels + y * step, decoded + 16 * y, 16);
}

} // namespace

void DecodeYCoCgDXT5Row(const uint8_t* blocks, const Framework::PixelRows& pixels, int width,
                        int height) {
    DecodeBlockRow<kYCoCgDXT5BlockBytes, DecodeYCoCgDXT5Block>(blocks, pixels, width, height);
}

void DecodeYBlock(const uint8_t* block, uint8_t* pixels) {
    const int first = block[0], second = block[1];
    uint8_t palette[8] = {block[0], block[1]};
    for (int i = 1; i < 7; ++i)
        palette[1 + i] = uint8_t(((7 - i) * first + i * second + 3) / 7);
    const uint64_t indices = LoadLittleEndian<uint64_t>(block) >> 16;
    for (int i = 0; i < 16; ++i)
        pixels[4 * i + 3] = palette[indices >> 3 * i & 7];
}

void DecodeCoCgBlock(const uint8_t* block, uint8_t* pixels) {
    const auto first = LoadLittleEndian<uint16_t>(block + 8);
    const auto second = LoadLittleEndian<uint16_t>(block + 10);
    const int scale = ScaleCode(first) + 1;
    const auto interpolate = [scale](int own, int start, int other, int end) {
        const int value = (own * start + other * end) / 3;
        // Back towards 128, to the nearest value.
        return uint8_t((value + 128 * (scale - 1) + scale / 2) / scale);
    };
    uint8_t palette[4][2];
    for (int i = 0; i < 4; ++i) {
        constexpr int kThirds[] = {0, 3, 1, 2}; // of the second endpoint
        const int own = 3 - kThirds[i], other = kThirds[i];
        palette[i][0] = interpolate(own, Orange(first), other, Orange(second));
        palette[i][1] = interpolate(own, Green(first), other, Green(second));
    }
    const auto indices = LoadLittleEndian<uint32_t>(block + 12);
    for (int i = 0; i < 16; ++i) {
        const uint8_t* const color = palette[indices >> 2 * i & 3];
        pixels[4 * i] = color[0];
        pixels[4 * i + 1] = color[1];
        pixels[4 * i + 2] = 255;
    }
}

size_t DeCompressYCoCgDXT5(const uint8_t* blocks, uint8_t* pixels, int width, int height,
                           ptrdiff_t rowBytes) {
    for (int y = 0; y < height; y += 4) {
        DecodeBlockRow<kYCoCgDXT5BlockBytes, DecodeCoCg_YBlock>(
            blocks, {pixels + y * rowBytes, rowBytes}, width, std::min(4, height - y));
        blocks += CountBlocks(width) * kYCoCgDXT5BlockBytes;
    }
    return 4 * size_t(width) * size_t(height);
}

void ImageMath_Matrix4x4Multiply_8888(const uint8_t* source, ptrdiff_t sourceRowBytes,
                                      uint8_t* destination, ptrdiff_t destinationRowBytes,
                                      int width, int height, const PixelMatrix& matrix) {
    for (int y = 0; y < height; ++y, source += sourceRowBytes, destination += destinationRowBytes)
        for (int x = 0; x < width; ++x) {
            std::array<int32_t, 4> sums = matrix.postBias;
            for (int i = 0; i < 4; ++i)
                for (int j = 0; j < 4; ++j)
                    sums[j] +=
                        matrix.coefficients[4 * i + j] * (source[4 * x + i] + matrix.preBias[i]);
            for (int j = 0; j < 4; ++j)
                destination[4 * x + j] = uint8_t(std::clamp(sums[j] / matrix.divisor, 0, 255));
        }
}

void ConvertCoCg_Y8888ToRGB_(const uint8_t* source, uint8_t* destination, int width, int height,
                             ptrdiff_t sourceRowBytes, ptrdiff_t destinationRowBytes) {
    static constexpr PixelMatrix kToRGB{
        .coefficients = {1, 0, -1, 0,  //
                         -1, 1, -1, 0, //
                         0, 0, 0, 1,   //
                         1, 1, 1, 0},
        .preBias = {-128, -128, 0, 0},
    };
    ImageMath_Matrix4x4Multiply_8888(source, sourceRowBytes, destination, destinationRowBytes,
                                     width, height, kToRGB);
}

} // namespace Wendrix::Hap
