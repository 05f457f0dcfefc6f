// Layouts in which two pixels share their chroma: Cb, the left Y', Cr, the right Y'. Of a 4:4:4
// picture they keep the chroma of the left pixel.
#include "Stores/PixelStores.h"
#include "Stores/RowVectors.h"
#include "Syntax/PixelFormats.h"

namespace ProResDecoder {
namespace {

using namespace ProResPixelFormat;
using ProResCodec::kChroma422;
using ProResCodec::kChroma444;

struct Layout2vuy {
    static constexpr uint32_t kFormat = k2vuy;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        const __m128i luma = WithoutSyncCodes(LumaBytes(row));
        const __m128i chroma = WithoutSyncCodes(
            _mm_unpacklo_epi8(PairChromaBytes(row, kCb), PairChromaBytes(row, kCr)));
        // `chroma` holds Cb and Cr in turn, so pairing it with luma gives Cb, Y', Cr, Y'.
        const __m128i first = _mm_unpacklo_epi8(chroma, luma);
        // Writes two bytes for each pixel and nothing past them: 8 for four pixels, 16 for eight,
        // 32 for sixteen. A full vector for four pixels would run over the 8 bytes to their right.
        if constexpr (Row::kPixels == 4)
            Store8Bytes(dst, first);
        else
            Store16Bytes(dst, first);
        if constexpr (Row::kPixels == 16)
            Store16Bytes(dst + 16, _mm_unpackhi_epi8(chroma, luma));
    }
};

// Gives eight samples, one for each pair of the sixteen pixels. With 4:4:4, the even words of both
// halves are the left pixels' chroma; with 4:2:2, the samples come one to a pair already.
template<typename Row>
__m128i PairChroma(const Row& row, ChromaComponent component) {
    const __m128i left = Load16Bytes(row.LeftChroma(component));
    if constexpr (Row::kIs444)
        return EvenWords(left, Load16Bytes(row.RightChroma(component)));
    else
        return left;
}

// Writes sixteen pixels as 16-bit words, 64 bytes a row. `Codes` turns samples into the format's
// code values. Write() has no narrower form, so these layouts belong in full-size members only.
template<uint32_t Format, __m128i (*Codes)(__m128i samples), typename Output>
struct WordLayout {
    static constexpr uint32_t kFormat = Format;

    template<typename Row>
    static void Write(uint8_t* dst, const Row& row) {
        const __m128i cb = Codes(PairChroma(row, kCb)), cr = Codes(PairChroma(row, kCr));
        WriteEightPixels(dst, _mm_unpacklo_epi16(cb, cr), Codes(Load16Bytes(row.LeftLuma())));
        WriteEightPixels(dst + 32, _mm_unpackhi_epi16(cb, cr), Codes(Load16Bytes(row.RightLuma())));
    }

private:
    static void WriteEightPixels(uint8_t* dst, __m128i chroma, __m128i luma) {
        Output::Store(dst, _mm_unpacklo_epi16(chroma, luma));
        Output::Store(dst + 16, _mm_unpackhi_epi16(chroma, luma));
    }
};

// 10-bit samples at the top of their words, without the codes that synchronise SDI.
inline __m128i TenBitCodes(__m128i samples) {
    return _mm_add_epi16(_mm_slli_epi16(Clamp(samples, -508, 507), 6), _mm_set1_epi16(INT16_MIN));
}

// The same at the low end.
inline __m128i LowTenBitCodes(__m128i samples) {
    return _mm_add_epi16(Clamp(samples, -508, 507), _mm_set1_epi16(512));
}

// With `Output` left open, a layout can go to MakeStreamingMember, which fills in both kinds;
// LayoutW216 has its output fixed and goes to MakeMember.
template<typename Output>
using LayoutV216 = WordLayout<kV216, WordCodes, Output>;
using LayoutW216 = WordLayout<kW216, TenBitCodes, OrdinaryOutput>;
template<typename Output>
using LayoutW210 = WordLayout<kW210, LowTenBitCodes, Output>;

constexpr std::array kFullSizeMembers = {
    MakeStreamingMember<LayoutV216, kChroma422, false>(),
    MakeStreamingMember<LayoutV216, kChroma444, false>(),
    MakeMember<LayoutW216, kChroma422, false>(),
    MakeMember<LayoutW216, kChroma444, false>(),
    MakeStreamingMember<LayoutW210, kChroma422, false>(),
    MakeStreamingMember<LayoutW210, kChroma444, false>(),
};

// Six full-size entries and seven sizes for each of two chroma formats make 20. The length follows
// from the lists, so a new entry needs no count changed.
constexpr auto kMembers =
    JoinMembers(kFullSizeMembers, MakeMembersBySize<Layout2vuy, kChroma422, false>(),
                MakeMembersBySize<Layout2vuy, kChroma444, false>());

} // namespace

constinit const std::span<const StoreMember> kPacked422Stores = kMembers;

} // namespace ProResDecoder
