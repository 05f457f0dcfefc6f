// Layouts with chroma in planes of its own.
#include "BlockRows.h"

namespace Plexar {

namespace {

// Four luma samples and two pairs U V to pixels.
void SpreadChroma(__m128 luma, __m128 chroma, __m128 (&pixels)[4]) {
    // `chroma` is U0 V0 U1 V1, so `first` is V0 U0 twice and `second` V1 U1 twice. Each pair of
    // pixels repeats its chroma without interpolation, and the fourth lane repeats the luma.
    const __m128 first = Pick<1, 0, 1, 0>(chroma, chroma);
    const __m128 second = Pick<3, 2, 3, 2>(chroma, chroma);
    pixels[0] = Pick<0, 1, 0, 0>(first, luma);
    pixels[1] = Pick<0, 1, 1, 1>(first, luma);
    pixels[2] = Pick<0, 1, 2, 2>(second, luma);
    pixels[3] = Pick<0, 1, 3, 3>(second, luma);
}

// Takes lane 2, the luma, of four pixels in their order and rounds it.
__m128i GatherLuma(const __m128 (&pixels)[4]) {
    return _mm_cvtps_epi32(Pick<0, 2, 0, 2>(Pick<2, 2, 2, 2>(pixels[0], pixels[1]),
                                            Pick<2, 2, 2, 2>(pixels[2], pixels[3])));
}

// Two pairs U V, each the mean of two pixels.
__m128i GatherChroma(const __m128 (&pixels)[4]) {
    // Swaps V U to U V while joining both sums, which gives U0 V0 U1 V1. The mean is only across
    // the row; rows aren't combined here.
    const __m128 sum =
        Pick<1, 0, 1, 0>(_mm_add_ps(pixels[0], pixels[1]), _mm_add_ps(pixels[2], pixels[3]));
    return _mm_cvtps_epi32(_mm_mul_ps(sum, _mm_set1_ps(0.5f)));
}

// Saturates to 0 to 255. The four bytes come out repeated across the vector, so callers store just
// the lowest four.
__m128i PackBytes(__m128i samples) {
    const __m128i words = _mm_packs_epi32(samples, samples);
    return _mm_packus_epi16(words, words);
}

// Store writes only luma and StoreChroma only chroma, because a row of chroma serves more than one
// row of luma and has to be written on its own.
struct TwoPlanesOfBytes {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 1}, {2, 2}}};

    static __m128 Widen(__m128i bytes) {
        const __m128i zero = _mm_setzero_si128();
        return _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_unpacklo_epi8(bytes, zero), zero));
    }
    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        SpreadChroma(Widen(LoadBytes4(from[0])), Widen(LoadBytes4(from[1])), pixels);
    }
    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        StoreBytes4(to[0], PackBytes(GatherLuma(pixels)));
    }
    static void StoreChroma(const __m128 (&pixels)[4], const MutableRow& to) {
        StoreBytes4(to[1], PackBytes(GatherChroma(pixels)));
    }
};

struct ThreePlanesOfBytes {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 1}, {2, 1}, {2, 1}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        // The arguments run from the highest lane down, so the lanes hold U0 V0 U1 V1, the order
        // that SpreadChroma wants. Only two bytes of each chroma plane are read.
        const __m128i chroma = _mm_set_epi32(from[2][1], from[1][1], from[2][0], from[1][0]);
        SpreadChroma(TwoPlanesOfBytes::Widen(LoadBytes4(from[0])), _mm_cvtepi32_ps(chroma), pixels);
    }
    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        TwoPlanesOfBytes::Store(pixels, to);
    }
    static void StoreChroma(const __m128 (&pixels)[4], const MutableRow& to) {
        // GatherChroma delivers U and V interleaved, so they pass through here to be split: even
        // bytes go to plane 1, odd ones to plane 2.
        uint8_t chroma[4];
        StoreBytes4(chroma, PackBytes(GatherChroma(pixels)));
        for (int i = 0; i < 2; ++i) {
            to[1][i] = chroma[2 * i];
            to[2][i] = chroma[2 * i + 1];
        }
    }
};

// What both formats with words share; each adds its own way of storing. `kShift` counts the spare
// bits at the low end.
template<int kShift>
struct TwoPlanesOfWords {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 2}, {2, 4}}};

    static __m128 Widen(__m128i words) {
        return _mm_cvtepi32_ps(
            _mm_unpacklo_epi16(_mm_srli_epi16(words, kShift), _mm_setzero_si128()));
    }
    // Undoes the shift of Widen: with `kShift` 6, 1023 is stored as 65472. Higher samples would
    // lose their top bits.
    static __m128i Pack(__m128i samples) {
        return _mm_slli_epi16(PackWords(samples, samples), kShift);
    }
    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        SpreadChroma(Widen(LoadBytes8(from[0])), Widen(LoadBytes8(from[1])), pixels);
    }
};

struct P010Planes : TwoPlanesOfWords<6> {
    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        StoreBytes8(to[0], Pack(GatherLuma(pixels)));
    }
    static void StoreChroma(const __m128 (&pixels)[4], const MutableRow& to) {
        StoreBytes8(to[1], Pack(GatherChroma(pixels)));
    }
};

// Each row has chroma of its own here, so Store writes both planes at once and there is no
// StoreChroma.
struct P216Planes : TwoPlanesOfWords<0> {
    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        StoreBytes8(to[0], Pack(GatherLuma(pixels)));
        StoreBytes8(to[1], Pack(GatherChroma(pixels)));
    }
};

} // namespace

// Null for a layout that isn't planar here, and otherwise a static table that nobody frees.
const RowLayout* FindPlanarRowLayout(quonmediatypes::SampleLayout layout) {
    using enum quonmediatypes::SampleLayout;
    switch (layout) {
    case NV12:
        return &BlockRows<TwoPlanesOfBytes>::kLayout;
    case YV12:
        return &BlockRows<ThreePlanesOfBytes>::kLayout;
    case P010:
        return &BlockRows<P010Planes>::kLayout;
    case P216:
        return &BlockRows<P216Planes>::kLayout;
    default:
        return nullptr;
    }
}

} // namespace Plexar
