// The forms for processors with AVX2: eight pixels at a time, in the same steps.
//
// Only the code between the two pragmas is made for AVX2, so that nothing else which the linker may
// share with other files runs on a processor without it.
#include "Sources/RgbKernels.h"

#include "Common/RoundingMode.h"
#include "Sources/RgbPixels.h"
#include "Syntax/Macroblock.h"

#include <immintrin.h>

#include <Processor/BeginAVX2.h>

namespace ProResEncoder {
namespace {

struct EightPixels {
    __m256 red;
    __m256 green;
    __m256 blue;
};

// Moves the channel down to bit 0 and masks off its neighbours: green of R210Layout is Channel<10,
// 10>, bits 10 to 19.
template<int LowestBit, int Bits>
__m256 Channel(__m256i pixels) {
    return _mm256_cvtepi32_ps(
        _mm256_and_si256(_mm256_srli_epi32(pixels, LowestBit), _mm256_set1_epi32((1 << Bits) - 1)));
}

// The unnamed first parameter carries no data. Passing Layout() selects between this overload and
// the one for Argb16Layout, and lets the channel positions be deduced.
template<ByteOrder Order, int Bits, int Red, int Green, int Blue>
EightPixels Read(PackedRgbLayout<Order, Bits, Red, Green, Blue>, const uint8_t* src) {
    __m256i pixels = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(src));
    // The byte shuffle works within each 128-bit half, so both halves get the same pattern, which
    // reverses the four bytes of a word.
    if constexpr (Order == ByteOrder::Big)
        pixels =
            _mm256_shuffle_epi8(pixels, _mm256_broadcastsi128_si256(_mm_setr_epi8(
                                            3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12)));
    return {Channel<Red, Bits>(pixels), Channel<Green, Bits>(pixels), Channel<Blue, Bits>(pixels)};
}

inline __m256i LoadHalves(const uint8_t* low, const uint8_t* high) {
    return _mm256_inserti128_si256(_mm256_castsi128_si256(Load16Bytes(low)), Load16Bytes(high), 1);
}

template<int Black, int White>
EightPixels Read(Argb16Layout<Black, White>, const uint8_t* src) {
    // Two pixels a half, so that joining halves gives all eight in order.
    const __m256i first = LoadHalves(src, src + 32);
    // `first` now has pixels 0 and 1 below 4 and 5, `second` has 2 and 3 below 6 and 7.
    const __m256i second = LoadHalves(src + 16, src + 48);
    // Big-endian words become 32-bit numbers: R R G G of two pixels, and B B in either half.
    const __m256i redGreen = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(3, 2, -1, -1, 11, 10, -1, -1, 5, 4, -1, -1, 13, 12, -1, -1));
    const __m256i blueFirst = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(7, 6, -1, -1, 15, 14, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1));
    const __m256i blueSecond = _mm256_broadcastsi128_si256(
        _mm_setr_epi8(-1, -1, -1, -1, -1, -1, -1, -1, 7, 6, -1, -1, 15, 14, -1, -1));
    // An index of -1 writes a zero byte, which widens the words as unsigned. The lower half of
    // `first` becomes R0 R1 G0 G1, so joining the low quadwords with those of `second` gives all
    // the reds in order, and the high ones all the greens.
    const __m256i firstRedGreen = _mm256_shuffle_epi8(first, redGreen);
    const __m256i secondRedGreen = _mm256_shuffle_epi8(second, redGreen);
    const __m256i black = _mm256_set1_epi32(Black);
    return {_mm256_cvtepi32_ps(
                _mm256_sub_epi32(_mm256_unpacklo_epi64(firstRedGreen, secondRedGreen), black)),
            _mm256_cvtepi32_ps(
                _mm256_sub_epi32(_mm256_unpackhi_epi64(firstRedGreen, secondRedGreen), black)),
            _mm256_cvtepi32_ps(
                _mm256_sub_epi32(_mm256_or_si256(_mm256_shuffle_epi8(first, blueFirst),
                                                 _mm256_shuffle_epi8(second, blueSecond)),
                                 black))};
}

struct Weights {
    __m256 red;
    __m256 green;
    __m256 blue;
};

