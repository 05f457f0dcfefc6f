// Layouts in which every pixel has alpha and its own chroma.
#include "Stores/PixelStores.h"
#include "Stores/RowVectors.h"
#include "Syntax/PixelFormats.h"

namespace ProResDecoder {
namespace {

using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

// Of 4, 8 or 16 pixels; the vectors hold a component each.
template<int32_t Pixels>
void WriteBytes(uint8_t* dst, __m128i first, __m128i second, __m128i third, __m128i fourth) {
    // Two rounds of interleaving transpose the components: bytes into pairs, then pairs into
    // pixels of four bytes. The low halves of the inputs hold the first eight pixels.
    const __m128i low01 = _mm_unpacklo_epi8(first, second);
    const __m128i low23 = _mm_unpacklo_epi8(third, fourth);
    Store16Bytes(dst, _mm_unpacklo_epi16(low01, low23));
    // Four pixels fill 16 bytes and end here, so narrow rows write nothing past their own 32 or 16
    // bytes.
    if constexpr (Pixels >= 8)
        Store16Bytes(dst + 16, _mm_unpackhi_epi16(low01, low23));
    if constexpr (Pixels == 16) {
        const __m128i high01 = _mm_unpackhi_epi8(first, second);
        const __m128i high23 = _mm_unpackhi_epi8(third, fourth);
        Store16Bytes(dst + 32, _mm_unpacklo_epi16(high01, high23));
        Store16Bytes(dst + 48, _mm_unpackhi_epi16(high01, high23));
    }
}

// `Black` is what luma of 16 is stored as.
template<uint32_t Format, uint8_t Black>
struct AlphaFirstLayout {
    static constexpr uint32_t kFormat = Format;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        // The subtraction saturates: with Black 0, luma of 235 becomes 219 and luma of 10 becomes
        // 0 instead of wrapping to 250. With Black 16 it subtracts 0 and changes nothing.
        const __m128i luma = _mm_subs_epu8(LumaBytes(row), _mm_set1_epi8(16 - Black));
        WriteBytes<Row::kPixels>(dst, AlphaBytes(row, 255), luma, PixelChromaBytes(row, kCb),
                                 PixelChromaBytes(row, kCr));
    }
};

using LayoutR408 = AlphaFirstLayout<kR408, 0>;
using LayoutY408 = AlphaFirstLayout<kY408, 16>;

// Bytes in the order Cb, Y', Cr, A. The sync codes are kept out of the three colour components;
// the alpha passes without that step, and 235 stands for opaque.
struct LayoutV408 {
    static constexpr uint32_t kFormat = kV408;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        // Its alpha has the range of luma.
        WriteBytes<Row::kPixels>(
            dst, WithoutSyncCodes(PixelChromaBytes(row, kCb)), WithoutSyncCodes(LumaBytes(row)),
            WithoutSyncCodes(PixelChromaBytes(row, kCr)), AlphaBytes(row, 235));
    }
};

// `Output` supplies the 16-byte store, so the same conversion serves more than one way of writing.
// The loads take eight samples a block, hence blocks must be 8 wide.
template<typename Output>
struct LayoutY416 {
    static constexpr uint32_t kFormat = kY416;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        // Chroma is prepared for all sixteen pixels first, since a 4:2:2 row has it in one block.
        // Each half of the row then fills 64 bytes.
        const SixteenWords cb = PixelChroma(row, kCb), cr = PixelChroma(row, kCr);
        WriteEightPixels(dst, Alpha(row, 0), WordCodes(Load16Bytes(row.LeftLuma())), cb.left,
                         cr.left);
        WriteEightPixels(dst + 64, Alpha(row, 8), WordCodes(Load16Bytes(row.RightLuma())), cb.right,
                         cr.right);
    }

