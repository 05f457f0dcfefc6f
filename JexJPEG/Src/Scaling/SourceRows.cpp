#include "Scaling/SourceRows.h"

#include "Core/Exceptions.h"
#include "Scaling/ResampleFilters.h"

#include <algorithm>
#include <utility>

namespace JexJPEG::Impl {

// With room for the span twice, a row moves about once.
SourceRows::SourceRows(RowSource& source, uint32_t planeCount, uint32_t width, uint32_t height,
                       uint32_t span)
    : mSource(source), mPlaneCount(planeCount), mRowStep(PaddedRowSize(width)),
      mEnoughRows(std::min(height, 2 * span + source.NextRowCount())) {}

void SourceRows::Provide(uint32_t first, uint32_t end) {
    while (mEnd < end) {
        const uint32_t count = mSource.NextRowCount();
        if (count == 0)
            ThrowError(eJexJPEGErrorForeignException);
        if (mEnd - mFirst + count > mCapacity)
            MakeRoom(first, count);
        uint8_t* planes[4] = {};
        for (uint32_t plane = 0; plane < mPlaneCount; ++plane)
            planes[plane] = Place(plane, mEnd);
        mSource.WriteRows(planes, RowStep());
        mEnd += count;
    }
}

// Grows only as rows come in: a damaged image may have few.
void SourceRows::MakeRoom(uint32_t rowsBefore, uint32_t count) {
    const uint32_t first = std::min(rowsBefore, mEnd);
    const uint32_t needed = mEnd - first + count;
    const uint32_t capacity = std::max({mCapacity, needed, std::min(2 * needed, mEnoughRows)});
    DataArray<uint8_t> larger;
    if (capacity > mCapacity)
        larger = DataArray<uint8_t>(uint64_t{mPlaneCount} * capacity * mRowStep);
    uint8_t* const to = larger ? larger.data() : mSamples.data();
    for (size_t plane = 0; plane < mPlaneCount; ++plane)
        std::copy_n(Place(uint32_t(plane), first), (mEnd - first) * mRowStep,
                    to + plane * capacity * mRowStep);
    if (larger)
        mSamples = std::move(larger);
    mCapacity = capacity;
    mFirst = first;
}

} // namespace JexJPEG::Impl
