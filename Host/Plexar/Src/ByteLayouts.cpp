// Layouts with 8 bits a sample.
#include "IntegerBlocks.h"

namespace Plexar {

namespace {

using Block = IntegerBlock<1>;

__m128i LowBytes() {
    return _mm_set1_epi16(255);
}

// Four planes of 16 bytes become 16 pixels of four bytes: byte i of plane p goes to byte 4 * i +
// p. The first pass pairs bytes, the second pairs those pairs.
Block Interleave(const Block& in) {
    const __m128i low01 = _mm_unpacklo_epi8(in.planes[0], in.planes[1]);
    const __m128i high01 = _mm_unpackhi_epi8(in.planes[0], in.planes[1]);
    const __m128i low23 = _mm_unpacklo_epi8(in.planes[2], in.planes[3]);
    const __m128i high23 = _mm_unpackhi_epi8(in.planes[2], in.planes[3]);
    return {{_mm_unpacklo_epi16(low01, low23), _mm_unpackhi_epi16(low01, low23),
             _mm_unpacklo_epi16(high01, high23), _mm_unpackhi_epi16(high01, high23)}};
}

// Interleaving turns the six index bits of 64 bytes by two: three times brings them back.
Block Separate(const Block& in) {
    // Byte 1, the second sample of the first pixel, goes to 4 and then to 16, the start of
    // planes[1].
    return Interleave(Interleave(in));
}

// Eight samples, each for two pixels.
__m128i Double(__m128i words) {
    // The upper bytes have to be 0 on entry: 0x0040 becomes 0x4040.
    return _mm_or_si128(words, _mm_slli_epi16(words, 8));
}
// The mean of each two pixels, rounded up.
__m128i HalveToWords(__m128i bytes) {
    // The upper byte of each average mixes a sample with 0, so it is masked off. That leaves room
    // for the caller to put another sample there.
    return _mm_and_si128(_mm_avg_epu8(bytes, _mm_srli_epi16(bytes, 8)), LowBytes());
}
// Sums reach 510, so they stay in 16-bit words.
__m128i SumPairs(__m128i bytes) {
    return _mm_add_epi16(_mm_and_si128(bytes, LowBytes()), _mm_srli_epi16(bytes, 8));
}
// The mean of two by two pixels.
__m128i Quarter(__m128i first, __m128i second) {
    // Adds all four samples before rounding once. Averaging averages would round up twice: 10, 10,
    // 10 and 11 would give 11, while here (41 + 2) >> 2 is 10.
    const __m128i sum = _mm_add_epi16(SumPairs(first), SumPairs(second));
    return _mm_srli_epi16(_mm_add_epi16(sum, _mm_set1_epi16(2)), 2);
}

// Alternating U and V to planes V and U.
void SpreadChroma(__m128i chroma, Block& block) {
    // Planes are in the order V, U, Y, A, the same as the bytes of VUYA, so U from the lower bytes
    // goes to planes[1].
    block.planes[0] = Double(_mm_srli_epi16(chroma, 8));
    block.planes[1] = Double(_mm_and_si128(chroma, LowBytes()));
}

// Four samples a pixel, put into the planes in memory order, or in the opposite order when
// kReversed is set.
template<bool kReversed>
struct FourBytes {
    static constexpr int kPixels = 16;
    static constexpr int kSampleBytes = 1;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 4}}};

    static Block Turn(const Block& in) {
        // Reversing twice changes nothing, so the same function serves Load and Store. For A, R,
        // G, B in memory it yields planes B, G, R, A.
        return kReversed ? Block{{in.planes[3], in.planes[2], in.planes[1], in.planes[0]}} : in;
    }
    static Block Load(const ConstRow& from) {
        return Turn(Separate({{LoadBytes16(from[0]), LoadBytes16(from[0] + 16),
                               LoadBytes16(from[0] + 32), LoadBytes16(from[0] + 48)}}));
    }
    static void Store(const Block& block, const MutableRow& to) {
        // Turns before interleaving, the mirror image of Load, which separates first.
        const Block packed = Interleave(Turn(block));
        for (int i = 0; i < 4; ++i)
            StoreBytes16(to[0] + 16 * i, packed.planes[i]);
    }
};

