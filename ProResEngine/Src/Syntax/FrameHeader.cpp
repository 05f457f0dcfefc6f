/*
 * Turns a ProResFrameHeader into bytes, and bytes from a decoder's chunks back into a
 * FrameHeaderInfo. Writer and parser share the offsets in FrameHeaderOffset, so a field that moves
 * there moves for both. The parser copies the first 148 bytes to a flat array, then tells a short
 * layout of fixed size from the full one. It returns the header's size, or 0 for a header that it
 * refuses.
 */
#include "Syntax/FrameHeader.h"

#include "Common/BigEndian.h"
#include "Common/ChunkCursor.h"
#include "ProResEngine/ProResDecoder.h"
#include "Syntax/AlphaCodes.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"
#include "Syntax/Quantisation.h"

#include <algorithm>

using namespace ProResCodec;

namespace {

// The first two bytes, 0x7A and 0x76, lie where ParseFrameHeader looks for the short header's 1
// and 18. An identifier starting with those values would make a full header pass for a short one.
constexpr uint32_t kEncoderIdentifier = FourCharCode("zvk4");
constexpr uint8_t kDroppedInHeader = 63;

void WriteMatrix(const QuantMatrix& matrix, uint8_t* destination) {
    std::replace_copy(matrix, matrix + 64, destination, kDroppedCoefficient, kDroppedInHeader);
}

} // namespace

uint32_t ProResEncoder::WriteFrameHeader(const ProResFrameHeader& header, uint8_t* destination,
                                         uint32_t matrixIndex) {
    const ProResPixelFormat::Description* source =
        ProResPixelFormat::Find(header.sourcePixelFormat);
    const bool plain422 = header.chromaFormat == kChroma422 && header.alphaType == 0;

    // Bytes 2 and 18 get no value below and stay 0, as does whatever headerSize counts beyond 148.
    // It must not be less than 148, because both matrices are written regardless of it.
    std::fill_n(destination, header.headerSize, uint8_t{0});
    WriteBigEndian16(destination + kHeaderSizeOffset, header.headerSize);
    destination[kVersionOffset] = plain422 ? 0 : 1;
    WriteBigEndian32(destination + kEncoderOffset, kEncoderIdentifier);
    WriteBigEndian16(destination + kWidthOffset, header.width);
    WriteBigEndian16(destination + kHeightOffset, header.height);
    destination[kLayoutOffset] =
        uint8_t(header.chromaFormat << 6 | (header.interlaceMode & 3) << 2);
    destination[kRatesOffset] = uint8_t(header.aspectRatioCode << 4 | (header.frameRateCode & 15));
    destination[kPrimariesOffset] = uint8_t(header.colourPrimaries);
    destination[kTransferOffset] = uint8_t(header.transferCharacteristic);
    destination[kMatrixCodeOffset] = uint8_t(header.matrixCoefficients);
    destination[kSourceOffset] =
        uint8_t((source ? source->headerCode : 0) << 4 | (header.alphaType & 15));
    destination[kLoadFlagsOffset] = kLoadLumaMatrix | kLoadChromaMatrix;
    // Both tables have five entries, so matrixIndex must be 0 to 4.
    WriteMatrix(*kLumaMatrices[matrixIndex], destination + kMatricesOffset);
    WriteMatrix(*kChromaMatrices[matrixIndex], destination + kMatricesOffset + 64);
    return header.headerSize;
}

namespace {

// Bytes behind the end of the data count as 0.
struct HeaderBytes {
    uint8_t bytes[kMatricesOffset + 2 * 64];

