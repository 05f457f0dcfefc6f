/*
 * Maps a request for coding, depth and chroma format to one row of a constant table. The row tells
 * the decoder which layout to ask of the engine, how to finish its words, whether the engine can
 * make smaller sizes itself, and which bytes are black.
 */
#include "OutputLayouts.h"

#include <algorithm>
#include <cstddef>
#include <iterator>

#include <emmintrin.h>

namespace ProResOpt {
namespace {

using enum ProResDecoderInterface::ColorCoding;
using FFmpegBridge::ChromaSampling;
using FFmpegBridge::PictureFormat;
using FFmpegBridge::SampleOrder;
using ProResDecoder::PostProcessRequest;

constexpr uint32_t k422 = 2, k444 = 3, kAny = 0; // as the frame header has them

// The first character lands in the highest byte: "2vuy" becomes 0x32767579. The array type admits
// four characters and the terminator, no other length.
constexpr uint32_t Code(const char (&text)[5]) {
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 |
           uint32_t(uint8_t(text[2])) << 8 | uint32_t(uint8_t(text[3]));
}
constexpr uint32_t kARGB8 = 32; // has no characters

// From big-endian words with white at 65535 to white at 32768. Rows are whole pixels of four words.
void ScaleTo15Bits(const PostProcessRequest& request) {
    // Swaps the bytes of each word, then averages it with zero, which is (v + 1) >> 1 without
    // overflow. So 65535 becomes 32768, where a plain shift would give 32767, and 0 stays 0.
    const auto scale = [](__m128i words) {
        const __m128i native = _mm_or_si128(_mm_slli_epi16(words, 8), _mm_srli_epi16(words, 8));
        return _mm_avg_epu16(native, _mm_setzero_si128());
    };
    for (int32_t y = 0; y < request.rows; ++y) {
        uint8_t* word = request.target + ptrdiff_t(y) * request.targetStride;
        int32_t pixel = 0;
        for (; pixel + 2 <= request.width; pixel += 2, word += 16) {
            auto* const eight = reinterpret_cast<__m128i*>(word);
            _mm_storeu_si128(eight, scale(_mm_loadu_si128(eight)));
        }
        // An odd width leaves one pixel of 8 bytes. Only the lower half of the register is loaded
        // and stored, so nothing behind the row is touched.
        if (pixel < request.width) {
            auto* const four = reinterpret_cast<__m128i*>(word);
            _mm_storel_epi64(four, scale(_mm_loadl_epi64(four)));
        }
    }
}

constexpr PictureFormat PairsOf(uint8_t bits) {
    return {SampleOrder::UYVY, ChromaSampling::Half422, bits};
}
constexpr PictureFormat AlphaFirst(SampleOrder order, uint8_t bits) {
    return {order, ChromaSampling::Full444, bits, order == SampleOrder::ARGB, true};
}

// Words of Y'CbCr are little-endian.
constexpr std::array<uint8_t, 8> kBlackPair{0x80, 0x10, 0x80, 0x10};
// Chroma 0x8000 and luma 0x1000: the 8-bit levels 128 and 16, moved up by eight bits.
constexpr std::array<uint8_t, 8> kBlackWordPair{0, 0x80, 0, 0x10, 0, 0x80, 0, 0x10};
// Chroma 0x0200 = 512 and luma 0x0040 = 64, at the low end of the words.
constexpr std::array<uint8_t, 8> kBlackTenBitPair{0, 2, 0x40, 0, 0, 2, 0x40, 0};
constexpr std::array<uint8_t, 8> kBlackAYCbCr{0xFF, 0x10, 0x80, 0x80};
constexpr std::array<uint8_t, 8> kBlackWordAYCbCr{0xFF, 0xFF, 0, 0x10, 0, 0x80, 0, 0x80};
constexpr std::array<uint8_t, 8> kBlackARGB{0xFF};
// Opaque alpha, and zero for the colors. ScaleTo15Bits later makes 32768 of the 65535.
constexpr std::array<uint8_t, 8> kBlackWordARGB{0xFF, 0xFF};

// The 10-bit row has a 16-bit format because its samples fill whole words, and averaging needs
// only their places. Rows with kAny serve 4:2:2 and 4:4:4 frames alike.
constexpr OutputLayout kLayouts[] = {
    {YCbCr, 8, k422, Code("2vuy"), nullptr, true, PairsOf(8), kBlackPair, 4},
    {YCbCr, 8, k444, Code("y408"), nullptr, true, AlphaFirst(SampleOrder::AYUV, 8), kBlackAYCbCr,
     4},
    {YCbCr, 10, kAny, Code("w210"), nullptr, false, PairsOf(16), kBlackTenBitPair, 8},
    {YCbCr, 16, k422, Code("v216"), nullptr, false, PairsOf(16), kBlackWordPair, 8},
    {YCbCr, 16, k444, Code("y416"), nullptr, false, AlphaFirst(SampleOrder::AYUV, 16),
     kBlackWordAYCbCr, 8},
    {RGB, 8, kAny, kARGB8, nullptr, false, AlphaFirst(SampleOrder::ARGB, 8), kBlackARGB, 4},
    {RGB, 15, kAny, Code("b64a"), ScaleTo15Bits, false, AlphaFirst(SampleOrder::ARGB, 16),
     kBlackWordARGB, 8},
};

} // namespace

const OutputLayout* FindOutputLayout(ProResDecoderInterface::ColorCoding coding, uint32_t bitDepth,
                                     uint32_t chromaFormat) {
    // The result points into the constant table, so it stays valid and nobody has to free it.
    const auto* const layout = std::ranges::find_if(kLayouts, [=](const OutputLayout& candidate) {
        return candidate.coding == coding && candidate.bitDepth == bitDepth &&
               (candidate.chromaFormat == kAny || candidate.chromaFormat == chromaFormat);
    });
    return layout == std::end(kLayouts) ? nullptr : layout;
}

} // namespace ProResOpt
