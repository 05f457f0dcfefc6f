/*
 * Turns compressed blocks of 4 × 4 pixels into 'bgra' with SSE2, without a branch per pixel. Each
 * row function hands its block decoder to DecodeBlockRow, which calls it once for a block. A
 * colour block becomes a palette of four colours in MakePalette, from which ColorRows picks a row
 * at a time; DXT5 alpha is decoded apart and joined by OR, which works because the palette leaves
 * alpha at 0. DecodeRGTC1AlphaBlock instead reads pixels that are already there, so colours must
 * be decoded before it.
 */
#include "Hap/DXT.h"

#include "Hap/BlockVectors.h"

namespace Wendrix::Hap {

namespace {

// How the third and fourth colour of a block come from its two endpoints.
struct ColorMode {
    int16_t ownWeight; // of the nearer endpoint; the other has 1
    // Multiplying by this and keeping the upper 16 bits divides by the sum of the weights: 21846
    // for 3, 32768 for 2.
    uint16_t reciprocal;
    uint32_t fourthColor; // mask
};
constexpr ColorMode kFourColors{2, 65536 / 3 + 1, 0xFFFFFFFF};
constexpr ColorMode kThreeColorsAndBlack{1, 65536 / 2, 0};

// Four 'bgra' colours with alpha 0. Endpoints have 5, 6 and 5 bits; their high bits fill the low
// ones.
__m128i MakePalette(const uint8_t* block, const ColorMode& mode) {
    const __m128i packed = _mm_cvtsi32_si128(LoadLittleEndian<int32_t>(block));
    const __m128i doubled = _mm_unpacklo_epi16(packed, packed);
    const __m128i lanes = _mm_unpacklo_epi32(doubled, doubled);
    // Each product moves one channel to the top of its lane, blue by 11 bits and green by 5, while
    // red is there already; the masks cut off what lies below.
    const __m128i topBits =
        _mm_and_si128(_mm_mullo_epi16(lanes, _mm_setr_epi16(2048, 32, 1, 0, 2048, 32, 1, 0)),
                      _mm_setr_epi16(-2048, -1024, -2048, 0, -2048, -1024, -2048, 0));
    // Repeats the high bits in the low ones: a 5-bit 10 is 20480 here, and 20480 * 264 / 65536
    // gives 82, which is 10 * 8 + 10 / 4.
    const __m128i endpoints =
        _mm_mulhi_epu16(topBits, _mm_setr_epi16(264, 260, 264, 0, 264, 260, 264, 0));

    // Swapping the halves pairs each endpoint with the other. For 255 and 0 with four colours the
    // sums are 510 and 255, so the colours between are 170 and 85.
    const __m128i others = _mm_shuffle_epi32(endpoints, _MM_SHUFFLE(1, 0, 3, 2));
    const __m128i sums =
        _mm_add_epi16(_mm_mullo_epi16(endpoints, _mm_set1_epi16(mode.ownWeight)), others);
    const __m128i between = _mm_mulhi_epu16(sums, _mm_set1_epi16(int16_t(mode.reciprocal)));
    return _mm_and_si128(_mm_packus_epi16(endpoints, between),
                         _mm_setr_epi32(-1, -1, -1, int(mode.fourthColor)));
}

// Picks each pixel's colour by its two bits, a row of the block at a time.
class ColorRows {
public:
    ColorRows(__m128i palette, uint32_t indices) : mIndices(_mm_set1_epi32(int(indices))) {
        const __m128i second = _mm_shuffle_epi32(palette, 0x55);
        const __m128i third = _mm_shuffle_epi32(palette, 0xAA);
        const __m128i fourth = _mm_shuffle_epi32(palette, 0xFF);
        mFirst = _mm_shuffle_epi32(palette, 0x00);
        mLowBit = _mm_xor_si128(mFirst, second);
        mHighBit = _mm_xor_si128(mFirst, third);
        // Index 3 sets both bits, so the low and high changes apply too; this third one cancels
        // them and leaves the fourth colour.
        mBothBits = _mm_xor_si128(_mm_xor_si128(mLowBit, third), fourth);
    }

    template<int kRow>
    __m128i Row() const {
        // Pixel x of row kRow has its index at bit 8 * kRow + 2 * x.
        const __m128i low =
            Test(_mm_setr_epi32(1 << 8 * kRow, 4 << 8 * kRow, 16 << 8 * kRow, 64 << 8 * kRow));
        // Unsigned 128, as the highest bit of the last row, 128 << 24, doesn't fit into an int.
        const __m128i high = Test(
            _mm_setr_epi32(2 << 8 * kRow, 8 << 8 * kRow, 32 << 8 * kRow, int(128u << 8 * kRow)));
        const __m128i one =
            _mm_xor_si128(_mm_and_si128(low, mLowBit), _mm_and_si128(high, mHighBit));
        const __m128i both = _mm_and_si128(_mm_and_si128(low, high), mBothBits);
        return _mm_xor_si128(mFirst, _mm_xor_si128(one, both));
    }

private:
    __m128i Test(__m128i bits) const {
        return _mm_cmpeq_epi32(_mm_and_si128(mIndices, bits), bits);
    }

