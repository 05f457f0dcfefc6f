/*
 * Carries out the stages that turn one picture into another row by row. WritePicture asks the last
 * stage for a row; each stage asks the one before it, down to PictureRows, which reads the source.
 * A stage returns its own buffer or, if it has nothing to change, the pointer it was given, so a
 * row may lie in the source picture itself and must not be written to. PictureRows and MatrixRows
 * produce several components at once and remember which row they hold, so the other components are
 * ready when asked for.
 */
#include "Pictures/RowStages.h"

#include "Pictures/SampleMoves.h"

#include <algorithm>

namespace FFmpegBridge {
namespace {

const uint16_t* Words(const uint8_t* row) {
    return reinterpret_cast<const uint16_t*>(row);
}

uint16_t* Words(uint8_t* row) {
    return reinterpret_cast<uint16_t*>(row);
}

// Even 1024 samples of 65535, as a sixteenth of each side takes for chroma of 4:2:0, add up to
// 67107840 and fit into 32 bits.
void AddRow(const uint16_t* row, uint32_t* __restrict sums, int count) {
    for (int at = 0; at < count; ++at)
        sums[at] += row[at];
}

// Works in place, which needs the ascending order: position 1 is overwritten with the sum of 2 and
// 3 only after 0 and 1 have been read.
void AddNeighbors(uint32_t* sums, int count) {
    for (int at = 0; at < count; ++at)
        sums[at] = sums[2 * at] + sums[2 * at + 1];
}

void DivideSums(const uint32_t* sums, uint16_t* __restrict to, int count, int shift) {
    // Half the divisor is added to round to nearest: a sum of 10 over four samples gives 12 >> 2 =
    // 3. A shift of 0 makes it 0, and the sums pass unchanged.
    const uint32_t half = (uint32_t(1) << shift) >> 1;
    for (int at = 0; at < count; ++at)
        to[at] = uint16_t((sums[at] + half) >> shift);
}

// The same for two rows and two columns, in one step.
void AverageFours(const uint16_t* upper, const uint16_t* lower, uint16_t* __restrict to,
                  int count) {
    // The samples are added as int, so four times 65535 doesn't wrap.
    for (int at = 0; at < count; ++at)
        to[at] = uint16_t(
            (upper[2 * at] + upper[2 * at + 1] + lower[2 * at] + lower[2 * at + 1] + 2) >> 2);
}

void Repeat(const uint16_t* from, uint16_t* __restrict to, int count, int shift) {
    if (shift == 1) {
        for (int at = 0; at < count / 2; ++at)
            to[2 * at] = to[2 * at + 1] = from[at];
        // An odd count ends in half a pair: with 5, the last sample comes from position 2.
        if (count % 2)
            to[count - 1] = from[count / 2];
        return;
    }
    for (int at = 0; at < count; ++at)
        to[at] = from[at >> shift];
}

} // namespace

PictureRows::PictureRows(const PictureView& picture)
    : mPicture(picture), mPacked(PackedRowsOf(picture.format)),
      mFiller(size_t(picture.width) + kSplitExcess) {
    // Rows of absent components are filled here once, and Row hands them out as they are. In 8
    // bits, chroma becomes 128 and alpha 255. The excess length is for the split functions, which
    // write whole groups of pixels beyond the width.
    for (size_t component = 0; component < kComponents; ++component) {
        uint16_t absent = 0;
        if (!HasComponent(picture.format, int(component)))
            absent = uint16_t(component == kAlpha ? LargestSample(picture.format)
                                                  : 1 << (picture.format.bits - 1));
        for (ComponentRows& rows : mRows)
            rows.components[component].assign(size_t(picture.width) + kSplitExcess, absent);
    }
}

// `y` counts the plane's own rows, which for chroma may be fewer than the picture's.
const uint8_t* PictureRows::Address(int plane, int y) const {
    return mPicture.planes[size_t(plane)] + mPicture.rowSteps[size_t(plane)] * y;
}

const uint16_t* PictureRows::Row(int component, int y) {
    // Even and odd rows have separate buffers, so a row stays intact while the next one is made.
    ComponentRows& rows = mRows[size_t(y % 2)];
    uint16_t* const row = rows.components[size_t(component)].data();
    if (!HasComponent(mPicture.format, component))
        return row;
    // Rows of a plane with one component are read by themselves. They must not set `rows.y`: for
    // bi-planar pictures it tells which row of chroma pairs is held, and luma would make a row
    // count as split that isn't.
    if (!mPacked.split && (component == 0 || mPicture.format.order == SampleOrder::Planar))
        return PlanarRow(component, y, row);
    // The first component asked for splits the row for all that share it; the others find it done.
    if (rows.y != y)
        mPacked.split ? SplitPacked(rows, y) : SplitChroma(rows, y);
    rows.y = y;
    return row;
}

const uint16_t* PictureRows::PlanarRow(int component, int y, uint16_t* buffer) const {
    const uint8_t* const from = Address(component, y);
    const int count = Reduced(mPicture.width, ShiftsOf(mPicture.format, component).columns);
    const int shift = WordShift(mPicture.format);
    // Bytes are widened into the buffer. Words with samples at the low end are used where they
    // lie, without a copy. Samples at the high end are shifted down: in P010, 60160 becomes 940.
    if (WordBytes(mPicture.format) == 1)
        MoveRow(from, buffer, count, KeepSample{});
    else if (shift == 0)
        return Words(from);
    else
        MoveRow(Words(from), buffer, count, RaiseSample{shift});
    return buffer;
}

void PictureRows::SplitPacked(ComponentRows& rows, int y) {
    auto& components = rows.components;
    // The split function writes a fourth sample even if the format doesn't count it as alpha. It
    // goes to the filler, or it would overwrite the opaque row that Row returns for absent alpha.
    uint16_t* const alpha = mPicture.format.hasAlpha ? components[kAlpha].data() : mFiller.data();
    mPacked.split(Address(0, y),
                  {components[0].data(), components[1].data(), components[2].data(), alpha},
                  mPicture.width, WordShift(mPicture.format));
}

void PictureRows::SplitChroma(ComponentRows& rows, int y) const {
    const uint8_t* const from = Address(1, y);
    uint16_t *const cb = rows.components[1].data(), *const cr = rows.components[2].data();
    // The count is in pairs: a width of 5 in 4:2:0 has three.
    const int count = Reduced(mPicture.width, ShiftsOf(mPicture.format, 1).columns);
    if (WordBytes(mPicture.format) == 1)
        SplitPairs(from, cb, cr, count, KeepSample{});
    else
        SplitPairs(Words(from), cb, cr, count, RaiseSample{WordShift(mPicture.format)});
}

AreaRows::AreaRows(RowStage& source, const Grid& from, const Grid& to, int reduction)
    : mSource(source) {
    for (int index = 0; index < kComponents; ++index) {
        const bool isChroma = index == 1 || index == 2;
        const SampleShifts before = isChroma ? ShiftsOf(from.chroma) : SampleShifts{};
        const SampleShifts after = isChroma ? ShiftsOf(to.chroma) : SampleShifts{};
        Component& component = mComponents[size_t(index)];
        component.sourceWidth = Reduced(from.width, before.columns);
        component.sourceHeight = Reduced(from.height, before.rows);
        component.width = Reduced(to.width, after.columns);
        // What the size loses and what the sampling had lost before cancel out. Halving 4:2:0 into
        // 4:4:4 gives 0 + 1 - 1 = 0, so chroma passes as it is; 4:2:0 to 4:4:4 at the same size
        // gives -1, and each sample is repeated twice.
        component.columns = after.columns + reduction - before.columns;
        component.rows = after.rows + reduction - before.rows;
        component.row.resize(size_t(component.width));
    }
}

const uint16_t* AreaRows::Row(int index, int y) {
    Component& component = mComponents[size_t(index)];
    // One direction with fewer samples is enough to need averages; Average also handles a repeat
    // in the other.
    if (component.rows > 0 || component.columns > 0) {
        Average(component, index, y);
        return component.row.data();
    }
    // Here `rows` is zero or negative. With -1, target rows 4 and 5 both come from source row 2.
    const int sourceRow = std::min(y >> -component.rows, component.sourceHeight - 1);
    if (component.columns == 0)
        return mSource.Row(index, sourceRow);
    // Rows repeated downwards are made once and returned again. The buffer still holds them, since
    // a component that comes this way is never passed to Average.
    if (component.sourceRow != sourceRow)
        Repeat(mSource.Row(index, sourceRow), component.row.data(), component.width,
               -component.columns);
    component.sourceRow = sourceRow;
    return component.row.data();
}

void AreaRows::Average(Component& component, int index, int y) {
    // Directions that repeat count as 0 here, so that they add nothing to the sums or the divisor.
    const int columns = std::max(component.columns, 0), rows = std::max(component.rows, 0);
    // If columns are to be repeated, the averages are made at the source's width and spread out at
    // the end.
    const int width = component.columns < 0 ? component.sourceWidth : component.width;
    // At the right and lower edge, the last samples count for those that are missing.
    const int needed = width << columns;
    // Whole source rows are added, even where the target was rounded down. A source of 5 halved to
    // 2 needs 4 sums but gets room for 5; halved to 3 it needs 6.
    mSums.assign(size_t(std::max(needed, component.sourceWidth)), 0);
    const int first = component.rows < 0 ? y >> -component.rows : y << rows;
    // The short way is for halving both sides where no sample is missing at an edge.
    if (rows == 1 && columns == 1 && needed <= component.sourceWidth &&
        first + 1 < component.sourceHeight) {
        // Both rows are held at the same time, which relies on the source keeping two. `first` is
        // even, so in PictureRows and MatrixRows the rows lie in different buffers; a stage placed
        // before this one has to do likewise.
        const uint16_t* const upper = mSource.Row(index, first);
        AverageFours(upper, mSource.Row(index, first + 1), component.row.data(), width);
        return;
    }
    // Below the last row, that row is added again: a height of 5 halved to 3 takes row 4 twice for
    // the last one.
    for (int row = first; row < first + (1 << rows); ++row)
        AddRow(mSource.Row(index, std::min(row, component.sourceHeight - 1)), mSums.data(),
               component.sourceWidth);
    // Filled after all rows are added, so that the missing columns repeat a complete sum.
    std::fill(mSums.begin() + component.sourceWidth, mSums.end(),
              mSums[size_t(component.sourceWidth) - 1]);
    // Each step halves the number of sums: 8 become 4, then 2, each covering four columns.
    for (int step = 1; step <= columns; ++step)
        AddNeighbors(mSums.data(), needed >> step);
    if (component.columns >= 0) {
        DivideSums(mSums.data(), component.row.data(), width, rows + columns);
        return;
    }
    // Fewer rows but more columns, as from 4:1:1 to 4:2:0: the sums are divided by the number of
    // rows alone, then repeated sideways.
    RowBuffer averages(size_t(width) + 1);
    DivideSums(mSums.data(), averages.data(), width, rows);
    Repeat(averages.data(), component.row.data(), component.width, -component.columns);
}

LevelRows::LevelRows(RowStage& source, const Grid& grid,
                     const std::array<RowLevel, kComponents>& levels, int largest)
    : mSource(source), mGrid(grid), mLevels(levels), mLargest(float(largest)) {
    for (RowBuffer& row : mRows)
        row.resize(size_t(grid.width));
}

const uint16_t* LevelRows::Row(int component, int y) {
    const uint16_t* const from = mSource.Row(component, y);
    const RowLevel& level = mLevels[size_t(component)];
    // Unchanged levels pass the source's pointer on and save a pass over the row.
    if (level.factor == 1 && level.offset == 0)
        return from;
    const bool isChroma = component == 1 || component == 2;
    uint16_t* const to = mRows[size_t(component)].data();
    // Chroma rows are as long as the grid's sampling makes them, luma and alpha as long as the
    // picture is wide.
    ScaleRow(from, to, Reduced(mGrid.width, isChroma ? ShiftsOf(mGrid.chroma).columns : 0), level,
             mLargest);
    return to;
}

MatrixRows::MatrixRows(RowStage& source, int width, const SampleMatrix& matrix, float alphaFactor,
                       int largest)
    : mSource(source), mWidth(width), mAlpha{alphaFactor}, mLargest(float(largest)) {
    // The offset goes behind the three factors of its row.
    for (size_t row = 0; row < 3; ++row)
        mFactors[row] = {float(matrix.factors[row][0]), float(matrix.factors[row][1]),
                         float(matrix.factors[row][2]), float(matrix.offsets[row])};
    for (ComponentRows& rows : mRows)
        for (RowBuffer& row : rows.components)
            row.resize(size_t(width));
}

const uint16_t* MatrixRows::Row(int component, int y) {
    ComponentRows& rows = mRows[size_t(y % 2)];
    uint16_t* const row = rows.components[size_t(component)].data();
    // Alpha stays outside the matrix and leaves `rows.y` alone, which stands for the three
    // colours.
    if (component == kAlpha) {
        const uint16_t* const alpha = mSource.Row(kAlpha, y);
        if (mAlpha.factor == 1)
            return alpha;
        ScaleRow(alpha, row, mWidth, mAlpha, mLargest);
        return row;
    }
    // All three colours are computed on the first request. For a target in 4:2:0, luma row 0 makes
    // row 0 and Cb makes row 1; Cr and then luma row 1 find theirs in the two buffers, so no row
    // is multiplied twice.
    if (rows.y != y)
        MultiplyRows(
            {mSource.Row(0, y), mSource.Row(1, y), mSource.Row(2, y)},
            {rows.components[0].data(), rows.components[1].data(), rows.components[2].data()},
            mWidth, mFactors, mLargest);
    rows.y = y;
    return row;
}

namespace {

uint8_t* Address(const PictureTarget& target, int plane, int y) {
    return target.planes[size_t(plane)] + target.rowSteps[size_t(plane)] * y;
}

void WritePlanarRow(RowStage& source, const PictureTarget& target, int component, int y) {
    const int count = Reduced(target.width, ShiftsOf(target.format, component).columns);
    const uint16_t* const row = source.Row(component, y);
    uint8_t* const to = Address(target, component, y);
    // The stages have already brought samples to the target's depth, so bytes hold them. For
    // words, the shift is RaiseSample's second value, where PictureRows gives it as the first: up
    // on writing, down on reading.
    if (WordBytes(target.format) == 1)
        MoveRow(row, to, count, KeepSample{});
    else
        MoveRow(row, Words(to), count, RaiseSample{0, WordShift(target.format)});
}

void WriteChromaPairs(RowStage& source, const PictureTarget& target, int y) {
    const int count = Reduced(target.width, ShiftsOf(target.format, 1).columns);
    // Both pointers stay valid together because stages keep a separate buffer for each component.
    const uint16_t* const cb = source.Row(1, y);
    const uint16_t* const cr = source.Row(2, y);
    uint8_t* const to = Address(target, 1, y);
    if (WordBytes(target.format) == 1)
        JoinPairs(cb, cr, to, count, KeepSample{});
    else
        JoinPairs(cb, cr, Words(to), count, RaiseSample{0, WordShift(target.format)});
}

void WritePackedRow(RowStage& source, const PictureTarget& target, const PackedRowFunctions& packed,
                    int y) {
    // Alpha is asked for even if the target has none, so every stage must be able to answer for
    // component 3.
    packed.join({source.Row(0, y), source.Row(1, y), source.Row(2, y), source.Row(3, y)},
                Address(target, 0, y), target.width, WordShift(target.format));
}

} // namespace

void WritePicture(RowStage& source, const PictureTarget& target) {
    const PictureFormat& format = target.format;
    const PackedRowFunctions packed = PackedRowsOf(format);
    const int rowsOfChroma = 1 << ShiftsOf(format.chroma).rows;
    // Row by row through all components: stages keep two rows of each, not a picture.
    for (int y = 0; y < target.height; ++y) {
        if (packed.join) {
            WritePackedRow(source, target, packed, y);
            continue;
        }
        WritePlanarRow(source, target, 0, y);
        if (format.hasAlpha)
            WritePlanarRow(source, target, kAlpha, y);
        // Chroma is written along with the first of the luma rows that share it. With a height of
        // 5 in 4:2:0, rows 0, 2 and 4 write chroma rows 0, 1 and 2; waiting for the second row of
        // each pair would lose the last.
        if (format.chroma == ChromaSampling::None || y % rowsOfChroma != 0)
            continue;
        if (format.order == SampleOrder::BiPlanar) {
            WriteChromaPairs(source, target, y / rowsOfChroma);
        } else {
            WritePlanarRow(source, target, 1, y / rowsOfChroma);
            WritePlanarRow(source, target, 2, y / rowsOfChroma);
        }
    }
}

} // namespace FFmpegBridge
