/*
 * Tests how macroblocks are read from source pixels into blocks, above all where a picture ends
 * inside a macroblock. Extended writes such a macroblock out in full by the rules for repeating
 * edges, and fetching the partial one must give the same blocks as fetching the full one. Other
 * tests check which combinations of pixel and chroma format have a fetch, and follow a single
 * pixel with known color through PrepareRows and the fetch.
 */
#include "Sources/SourceFetch.h"

#include "GuardedPicture.h"
#include "Sources/RowPreparation.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

using namespace ProResEncoder;
using namespace ProResPixelFormat;

namespace {

struct Member {
    uint32_t format;
    uint32_t chromaFormat;
};

// These are the only pairs that SelectSourceFetch may accept. kV210 is not among them because
// PrepareRows turns it into kV216 first.
constexpr Member kMembers[] = {
    {k2vuy, 2}, {kYuvs, 2},  {kV216, 2},  {kV408, 2}, {kV408, 3}, {kY408, 2},
    {kY408, 3}, {kR408, 2},  {kR408, 3},  {kY416, 2}, {kY416, 3}, {kR4fl, 2},
    {kR4fl, 3}, {kArgb8, 2}, {kArgb8, 3}, {kB64a, 2}, {kB64a, 3}, {kB64v, 2},
    {kB64v, 3}, {kR10k, 3},  {kR210, 3},  {kN302, 3},
};

std::vector<int16_t> Fetch(const ProResSourceFetch& fetch, const uint8_t* src, int32_t rowBytes,
                           int32_t rows, int32_t columns) {
    // There is room for the 12 blocks of 4:4:4; 4:2:2 uses the first 8.
    std::vector<int16_t> blocks(12 * 64);
    FetchMacroblock(fetch, src, rowBytes, rows, columns, blocks.data());
    return blocks;
}

// The macroblock written out in full, byte by byte.
std::vector<uint8_t> Extended(GuardedPicture& picture, const ProResSourceFetch& fetch, int32_t rows,
                              int32_t columns) {
    const int32_t pixelBytes = int32_t(fetch.bytesPerPixel);
    std::vector<uint8_t> result;
    for (int32_t y = 0; y < 16; ++y) {
        // Rows below the picture repeat its last row.
        const uint8_t* row = picture.Row(std::min(y, rows - 1));
        for (int32_t i = 0; i < 16 * pixelBytes; ++i) {
            if (!Is422(fetch.pixelFormat)) {
                const int32_t column = std::min(i / pixelBytes, columns - 1);
                result.push_back(row[column * pixelBytes + i % pixelBytes]);
                continue;
            }
            // Pairs repeat whole; in a half pair both pixels have the luma of the first one.
            const int32_t pairBytes = 2 * pixelBytes;
            const int32_t lastPair = (columns - 1) / 2;
            const int32_t pair = std::min(i / pairBytes, lastPair);
            int32_t byte = i % pairBytes;
            // A pair has four samples of half a pixel's bytes each. The second luma is sample 2 in
            // kYuvs and sample 3 in the other layouts.
            const int32_t sample = byte / (pixelBytes / 2);
            const bool isSecondLuma = sample == (fetch.pixelFormat == kYuvs ? 2 : 3);
            if (isSecondLuma && pair == lastPair && columns % 2 != 0)
                byte -= pixelBytes;
            result.push_back(row[pair * pairBytes + byte]);
        }
    }
    return result;
}

} // namespace

TEST(SourceFetch, SelectsOnlyWhatExists) {
    const uint32_t formats[] = {k2vuy,  kYuvs, kV210, kV216, kR408, kV408, kY408, kY416, kR4fl,
                                kArgb8, kBGRA, kB64a, kB64v, kR10k, kR210, kL302, kN302, 0};
    for (const uint32_t format : formats)
        for (uint32_t chromaFormat = 0; chromaFormat < 5; ++chromaFormat) {
            const bool exists =
                std::any_of(std::begin(kMembers), std::end(kMembers), [&](const Member& member) {
                    return member.format == format && member.chromaFormat == chromaFormat;
                });
            // A combination without a fetch gives a result that converts to false.
            EXPECT_EQ(bool(SelectSourceFetch(format, chromaFormat, 1)), exists)
                << std::hex << format << ' ' << chromaFormat;
        }
}

