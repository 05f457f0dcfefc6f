#pragma once

#include "Core/Allocation.h"
#include "JexJPEG/Records.h"
#include "Syntax/Headers.h"

#include <cstdint>

namespace JexJPEG::Impl {

// Lets a caller push rows in bands of any height, where the encoder takes them in steps of its own.
// What is left of a band waits in memory for the next one.
class JPEGBufferedContentReader final : public JPEGAllocator {
public:
    // For steps of so many rows at most.
    JPEGBufferedContentReader(uint32_t bytesPerRow, uint32_t rowCapacity, uint32_t planeCount);

    // The rows stay the caller's, until the next step can't be filled any more.
    void AcceptBand(const JexJPEGPlaneLayout& rows, uint32_t rowCount);
    // The next rows, good until the next call. False when there aren't as many yet.
    bool ReadRows(uint32_t rowCount, JexJPEGPlaneLayout& rows);
    uint32_t HeldRows() const { return mHeldRows; }

private:
    void Keep(uint32_t rowCount);

    uint32_t mBytesPerRow;
    uint32_t mRowCapacity;
    uint32_t mPlaneCount;
    DataArray<uint8_t> mPlanes[kMaxComponents];
    uint32_t mHeldRows = 0;

    JexJPEGPlaneLayout mBand = {}; // from the first row on that wasn't taken
    uint32_t mBandRows = 0;
};

} // namespace JexJPEG::Impl
