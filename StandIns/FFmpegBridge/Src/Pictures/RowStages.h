// The steps of a conversion. Each asks the one before it for rows, so that a picture passes through
// the processor's cache once and no step needs a picture of its own.
#pragma once

#include "Pictures/ColorCoding.h"
#include "Pictures/FloatRows.h"
#include "Pictures/PackedRows.h"
#include "Pictures/Sampling.h"

#include <vector>

namespace FFmpegBridge {

class RowStage {
public:
    virtual ~RowStage() = default;
    // Samples at the low end of their words, valid until the component's next row is asked for.
    virtual const uint16_t* Row(int component, int y) = 0;
};

using RowBuffer = std::vector<uint16_t>;

// Rows whose components come at once. Chroma of 4:2:0 takes two of them for each of its own.
struct ComponentRows {
    std::array<RowBuffer, kComponents> components;
    int y = -1;
};
using RowPair = std::array<ComponentRows, 2>; // even and odd rows

// Rows as a picture has them. Absent chroma is grey, absent alpha opaque; both have every pixel.
class PictureRows : public RowStage {
public:
    explicit PictureRows(const PictureView& picture);
    const uint16_t* Row(int component, int y) override;

private:
    const uint8_t* Address(int plane, int y) const;
    const uint16_t* PlanarRow(int component, int y, uint16_t* buffer) const;
    void SplitPacked(ComponentRows& rows, int y);
    void SplitChroma(ComponentRows& rows, int y) const;

    const PictureView& mPicture;
    PackedRowFunctions mPacked;
    RowPair mRows;
    RowBuffer mFiller; // the fourth sample of orders like BGRA in formats without alpha
};

// The size and sampling of a picture between two steps.
struct Grid {
    int width = 0;
    int height = 0;
    ChromaSampling chroma = ChromaSampling::Full444;
};

// Another size or sampling: averages where samples become fewer, repeats them where they become
// more.
class AreaRows : public RowStage {
public:
    // `reduction` is the power of two that divides both sides.
    AreaRows(RowStage& source, const Grid& from, const Grid& to, int reduction);
    const uint16_t* Row(int component, int y) override;

private:
    struct Component {
        int sourceWidth, sourceHeight, width;
        // Powers of two; negative where samples are repeated.
        int columns, rows;
        RowBuffer row;
        int sourceRow = -1; // that `row` was made from
    };

    void Average(Component& component, int index, int y);

    RowStage& mSource;
    std::array<Component, kComponents> mComponents;
    std::vector<uint32_t> mSums;
};

// Other levels for each component: depth, range.
class LevelRows : public RowStage {
public:
    LevelRows(RowStage& source, const Grid& grid, const std::array<RowLevel, kComponents>& levels,
              int largest);
    const uint16_t* Row(int component, int y) override;

private:
    RowStage& mSource;
    Grid mGrid;
    std::array<RowLevel, kComponents> mLevels;
    float mLargest;
    std::array<RowBuffer, kComponents> mRows;
};

// Other colours. Needs all components of every pixel.
class MatrixRows : public RowStage {
public:
    MatrixRows(RowStage& source, int width, const SampleMatrix& matrix, float alphaFactor,
               int largest);
    const uint16_t* Row(int component, int y) override;

private:
    RowStage& mSource;
    int mWidth;
    MatrixFactors mFactors;
    RowLevel mAlpha;
    float mLargest;
    RowPair mRows;
};

// Takes rows until the target is full.
void WritePicture(RowStage& source, const PictureTarget& target);

} // namespace FFmpegBridge
