/*
 * Turns packed RGB pixels into Y'CbCr, either as the centred 12-bit samples of one macroblock or
 * as rows of 16-bit "v216" with filtered chroma. A layout's Read unpacks four pixels to floats,
 * RgbWeights mixes them into one component, and the sums are rounded and packed to 16 bits. The
 * templates are gathered by layout in kRgbKernelsSSE2, and GetRgbKernels chooses between that
 * table and the AVX2 one. The public functions go through the chosen table, except the 4:2:2 block
 * kernels, which run the SSE2 templates directly.
 */
#include "Sources/RgbKernels.h"

#include "Common/RoundingMode.h"
#include "Sources/MacroblockBlocks.h"
#include "Sources/RgbPixels.h"
#include <Processor/InstructionSet.h>

namespace ProResEncoder {
namespace {

template<typename Layout>
class RgbBlockLayout {
public:
    static constexpr int32_t kBytesPerPixel = Layout::kBytesPerPixel;

    // Four extra bits give 12-bit samples: black to white spans 219 * 16 = 3504, and chroma
    // reaches 112 * 16 = 1792 to either side of zero.
    explicit RgbBlockLayout(uint32_t matrix)
        : RgbBlockLayout(SelectCoefficients<Layout, 4, 1>(matrix)) {}

    PixelSamples Read(const uint8_t* src) const {
        const RgbPixels first = Layout::Read(src);
        const RgbPixels second = Layout::Read(src + 4 * kBytesPerPixel);
        // The weights put black at 0. Taking 1792 away centres luma around the middle of 12 bits:
        // black is 256 - 2048 = -1792, white 3504 - 1792 = 1712. Chroma is centred on zero
        // already.
        return {_mm_sub_epi16(Convert(mY, first, second), _mm_set1_epi16(1792)),
                Convert(mCb, first, second), Convert(mCr, first, second)};
    }

private:
    explicit RgbBlockLayout(const RgbToYCbCrCoefficients& factors)
        : mY(factors.y), mCb(factors.cb), mCr(factors.cr) {}

    static __m128i Convert(const RgbWeights& weights, const RgbPixels& first,
                           const RgbPixels& second) {
        // The pack keeps both groups of four in order and clamps to the int16_t range instead of
        // wrapping.
        return _mm_packs_epi32(_mm_cvtps_epi32(weights.Apply(first)),
                               _mm_cvtps_epi32(weights.Apply(second)));
    }

    RgbWeights mY;
    RgbWeights mCb;
    RgbWeights mCr;
};

template<typename Layout>
void ConvertRgbBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    // Has to live until the last _mm_cvtps_epi32, which rounds by whatever mode is set at that
    // moment.
    const ScopedRoundToNearest rounding;
    WriteBlocks444(RgbBlockLayout<Layout>(matrix), src, rowBytes, blocks);
}

template<typename Layout>
void ConvertRgbBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    const ScopedRoundToNearest rounding;
    WriteBlocks422(RgbBlockLayout<Layout>(matrix), src, rowBytes, blocks);
}

// Converts rows of RGB pixels, four at a time, and filters their chroma on the way.
template<typename Layout>
class V216Converter {
public:
    // Eight extra bits give 16-bit samples, luma spanning 219 * 256 = 56064. Chroma comes out at a
    // quarter, up to 7168 to either side, because ConvertGroup adds four shares of it.
    explicit V216Converter(uint32_t matrixCoefficients)
        : V216Converter(SelectCoefficients<Layout, 8, 4>(matrixCoefficients)) {}