    explicit HeaderBytes(const ProResDecoder::BufferChunk* chunk) {
        ChunkCursor(chunk).Peek(bytes, sizeof(bytes));
    }
    uint32_t At(uint32_t offset) const { return bytes[offset]; }
    uint32_t Two(uint32_t offset) const { return ReadBigEndian16(bytes + offset); }
};

// A header of 24 bytes without alpha and matrices; these two bytes start it.
enum ShortHeaderOffset : uint32_t {
    kShortMarkOffset = 4,
    kShortSizeOffset = 5,
    kShortWidthOffset = 6,
    kShortHeightOffset = 8,
    kShortFieldsOffset = 16,
    kShortChromaOffset = 17,
    kShortPrimariesOffset = 18,
    kShortTransferOffset = 19,
    kShortMatrixCodeOffset = 20,
};
constexpr uint32_t kShortMark = 1, kShortSize = 18;

uint32_t ReadShortHeader(const HeaderBytes& bytes, ProResDecoder::FrameHeaderInfo& header) {
    const uint32_t fields = bytes.At(kShortFieldsOffset);
    header.headerSize = kShortSize + 6;
    header.width = bytes.Two(kShortWidthOffset);
    header.height = bytes.Two(kShortHeightOffset);
    // 0x4E is at least 64 and its low four bits are 14, so it gives 2; 0x41 gives 1; 0x0E is below
    // 64 and gives 0 whatever its low bits say.
    header.interlaceMode = fields < 64 ? 0 : (fields & 15) == 14 ? 2 : 1;
    header.chromaFormat = bytes.At(kShortChromaOffset) >> 6;
    header.colourPrimaries = bytes.At(kShortPrimariesOffset);
    header.transferCharacteristic = bytes.At(kShortTransferOffset);
    header.matrixCoefficients = bytes.At(kShortMatrixCodeOffset);
    header.sourceFormat = 0;
    header.alphaType = kNoAlpha;
    // The matrices in the result keep what they held, so these flags must be looked at before
    // them.
    header.loadLumaMatrix = header.loadChromaMatrix = 0;
    return header.headerSize;
}

} // namespace

// When this returns 0, some fields of the result may already be overwritten. Without data every
// byte reads as 0, and the size test refuses the header.
uint32_t ProResDecoder::ParseFrameHeader(FrameHeaderInfo* header, const BufferChunk* chunk) {
    const HeaderBytes bytes(chunk);
    if (bytes.At(kShortMarkOffset) == kShortMark && bytes.At(kShortSizeOffset) == kShortSize)
        return ReadShortHeader(bytes, *header);

    header->headerSize = bytes.Two(kHeaderSizeOffset);
    if (header->headerSize < kMatricesOffset || bytes.At(kVersionOffset) > 1)
        return 0;
    header->width = bytes.Two(kWidthOffset);
    header->height = bytes.Two(kHeightOffset);
    header->chromaFormat = bytes.At(kLayoutOffset) >> 6;
    header->interlaceMode = bytes.At(kLayoutOffset) >> 2 & 3;
    header->colourPrimaries = bytes.At(kPrimariesOffset);
    header->transferCharacteristic = bytes.At(kTransferOffset);
    header->matrixCoefficients = bytes.At(kMatrixCodeOffset);
    // Layouts can share a code, and the first in the table wins: "yuvs" is written as 1 and comes
    // back as "2vuy".
    header->sourceFormat = ProResPixelFormat::FromHeaderCode(bytes.At(kSourceOffset) >> 4);
    header->alphaType = bytes.At(kSourceOffset) & 15;
    header->loadLumaMatrix = (bytes.At(kLoadFlagsOffset) & kLoadLumaMatrix) != 0;
    header->loadChromaMatrix = (bytes.At(kLoadFlagsOffset) & kLoadChromaMatrix) != 0;

    const uint8_t* matrix = bytes.bytes + kMatricesOffset;
    // Both flags need a header of 20 + 128 = 148 bytes, one flag 84, none 20.
    const uint32_t matrixBytes = 64u * (header->loadLumaMatrix + header->loadChromaMatrix);
    if (header->headerSize < kMatricesOffset + matrixBytes)
        return 0; // they would be the picture's bytes
    // The pointer moves on only past a luma matrix, so a chroma matrix without one is read at
    // offset 20. Values stay as stored: 63 isn't turned back into 255.
    if (header->loadLumaMatrix) {
        std::copy_n(matrix, 64, header->lumaMatrix);
        matrix += 64;
    }
    if (header->loadChromaMatrix)
        std::copy_n(matrix, 64, header->chromaMatrix);
    return header->headerSize;
}
