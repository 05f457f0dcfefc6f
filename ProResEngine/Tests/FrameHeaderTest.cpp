/*
 * Checks how ParseFrameHeader reads a header that is split over buffers, cut short, without one or
 * both matrices, of a later version or in the short layout. MakeHeader uses the encoder's
 * WriteFrameHeader, so writer and parser are held against each other, and the tests then cut or
 * patch its bytes. Parse returns the header's size, or 0 for a refused header. Fields and Matrix
 * turn the result into vectors that compare and print as a whole. The last test goes further and
 * compares decoded pictures with those of DecodeFrame.
 */
#include "Syntax/FrameHeader.h"

#include "DecodedFrame.h"
#include "ProResEngine/ProResDecoder.h"
#include "SourcePicture.h"
#include "Syntax/PixelFormats.h"
#include "TestDecoder.h"
#include "TestEncoder.h"

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>
#include <numeric>
#include <vector>

using namespace ProResCodec;
using namespace ProResDecoder;
using Bytes = std::vector<uint8_t>;

namespace {

// 20 bytes of fields and two matrices of 64 make 148.
constexpr uint32_t kWholeHeader = kMatricesOffset + 2 * 64;

// In two pieces, with an empty one between them.
uint32_t Parse(const Bytes& header, FrameHeaderInfo& info, size_t firstPiece = 0) {
    // The chain is built from its end, because each chunk points to the one after it.
    const BufferChunk last = {header.data() + firstPiece, header.size() - firstPiece, nullptr};
    const BufferChunk empty = {nullptr, 0, &last};
    const BufferChunk first = {header.data(), firstPiece, &empty};
    return ParseFrameHeader(&info, &first);
}

std::vector<uint32_t> Fields(const FrameHeaderInfo& info) {
    return {info.headerSize,
            info.width,
            info.height,
            info.chromaFormat,
            info.interlaceMode,
            info.colourPrimaries,
            info.transferCharacteristic,
            info.matrixCoefficients,
            info.sourceFormat,
            info.alphaType,
            info.loadLumaMatrix,
            info.loadChromaMatrix};
}

Bytes Matrix(const uint8_t (&values)[64]) {
    return {values, values + 64};
}

// The matrices hold 20, 21 ... by their places in the header.
Bytes MakeHeader() {
    Bytes header(kWholeHeader);
    ProResEncoder::WriteFrameHeader({.width = 717,
                                     .height = 483,
                                     .chromaFormat = 3,
                                     .interlaceMode = 2,
                                     .colourPrimaries = 9,
                                     .transferCharacteristic = 16,
                                     .matrixCoefficients = 1,
                                     .sourcePixelFormat = ProResPixelFormat::kB64a,
                                     .alphaType = 2},
                                    header.data(), 0);
    std::iota(header.begin() + kMatricesOffset, header.end(), uint8_t{kMatricesOffset});
    return header;
}

Bytes Slice(const Bytes& header, size_t offset) {
    return {header.begin() + ptrdiff_t(offset), header.begin() + ptrdiff_t(offset) + 64};
}

} // namespace

TEST(FrameHeader, IsReadFromPieces) {
    const Bytes header = MakeHeader();
    // At either end of this range one of the two pieces is empty as well, so the chain then begins
    // or ends with empty chunks.
    for (size_t piece = 0; piece <= header.size(); ++piece) {
        FrameHeaderInfo info = {};
        ASSERT_EQ(Parse(header, info, piece), kWholeHeader);
        ASSERT_EQ(Fields(info), (std::vector<uint32_t>{148, 717, 483, 3, 2, 9, 16, 1,
                                                       ProResPixelFormat::kB64a, 2, 1, 1}));
        ASSERT_EQ(Matrix(info.lumaMatrix), Slice(header, 20));
        ASSERT_EQ(Matrix(info.chromaMatrix), Slice(header, 84));
    }
}

TEST(FrameHeader, MissingBytesCountAsZeros) {
    const Bytes header = MakeHeader();
    // Both results are compared with each other, not with fixed values. Cut to fewer than two
    // bytes, for instance, the header's own size reads as 0, and the short and the filled form
    // must still be treated alike.
    for (size_t size = 0; size < header.size(); ++size) {
        Bytes cut(header.begin(), header.begin() + ptrdiff_t(size)), filled = cut;
        filled.resize(header.size());
        FrameHeaderInfo fromCut = {}, fromFilled = {};
        ASSERT_EQ(Parse(cut, fromCut), Parse(filled, fromFilled)) << size;
        ASSERT_EQ(Fields(fromCut), Fields(fromFilled)) << size;
        ASSERT_EQ(Matrix(fromCut.chromaMatrix), Matrix(fromFilled.chromaMatrix)) << size;
    }
}

