// Packed layouts of the host.
#include "BlockRows.h"

#include <bit>

namespace Plexar {

namespace {

// For samples that already lie in the order of the lanes, B G R A or V U Y A.
struct InOrder {
    static __m128 Turn(__m128 pixel) { return pixel; }
};
// Alpha first, blue or V last.
struct Reversed {
    // Reversing twice gives the first order again, so the same turn serves both Load and Store.
    static __m128 Turn(__m128 pixel) { return Pick<3, 2, 1, 0>(pixel, pixel); }
};

// Samples keep their stored scale as floats, 0 to 255. `kPlanes` says that a group of one pixel
// takes 4 bytes, so a block of four pixels fills one vector.
template<typename Order>
struct FourBytes {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 4}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        const __m128i bytes = LoadBytes16(from[0]);
        const __m128i low = _mm_unpacklo_epi8(bytes, zero);
        const __m128i high = _mm_unpackhi_epi8(bytes, zero);
        pixels[0] = Order::Turn(_mm_cvtepi32_ps(_mm_unpacklo_epi16(low, zero)));
        pixels[1] = Order::Turn(_mm_cvtepi32_ps(_mm_unpackhi_epi16(low, zero)));
        pixels[2] = Order::Turn(_mm_cvtepi32_ps(_mm_unpacklo_epi16(high, zero)));
        pixels[3] = Order::Turn(_mm_cvtepi32_ps(_mm_unpackhi_epi16(high, zero)));
    }

    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        // The conversion rounds to the nearest integer, by default to the even one on a tie. Both
        // packing steps saturate, first to signed words and then to unsigned bytes: 300 ends as
        // 255 and -5 as 0.
        const __m128i low = _mm_packs_epi32(_mm_cvtps_epi32(Order::Turn(pixels[0])),
                                            _mm_cvtps_epi32(Order::Turn(pixels[1])));
        const __m128i high = _mm_packs_epi32(_mm_cvtps_epi32(Order::Turn(pixels[2])),
                                             _mm_cvtps_epi32(Order::Turn(pixels[3])));
        StoreBytes16(to[0], _mm_packus_epi16(low, high));
    }
};

// Serves 15 and 16 bits alike, because it only moves the numbers and leaves their scale to others.
template<typename Order>
struct FourWords {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 8}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        // Each vector holds two pixels of 8 bytes, so `i` steps by two and the second load starts
        // at byte 16. Unpacking with zero keeps words unsigned: 32768 stays 32768 and doesn't turn
        // negative.
        for (int i = 0; i < 4; i += 2) {
            const __m128i words = LoadBytes16(from[0] + 8 * i);
            pixels[i] = Order::Turn(_mm_cvtepi32_ps(_mm_unpacklo_epi16(words, zero)));
            pixels[i + 1] = Order::Turn(_mm_cvtepi32_ps(_mm_unpackhi_epi16(words, zero)));
        }
    }

    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        for (int i = 0; i < 4; i += 2)
            StoreBytes16(to[0] + 8 * i, PackWords(_mm_cvtps_epi32(Order::Turn(pixels[i])),
                                                  _mm_cvtps_epi32(Order::Turn(pixels[i + 1]))));
    }
};

// Moves the bits without converting, rounding or clamping, so values below 0 or above 1 pass
// unchanged.
struct FourFloats {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 16}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        for (int i = 0; i < 4; ++i)
            pixels[i] = _mm_castsi128_ps(LoadBytes16(from[0] + 16 * i));
    }
    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        for (int i = 0; i < 4; ++i)
            StoreBytes16(to[0] + 16 * i, _mm_castps_si128(pixels[i]));
    }
};

