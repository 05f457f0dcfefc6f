/*
 * Converts pictures row by row between packed sample layouts: reversed byte order, 15- and 16-bit
 * scales, 4:2:2 to 4:4:4, v210 and floats. Changes that leave the size of a pixel alone share
 * ChangeBytes, which takes the change as a function of 16 bytes. Conversions to floats and v210
 * run through the row functions that GetProResRows picks, with ConvertRows taking the columns that
 * don't fill a v210 group. Pointers, row bytes and size are checked before memory is touched, and
 * a bad one gives kPlexar_Failed.
 */
#include "BlockRows.h"
#include "EngineConversion.h"
#include "Plexar/Convert.h"
#include "ProResRows.h"

using namespace Plexar;
using namespace quonmediatypes;

namespace {

// `channels` says where each word's channel stands in the levels of `format`.
WordLevels GetWordLevels(const PixelFormat& format, const std::array<size_t, 4>& channels) {
    // GetLevels tells how a value is stored, as v * scale + bias, so this solves for v: word /
    // scale - bias / scale. With a scale of 56064 and a bias of 4096, word 4096 becomes 0 and word
    // 60160 becomes 1.
    const Levels levels = GetLevels(format);
    WordLevels result{};
    for (size_t i = 0; i < 4; ++i) {
        result.scale[i] = 1 / levels.scale[channels[i]];
        result.bias[i] = -levels.bias[channels[i]] / levels.scale[channels[i]];
    }
    return result;
}

bool AreRows(const void* from, int32_t fromRowBytes, const void* to, int32_t toRowBytes,
             int32_t width, int32_t height) {
    // Row bytes are compared with 0 alone, since a negative step is valid for rows that run
    // upwards in memory.
    return from && fromRowBytes != 0 && to && toRowBytes != 0 && width > 0 && height > 0;
}

// Applies `change` to 16 bytes of each row at a time. Both pictures may be the same.
template<typename Change>
int32_t ChangeBytes(const void* from, int32_t fromRowBytes, void* to, int32_t toRowBytes,
                    int64_t bytesPerRow, int32_t height, const Change& change) {
    if (!from || !to || fromRowBytes == 0 || toRowBytes == 0 || bytesPerRow < 1 || height < 1)
        return kPlexar_Failed;
    for (ptrdiff_t y = 0; y < height; ++y) {
        const uint8_t* source = static_cast<const uint8_t*>(from) + y * fromRowBytes;
        uint8_t* target = static_cast<uint8_t*>(to) + y * toRowBytes;
        int64_t x = 0;
        // A block is loaded before it is stored at the same offset, so a picture can be changed in
        // place if both row steps are equal.
        for (; x + 16 <= bytesPerRow; x += 16)
            StoreBytes16(target + x, change(LoadBytes16(source + x)));
        // The tail goes through a zeroed buffer, so that neither load nor store passes the end of
        // the row. A row of 20 bytes takes one full step, then copies 4 bytes in and 4 out; what
        // `change` makes of the 12 zeros is dropped.
        if (x < bytesPerRow) {
            uint8_t last[16] = {};
            std::memcpy(last, source + x, size_t(bytesPerRow - x));
            StoreBytes16(last, change(LoadBytes16(last)));
            std::memcpy(target + x, last, size_t(bytesPerRow - x));
        }
    }
    return kPlexar_Success;
}

// Two pairs, in the lower half, become four pixels.
__m128i SpreadPairs(__m128i pairs) {
    const __m128i lowBytes = _mm_set1_epi16(255);
    // A word holds chroma in its low byte and luma in its high byte. The bytes 10 20 30 40 (U Y V
    // Y) end as 30 10 20 255 and 30 10 40 255: both pixels of a pair get the same V and U.
    const __m128i luma = _mm_or_si128(_mm_srli_epi16(pairs, 8), _mm_set1_epi16(-256)); // and alpha
    const __m128i chroma = _mm_and_si128(pairs, lowBytes);                             // U, V
    const __m128i turned = _mm_shufflelo_epi16(chroma, _MM_SHUFFLE(2, 3, 0, 1));       // V, U
    const __m128i both = _mm_or_si128(turned, _mm_slli_epi16(chroma, 8)); // V with U, U with V
    return _mm_unpacklo_epi16(_mm_shufflelo_epi16(both, _MM_SHUFFLE(2, 2, 0, 0)), luma);
}

// Six 4:2:2 pixels have 12 samples, which fill 24 bytes as 16-bit words and 16 bytes as v210.
constexpr int kGroupPixels = 6; // of v210
constexpr int kTenBitGroupBytes = 24, kV210GroupBytes = 16;

} // namespace