// A header needs 20 bytes and 64 more for each matrix that its flags announce: 84 for one, 148 for
// both. A size one below that gives 0. A larger one is returned as it stands, as 500 is, though
// the buffer holds only 148 bytes.
TEST(FrameHeader, MatricesFollowTheirFlags) {
    const struct {
        uint8_t flags;
        uint16_t headerSize;
        uint32_t result;
    } cases[] = {{0, 20, 20},
                 {0, 19, 0},
                 {kLoadLumaMatrix, 84, 84},
                 {kLoadChromaMatrix, 84, 84},
                 {3, 148, 148},
                 {3, 147, 0},
                 {3, 20, 0}, // they would be the picture's bytes
                 {1, 83, 0},
                 {0, 500, 500}};
    for (const auto& [flags, headerSize, result] : cases) {
        SCOPED_TRACE(testing::Message() << int(flags) << ", " << headerSize << " bytes");
        Bytes header = MakeHeader();
        header[0] = uint8_t(headerSize >> 8);
        header[1] = uint8_t(headerSize);
        header[kLoadFlagsOffset] = flags;
        FrameHeaderInfo info = {};
        EXPECT_EQ(Parse(header, info), result);
        // The size is filled in even when the header is refused.
        EXPECT_EQ(info.headerSize, headerSize);
        if (result == 0)
            continue;
        // `info` starts as zeros, so a matrix that was not loaded must still be all zeros.
        const Bytes untouched(64);
        EXPECT_EQ(Matrix(info.lumaMatrix), flags & kLoadLumaMatrix ? Slice(header, 20) : untouched);
        // Matrices are stored without gaps: alone, the chroma matrix takes the place at 20, and
        // only after a luma matrix does it begin at 84.
        EXPECT_EQ(Matrix(info.chromaMatrix), !(flags & kLoadChromaMatrix) ? untouched
                                             : flags & kLoadLumaMatrix    ? Slice(header, 84)
                                                                          : Slice(header, 20));
    }
}

TEST(FrameHeader, RefusesLaterVersions) {
    Bytes header = MakeHeader();
    // Everything else in the header stays valid, so only the version can be the reason for the 0.
    header[kVersionOffset] = 2;
    FrameHeaderInfo info;
    EXPECT_EQ(Parse(header, info), 0);
}

TEST(FrameHeader, KnowsTheShortLayout) {
    // With the top two bits clear the mode is 0 whatever the others are, as 63 shows. 64 and 0x4E
    // have the same top bits but different modes, so lower bits matter too.
    for (const auto& [fields, interlaceMode] :
         {std::pair(0, 0u), {63, 0u}, {64, 1u}, {0x4E, 2u}, {0x8E, 2u}, {0xFF, 1u}}) {
        // The sizes are stored high byte first: 7, 128 is 7 * 256 + 128 = 1920 and 4, 56 is 4 *
        // 256 + 56 = 1080.
        const Bytes header = {
            0,    0, 0,  9, 1, 18, 7, 128, 4, 56, 0, 0, 0, 0, 0, 0, uint8_t(fields),
            0x80, 9, 16, 6, 0, 0,  0};
        FrameHeaderInfo info;
        // This layout must yield 0 here; the 5 would show if the parser left the field alone.
        info.sourceFormat = 5;
        EXPECT_EQ(Parse(header, info), 24);
        EXPECT_EQ(Fields(info),
                  (std::vector<uint32_t>{24, 1920, 1080, 2, interlaceMode, 9, 16, 6, 0, 0, 0, 0}))
            << fields;
    }
}

TEST(FrameHeader, DefaultMatricesAreThoseOfOtherDecoders) {
    constexpr uint32_t kWidth = 64, kHeight = 48;
    const SourcePicture source = MakePicture(ProResPixelFormat::kV216, kWidth, kHeight, 6);
    Bytes frame = TestEncoder().Encode({kApco, 0, false}, source.frame).bytes;
    // Far from the defaults, so that each choice shows.
    for (uint32_t i = 0; i < 64; ++i)
        frame[kFrameStartBytes + kMatricesOffset + i] = uint8_t(6 + i);
    // Each choice leaves at least one matrix to the defaults. With one flag set, the 64 bytes just
    // written serve as that matrix. The frame was not encoded with these matrices, which does no
    // harm, as both decoders get the same bytes.
    for (const uint8_t flags : {uint8_t{0}, uint8_t{kLoadLumaMatrix}, uint8_t{kLoadChromaMatrix}}) {
        frame[kFrameStartBytes + kLoadFlagsOffset] = flags;
        const DecodedFrame expected = DecodeFrame(kApco, frame);
        ASSERT_EQ(expected.error, "");
        const DecodedPicture picture =
            TestDecoder().Decode(frame, ProResPixelFormat::kW216, kWidth, kHeight);
        int32_t largest = 0;
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
                for (const bool isLuma : {false, true}) {
                    // A pixel takes 4 bytes, chroma first and luma 2 bytes later. Even pixels
                    // carry the first chroma plane and odd ones the second, hence planes[1 + x %
                    // 2] at x / 2. The shift by 6 brings 16 bits down to 10.
                    const uint8_t* sample = picture.Row(y) + 4 * x + 2 * isLuma;
                    const int32_t shown = (sample[0] | sample[1] << 8) >> 6;
                    const int32_t other = int32_t(isLuma ? expected.planes[0].At(x, y)
                                                         : expected.planes[1 + x % 2].At(x / 2, y));
                    // Only the other decoder's sample is clamped, so ours must keep to 4 to 1019
                    // by itself, give or take the tolerance of 2.
                    largest = std::max(largest, std::abs(shown - std::clamp(other, 4, 1019)));
                }
        EXPECT_LE(largest, 2) << int(flags);
    }
}
