// The decoded rows that the resampler still needs.
#pragma once

#include "Core/Allocation.h"

#include <cstddef>
#include <cstdint>

namespace JexJPEG::Impl {

// Delivers an image's rows from top to bottom, some at a time.
class RowSource {
public:
    virtual ~RowSource() = default;
    // How many rows the next call writes.
    virtual uint32_t NextRowCount() = 0;
    virtual void WriteRows(uint8_t* const (&planes)[4], int64_t rowStep) = 0;
};

class SourceRows {
public:
    // "span" is the most rows that are asked for at once.
    SourceRows(RowSource& source, uint32_t planeCount, uint32_t width, uint32_t height,
               uint32_t span);

    // Makes the rows from first to end - 1 available and forgets those before them.
    void Provide(uint32_t first, uint32_t end);
    const uint8_t* Row(uint32_t plane, uint32_t row) const { return Place(plane, row); }
    ptrdiff_t RowStep() const { return ptrdiff_t(mRowStep); }

private:
    uint8_t* Place(uint32_t plane, uint32_t row) const {
        return mSamples.data() + (size_t{plane} * mCapacity + row - mFirst) * mRowStep;
    }
    // For so many more rows; forgets those before.
    void MakeRoom(uint32_t rowsBefore, uint32_t count);

    RowSource& mSource;
    uint32_t mPlaneCount;
    size_t mRowStep;
    uint32_t mEnoughRows;   // as long as the source's stripes don't get higher
    uint32_t mCapacity = 0; // rows of each plane
    uint32_t mFirst = 0;
    uint32_t mEnd = 0;
    DataArray<uint8_t> mSamples;
};

} // namespace JexJPEG::Impl