// Big-endian words of R, G and B with ten bits each and two spare bits at the low end.
struct RGB10Words {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 4}}};

    // Swaps the bytes within each half, then the halves, which needs nothing beyond SSE2:
    // 0x11223344 becomes 0x22114433, then 0x44332211. It is its own inverse, so Load and Store
    // share it.
    static __m128i SwapBytes(__m128i words) {
        const __m128i pairs = _mm_or_si128(_mm_slli_epi16(words, 8), _mm_srli_epi16(words, 8));
        return _mm_or_si128(_mm_slli_epi32(pairs, 16), _mm_srli_epi32(pairs, 16));
    }

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i ten = _mm_set1_epi32(1023);
        const __m128i words = SwapBytes(LoadBytes16(from[0]));
        // After the swap blue is in bits 2 to 11, green in 12 to 21 and red in 22 to 31. Red needs
        // no mask, as the logical shift brings in zeros.
        pixels[0] = _mm_cvtepi32_ps(_mm_and_si128(_mm_srli_epi32(words, 2), ten));
        pixels[1] = _mm_cvtepi32_ps(_mm_and_si128(_mm_srli_epi32(words, 12), ten));
        pixels[2] = _mm_cvtepi32_ps(_mm_srli_epi32(words, 22));
        // The layout has no alpha, so the fourth sample reads as 0. Until the transposition each
        // vector holds one colour of four pixels; after it, one pixel as B G R A.
        pixels[3] = _mm_setzero_ps();
        _MM_TRANSPOSE4_PS(pixels[0], pixels[1], pixels[2], pixels[3]);
    }

    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        // Copies, because the macro overwrites its arguments and `pixels` is const. Afterwards
        // each holds one colour of four pixels, and alpha goes unused.
        __m128 blue = pixels[0], green = pixels[1], red = pixels[2], alpha = pixels[3];
        _MM_TRANSPOSE4_PS(blue, green, red, alpha);
        // Nothing clamps here, so samples must round to 0 to 1023: blue 1024 would set bit 12,
        // which is green's lowest. Three samples of 1023 give 0xFFFFFFFC, stored as FF FF FF FC.
        const __m128i words = _mm_or_si128(_mm_slli_epi32(_mm_cvtps_epi32(red), 22),
                                           _mm_or_si128(_mm_slli_epi32(_mm_cvtps_epi32(green), 12),
                                                        _mm_slli_epi32(_mm_cvtps_epi32(blue), 2)));
        StoreBytes16(to[0], SwapBytes(words));
    }
};

// Two pixels that share their chroma, as U Y V Y or Y U Y V.
struct ChromaFirst {
    // From U Y0 V Y1 to V U Y0 Y0 and V U Y1 Y1. Both pixels get the same chroma, and the fourth
    // lane merely repeats the luma; it is no alpha.
    static void Split(__m128 pair, __m128& left, __m128& right) {
        left = Pick<2, 0, 1, 1>(pair, pair);
        right = Pick<2, 0, 3, 3>(pair, pair);
    }
    // `chroma` is V U, `luma` the two Y.
    static __m128 Join(__m128 chroma, __m128 luma) {
        // Chroma is turned to U V and then interleaved with the luma, which gives U Y0 V Y1.
        return _mm_unpacklo_ps(Pick<1, 0, 1, 0>(chroma, chroma), luma);
    }
};
// The same for Y0 U Y1 V: only the lanes that are picked, and the order of interleaving, differ.
struct LumaFirst {
    static void Split(__m128 pair, __m128& left, __m128& right) {
        left = Pick<3, 1, 0, 0>(pair, pair);
        right = Pick<3, 1, 2, 2>(pair, pair);
    }
    static __m128 Join(__m128 chroma, __m128 luma) {
        return _mm_unpacklo_ps(luma, Pick<1, 0, 1, 0>(chroma, chroma));
    }
};

// Two pixels become one stored pair: the chroma is their mean, while each keeps its own luma. The
// mean stays a float, so integer layouts round just once, in their Store: U of 100 and 103 give
// 101.5, then 102.
template<typename Order>
__m128 JoinPair(__m128 left, __m128 right) {
    const __m128 chroma = _mm_mul_ps(_mm_add_ps(left, right), _mm_set1_ps(0.5f));
    // Lane 2 is the luma, so this holds Y0 Y0 Y1 Y1; the next step picks Y0 Y1 from it.
    const __m128 luma = Pick<2, 2, 2, 2>(left, right);
    return Order::Join(chroma, Pick<0, 2, 0, 2>(luma, luma));
}

