// Layouts of codec engines.
#include "BlockRows.h"

namespace Plexar {

namespace {

// Blue, green and red in tight words.
struct ThreeWords {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 6}}};

    // Pixels of three words do not line up with the registers, so each is cut out by a byte shift:
    // pixel 1 starts at byte 6, pixel 3 two bytes into the upper 8. Pixel 2 straddles both loads,
    // with B and G at the end of low and R at the start of high, and is joined through third. The
    // fourth lane holds a leftover word or zero, not a sample of its pixel.
    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        const __m128i low = LoadBytes16(from[0]);                                // B G R B G R B G
        const __m128i high = LoadBytes8(from[0] + 16);                           // R B G R
        const __m128i third = _mm_unpacklo_epi64(_mm_srli_si128(low, 12), high); // B G . . R B G R
        pixels[0] = _mm_cvtepi32_ps(_mm_unpacklo_epi16(low, zero));
        pixels[1] = _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_srli_si128(low, 6), zero));
        pixels[2] = Pick<0, 1, 0, 0>(_mm_cvtepi32_ps(_mm_unpacklo_epi16(third, zero)),
                                     _mm_cvtepi32_ps(_mm_unpackhi_epi16(third, zero)));
        pixels[3] = _mm_cvtepi32_ps(_mm_unpacklo_epi16(_mm_srli_si128(high, 2), zero));
    }

    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        const __m128i first = PackWords(_mm_cvtps_epi32(pixels[0]), _mm_cvtps_epi32(pixels[1]));
        const __m128i second = PackWords(_mm_cvtps_epi32(pixels[2]), _mm_cvtps_epi32(pixels[3]));
        // Each store's last word is overwritten by the next pixel.
        StoreBytes8(to[0], first);
        StoreBytes8(to[0] + 6, _mm_srli_si128(first, 8));
        StoreBytes8(to[0] + 12, second);
        // Copying 6 of the last 8 bytes ends the block at byte 24; a plain store of 8 would write
        // 2 bytes beyond it.
        uint8_t last[8];
        StoreBytes8(last, _mm_srli_si128(second, 8));
        std::memcpy(to[0] + 18, last, 6);
    }
};

// U Y A V Y A: two pixels, their chroma shared.
template<int kBytes>
struct PairsWithAlpha {
    static constexpr int kPixels = 4;
    // A group is 2 pixels in six samples, so a block of 4 pixels takes 12 bytes, or 24 with words.
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{2, 6 * kBytes}}};

    // Copies just one pair, since a full load of the second pair would run past the block: 8 bytes
    // from offset 6 end at 14, where the block has 12. Single bytes are widened to words so that
    // Load can treat both sizes alike.
    static __m128i LoadPair(const uint8_t* from) {
        const __m128i zero = _mm_setzero_si128();
        uint8_t bytes[16] = {};
        std::memcpy(bytes, from, 6 * kBytes);
        return kBytes == 1 ? _mm_unpacklo_epi8(LoadBytes8(bytes), zero) : LoadBytes16(bytes);
    }

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        for (int i = 0; i < 4; i += 2) {
            const __m128i words = LoadPair(from[0] + 3 * kBytes * i);
            const __m128 first = _mm_cvtepi32_ps(_mm_unpacklo_epi16(words, zero));  // U Y A V
            const __m128 second = _mm_cvtepi32_ps(_mm_unpackhi_epi16(words, zero)); // Y A
            // The lanes become V U Y A. The second pixel borrows V and U from the first half and
            // has only Y and A of its own.
            pixels[i] = Pick<3, 0, 1, 2>(first, first);
            pixels[i + 1] = Pick<3, 0, 0, 1>(first, second);
        }
    }

    // The stored chroma is the mean of both pixels, so U of 100 and 104 becomes 102. The inner
    // picks give U U Y Y and A A V V, from which the outer one takes U Y A V.
    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        for (int i = 0; i < 4; i += 2) {
            const __m128 left = pixels[i];
            const __m128 right = pixels[i + 1];
            const __m128 chroma = _mm_mul_ps(_mm_add_ps(left, right), _mm_set1_ps(0.5f));
            const __m128 first =
                Pick<0, 2, 1, 2>(Pick<1, 1, 2, 2>(chroma, left), Pick<3, 3, 0, 0>(left, chroma));
            const __m128 second = Pick<2, 3, 2, 3>(right, right);
            __m128i words = PackWords(_mm_cvtps_epi32(first), _mm_cvtps_epi32(second));
            if constexpr (kBytes == 1)
                words = _mm_packus_epi16(words, words);
            // Only six of the eight samples belong to the pair; the last two repeat Y and A and
            // must not reach the row.
            uint8_t bytes[16];
            StoreBytes16(bytes, words);
            std::memcpy(to[0] + 3 * kBytes * i, bytes, 6 * kBytes);
        }
    }
};

struct ThreePlanesOfWords {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 2}, {2, 2}, {2, 2}}};

    // Each chroma word serves two neighbouring pixels, so four luma words go with two of U and two
    // of V. The fourth lane merely repeats a luma sample, as these planes carry no alpha.
    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        const __m128 luma = _mm_cvtepi32_ps(_mm_unpacklo_epi16(LoadBytes8(from[0]), zero));
        const __m128 chroma = _mm_cvtepi32_ps(_mm_unpacklo_epi16(
            _mm_unpacklo_epi16(LoadBytes4(from[1]), LoadBytes4(from[2])), zero)); // U V U V
        pixels[0] = Pick<1, 0, 0, 0>(chroma, luma);
        pixels[1] = Pick<1, 0, 1, 1>(chroma, luma);
        pixels[2] = Pick<3, 2, 2, 2>(chroma, luma);
        pixels[3] = Pick<3, 2, 3, 3>(chroma, luma);
    }
};

} // namespace

namespace EngineRows {
// With constinit the layouts are ready before any dynamic initialisation runs, so static objects
// elsewhere can use them while they are constructed.
constinit const RowLayout kBGR16 = BlockRows<ThreeWords>::kLayout;
constinit const RowLayout kUYAVYA8 = BlockRows<PairsWithAlpha<1>>::kLayout;
constinit const RowLayout kUYAVYA16 = BlockRows<PairsWithAlpha<2>>::kLayout;
constinit const RowLayout kPlanes16 = BlockRows<ThreePlanesOfWords>::kLayout;
} // namespace EngineRows

} // namespace Plexar
