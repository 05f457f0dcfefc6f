/*
 * Turns Y'CbCr pixels of several memory layouts into blocks of 12-bit samples centred on zero.
 * Each layout type has a Read() that loads eight pixels, separates luma from chroma and rescales
 * both; the Convert functions pass a layout to a block writer, which calls it. Layouts whose
 * pixels share chroma in pairs return PairSamples and go to WritePairBlocks422, while those with
 * chroma for each pixel return PixelSamples and serve both 4:2:2 and 4:4:4. The matrix argument
 * has no effect on the result, since no colours are converted.
 */
#include "Sources/YCbCrKernels.h"

#include "Common/RoundingMode.h"
#include "Sources/MacroblockBlocks.h"
#include <Processor/InstructionSet.h>

#include <xmmintrin.h>

namespace ProResEncoder {
namespace {

// 8-bit code values in 16-bit lanes.
__m128i Rescale8(__m128i samples) {
    // Code 128 becomes 0, 16 becomes -1792 and 255 becomes 2032.
    return _mm_sub_epi16(_mm_slli_epi16(samples, 4), _mm_set1_epi16(2048));
}

// 8-bit luma stored less 16; what doesn't fit 8 bits with it is cut.
__m128i Rescale8Luma(__m128i samples) {
    // A stored 239 stands for 239 + 16 = 255 and becomes 239 * 16 - 1792 = 2032, the highest
    // result of Rescale8 too.
    const __m128i inRange = _mm_min_epi16(samples, _mm_set1_epi16(239));
    return _mm_sub_epi16(_mm_slli_epi16(inRange, 4), _mm_set1_epi16(1792));
}

// 16-bit code values, rounded half up to 12 bits.
__m128i Rescale16(__m128i samples) {
    // The addition saturates: 65535 stays as it is and becomes 4095 - 2048 = 2047, where a
    // wrapping sum would turn it into the lowest value.
    const __m128i rounded = _mm_srli_epi16(_mm_adds_epu16(samples, _mm_set1_epi16(8)), 4);
    return _mm_sub_epi16(rounded, _mm_set1_epi16(2048));
}

// 0 to 1 stands for the range of 8-bit code values.
__m128i RescaleFloat(__m128 first, __m128 second, int16_t offset) {
    const __m128 scale = _mm_set1_ps(255.0f * 16.0f);
    const __m128i rounded = _mm_packs_epi32(_mm_cvtps_epi32(_mm_mul_ps(first, scale)),
                                            _mm_cvtps_epi32(_mm_mul_ps(second, scale)));
    // Saturating keeps a very negative value from wrapping to a positive one before the limits
    // apply. Luma of 1 gives 4080 - 1792 = 2288, which is cut to 2032.
    const __m128i centred = _mm_subs_epi16(rounded, _mm_set1_epi16(offset));
    return _mm_min_epi16(_mm_max_epi16(centred, _mm_set1_epi16(-2048)), _mm_set1_epi16(2032));
}

struct Layout2vuy {
    static constexpr int32_t kBytesPerPixel = 2;
    PairSamples Read(const uint8_t* src) const {
        const __m128i pixels = Load16Bytes(src);
        // Luma is the second byte in memory, so the upper one of each little-endian word; the
        // lower bytes are Cb and Cr in turn.
        return {Rescale8(_mm_srli_epi16(pixels, 8)),
                Rescale8(_mm_and_si128(pixels, _mm_set1_epi16(255)))};
    }
};

struct LayoutYuvs {
    static constexpr int32_t kBytesPerPixel = 2;
    PairSamples Read(const uint8_t* src) const {
        const __m128i pixels = Load16Bytes(src);
        return {Rescale8(_mm_and_si128(pixels, _mm_set1_epi16(255))),
                Rescale8(_mm_srli_epi16(pixels, 8))};
    }
};

struct LayoutV216 {
    static constexpr int32_t kBytesPerPixel = 4;
    PairSamples Read(const uint8_t* src) const {
        // Luma and chroma share one scale here, so they can be rescaled before they are parted.
        const __m128i first = Rescale16(Load16Bytes(src));
        const __m128i second = Rescale16(Load16Bytes(src + 16));
        return {OddWords(first, second), EvenWords(first, second)};
    }
};

template<int Byte>
__m128i ByteOfPixels(__m128i first, __m128i second) {
    const __m128i mask = _mm_set1_epi32(255);
    // Masked values are at most 255, so the signed packing changes none of them.
    return _mm_packs_epi32(_mm_and_si128(_mm_srli_epi32(first, 8 * Byte), mask),
                           _mm_and_si128(_mm_srli_epi32(second, 8 * Byte), mask));
}

// Y, Cb and Cr are byte positions in the pixel as it lies in memory. The fourth byte is left out
// of the result.
template<int Y, int Cb, int Cr, __m128i (*RescaleLuma)(__m128i)>
struct Layout4444 {
    static constexpr int32_t kBytesPerPixel = 4;
    PixelSamples Read(const uint8_t* src) const {
        const __m128i first = Load16Bytes(src);
        const __m128i second = Load16Bytes(src + 16);
        return {RescaleLuma(ByteOfPixels<Y>(first, second)),
                Rescale8(ByteOfPixels<Cb>(first, second)),
                Rescale8(ByteOfPixels<Cr>(first, second))};
    }
};

using LayoutV408 = Layout4444<1, 0, 2, Rescale8>;
using LayoutY408 = Layout4444<1, 2, 3, Rescale8>;
using LayoutR408 = Layout4444<1, 2, 3, Rescale8Luma>;

struct LayoutY416 {
    static constexpr int32_t kBytesPerPixel = 8;
    PixelSamples Read(const uint8_t* src) const {
        const WordComponents left = SplitWordComponents(Load16Bytes(src), Load16Bytes(src + 16));
        const WordComponents right =
            SplitWordComponents(Load16Bytes(src + 32), Load16Bytes(src + 48));
        // The lower halves of `first` stay unused; each of the other halves holds four samples of
        // one component.
        return {Rescale16(_mm_unpackhi_epi64(left.first, right.first)),
                Rescale16(_mm_unpacklo_epi64(left.second, right.second)),
                Rescale16(_mm_unpackhi_epi64(left.second, right.second))};
    }
};

struct LayoutR4fl {
    static constexpr int32_t kBytesPerPixel = 16;
    PixelSamples Read(const uint8_t* src) const {
        const FourPixels first = Transpose(src);
        const FourPixels second = Transpose(src + 64);
        // Y' is stored without its offset of 16, so 0 has to become 16 * 16 - 2048 = -1792. Chroma
        // includes its offset, so 128 / 255 becomes 2048 - 2048 = 0.
        return {RescaleFloat(first.y, second.y, 1792), RescaleFloat(first.cb, second.cb, 2048),
                RescaleFloat(first.cr, second.cr, 2048)};
    }

private:
    struct FourPixels {
        __m128 y;
        __m128 cb;
        __m128 cr;
    };
    static __m128 LoadPixel(const uint8_t* src) { return _mm_castsi128_ps(Load16Bytes(src)); }
    static FourPixels Transpose(const uint8_t* src) {
        __m128 alpha = LoadPixel(src);
        __m128 y = LoadPixel(src + 16);
        __m128 cb = LoadPixel(src + 32);
        __m128 cr = LoadPixel(src + 48);
        // Works in place: before it each variable holds one pixel, after it the component it is
        // named after, for four pixels.
        _MM_TRANSPOSE4_PS(alpha, y, cb, cr);
        return {y, cb, cr};
    }
};

} // namespace

void Convert2vuyBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WritePairBlocks422(Layout2vuy(), src, rowBytes, blocks);
}

void ConvertYuvsBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WritePairBlocks422(LayoutYuvs(), src, rowBytes, blocks);
}

void ConvertV216Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    // Chosen on the first call and kept, so that later blocks don't ask about the processor again.
    static BlockKernel* const convert =
        Processor::AvailableInstructionSet() != Processor::InstructionSet::SSE2 &&
                Processor::HasFastAVX512()
            ? ConvertV216Block422AVX512
            : ConvertV216Block422SSE2;
    convert(src, rowBytes, blocks, matrix);
}

void ConvertV216Block422SSE2(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WritePairBlocks422(LayoutV216(), src, rowBytes, blocks);
}

void ConvertV408Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks422(LayoutV408(), src, rowBytes, blocks);
}

void ConvertV408Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks444(LayoutV408(), src, rowBytes, blocks);
}

void ConvertY408Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks422(LayoutY408(), src, rowBytes, blocks);
}

void ConvertY408Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks444(LayoutY408(), src, rowBytes, blocks);
}

void ConvertR408Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks422(LayoutR408(), src, rowBytes, blocks);
}

void ConvertR408Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks444(LayoutR408(), src, rowBytes, blocks);
}

void ConvertY416Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks422(LayoutY416(), src, rowBytes, blocks);
}

void ConvertY416Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    WriteBlocks444(LayoutY416(), src, rowBytes, blocks);
}

void ConvertR4flBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    // RescaleFloat rounds by the thread's current mode, so this has to be in force before the
    // first Read() and until the last.
    const ScopedRoundToNearest rounding;
    WriteBlocks422(LayoutR4fl(), src, rowBytes, blocks);
}

void ConvertR4flBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t) {
    const ScopedRoundToNearest rounding;
    WriteBlocks444(LayoutR4fl(), src, rowBytes, blocks);
}

} // namespace ProResEncoder