inline Weights Spread(const float (&factors)[3]) {
    return {_mm256_set1_ps(factors[0]), _mm256_set1_ps(factors[1]), _mm256_set1_ps(factors[2])};
}

// Adds in the same order as RgbWeights::Apply, red and green first. Float sums depend on their
// order and a fused multiply-add rounds differently, so changing either could make samples differ
// from those of the SSE2 form.
inline __m256 Apply(const Weights& weights, const EightPixels& pixels) {
    return _mm256_add_ps(_mm256_add_ps(_mm256_mul_ps(pixels.red, weights.red),
                                       _mm256_mul_ps(pixels.green, weights.green)),
                         _mm256_mul_ps(pixels.blue, weights.blue));
}

// One component of a macroblock's row.
inline __m256i ConvertSixteen(const Weights& weights, const EightPixels& left,
                              const EightPixels& right) {
    const __m256i samples = _mm256_packs_epi32(_mm256_cvtps_epi32(Apply(weights, left)),
                                               _mm256_cvtps_epi32(Apply(weights, right)));
    // The pack works within halves and leaves left 0-3, right 0-3, left 4-7, right 4-7. Swapping
    // the middle quadwords puts the sixteen pixels in order.
    return _mm256_permute4x64_epi64(samples, _MM_SHUFFLE(3, 1, 2, 0));
}

inline void StoreBlockRows(int16_t* left, int16_t* right, __m256i samples) {
    Store16Bytes(left, _mm256_castsi256_si128(samples));
    Store16Bytes(right, _mm256_extracti128_si256(samples, 1));
}

// Reads 16 rows of 16 pixels unconditionally, so the source must hold them all, and fills twelve
// blocks.
template<typename Layout>
void ConvertBlock444(const uint8_t* src, int32_t rowBytes, int16_t* blocks, uint32_t matrix) {
    constexpr int32_t block = int32_t(ProResCodec::kBlockSamples);
    const ScopedRoundToNearest rounding;
    const RgbToYCbCrCoefficients& factors = SelectCoefficients<Layout, 4, 1>(matrix);
    const Weights y = Spread(factors.y), cb = Spread(factors.cb), cr = Spread(factors.cr);
    for (int32_t row = 0; row < 16; ++row, src += rowBytes) {
        const EightPixels left = Read(Layout(), src);
        const EightPixels right = Read(Layout(), src + 8 * Layout::kBytesPerPixel);
        // Row 10 belongs to the lower blocks: 10 / 8 * 2 = 2 blocks on, then 10 % 8 * 8 = 16
        // samples to its row within the block.
        int16_t* to = blocks + row / 8 * 2 * block + row % 8 * 8;
        StoreBlockRows(to, to + block,
                       _mm256_sub_epi16(ConvertSixteen(y, left, right), _mm256_set1_epi16(1792)));
        // Chroma follows the four luma blocks, the macroblock's left half before its right. The
        // upper rows put Cb into blocks 4 and 8 and Cr into 5 and 9; the lower rows put them into
        // 6 and 10, and 7 and 11.
        StoreBlockRows(to + 4 * block, to + 8 * block, ConvertSixteen(cb, left, right));
        StoreBlockRows(to + 5 * block, to + 9 * block, ConvertSixteen(cr, left, right));
    }
}

// The chroma factors are a quarter of full scale, which the four shares added in ConvertToV216
// make up for.
struct V216Weights {
    Weights y, cb, cr;
};

// Cb and Cr of the even pixels, and of the odd ones.
struct ChromaPairs {
    __m256 even;
    __m256 odd;
};

inline ChromaPairs ConvertChroma(const V216Weights& weights, const EightPixels& pixels) {
    const __m256 cb = Apply(weights.cb, pixels), cr = Apply(weights.cr, pixels);
    // Seen as doubles, a Cb and its Cr move as one unit, so the next unpacking can sort them into
    // even and odd pixels.
    const __m256d first = _mm256_castps_pd(_mm256_unpacklo_ps(cb, cr));
    const __m256d second = _mm256_castps_pd(_mm256_unpackhi_ps(cb, cr));
    return {_mm256_castpd_ps(_mm256_unpacklo_pd(first, second)),
            _mm256_castpd_ps(_mm256_unpackhi_pd(first, second))};
}

