/*
 * Splits a frame, whose bytes may be spread over a chain of chunks, into macroblock rows that can
 * be decoded independently of each other. Parse checks the frame's start and header, then calls
 * ParsePicture for each picture. The cursor and the count of bytes left move on together, so a
 * picture begins where the one before ended, and sizes are compared with what is left before they
 * are used. The rows point into mSliceSizes and the caller's chunks, so they hold only until the
 * next Parse.
 */
#include "Decoder/CodedFrame.h"

#include "Common/BigEndian.h"
#include "Syntax/FrameHeader.h"
#include "Syntax/Macroblock.h"
#include "Syntax/PictureHeader.h"
#include "Syntax/PictureLayout.h"

#include <algorithm>

using namespace ProResCodec;

namespace ProResDecoder {
namespace {

bool IsDecodable(const FrameHeaderInfo& header) {
    return header.interlaceMode <= 2 && header.width > 0 &&
           header.height >= PictureCount(header.interlaceMode) &&
           (header.chromaFormat == kChroma422 || header.chromaFormat == kChroma444);
}

} // namespace

uint32_t CodedFrame::MacroblocksPerRow() const {
    return MacroblocksAcross(mHeader.width);
}

bool CodedFrame::Parse(const BufferChunk* chunk) {
    mRows.clear();
    ChunkCursor cursor(chunk);
    uint8_t start[kFrameStartBytes];
    if (cursor.Peek(start, sizeof(start)) < sizeof(start) ||
        ReadBigEndian32(start + 4) != kFrameType)
        return false;
    uint64_t bytesLeft = ReadBigEndian32(start);
    // The skip is tried on a copy, so the cursor itself stays at the frame's start. Once it
    // succeeds, the whole declared frame is known to be there.
    if (!ChunkCursor(cursor).Skip(bytesLeft) || bytesLeft < kFrameStartBytes)
        return false;
    cursor.Skip(kFrameStartBytes);
    bytesLeft -= kFrameStartBytes;

    // The header parser takes a chunk, not a cursor, so the rest of the current chunk is passed as
    // a chunk of its own, linked to those that follow.
    const BufferChunk rest = {cursor.Data(), cursor.Available(), cursor.Next()};
    const uint32_t headerBytes = ParseFrameHeader(&mHeader, &rest);
    if (headerBytes == 0 || headerBytes > bytesLeft || !IsDecodable(mHeader))
        return false;
    cursor.Skip(headerBytes);
    bytesLeft -= headerBytes;

    for (uint32_t i = 0; i < PictureCount(mHeader.interlaceMode); ++i) {
        if (!ParsePicture(cursor, bytesLeft, i))
            return false;
        if (i == 0)
            mFirstPictureRows = mRows.size();
    }
    return true;
}

bool CodedFrame::ParsePicture(ChunkCursor& cursor, uint64_t& bytesLeft, uint32_t picture) {
    uint8_t start[kPictureHeaderBytes];
    if (bytesLeft < sizeof(start))
        return false;
    cursor.Peek(start, sizeof(start));
    const PictureHeader header = ReadPictureHeader(start);
    if (header.headerBytes < sizeof(start) || header.pictureBytes > bytesLeft ||
        header.log2SliceWidth > kLog2MaxSliceWidth || header.log2SliceHeight != 0)
        return false;

    const bool isBottomField = IsBottomField(mHeader.interlaceMode, picture);
    const uint32_t height =
        mHeader.interlaceMode == 0 ? mHeader.height : FieldHeight(mHeader.height, isBottomField);
    // The header's own count can't be relied on: it has too few bits for large pictures.
    const uint32_t slicesPerRow = SlicesPerRow(MacroblocksPerRow(), header.log2SliceWidth);
    // For 1920 x 1080 and slices of 8 macroblocks, 120 macroblocks across make 15 slices a row; 68
    // rows make 1020 slices.
    const uint64_t sliceCount = uint64_t{slicesPerRow} * MacroblocksAcross(height);
    // Some encoders give the bottom field a row more than it needs, to have as many as the top one.
    const uint64_t topFieldSlices =
        uint64_t{slicesPerRow} * MacroblocksAcross(FieldHeight(mHeader.height, false));
    const bool hasSpareRow = isBottomField && ReadSliceCount(start) == topFieldSlices;
    const uint64_t dataOffset =
        header.headerBytes + 2 * (hasSpareRow ? topFieldSlices : sliceCount);
    if (dataOffset > header.pictureBytes)
        return false;

    // Each picture has its own vector, since the rows of the first one still point into theirs
    // while the second is parsed.
    std::vector<uint16_t>& sizes = mSliceSizes[picture];
    sizes.resize(sliceCount);
    ChunkCursor table = cursor;
    table.Skip(header.headerBytes);
    table.Peek(reinterpret_cast<uint8_t*>(sizes.data()), 2 * sliceCount);

    ChunkCursor slices = cursor;
    slices.Skip(dataOffset);
    uint64_t dataBytes = header.pictureBytes - dataOffset;
    for (uint32_t top = 0, first = 0; top < height; top += kMacroblockSize, first += slicesPerRow) {
        const std::span<uint16_t> row = std::span(sizes).subspan(first, slicesPerRow);
        uint32_t rowBytes = 0;
        // Turns the size from big-endian in place and adds it up in the same step.
        for (uint16_t& size : row)
            rowBytes += size = uint16_t(ReadBigEndian16(reinterpret_cast<const uint8_t*>(&size)));
        if (rowBytes > dataBytes)
            return false;
        // The row gets the cursor as it stands before the skip. With 1080 lines the last row
        // starts at 1072 and has 8 lines.
        mRows.push_back({slices, row, isBottomField, header.log2SliceWidth, top,
                         std::min(kMacroblockSize, height - top)});
        slices.Skip(rowBytes);
        dataBytes -= rowBytes;
    }
    // Goes by the declared size, not by the sum of the slices, so bytes behind the last slice are
    // passed over.
    cursor.Skip(header.pictureBytes);
    bytesLeft -= header.pictureBytes;
    return true;
}

} // namespace ProResDecoder
