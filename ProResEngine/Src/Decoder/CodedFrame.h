// Takes a frame apart into its pictures, their macroblock rows and slices, and checks all sizes
// before anything is decoded.
#pragma once

#include "Common/ChunkCursor.h"
#include "ProResEngine/ProResDecoder.h"

#include <cstdint>
#include <span>
#include <vector>

namespace ProResDecoder {

struct CodedRow {
    ChunkCursor slices; // from the first one's first byte
    std::span<const uint16_t> sliceSizes;
    bool isBottomField;
    uint32_t log2SliceWidth;
    uint32_t top;    // its first line in the picture, at full size
    uint32_t height; // 1 to 16 lines
};

class CodedFrame {
public:
    // False when the frame can't be decoded. Throws std::bad_alloc. What it holds points into the
    // caller's chunks.
    bool Parse(const BufferChunk* chunk);

    const FrameHeaderInfo& Header() const { return mHeader; }
    uint32_t MacroblocksPerRow() const;
    // Of all pictures, or of the first.
    std::span<const CodedRow> Rows() const { return mRows; }
    std::span<const CodedRow> FirstPictureRows() const {
        return std::span(mRows).first(mFirstPictureRows);
    }

private:
    bool ParsePicture(ChunkCursor& cursor, uint64_t& bytesLeft, uint32_t picture);

    FrameHeaderInfo mHeader = {};
    std::vector<uint16_t> mSliceSizes[2]; // of the pictures
    std::vector<CodedRow> mRows;
    size_t mFirstPictureRows = 0;
};

} // namespace ProResDecoder
