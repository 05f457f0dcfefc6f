// "r4fl": alpha, Y', Cb and Cr of each pixel as floats, 1 standing for 255 in 8 bits and Y' without
// its offset of 16.
#include "Stores/PixelStores.h"
#include "Stores/RowVectors.h"
#include "Syntax/PixelFormats.h"

namespace ProResDecoder {
namespace {

using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

struct EightFloats {
    __m128 first;
    __m128 second;
};

// `zero` is the sample that becomes 0. Rounds as the calling thread does.
EightFloats Scale(__m128i samples, int16_t zero) {
    // One 8-bit step is 32 here, so the limits are codes 0 and 255. The largest difference, 4064 +
    // 4096 = 8160, fits 16 bits and is scaled to 1.
    const __m128i values = _mm_sub_epi16(Clamp(samples, -4096, 4064), _mm_set1_epi16(zero));
    const __m128 scale = _mm_set1_ps(1.0f / 8160);
    // Pairing each word with itself puts it in the upper half of 32 bits; the arithmetic shift
    // brings it down with its sign.
    const __m128i first = _mm_srai_epi32(_mm_unpacklo_epi16(values, values), 16);
    const __m128i second = _mm_srai_epi32(_mm_unpackhi_epi16(values, values), 16);
    return {_mm_mul_ps(_mm_cvtepi32_ps(first), scale), _mm_mul_ps(_mm_cvtepi32_ps(second), scale)};
}

template<typename Output>
struct LayoutR4fl {
    static constexpr uint32_t kFormat = kR4fl;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        const EightFloats leftLuma = Scale(Load16Bytes(row.LeftLuma()), kBlack);
        const EightFloats rightLuma = Scale(Load16Bytes(row.RightLuma()), kBlack);
        const SixteenFloats cb = PixelChroma(row, kCb), cr = PixelChroma(row, kCr);
        WriteFourPixels(dst, Alpha(row, 0), leftLuma.first, cb.left.first, cr.left.first);
        WriteFourPixels(dst + 64, Alpha(row, 4), leftLuma.second, cb.left.second, cr.left.second);
        WriteFourPixels(dst + 128, Alpha(row, 8), rightLuma.first, cb.right.first, cr.right.first);
        WriteFourPixels(dst + 192, Alpha(row, 12), rightLuma.second, cb.right.second,
                        cr.right.second);
    }

private:
    // Code 16 is 16 * 32 - 4096 = -3584, so black becomes 0 and darker luma negative, down to -512
    // / 8160. Chroma keeps its offset: a sample of 0 becomes 4096 / 8160, or 128 / 255.
    static constexpr int16_t kBlack = -3584, kLowestChroma = -4096;

    struct SixteenFloats {
        EightFloats left;
        EightFloats right;
    };

    template<typename Row>
    static SixteenFloats PixelChroma(const Row& row, ChromaComponent component) {
        const __m128i samples = Load16Bytes(row.LeftChroma(component));
        const EightFloats left = Scale(samples, kLowestChroma);
        if constexpr (Row::kIs444) {
            return {left, Scale(Load16Bytes(row.RightChroma(component)), kLowestChroma)};
        } else {
            // The eight samples serve sixteen pixels: the left pixel of a pair keeps the pair's
            // chroma, the right one gets the mean with the next pair's. Neighbours of 0.4 and 0.6
            // give the first pair 0.4 and 0.5.
            const EightFloats next = Scale(RightNeighbours(samples), kLowestChroma);
            return {WithMeans(left.first, next.first), WithMeans(left.second, next.second)};
        }
    }

    static EightFloats WithMeans(__m128 values, __m128 next) {
        const __m128 means = _mm_mul_ps(_mm_add_ps(values, next), _mm_set1_ps(0.5f));
        return {_mm_unpacklo_ps(values, means), _mm_unpackhi_ps(values, means)};
    }

    template<typename Row>
    static __m128 Alpha(const Row& row, int32_t firstPixel) {
        // The alpha rows hold floats already, four bytes a pixel, and are copied bit for bit;
        // without alpha each pixel gets 1.
        if constexpr (Row::kHasAlpha)
            return _mm_castsi128_ps(Load16Bytes(row.Alpha() + firstPixel * 4));
        else
            return _mm_set1_ps(1);
    }

    static void WriteFourPixels(uint8_t* dst, __m128 alpha, __m128 luma, __m128 cb, __m128 cr) {
        // After this, each variable holds one whole pixel in the order alpha, Y', Cb, Cr, whatever
        // its name says.
        _MM_TRANSPOSE4_PS(alpha, luma, cb, cr);
        Output::Store(dst, _mm_castps_si128(alpha));
        Output::Store(dst + 16, _mm_castps_si128(luma));
        Output::Store(dst + 32, _mm_castps_si128(cb));
        Output::Store(dst + 48, _mm_castps_si128(cr));
    }
};

// Each entry carries an ordinary store and one that streams to aligned output, both for full-size
// blocks.
constexpr StoreMember kMembers[] = {
    MakeStreamingMember<LayoutR4fl, kChroma422, true>(),
    MakeStreamingMember<LayoutR4fl, kChroma422, false>(),
    MakeStreamingMember<LayoutR4fl, kChroma444, true>(),
    MakeStreamingMember<LayoutR4fl, kChroma444, false>(),
};

} // namespace

constinit const std::span<const StoreMember> kFloatStores = kMembers;

} // namespace ProResDecoder