// A group is two pixels in 4 bytes, and a block is two groups, so just 8 bytes are read or
// written.
template<typename Order>
struct PairsOfBytes {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{2, 4}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        const __m128i words = _mm_unpacklo_epi8(LoadBytes8(from[0]), zero);
        Order::Split(_mm_cvtepi32_ps(_mm_unpacklo_epi16(words, zero)), pixels[0], pixels[1]);
        Order::Split(_mm_cvtepi32_ps(_mm_unpackhi_epi16(words, zero)), pixels[2], pixels[3]);
    }

    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        // JoinPair has already put the samples in stored order, so packing needs no more turns. It
        // saturates to 0 to 255, and only the low 8 of the packed bytes are stored.
        const __m128i words =
            _mm_packs_epi32(_mm_cvtps_epi32(JoinPair<Order>(pixels[0], pixels[1])),
                            _mm_cvtps_epi32(JoinPair<Order>(pixels[2], pixels[3])));
        StoreBytes8(to[0], _mm_packus_epi16(words, words));
    }
};

// `kShift` spare bits at the low end of each word.
template<typename Order, int kShift>
struct PairsOfWords {
    static constexpr int kPixels = 4;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{2, 8}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[4]) {
        const __m128i zero = _mm_setzero_si128();
        // A logical shift, so that the top bit isn't taken for a sign. With `kShift` 6 a stored
        // 65472 becomes 1023; with 0 the words stay as they are.
        const __m128i words = _mm_srli_epi16(LoadBytes16(from[0]), kShift);
        Order::Split(_mm_cvtepi32_ps(_mm_unpacklo_epi16(words, zero)), pixels[0], pixels[1]);
        Order::Split(_mm_cvtepi32_ps(_mm_unpackhi_epi16(words, zero)), pixels[2], pixels[3]);
    }

    static void Store(const __m128 (&pixels)[4], const MutableRow& to) {
        const __m128i words = PackWords(_mm_cvtps_epi32(JoinPair<Order>(pixels[0], pixels[1])),
                                        _mm_cvtps_epi32(JoinPair<Order>(pixels[2], pixels[3])));
        // The shift drops whatever leaves the word, so with `kShift` 6 samples must not exceed
        // 1023: 1024 would become 0.
        StoreBytes16(to[0], _mm_slli_epi16(words, kShift));
    }
};

// One pair of pixels fills a whole vector, hence a block of two. Store still takes the mean of the
// chroma, but neither rounds nor clamps.
struct PairsOfFloats {
    static constexpr int kPixels = 2;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{2, 16}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[2]) {
        ChromaFirst::Split(_mm_castsi128_ps(LoadBytes16(from[0])), pixels[0], pixels[1]);
    }
    static void Store(const __m128 (&pixels)[2], const MutableRow& to) {
        StoreBytes16(to[0], _mm_castps_si128(JoinPair<ChromaFirst>(pixels[0], pixels[1])));
    }
};

