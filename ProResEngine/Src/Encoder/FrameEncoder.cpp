/*
 * Encodes a source frame into a byte buffer: first the pictures, then the padding, and last the
 * size, type and header in the room left at the front, once the size is known. EncodeFrame settles
 * the matrix, pixel fetch and alpha coding, splits the byte budgets and runs the picture encoder
 * once or twice. The aspect ratio and frame rate codes come from the engine's members, so they
 * must be set before the call.
 */
#include "Encoder/FrameEncoder.h"

#include "Common/BigEndian.h"
#include "Sources/RowPreparation.h"
#include "Syntax/ColorMatrix.h"
#include "Syntax/PictureLayout.h"

#include <algorithm>
#include <new>

using namespace ProResCodec;

namespace {

constexpr int32_t kMaxDimension = 65535;
constexpr size_t kMinPadding = 50;

// Views one field in place: the same pixels with twice the row distance. At 5120 bytes a row, the
// bottom field starts at byte 5120 and its rows stand 10240 apart.
ProResSourceFrame Field(const ProResSourceFrame& frame, bool isBottom) {
    ProResSourceFrame field = frame;
    if (isBottom)
        field.pixels += frame.rowBytes;
    field.rowBytes = 2 * frame.rowBytes;
    field.height = FieldHeight(frame.height, isBottom);
    return field;
}

// Ends the frame on a multiple of 16 with at least 50 zero bytes, when there is room for them.
size_t PadFrame(std::span<uint8_t> output, size_t position) {
    // At position 1000 the end is 1065 / 16 * 16 = 1056, which leaves 56 zero bytes; at 990 it is
    // 1040, exactly 50.
    const size_t end = (position + kMinPadding + 15) / 16 * 16;
    if (end > output.size())
        return position;
    std::fill(output.data() + position, output.data() + end, uint8_t{0});
    return end;
}

} // namespace

// Members are built in the order of their declaration, so mPool has to stay ahead of
// mPictureEncoder, which is given the pool.
ProResEncoderEngine::ProResEncoderEngine(int32_t threadCount, WorkerPool::StartHook threadStartHook)
    : mPool(WorkerPool::Start(threadCount, threadStartHook)), mPictureEncoder(*mPool) {}

int32_t ProResEncoderEngine::EncodeFrame(const ProResFrameParams& params,
                                         const ProResSourceFrame& source, std::span<uint8_t> output,
                                         int32_t& written, bool& alphaOpaque) {
    if (source.width > kMaxDimension || source.height > kMaxDimension)
        return ProResEncoder::kFrameTooLarge;

    // Settled once, so that the pixel conversion and the frame header agree on the matrix.
    const uint32_t matrixCoefficients = CodedMatrix(params.matrixCoefficients, source.height);
    ProResPictureSource picture = {
        source, params.chromaFormat,
        ProResEncoder::SelectSourceFetch(
            ProResEncoder::PreparedPixelFormat(source.pixelFormat, params.chromaFormat),
            params.chromaFormat, matrixCoefficients),
        ProResEncoder::SelectAlphaEncoder(params.hasAlpha, source.pixelFormat)};
    if (!picture.fetch)
        return ProResEncoder::kBadArgument;

    const ProResFrameHeader header = {.width = source.width,
                                      .height = source.height,
                                      .chromaFormat = params.chromaFormat,
                                      .interlaceMode = params.interlaceMode,
                                      .aspectRatioCode = aspectRatioCode,
                                      .frameRateCode = frameRateCode,
                                      .colourPrimaries = params.colourPrimaries,
                                      .transferCharacteristic = params.transferCharacteristic,
                                      .matrixCoefficients = matrixCoefficients,
                                      .sourcePixelFormat = source.pixelFormat,
                                      .alphaType = picture.alpha.alphaType};
    size_t position = kFrameStartBytes + header.headerSize;
    // Taken off both budgets before they are split. With 200000 bytes, two fields and an overhead
    // of 206, each field gets 99897.
    const int64_t overhead = int64_t(position + kMinPadding);
    const uint32_t pictureCount = PictureCount(params.interlaceMode);
    const ProResPictureParams pictureParams = {pictureCount == 2, params.initialQuantiser,
                                               params.matrixIndex,
                                               (params.frameBytes - overhead) / pictureCount,
                                               (params.targetBytes - overhead) / pictureCount};

    alphaOpaque = true;
    for (uint32_t i = 0; i < pictureCount; ++i) {
        if (pictureCount == 2)
            picture.window = Field(source, IsBottomField(params.interlaceMode, i));
        const uint32_t pictureBytes =
            mPictureEncoder.EncodePicture(picture, pictureParams, output.subspan(position));
        // A picture of 0 bytes is a failure. `written` keeps its old value then, though parts of
        // `output` may already be filled.
        if (pictureBytes == 0)
            return ProResEncoder::kBadArgument;
        position += pictureBytes;
        // Answers for the picture just encoded, so it must be asked before the next one. One
        // picture that isn't opaque settles it for the frame.
        alphaOpaque = alphaOpaque && mPictureEncoder.IsAlphaOpaque();
    }
    position = PadFrame(output, position);

    WriteBigEndian32(output.data(), uint32_t(position));
    WriteBigEndian32(output.data() + 4, kFrameType);
    ProResEncoder::WriteFrameHeader(header, output.data() + kFrameStartBytes, params.matrixIndex);
    written = int32_t(position);
    return ProResEncoder::kSuccess;
}
