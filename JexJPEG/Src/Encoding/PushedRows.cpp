/*
 * Turns bands of any height into the row counts that a driver asks for, copying only rows that
 * can't be passed on directly. After AcceptBand, ReadRows is called until it returns false, which
 * saves the rest of the band.
 */
#include "Encoding/PushedRows.h"

#include "Core/PlaneLayout.h"

#include <cstring>

namespace JexJPEG::Impl {

JPEGBufferedContentReader::JPEGBufferedContentReader(uint32_t bytesPerRow, uint32_t rowCapacity,
                                                     uint32_t planeCount)
    : mBytesPerRow(bytesPerRow), mRowCapacity(rowCapacity), mPlaneCount(planeCount) {}

void JPEGBufferedContentReader::AcceptBand(const JexJPEGPlaneLayout& rows, uint32_t rowCount) {
    mBand = rows;
    mBandRows = rowCount;
}

bool JPEGBufferedContentReader::ReadRows(uint32_t rowCount, JexJPEGPlaneLayout& rows) {
    if (mHeldRows + mBandRows < rowCount) {
        Keep(mBandRows);
        return false;
    }
    if (mHeldRows == 0) {
        rows = mBand;
        // No copy was needed; the band now starts behind the rows handed out.
        mBand = MovedDown(mBand, rowCount);
        mBandRows -= rowCount;
        return true;
    }
    // With 5 rows held and 16 wanted, 11 are added from the band.
    Keep(rowCount - mHeldRows);
    // The returned planes still point into the buffer, so they must be used before the next
    // ReadRows overwrites it.
    mHeldRows = 0;
    rows = {.columnStep = 1, .rowStep = mBytesPerRow, .planeCount = uint8_t(mPlaneCount)};
    for (uint32_t p = 0; p < mPlaneCount; ++p)
        rows.planes[p] = mPlanes[p].data();
    return true;
}

void JPEGBufferedContentReader::Keep(uint32_t rowCount) {
    for (uint32_t p = 0; p < mPlaneCount; ++p) {
        if (!mPlanes[p]) // callers whose bands fit need none
            mPlanes[p] = DataArray<uint8_t>(uint64_t{mBytesPerRow} * mRowCapacity);
        for (uint32_t row = 0; row < rowCount; ++row) {
            const uint8_t* from = mBand.planes[p] + int64_t{row} * mBand.rowStep;
            uint8_t* to = &mPlanes[p][uint64_t{mHeldRows + row} * mBytesPerRow];
            if (mBand.columnStep == 1)
                std::memcpy(to, from, mBytesPerRow);
            else
                for (uint32_t x = 0; x < mBytesPerRow; ++x)
                    to[x] = from[uint64_t{x} * mBand.columnStep];
        }
    }
    mHeldRows += rowCount;
    mBand = MovedDown(mBand, rowCount);
    mBandRows -= rowCount;
}

} // namespace JexJPEG::Impl