    void ConvertRow(const uint8_t* src, uint8_t* dst, int32_t width) const {
        constexpr int32_t groupBytes = 4 * Layout::kBytesPerPixel;
        uint8_t group[groupBytes];
        // The first pixel has no left neighbour and stands in for it: a group made only of pixel 0
        // leaves its chroma in `left`. In a row of one pixel the filter then adds four equal
        // shares and gives that pixel's chroma back.
        CompleteGroup<Layout>(group, src, 1);
        __m128 left = ChromaPairs(Layout::Read(group)).odd;
        for (; width >= 4; width -= 4, src += groupBytes, dst += 16)
            Store16Bytes(dst, ConvertGroup(Layout::Read(src), left));
        if (width > 0) {
            // One to three pixels are left. Repeating the last supplies the right neighbour and
            // second luma that an odd width lacks. Three pixels fill two pairs, 16 bytes; one or
            // two fill a single pair.
            CompleteGroup<Layout>(group, src, width);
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
        // In the order Cb0 Cr0 Cb2 Cr2; `odd` has Cb1 Cr1 Cb3 Cr3.
        __m128 even;
        __m128 odd;
    };

    explicit V216Converter(const RgbToYCbCrCoefficients& factors)
        : mY(factors.y), mCb(factors.cb), mCr(factors.cr) {}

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
        // The left neighbours of pixels 0 and 2: pixel 3 of the previous group, then pixel 1 of
        // this one. They must be taken before `left` is overwritten.
        const __m128 before = _mm_shuffle_ps(left, chroma.odd, _MM_SHUFFLE(1, 0, 3, 2));
        left = chroma.odd;
        // The factors hold the filter's division by 4.
        const __m128 filtered =
            _mm_add_ps(_mm_add_ps(chroma.even, chroma.even), _mm_add_ps(chroma.odd, before));
        // Both kinds are centred for the signed saturation: 4096 is black, 32768 no colour.
        const __m128 luma = _mm_add_ps(mY.Apply(pixels), _mm_set1_ps(4096 - 32768));
        const __m128i samples = _mm_packs_epi32(_mm_cvtps_epi32(filtered), _mm_cvtps_epi32(luma));
        // The samples are Cb0 Cr0 Cb2 Cr2 Y0 Y1 Y2 Y3; interleaving their halves gives Cb0 Y0 Cr0
        // Y1 Cb2 Y2 Cr2 Y3.
        const __m128i pairs = _mm_unpacklo_epi16(samples, _mm_unpackhi_epi64(samples, samples));
        // Flipping the top bit adds 32768: black goes from -28672 to 4096, no colour from 0 to
        // 32768.
        return _mm_xor_si128(pairs, _mm_set1_epi16(INT16_MIN));
    }

    RgbWeights mY;
    RgbWeights mCb;
    RgbWeights mCr;
};

template<typename Layout>
void ConvertRgbBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                          int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    // ConvertRow reads the first pixel before it looks at the width, so an empty row must not get
    // there.
    if (width < 1)
        return;
    const ScopedRoundToNearest rounding;
    const V216Converter<Layout> converter(matrix);
    ForEachRow(src, srcRowBytes, dst, dstRowBytes, rows,
               [&](const uint8_t* from, uint8_t* to) { converter.ConvertRow(from, to, width); });
}

template<typename Layout>
constexpr RgbLayoutKernels kKernels = {ConvertRgbBlock444<Layout>, ConvertRgbBandToV216<Layout>};

} // namespace

const RgbKernels kRgbKernelsSSE2 = {
    .argb8 = kKernels<Argb8Layout>,
    .r10k = kKernels<R10kLayout>,
    .r210 = kKernels<R210Layout>,
    .n302 = {ConvertRgbBlock444<N302Layout>, nullptr},
    .b64a = kKernels<B64aLayout>,
    .b64v = kKernels<B64vLayout>,
};

// The reference is bound during the first call, by one thread only, and later calls just return
// it. Any answer other than AVX2 selects the SSE2 table.
const RgbKernels& GetRgbKernels() {
    static const RgbKernels& chosen =
        Processor::AvailableInstructionSet() == Processor::InstructionSet::AVX2 ? kRgbKernelsAVX2
                                                                                : kRgbKernelsSSE2;
    return chosen;
}

void ConvertArgb8Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    GetRgbKernels().argb8.block444(src, rowBytes, blocks, matrix);
}

void ConvertB64aBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    GetRgbKernels().b64a.block444(src, rowBytes, blocks, matrix);
}

void ConvertB64vBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    GetRgbKernels().b64v.block444(src, rowBytes, blocks, matrix);
}

void ConvertR10kBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    GetRgbKernels().r10k.block444(src, rowBytes, blocks, matrix);
}

void ConvertR210Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    GetRgbKernels().r210.block444(src, rowBytes, blocks, matrix);
}

void ConvertN302Block444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    GetRgbKernels().n302.block444(src, rowBytes, blocks, matrix);
}

// RgbLayoutKernels has no member for 4:2:2 blocks, so this kernel and the two after it run the
// same code on every processor.
void ConvertArgb8Block422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock422<Argb8Layout>(src, rowBytes, blocks, matrix);
}

void ConvertB64aBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock422<B64aLayout>(src, rowBytes, blocks, matrix);
}

void ConvertB64vBlock422(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    ConvertRgbBlock422<B64vLayout>(src, rowBytes, blocks, matrix);
}

void ConvertArgb8BandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                            int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    GetRgbKernels().argb8.bandToV216(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertR10kBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    GetRgbKernels().r10k.bandToV216(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertR210BandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    GetRgbKernels().r210.bandToV216(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertB64aBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    GetRgbKernels().b64a.bandToV216(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

void ConvertB64vBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst,
                           int32_t dstRowBytes, int32_t width, int32_t rows, uint32_t matrix) {
    GetRgbKernels().b64v.bandToV216(src, srcRowBytes, dst, dstRowBytes, width, rows, matrix);
}

} // namespace ProResEncoder
