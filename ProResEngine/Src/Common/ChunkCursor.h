// A place in compressed data that lies in several pieces.
#pragma once

#include "ProResEngine/ProResDecoder.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

class ChunkCursor {
public:
    explicit ChunkCursor(const ProResDecoder::BufferChunk* chunk) : mNext(chunk) { EnterChunk(); }
    ChunkCursor(const uint8_t* data, uint64_t available, const ProResDecoder::BufferChunk* next)
        : mData(data), mAvailable(available), mNext(next) {
        EnterChunk();
    }

    const uint8_t* Data() const { return mData; }
    uint64_t Available() const { return mAvailable; } // in this piece; 0 only at the end of all
    const ProResDecoder::BufferChunk* Next() const { return mNext; }

    // False when there are fewer; then the cursor stands at the end.
    bool Skip(uint64_t bytes) {
        while (bytes > mAvailable) {
            if (mAvailable == 0)
                return false;
            bytes -= mAvailable;
            mAvailable = 0;
            EnterChunk();
        }
        mData += bytes;
        mAvailable -= bytes;
        EnterChunk();
        return true;
    }

    // Reads without moving on; fewer bytes than asked for only at the end. The rest becomes 0.
    uint64_t Peek(uint8_t* destination, uint64_t bytes) const {
        ChunkCursor reader = *this;
        uint64_t copied = 0;
        while (copied < bytes && reader.mAvailable > 0) {
            const uint64_t piece = std::min(bytes - copied, reader.mAvailable);
            std::memcpy(destination + copied, reader.mData, piece);
            reader.Skip(piece);
            copied += piece;
        }
        if (copied < bytes)
            std::memset(destination + copied, 0, bytes - copied);
        return copied;
    }

private:
    void EnterChunk() {
        while (mAvailable == 0 && mNext) {
            mData = mNext->data;
            mAvailable = mNext->size;
            mNext = mNext->next;
        }
    }

    const uint8_t* mData = nullptr;
    uint64_t mAvailable = 0;
    const ProResDecoder::BufferChunk* mNext = nullptr;
};