// Two pixels in four bytes, sharing one U and one V. kLumaFirst tells Y U Y V from U Y V Y.
template<bool kLumaFirst>
struct Pairs {
    static constexpr int kPixels = 16;
    static constexpr int kSampleBytes = 1;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{2, 4}}};

    static Block Load(const ConstRow& from) {
        const __m128i left = LoadBytes16(from[0]);
        const __m128i right = LoadBytes16(from[0] + 16);
        // Takes the even bytes of 32 into `low` and the odd ones into `high`. One of them is 16
        // luma samples, the other 8 pairs of U and V.
        const __m128i low =
            _mm_packus_epi16(_mm_and_si128(left, LowBytes()), _mm_and_si128(right, LowBytes()));
        const __m128i high = _mm_packus_epi16(_mm_srli_epi16(left, 8), _mm_srli_epi16(right, 8));
        Block block;
        SpreadChroma(kLumaFirst ? high : low, block);
        block.planes[2] = kLumaFirst ? low : high;
        // The format has no alpha, so pixels are read as opaque; Store ignores planes[3].
        block.planes[3] = _mm_set1_epi8(-1);
        return block;
    }
    static void Store(const Block& block, const MutableRow& to) {
        // Each word gets U in the lower byte and V in the upper one, each the mean of two pixels.
        // Interleaved with luma, that is U Y V Y or Y U Y V.
        const __m128i chroma = _mm_or_si128(HalveToWords(block.planes[1]),
                                            _mm_slli_epi16(HalveToWords(block.planes[0]), 8));
        const __m128i luma = block.planes[2];
        const __m128i first = kLumaFirst ? luma : chroma;
        const __m128i second = kLumaFirst ? chroma : luma;
        StoreBytes16(to[0], _mm_unpacklo_epi8(first, second));
        StoreBytes16(to[0] + 16, _mm_unpackhi_epi8(first, second));
    }
};

// Luma in the first plane, U, V pairs in the second. One row of pairs serves two rows of pixels,
// so Store writes luma alone and StoreChroma needs both rows.
struct TwoPlanes {
    static constexpr int kPixels = 16;
    static constexpr int kSampleBytes = 1;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 1}, {2, 2}}};

    static Block Load(const ConstRow& from) {
        Block block;
        // 16 bytes are 8 pairs, enough for the 16 pixels of a block.
        SpreadChroma(LoadBytes16(from[1]), block);
        block.planes[2] = LoadBytes16(from[0]);
        block.planes[3] = _mm_set1_epi8(-1);
        return block;
    }
    static void Store(const Block& block, const MutableRow& to) {
        StoreBytes16(to[0], block.planes[2]);
    }
    static void StoreChroma(const Block& first, const Block& second, const MutableRow& to) {
        const __m128i u = Quarter(first.planes[1], second.planes[1]);
        const __m128i v = Quarter(first.planes[0], second.planes[0]);
        // Quarter gives at most 255 in each word, so V fits into the upper byte without touching
        // U.
        StoreBytes16(to[1], _mm_or_si128(u, _mm_slli_epi16(v, 8)));
    }
};

// As TwoPlanes, but with U in the second row address and V in the third, whichever comes first in
// memory.
struct ThreePlanes {
    static constexpr int kPixels = 16;
    static constexpr int kSampleBytes = 1;
    static constexpr std::array<PlaneGroup, 3> kPlanes{{{1, 1}, {2, 1}, {2, 1}}};

    static Block Load(const ConstRow& from) {
        // Eight samples serve 16 pixels; unpacking a register with itself doubles each one.
        const __m128i u = LoadBytes8(from[1]);
        const __m128i v = LoadBytes8(from[2]);
        return {{_mm_unpacklo_epi8(v, v), _mm_unpacklo_epi8(u, u), LoadBytes16(from[0]),
                 _mm_set1_epi8(-1)}};
    }
    static void Store(const Block& block, const MutableRow& to) {
        StoreBytes16(to[0], block.planes[2]);
    }
    static void StoreChroma(const Block& first, const Block& second, const MutableRow& to) {
        const __m128i u = Quarter(first.planes[1], second.planes[1]);
        const __m128i v = Quarter(first.planes[0], second.planes[0]);
        // Only the lower half is stored, so the second operand of the pack doesn't matter. The
        // words are at most 255, and nothing saturates.
        StoreBytes8(to[1], _mm_packus_epi16(u, u));
        StoreBytes8(to[2], _mm_packus_epi16(v, v));
    }
};

} // namespace

// Answers a table that lasts as long as the program, or null for a layout that isn't of this kind,
// so callers have to test the result.
const IntegerLayout* FindByteLayout(quonmediatypes::SampleLayout layout) {
    using enum quonmediatypes::SampleLayout;
    switch (layout) {
    // Both keep four bytes in plane order, so one table serves them. What the samples mean plays
    // no part here.
    case BGRA8:
    case VUYA8:
        return &IntegerBlocks<FourBytes<false>>::kLayout;
    case ARGB8:
        return &IntegerBlocks<FourBytes<true>>::kLayout;
    case UYVY8:
        return &IntegerBlocks<Pairs<false>>::kLayout;
    case YUYV8:
        return &IntegerBlocks<Pairs<true>>::kLayout;
    case NV12:
        return &IntegerBlocks<TwoPlanes>::kLayout;
    case YV12:
        return &IntegerBlocks<ThreePlanes>::kLayout;
    default:
        return nullptr;
    }
}

} // namespace Plexar
