#include "Scaling/SourceRows.h"

#include "Core/Exceptions.h"
#include "Scaling/ResampleFilters.h"

#include <algorithm>
#include <cstring>

namespace JexJPEG::Impl {

// With room for the span twice, a row moves about once.
SourceRows::SourceRows(RowSource& source, uint32_t planeCount, uint32_t width, uint32_t height,
                       uint32_t span)
    : mSource(source), mPlaneCount(planeCount), mRowStep(PaddedRowSize(width)),
      mCapacity(std::min(height, 2 * span + source.NextRowCount())),
      mSamples(uint64_t{planeCount} * mCapacity * mRowStep) {}

void SourceRows::Provide(uint32_t first, uint32_t end) {
    while (mEnd < end) {
        const uint32_t count = mSource.NextRowCount();
        if (mEnd - mFirst + count > mCapacity)
            Forget(first);
        if (count == 0 || mEnd - mFirst + count > mCapacity)
            ThrowError(eJexJPEGErrorForeignException);
        uint8_t* planes[4] = {};
        for (uint32_t plane = 0; plane < mPlaneCount; ++plane)
            planes[plane] = Place(plane, mEnd);
        mSource.WriteRows(planes, RowStep());
        mEnd += count;
    }
}

void SourceRows::Forget(uint32_t rowsBefore) {
    const uint32_t kept = std::min(rowsBefore, mEnd);
    for (uint32_t plane = 0; plane < mPlaneCount; ++plane)
        std::memmove(Place(plane, mFirst), Place(plane, kept), (mEnd - kept) * mRowStep);
    mFirst = kept;
}

} // namespace JexJPEG::Impl
