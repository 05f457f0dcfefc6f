#include "Syntax/FrameHeader.h"

#include "Common/BigEndian.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PixelFormats.h"
#include "Syntax/Quantisation.h"

#include <algorithm>

using namespace ProResCodec;

namespace {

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
    WriteMatrix(*kLumaMatrices[matrixIndex], destination + kMatricesOffset);
    WriteMatrix(*kChromaMatrices[matrixIndex], destination + kMatricesOffset + 64);
    return header.headerSize;
}