int32_t ReverseSamplesIn4444Pixel8u(const void* from, int32_t fromRowBytes, void* to,
                                    int32_t toRowBytes, int32_t width, int32_t height) {
    // Bytes 0 1 2 3 become 1 0 3 2 by the swap within words, then 3 2 1 0 by the swap of the
    // words. The width is widened first, so that the product can't overflow.
    return ChangeBytes(
        from, fromRowBytes, to, toRowBytes, int64_t(width) * 4, height, [](__m128i pixels) {
            const __m128i pairs =
                _mm_or_si128(_mm_slli_epi16(pixels, 8), _mm_srli_epi16(pixels, 8));
            return _mm_or_si128(_mm_slli_epi32(pairs, 16), _mm_srli_epi32(pairs, 16));
        });
}

// Half of a word, rounded up, is exactly its share of 32768.
int32_t Plexar_Scale16uBufferTo15uSIMD(const void* from, int32_t fromRowBytes, void* to,
                                       int32_t toRowBytes, int32_t width, int32_t height, bool) {
    // The average with zero is (word + 1) >> 1, and the instruction keeps the carry: 65535 becomes
    // 32768 instead of wrapping to 0. The last parameter has no effect.
    return ChangeBytes(from, fromRowBytes, to, toRowBytes, int64_t(width) * 8, height,
                       [](__m128i words) { return _mm_avg_epu16(words, _mm_setzero_si128()); });
}

// Twice the word, less one above the middle.
int32_t Plexar_Convert_15u_To_16u_InPlace(void* pixels, int32_t rowBytes, int32_t width,
                                          int32_t height) {
    const __m128i white = _mm_set1_epi16(int16_t(-32768));
    const __m128i middle = _mm_set1_epi16(16384);
    const __m128i one = _mm_set1_epi16(1);
    return ChangeBytes(
        pixels, rowBytes, pixels, rowBytes, int64_t(width) * 8, height, [&](__m128i words) {
            // SSE2 has no unsigned minimum for words, so the excess over 32768 is taken off: 40000
            // loses 7232.
            const __m128i bounded = _mm_sub_epi16(words, _mm_subs_epu16(words, white));
            // The saturated difference is 0 exactly for words up to 16384, which stands in for the
            // unsigned comparison that SSE2 lacks.
            const __m128i lower =
                _mm_cmpeq_epi16(_mm_subs_epu16(bounded, middle), _mm_setzero_si128());
            // White relies on wrapping: 32768 doubled is 0 in 16 bits, and one less is 65535. At
            // the middle, 16384 gives 32768 and 16385 gives 32769, so no code is used twice.
            const __m128i twice = _mm_slli_epi16(bounded, 1);
            return _mm_sub_epi16(twice, _mm_andnot_si128(lower, one));
        });
}

int32_t Plexar_Convert_UYVY_422_8u_To_VUYA_4444_8u(const void* from, int32_t fromRowBytes, void* to,
                                                   int32_t toRowBytes, int32_t width,
                                                   int32_t height) {
    if (!AreRows(from, fromRowBytes, to, toRowBytes, width, height))
        return kPlexar_Failed;
    constexpr int kStepPixels = 4;
    const ptrdiff_t steps = width / kStepPixels;
    const int rest = width % kStepPixels;
    for (ptrdiff_t y = 0; y < height; ++y) {
        const uint8_t* const source = static_cast<const uint8_t*>(from) + y * fromRowBytes;
        uint8_t* const target = static_cast<uint8_t*>(to) + y * toRowBytes;
        for (ptrdiff_t x = 0; x < steps; ++x)
            StoreBytes16(target + x * 16, SpreadPairs(LoadBytes8(source + x * 8)));
        uint8_t last[16] = {};
        // An odd width still reads its last pair whole, but writes just the pixels asked for.
        // Width 7 leaves a rest of 3: 8 bytes are read and 12 written. With no rest both copies
        // are empty.
        std::memcpy(last, source + steps * 8, size_t((rest + 1) / 2 * 4));
        StoreBytes16(last, SpreadPairs(LoadBytes8(last)));
        std::memcpy(target + steps * 16, last, size_t(rest * 4));
    }
    return kPlexar_Success;
}