// `left` ends with the chroma of the pixel before the eight; it moves on with them.
inline __m256i ConvertToV216(const V216Weights& weights, const EightPixels& pixels, __m256& left) {
    const ChromaPairs chroma = ConvertChroma(weights, pixels);
    // The float shuffle can't cross halves, so the upper half of `left` is first put below the
    // lower half of the new odd chroma. The shuffle then yields the left neighbours of pixels 0,
    // 2, 4 and 6: the pixel before the group, 1, 3 and 5.
    const __m256 halfBefore = _mm256_permute2f128_ps(left, chroma.odd, 0x21);
    const __m256 before = _mm256_shuffle_ps(halfBefore, chroma.odd, _MM_SHUFFLE(1, 0, 3, 2));
    left = chroma.odd;
    const __m256 filtered =
        _mm256_add_ps(_mm256_add_ps(chroma.even, chroma.even), _mm256_add_ps(chroma.odd, before));
    const __m256 luma = _mm256_add_ps(Apply(weights.y, pixels), _mm256_set1_ps(4096 - 32768));
    const __m256i samples =
        _mm256_packs_epi32(_mm256_cvtps_epi32(filtered), _mm256_cvtps_epi32(luma));
    // Each half holds chroma and luma of its own four pixels, so the pairs come out in order
    // without the permutation that ConvertSixteen needs.
    const __m256i pairs = _mm256_unpacklo_epi16(samples, _mm256_unpackhi_epi64(samples, samples));
    return _mm256_xor_si256(pairs, _mm256_set1_epi16(INT16_MIN));
}

template<typename Layout>
void ConvertRowToV216(const V216Weights& weights, const uint8_t* src, uint8_t* dst, int32_t width) {
    uint8_t group[8 * Layout::kBytesPerPixel];
    // The row's first pixel serves as its own left neighbour.
    CompleteGroup<Layout>(group, src, 1);
    __m256 left = ConvertChroma(weights, Read(Layout(), group)).odd;
    for (; width >= 8; width -= 8, src += sizeof(group), dst += 32)
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(dst),
                            ConvertToV216(weights, Read(Layout(), src), left));
    if (width > 0) {
        CompleteGroup<Layout>(group, src, width);
        // A whole vector could run past the end of the destination row, so the tail goes through a
        // buffer. Five pixels left make (5 + 1) / 2 = 3 pairs, and 24 bytes are copied.
        uint8_t pairs[32];
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(pairs),
                            ConvertToV216(weights, Read(Layout(), group), left));
        std::memcpy(dst, pairs, size_t(width + 1) / 2 * 8);
    }
}

template<typename Layout>
void ConvertBandToV216(const uint8_t* src, int32_t srcRowBytes, uint8_t* dst, int32_t dstRowBytes,
                       int32_t width, int32_t rows, uint32_t matrix) {
    // ConvertRowToV216 reads pixel 0 even when the width is zero.
    if (width < 1)
        return;
    const ScopedRoundToNearest rounding;
    const RgbToYCbCrCoefficients& factors = SelectCoefficients<Layout, 8, 4>(matrix);
    const V216Weights weights = {Spread(factors.y), Spread(factors.cb), Spread(factors.cr)};
    for (int32_t row = 0; row < rows; ++row)
        ConvertRowToV216<Layout>(weights, src + ptrdiff_t(row) * srcRowBytes,
                                 dst + ptrdiff_t(row) * dstRowBytes, width);
}

template<typename Layout>
constexpr RgbLayoutKernels kKernels = {ConvertBlock444<Layout>, ConvertBandToV216<Layout>};

} // namespace

// Holds only addresses, so the table itself needs no AVX2. The functions behind them do, and
// GetRgbKernels hands them out only after asking the processor.
const RgbKernels kRgbKernelsAVX2 = {
    .argb8 = kKernels<Argb8Layout>,
    .r10k = kKernels<R10kLayout>,
    .r210 = kKernels<R210Layout>,
    .n302 = {ConvertBlock444<N302Layout>, nullptr},
    .b64a = kKernels<B64aLayout>,
    .b64v = kKernels<B64vLayout>,
};

} // namespace ProResEncoder

#include <Processor/EndAVX2.h>