// Six pixels in four words of three samples each, from the low end:
// U0 Y0 V0, Y1 U2 Y2, V2 Y3 U4, Y4 V4 Y5.
struct V210Words {
    static constexpr int kPixels = 6;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{6, 16}}};

    static void Load(const ConstRow& from, __m128 (&pixels)[6]) {
        // Each word has three fields of ten bits, and the mask also removes the two spare bits at
        // the top. Vectors `a`, `b` and `c` collect the low, middle and high fields of all four
        // words.
        const __m128i ten = _mm_set1_epi32(1023);
        const __m128i words = LoadBytes16(from[0]);
        const __m128 a = _mm_cvtepi32_ps(_mm_and_si128(words, ten)); // U0 Y1 V2 Y4
        const __m128 b =
            _mm_cvtepi32_ps(_mm_and_si128(_mm_srli_epi32(words, 10), ten)); // Y0 U2 Y3 V4
        const __m128 c =
            _mm_cvtepi32_ps(_mm_and_si128(_mm_srli_epi32(words, 20), ten)); // V0 Y2 U4 Y5
        // The chroma of each pair is gathered first: chroma0 starts with V0 U0, chroma2 is V2 V2
        // U2 U2 and chroma4 is V4 V4 U4 U4. That is why the picks below take lanes 0 and 1 from
        // the first, but 0 and 2 from the others.
        const __m128 chroma0 = _mm_unpacklo_ps(c, a);
        const __m128 chroma2 = Pick<2, 2, 1, 1>(a, b);
        const __m128 chroma4 = Pick<3, 3, 2, 2>(b, c);
        pixels[0] = Pick<0, 1, 0, 0>(chroma0, b);
        pixels[1] = Pick<0, 1, 1, 1>(chroma0, a);
        pixels[2] = Pick<0, 2, 1, 1>(chroma2, c);
        pixels[3] = Pick<0, 2, 2, 2>(chroma2, b);
        pixels[4] = Pick<0, 2, 3, 3>(chroma4, a);
        pixels[5] = Pick<0, 2, 3, 3>(chroma4, c);
    }

    static void Store(const __m128 (&pixels)[6], const MutableRow& to) {
        const __m128 half = _mm_set1_ps(0.5f);
        // Each pair of pixels stores one U and one V, so their mean is taken before the fields are
        // filled.
        const __m128 chroma0 = _mm_mul_ps(_mm_add_ps(pixels[0], pixels[1]), half);
        const __m128 chroma2 = _mm_mul_ps(_mm_add_ps(pixels[2], pixels[3]), half);
        const __m128 chroma4 = _mm_mul_ps(_mm_add_ps(pixels[4], pixels[5]), half);
        // Pairs of samples, then the words' low, middle and high fields.
        const __m128 a = Pick<0, 2, 0, 2>(Pick<1, 1, 2, 2>(chroma0, pixels[1]),
                                          Pick<0, 0, 2, 2>(chroma2, pixels[4]));
        // `a` is U0 Y1 V2 Y4, `b` is Y0 U2 Y3 V4 and `c` is V0 Y2 U4 Y5, just as Load takes them
        // apart.
        const __m128 b = Pick<0, 2, 0, 2>(Pick<2, 2, 1, 1>(pixels[0], chroma2),
                                          Pick<2, 2, 0, 0>(pixels[3], chroma4));
        const __m128 c = Pick<0, 2, 0, 2>(Pick<0, 0, 2, 2>(chroma0, pixels[2]),
                                          Pick<1, 1, 2, 2>(chroma4, pixels[5]));
        // The fields are joined without clamping, so samples must round to 0 to 1023 or they run
        // into the next field. U0 = 512, Y0 = 64 and V0 = 512 give 0x20010200.
        StoreBytes16(to[0], _mm_or_si128(_mm_cvtps_epi32(a),
                                         _mm_or_si128(_mm_slli_epi32(_mm_cvtps_epi32(b), 10),
                                                      _mm_slli_epi32(_mm_cvtps_epi32(c), 20))));
    }
};

} // namespace

// The result points to a static table, so nobody has to free it; it is null for a layout that
// isn't packed here. Layouts share a table when their samples have the same size and order,
// whatever the samples mean: BGRA8 and VUYA8 differ only in how others read the lanes.
const RowLayout* FindPackedRowLayout(quonmediatypes::SampleLayout layout) {
    using enum quonmediatypes::SampleLayout;
    switch (layout) {
    case BGRA8:
    case VUYA8:
        return &BlockRows<FourBytes<InOrder>>::kLayout;
    case ARGB8:
        return &BlockRows<FourBytes<Reversed>>::kLayout;
    case BGRA15:
    case BGRA16:
    case VUYA16:
        return &BlockRows<FourWords<InOrder>>::kLayout;
    case ARGB15:
    case AYUV16:
        return &BlockRows<FourWords<Reversed>>::kLayout;
    case BGRA32F:
    case VUYA32F:
        return &BlockRows<FourFloats>::kLayout;
    case RGB10:
        return &BlockRows<RGB10Words>::kLayout;
    case UYVY8:
        return &BlockRows<PairsOfBytes<ChromaFirst>>::kLayout;
    case YUYV8:
        return &BlockRows<PairsOfBytes<LumaFirst>>::kLayout;
    case YUYV10:
        // Ten bits at the high end of each word, hence the shift by 6.
        return &BlockRows<PairsOfWords<LumaFirst, 6>>::kLayout;
    case UYVY32F:
        return &BlockRows<PairsOfFloats>::kLayout;
    case V210:
        return &BlockRows<V210Words>::kLayout;
    default:
        return nullptr;
    }
}

namespace EngineRows {
constinit const RowLayout kBGRA16 = BlockRows<FourWords<InOrder>>::kLayout;
// Unlike YUYV10, the words have no spare low bits, so ten-bit samples are stored as the plain
// numbers 0 to 1023.
constinit const RowLayout kUYVY16 = BlockRows<PairsOfWords<ChromaFirst, 0>>::kLayout;
} // namespace EngineRows

} // namespace Plexar
