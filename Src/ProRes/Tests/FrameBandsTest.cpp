/*
 * Holds CutFrame against the real decoder: the bands of a frame, each written as a frame of its
 * own and decoded to its place, must give the same bytes as the frame decoded in one go. MakeFrame
 * encodes a picture for a height and scan, and ExpectTheWholeFrame makes the comparison at four
 * scales. The last test wants no bands at all from frames whose structure contradicts itself.
 */
#include "ProRes/FrameBands.h"

#include <ProResOpt/ProResDecoderInterface.h>
#include <Samples/FFmpegCodec.h>
#include <Samples/MovingPicture.h>

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

using namespace Wendrix::ProRes;
using Bytes = std::vector<uint8_t>;

namespace {

constexpr int kWidth = 366;
// The 16 pixels beyond the width are compared too, so a band that writes into them differently
// from the whole frame fails.
constexpr int kRowBytes = (kWidth + 16) * 4; // ten bits in words, in pairs

enum class Scan : uint8_t { Progressive, TopFieldFirst, BottomFieldFirst };
constexpr Scan kScans[] = {Scan::Progressive, Scan::TopFieldFirst, Scan::BottomFieldFirst};

Bytes MakeFrame(int height, Scan scan) {
    Bytes frame =
        Samples::EncodeFilm(Samples::DrawFilm(1, kWidth, height), "prores_ks", "yuv422p10le",
                            {{"flags", scan == Scan::Progressive ? "0" : "+ildct"}})
            .front();
    // The encoder was told only whether there are fields. Their order goes into bits 2 and 3 here:
    // BottomFieldFirst is 2 and sets 0x08.
    frame[20] = uint8_t((frame[20] & ~0x0C) | int(scan) << 2);
    return frame;
}

// A failed assertion leaves only this function; the caller goes on to its comparison.
void Decode(std::span<const uint8_t> frame, int factor, uint8_t* top) {
    ASSERT_TRUE(ProResDecoderInterface::DecompressFrameFromBits(
        frame.data(), frame.size(), uint32_t(factor), ProResDecoderInterface::ColorCoding::YCbCr,
        10, top, kRowBytes, ProResDecoderInterface::OptimizationTarget::AVX2));
}

void ExpectTheWholeFrame(const Bytes& frame, int height) {
    const std::vector<FrameBand> bands = CutFrame(frame);
    // At least one band for 48 lines. At 8 lines this allows none, but then the parts keep their
    // filling and the comparison fails.
    ASSERT_GE(int(bands.size()), height / 48);
    for (const int factor : {0, 1, 2, 3}) {
        SCOPED_TRACE(factor);
        // Both start with the same filling, so a row that neither decoding writes counts as equal.
        Bytes whole(size_t(kRowBytes * height), 0xCD), parts = whole;
        Decode(frame, factor, whole.data());
        for (const FrameBand& band : bands) {
            Bytes own(band.FrameBytes());
            band.WriteFrame(own.data());
            Decode(own, factor, parts.data() + kRowBytes * (band.top >> factor));
        }
        EXPECT_TRUE(parts == whole);
    }
}

} // namespace

TEST(FrameBands, TogetherShowTheWholeFrame) {
    for (const Scan scan : kScans)
        for (const int height : {8, 197, 198, 200, 239}) { // up to a row less than whole bands
            SCOPED_TRACE(testing::Message() << height << " lines, scan " << int(scan));
            ExpectTheWholeFrame(MakeFrame(height, scan), height);
        }
}

TEST(FrameBands, KeepDamageWhereItIs) {
    for (const Scan scan : kScans) {
        SCOPED_TRACE(int(scan));
        constexpr int kHeight = 198;
        Bytes frame = MakeFrame(kHeight, scan);
        // The damage must spoil the same pixels in both decodings and must not keep the frame from
        // being cut.
        std::fill_n(frame.begin() + ptrdiff_t(frame.size() / 4), 300, uint8_t{0}); // slices' bytes
        ExpectTheWholeFrame(frame, kHeight);
    }
}

TEST(FrameBands, AFrameWithoutOrderStaysWhole) {
    const Bytes frame = MakeFrame(198, Scan::TopFieldFirst);
    // The header follows the eight bytes of size and identifier and starts with its own length,
    // high byte first.
    const size_t headerBytes = size_t(frame[8] << 8 | frame[9]), picture = 8 + headerBytes;
    // Each case changes one byte of a frame that is otherwise good.
    const struct {
        const char* name;
        size_t position;
        uint8_t value;
    } cases[] = {
        {"header larger than the frame", 8, 0xFF},
        {"a third kind of fields", 20, uint8_t(frame[20] | 0x0C)},
        {"picture larger than the frame", picture + 1, 1},
        {"short picture header", picture, 7 << 3},
        {"slices of 16 macroblocks", picture + 7, 4 << 4},
        {"slices larger than the picture", picture + 8, 0xFF},
        {"more lines than slices", 18, 0x40},
    };
    for (const auto& c : cases) {
        Bytes damaged = frame;
        damaged[c.position] = c.value;
        EXPECT_TRUE(CutFrame(damaged).empty()) << c.name;
    }
    // One line more than whole macroblocks: the encoder lists as many slices for both fields.
    EXPECT_TRUE(CutFrame(MakeFrame(193, Scan::TopFieldFirst)).empty());
    for (size_t size = 28; size < frame.size(); size += 97) // short of the second field, at least
        EXPECT_TRUE(CutFrame(std::span(frame).first(size)).empty()) << size;
}
