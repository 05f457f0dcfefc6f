#pragma once

#include "Scaling/ResampleFilters.h"
#include "Scaling/SourceRows.h"
#include "Threading/WorkItems.h"

#include <JexJPEG/Records.h>

#include <cstdint>
#include <deque>
#include <optional>

namespace JexJPEG::Impl {

struct ResamplerSizes {
    uint32_t sourceWidth, sourceHeight;
    uint32_t targetWidth, targetHeight; // at most the source's
};

// Reduces an image in one or both dimensions, row by row from the top.
class ImageResampler {
public:
    // Throws -108 when neither dimension gets smaller.
    ImageResampler(const ResamplerSizes& sizes, uint32_t planeCount, RowSource& source,
                   const JexJPEGDecodeOptions& options);

    // Writes the next rows, or as many as are left, to the top of the layout's planes. Throws -108
    // when none are left.
    void ResampleRows(const JexJPEGPlaneLayout& layout, uint32_t rows);

private:
    // Filters some rows of one plane.
    class PlaneFilter final : public WorkItem {
    public:
        PlaneFilter(const ImageResampler& resampler, uint32_t plane);
        void Prepare(const JexJPEGPlaneLayout& layout, uint32_t firstRow, uint32_t rows);

    private:
        void Run() override;
        const uint8_t* FilterRow(uint32_t row);

        const ImageResampler& mResampler;
        uint32_t mPlane;
        DataArray<uint8_t> mFullRow; // at the source's width
        DataArray<uint8_t> mTargetRow;
        JexJPEGPlaneLayout mLayout = {};
        uint32_t mFirstRow = 0;
        uint32_t mRows = 0;
    };

    void ResampleBatch(const JexJPEGPlaneLayout& layout, uint32_t rows);
    // The source rows behind a target row.
    uint32_t FirstSourceRow(uint32_t row) const;
    uint32_t SourceRowsEnd(uint32_t row) const;
    uint32_t LargestSpan() const;

    ResamplerSizes mSizes;
    ColumnFilter mFilterColumns;
    RowFilter mFilterRow;
    std::optional<Contributions> mHorizontal, mVertical; // only where the size changes
    SourceRows mSource;
    std::deque<PlaneFilter> mFilters; // they stay where they are
    TaskScheduler mScheduler;         // goes first: its work refers to the members above
    uint32_t mNextRow = 0;
};

} // namespace JexJPEG::Impl