int32_t Plexar_ConvertUYVY_422_10uToV210_422_10u(const void* from, int32_t fromRowBytes, void* to,
                                                 int32_t toRowBytes, int32_t width,
                                                 int32_t height) {
    if (!AreRows(from, fromRowBytes, to, toRowBytes, width, height))
        return kPlexar_Failed;
    // Width 1280 makes 213 groups and a rest of 2 pixels. A width below 6 makes no groups, and the
    // rest does it all.
    const int groups = width / kGroupPixels, rest = width % kGroupPixels;
    const auto* const source = static_cast<const uint8_t*>(from);
    auto* const target = static_cast<uint8_t*>(to);
    for (ptrdiff_t y = 0; y < height; ++y)
        GetProResRows().toV210(source + y * fromRowBytes, groups, target + y * toRowBytes);
    if (rest == 0)
        return kPlexar_Success;
    // The columns left over are converted as a narrow picture of full height, starting behind the
    // last whole group. Raw levels on both sides keep the sample codes as they are instead of
    // scaling them.
    return ConvertRows(source + ptrdiff_t(groups) * kTenBitGroupBytes, fromRowBytes,
                       {EngineRows::kUYVY16, RawLevels(1023)},
                       target + ptrdiff_t(groups) * kV210GroupBytes, toRowBytes,
                       RawHostFormat(kPixelFormat_v210, 1023), rest, height, false);
}

int32_t Plexar_Convert_UYVY_422_16u_To_UYVY_422_32f(const void* from, int32_t fromRowBytes,
                                                    void* to, int32_t toRowBytes, int32_t width,
                                                    int32_t height) {
    if (!AreRows(from, fromRowBytes, to, toRowBytes, width, height))
        return kPlexar_Failed;
    // The words lie as U Y V Y while levels are ordered V U Y A, hence 1, 2, 0 and 2 again for the
    // second luma.
    const WordLevels levels = GetWordLevels(kPixelFormat_sv22, {1, 2, 0, 2});
    const auto toFloats = GetProResRows().toFloats;
    const ptrdiff_t pairs = width / 2;
    for (ptrdiff_t y = 0; y < height; ++y) {
        const uint8_t* const source = static_cast<const uint8_t*>(from) + y * fromRowBytes;
        uint8_t* const target = static_cast<uint8_t*>(to) + y * toRowBytes;
        toFloats(source, pairs, levels, target);
        // Three words are read, as the row may end there, but a whole pair of 16 bytes is written.
        // The target row therefore needs room for an even number of pixels: 48 bytes for width 5.
        if (width % 2 != 0) { // the last pixel stands in for the one that its pair lacks
            uint16_t last[4];
            std::memcpy(last, source + pairs * 8, 3 * sizeof(uint16_t));
            last[3] = last[1];
            toFloats(reinterpret_cast<const uint8_t*>(last), 1, levels, target + pairs * 16);
        }
    }
    return kPlexar_Success;
}

int32_t Plexar_Convert_AYUV_4444_16u_To_VUYA_4444_32f(const void* from, int32_t fromRowBytes,
                                                      void* to, int32_t toRowBytes, int32_t width,
                                                      int32_t height, bool alpha) {
    if (!AreRows(from, fromRowBytes, to, toRowBytes, width, height))
        return kPlexar_Failed;
    // The channels are numbered in target order, because the row functions turn the words round
    // before they apply bits and levels.
    WordLevels levels = GetWordLevels(kPixelFormat_y417, {0, 1, 2, 3});
    levels.isReversed = true;
    // Without alpha, setting all bits makes the fourth word 65535 whatever the source holds; with
    // alpha, or-ing 0 leaves it alone.
    levels.setBits[3] = alpha ? 0 : 0xFFFF;
    for (ptrdiff_t y = 0; y < height; ++y)
        GetProResRows().toFloats(static_cast<const uint8_t*>(from) + y * fromRowBytes, width,
                                 levels, static_cast<uint8_t*>(to) + y * toRowBytes);
    return kPlexar_Success;
}