    __m128i mIndices, mFirst;
    __m128i mLowBit, mHighBit, mBothBits; // what the bits change in the first colour
};

// With equal or rising endpoints the last two indices mean 0 and 255.
__m128i DecodeAlphaValues(const uint8_t* block) {
    if (block[0] > block[1])
        return InterpolateValues<7, 0>(block);
    const uint64_t bits = LoadLittleEndian<uint64_t>(block) >> 16;
    const __m128i indices = _mm_packus_epi16(SpreadThreeBitIndices(uint32_t(bits)),
                                             SpreadThreeBitIndices(uint32_t(bits >> 24)));
    const __m128i isZero = _mm_cmpeq_epi8(indices, _mm_set1_epi8(6));
    const __m128i isFull = _mm_cmpeq_epi8(indices, _mm_set1_epi8(7));
    // Index 6 was interpolated to the second endpoint and index 7 a step further, so both are
    // overwritten. With endpoints 10 and 60, index 2 stays (50 + 50) / 5 = 20.
    return _mm_or_si128(_mm_andnot_si128(isZero, InterpolateValues<5, 0>(block)), isFull);
}

// The values in the highest bytes of the pixels.
struct AlphaRows {
    explicit AlphaRows(__m128i values) {
        const __m128i zero = _mm_setzero_si128();
        const __m128i upper = _mm_unpacklo_epi8(zero, values);
        const __m128i lower = _mm_unpackhi_epi8(zero, values);
        rows[0] = _mm_unpacklo_epi16(zero, upper);
        rows[1] = _mm_unpackhi_epi16(zero, upper);
        rows[2] = _mm_unpacklo_epi16(zero, lower);
        rows[3] = _mm_unpackhi_epi16(zero, lower);
    }
    __m128i rows[4];
};

void DecodeDXT1Block(const uint8_t* block, uint8_t* pixels, ptrdiff_t step) {
    const bool hasFourColors =
        LoadLittleEndian<uint16_t>(block) > LoadLittleEndian<uint16_t>(block + 2);
    const __m128i palette = MakePalette(block, hasFourColors ? kFourColors : kThreeColorsAndBlack);
    const __m128i opaque = _mm_set1_epi32(int(0xFF000000));
    const ColorRows colors(_mm_or_si128(palette, opaque), LoadLittleEndian<uint32_t>(block + 4));
    StoreRow(pixels, colors.Row<0>());
    StoreRow(pixels + step, colors.Row<1>());
    StoreRow(pixels + 2 * step, colors.Row<2>());
    StoreRow(pixels + 3 * step, colors.Row<3>());
}

void DecodeDXT5Block(const uint8_t* block, uint8_t* pixels, ptrdiff_t step) {
    const AlphaRows alpha(DecodeAlphaValues(block));
    // The colour half starts at byte 8 and has four colours whatever the order of its endpoints,
    // unlike DXT1.
    const ColorRows colors(MakePalette(block + 8, kFourColors),
                           LoadLittleEndian<uint32_t>(block + 12));
    StoreRow(pixels, _mm_or_si128(colors.Row<0>(), alpha.rows[0]));
    StoreRow(pixels + step, _mm_or_si128(colors.Row<1>(), alpha.rows[1]));
    StoreRow(pixels + 2 * step, _mm_or_si128(colors.Row<2>(), alpha.rows[2]));
    StoreRow(pixels + 3 * step, _mm_or_si128(colors.Row<3>(), alpha.rows[3]));
}

void DecodeRGTC1AlphaBlock(const uint8_t* block, uint8_t* pixels, ptrdiff_t step) {
    const AlphaRows alpha(DecodeAlphaValues(block));
    for (const __m128i& row : alpha.rows) {
        const __m128i colors = _mm_and_si128(
            _mm_loadu_si128(reinterpret_cast<const __m128i*>(pixels)), _mm_set1_epi32(0x00FFFFFF));
        StoreRow(pixels, _mm_or_si128(colors, row));
        pixels += step;
    }
}

} // namespace

void DecodeDXT1Row(const uint8_t* blocks, const Framework::PixelRows& pixels, int width,
                   int height) {
    DecodeBlockRow<kDXT1BlockBytes, DecodeDXT1Block>(blocks, pixels, width, height);
}

void DecodeDXT5Row(const uint8_t* blocks, const Framework::PixelRows& pixels, int width,
                   int height) {
    DecodeBlockRow<kDXT5BlockBytes, DecodeDXT5Block>(blocks, pixels, width, height);
}

// At the edges DecodeBlockRow copies the pixels into its buffer before decoding, so their colours
// survive there too.
void DecodeRGTC1AlphaRow(const uint8_t* blocks, const Framework::PixelRows& pixels, int width,
                         int height) {
    DecodeBlockRow<kRGTC1BlockBytes, DecodeRGTC1AlphaBlock>(blocks, pixels, width, height);
}

} // namespace Wendrix::Hap