private:
    struct SixteenWords {
        __m128i left;
        __m128i right;
    };

    template<typename Row>
    static SixteenWords PixelChroma(const Row& row, ChromaComponent component) {
        // Eight samples: the left eight pixels' own in 4:4:4, but one for each pair of the whole
        // row in 4:2:2.
        const __m128i left = WordCodes(Load16Bytes(row.LeftChroma(component)));
        if constexpr (Row::kIs444) {
            return {left, WordCodes(Load16Bytes(row.RightChroma(component)))};
        } else {
            // Averages the codes as (a + b + 1) >> 1, the rounding of ScalarY416: 32768 and 32776
            // give 32772. It has to follow WordCodes, because the average is unsigned and the
            // samples are signed.
            const __m128i between = _mm_avg_epu16(left, RightNeighbours(left));
            // Even pixels keep their sample and odd ones take the mean, so the first four samples
            // spread over pixels 0 to 7.
            return {_mm_unpacklo_epi16(left, between), _mm_unpackhi_epi16(left, between)};
        }
    }

    template<typename Row>
    static __m128i Alpha(const Row& row, int32_t firstPixel) {
        // The plane has two bytes a pixel here, so pixel 8 starts at byte 16. Without alpha the
        // row's pointer is null and must not be read; all bits set is 65535, opaque.
        if constexpr (Row::kHasAlpha)
            return Load16Bytes(row.Alpha() + firstPixel * 2);
        else
            return _mm_set1_epi16(-1);
    }

    static void WriteEightPixels(uint8_t* dst, __m128i alpha, __m128i luma, __m128i cb,
                                 __m128i cr) {
        // Words pair up as A with Y' and Cb with Cr; joining the pairs as 32-bit units then gives
        // whole pixels of 8 bytes, two to a vector.
        const __m128i low01 = _mm_unpacklo_epi16(alpha, luma), low23 = _mm_unpacklo_epi16(cb, cr);
        const __m128i high01 = _mm_unpackhi_epi16(alpha, luma), high23 = _mm_unpackhi_epi16(cb, cr);
        // The offsets are multiples of 16, so all four stores have the alignment of `dst`.
        Output::Store(dst, _mm_unpacklo_epi32(low01, low23));
        Output::Store(dst + 16, _mm_unpackhi_epi32(low01, low23));
        Output::Store(dst + 32, _mm_unpacklo_epi32(high01, high23));
        Output::Store(dst + 48, _mm_unpackhi_epi32(high01, high23));
    }
};

// These two layouts are listed at full size alone. LayoutY416 goes in as a template, its `Output`
// still open.
constexpr std::array kFullSizeMembers = {
    MakeMember<LayoutV408, kChroma422, true>(),
    MakeMember<LayoutV408, kChroma422, false>(),
    MakeMember<LayoutV408, kChroma444, true>(),
    MakeMember<LayoutV408, kChroma444, false>(),
    MakeStreamingMember<LayoutY416, kChroma422, true>(),
    MakeStreamingMember<LayoutY416, kChroma422, false>(),
    MakeStreamingMember<LayoutY416, kChroma444, true>(),
    MakeStreamingMember<LayoutY416, kChroma444, false>(),
};

// Chroma format and alpha are template arguments, so each layout needs four lists. Blocks too
// small for these vectors are covered by kSmallBlockStores.
constexpr auto kMembers =
    JoinMembers(kFullSizeMembers, MakeMembersBySize<LayoutR408, kChroma422, true>(),
                MakeMembersBySize<LayoutR408, kChroma422, false>(),
                MakeMembersBySize<LayoutR408, kChroma444, true>(),
                MakeMembersBySize<LayoutR408, kChroma444, false>(),
                MakeMembersBySize<LayoutY408, kChroma422, true>(),
                MakeMembersBySize<LayoutY408, kChroma422, false>(),
                MakeMembersBySize<LayoutY408, kChroma444, true>(),
                MakeMembersBySize<LayoutY408, kChroma444, false>());

} // namespace

constinit const std::span<const StoreMember> kYCbCrAStores = kMembers;

} // namespace ProResDecoder