TEST(SourceFetch, RepeatsTheEdges) {
    std::mt19937 random(8);
    for (const Member& member : kMembers) {
        const ProResSourceFetch fetch = SelectSourceFetch(member.format, member.chromaFormat, 9);
        const int32_t pixelBytes = int32_t(fetch.bytesPerPixel);
        for (const int32_t rows : {1, 4, 15, 16})
            for (int32_t columns = 1; columns <= 16; ++columns) {
                SCOPED_TRACE(testing::Message()
                             << std::hex << member.format << std::dec
                             << " 4:" << member.chromaFormat << ' ' << columns << " x " << rows);
                // An odd width still stores its last pair whole: 5 columns take 6 pixels.
                const int32_t stored = Is422(member.format) ? (columns + 1) / 2 * 2 : columns;
                const int32_t used = stored * pixelBytes;
                // Widths that are multiples of 3 have their rows in reverse order, at an odd
                // distance, which covers negative and unaligned strides. The guarded end changes
                // with each width.
                GuardedPicture picture(size_t(used), rows, columns % 3 ? used : -used - 1,
                                       columns % 2 ? GuardedEnd::Last : GuardedEnd::First);
                picture.FillRandomly(random);
                picture.MakeReadOnly();
                const std::vector<uint8_t> whole = Extended(picture, fetch, rows, columns);
                // The second fetch has 16 rows and 16 columns, so it needs no repetition and can
                // serve as the expected result.
                ASSERT_EQ(Fetch(fetch, picture.Row(0), picture.RowBytes(), rows, columns),
                          Fetch(fetch, whole.data(), 16 * pixelBytes, 16, 16));
            }
    }
}

// The last pair of an odd width has a Cr of its own, which is not its Cb.
TEST(SourceFetch, OddWidthsKeepTheirLastColor) {
    constexpr uint8_t luma = 81, cb = 90, cr = 240; // red
    // The 8-bit values become 10-bit ones by two more bits, on top of the v210 positions 0, 10 and
    // 20.
    const auto v210Word = [](uint32_t a, uint32_t b, uint32_t c) {
        return a << 2 | b << 12 | c << 22;
    };
    const uint32_t v210[4] = {v210Word(cb, luma, cr), v210Word(0, 0, 0), 0, 0};
    // The second luma is 0 in each layout, so using it by mistake would change the luma blocks.
    const uint8_t v216[8] = {0, cb, 0, luma, 0, cr, 0, 0};
    const uint8_t yuvs[4] = {luma, cb, 0, cr};
    const uint8_t uyvy[4] = {cb, luma, cr, 0};
    const ProResSourceFrame frames[] = {
        {reinterpret_cast<const uint8_t*>(v210), 16, kV210, 1, 1},
        {v216, 8, kV216, 1, 1},
        {yuvs, 4, kYuvs, 1, 1},
        {uyvy, 4, k2vuy, 1, 1},
    };
    for (const ProResSourceFrame& frame : frames) {
        AlignedBuffer<uint8_t> strip;
        const ProResSourceFrame rows = PrepareRows(frame, ProResCodec::kChroma422, 1, strip);
        // The fetch has to be chosen for the prepared format, not for that of the frame.
        const ProResSourceFetch fetch = SelectSourceFetch(
            PreparedPixelFormat(frame.pixelFormat, ProResCodec::kChroma422), 2, 1);
        const std::vector<int16_t> blocks = Fetch(fetch, rows.pixels, rows.rowBytes, 1, 1);
        // Samples are centred on 0 with 16 steps for one 8-bit step: luma is -752, Cb -608 and Cr
        // 1792. The four luma blocks come first, then Cb and Cr in turn.
        const int16_t expected[8] = {(luma - 128) * 16, (luma - 128) * 16, (luma - 128) * 16,
                                     (luma - 128) * 16, (cb - 128) * 16,   (cr - 128) * 16,
                                     (cb - 128) * 16,   (cr - 128) * 16};
        for (size_t i = 0; i < 8 * 64; ++i)
            ASSERT_EQ(blocks[i], expected[i / 64]) << std::hex << frame.pixelFormat;
    }
}
