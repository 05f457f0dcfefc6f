/*
 * Copies or converts one picture into another of the same size or of one reduced by a power of
 * two. Both entry points check the pictures first; ConvertPlanes hands over to CopyPlanes when
 * neither colours nor range change. Run then finds the reduction and calls the work once for the
 * whole picture, or field by field for interlaced sources. The work builds a chain of row stages
 * on the stack, and WritePicture pulls rows through it into the target.
 */
#include "FFmpegBridge/Planes.h"

#include "Pictures/ChromaReduction.h"
#include "Pictures/DirectCopy.h"
#include "Pictures/PictureChecks.h"
#include "Pictures/RowStages.h"

#include <optional>

namespace FFmpegBridge {
namespace {

constexpr int kLargestReduction = 4; // a sixteenth of each side

// The power of two that divides both sides.
std::optional<int> FindReduction(const PictureView& source, const PictureTarget& target) {
    // Odd sizes may have been rounded either way: a width of 1081 halves to 540 or 541.
    auto fits = [](int from, int to, int shift) {
        return to == from >> shift || to == Reduced(from, shift);
    };
    // One shift has to fit both sides, and the smallest is taken: 1920 x 1080 to 480 x 270 gives
    // 2.
    for (int shift = 0; shift <= kLargestReduction; ++shift)
        if (fits(source.width, target.width, shift) && fits(source.height, target.height, shift))
            return shift;
    return std::nullopt;
}

// From an even row on.
template<class Picture>
Picture RowsOf(Picture picture, int first, int count) {
    // `first` must be even because chroma of 4:2:0 moves by half of it: from row 4 on, chroma
    // starts at its row 2.
    for (size_t plane = 0; plane < kComponents; ++plane)
        if (picture.planes[plane])
            picture.planes[plane] +=
                picture.rowSteps[plane] * (first >> ShiftsOf(picture.format, int(plane)).rows);
    picture.height = count;
    return picture;
}

template<class Picture>
Picture Field(Picture picture, int field) {
    // A field starts at its own first row and then skips every other one, in chroma as in luma.
    for (size_t plane = 0; plane < kComponents; ++plane) {
        if (picture.planes[plane])
            picture.planes[plane] += picture.rowSteps[plane] * field;
        picture.rowSteps[plane] *= 2;
    }
    // The first field has the extra row of an odd height: 5 rows split into 3 and 2.
    picture.height = (picture.height + 1 - field) / 2;
    picture.isInterlaced = false;
    return picture;
}

// Where rows share their chroma, each field keeps to its own: new colours change the luma, too.
bool NeedsFields(const PictureView& source, const PictureTarget& target, int reduction) {
    const bool sharesChroma =
        ShiftsOf(source.format.chroma).rows > 0 || ShiftsOf(target.format.chroma).rows > 0;
    // Two rows of 4:2:0 have a single row of chroma, so a second field would find none of its own.
    // A reduction averages neighbouring rows of both fields anyway.
    return source.isInterlaced && reduction == 0 && source.height > 2 && sharesChroma;
}

float FullRangeFactor(const PictureFormat& from, const PictureFormat& to) {
    return float(LargestSample(to)) / float(LargestSample(from));
}

Grid GridOf(const PictureFormat& format, int width, int height) {
    return {width, height, format.chroma};
}

// Levels for each component where none depends on the others.
std::array<RowLevel, kComponents> LevelsBetween(const PictureFormat& from, const PictureFormat& to,
                                                const SampleMatrix* matrix) {
    std::array<RowLevel, kComponents> levels{};
    for (size_t component = 0; component < 3; ++component) {
        // A matrix is used here for its diagonal alone, which suffices when just the range
        // changes. Without one, RGB is stretched from largest to largest sample, 255 to 1023,
        // while Y'CbCr is multiplied by a power of two, which takes 235 in 8 bits to 940 in 10.
        if (matrix)
            levels[component] = {float(matrix->factors[component][component]),
                                 float(matrix->offsets[component])};
        else if (from.isRGB)
            levels[component].factor = FullRangeFactor(from, to);
        else
            levels[component].factor = float(1 << to.bits) / float(1 << from.bits);
    }
    // Alpha uses the full range whatever the range of the colours, so the matrix has no say in it.
    levels[kAlpha].factor = FullRangeFactor(from, to);
    return levels;
}

void ConvertLevels(const PictureView& source, const PictureTarget& target, int reduction,
                   const SampleMatrix* matrix) {
    // Each stage refers to the one before it, and the first to the picture, so all of them must
    // live until WritePicture returns.
    PictureRows rows(source);
    const Grid grid = GridOf(target.format, target.width, target.height);
    AreaRows area(rows, GridOf(source.format, source.width, source.height), grid, reduction);
    LevelRows levels(area, grid, LevelsBetween(source.format, target.format, matrix),
                     LargestSample(target.format));
    WritePicture(levels, target);
}

void ConvertColors(const PictureView& source, const PictureTarget& target, int reduction,
                   const SampleMatrix& matrix) {
    PictureRows rows(source);
    // The matrix needs three components for every pixel, so chroma is first brought to 4:4:4 at
    // the target's size. The second AreaRows reduces it again to the target's sampling; its
    // reduction is 0 because the size is already right.
    const Grid full{target.width, target.height, ChromaSampling::Full444};
    AreaRows pixels(rows, GridOf(source.format, source.width, source.height), full, reduction);
    MatrixRows colors(pixels, target.width, matrix, FullRangeFactor(source.format, target.format),
                      LargestSample(target.format));
    AreaRows area(colors, full, GridOf(target.format, target.width, target.height), 0);
    WritePicture(area, target);
}

template<class Work>
bool Run(const PictureView& source, const PictureTarget& target, Work work) {
    const std::optional<int> reduction = FindReduction(source, target);
    if (!reduction)
        return false;
    if (!NeedsFields(source, target, *reduction)) {
        work(source, target, *reduction);
        return true;
    }
    // Two rows behind the last whole four have one row of chroma between them.
    const int shared = source.height % 4 == 2 ? 2 : 0, height = source.height - shared;
    // With 6 rows of 4:2:0, the fields share out rows 0 to 3 and chroma rows 0 and 1; rows 4 and 5
    // follow as a picture of their own with chroma row 2. Fields of three rows would ask for a
    // chroma row 3, which isn't there.
    for (const int field : {0, 1})
        work(Field(RowsOf(source, 0, height), field), Field(RowsOf(target, 0, height), field), 0);
    if (shared > 0)
        work(RowsOf(source, height, shared), RowsOf(target, height, shared), 0);
    return true;
}

} // namespace

bool CopyPlanes(const PictureView& source, const PictureTarget& target) {
    // Going between RGB and Y'CbCr takes a matrix, which this function doesn't have.
    if (!IsUsable(source) || !IsUsable(target) || source.format.isRGB != target.format.isRGB)
        return false;
    if (CanCopyDirectly(source, target)) {
        CopyDirectly(source, target);
        return true;
    }
    return Run(source, target, [](const PictureView& from, const PictureTarget& to, int reduction) {
        // Asked anew for each field, since Run may pass fields here instead of the whole pictures.
        if (CanReduceChroma(from, to))
            ReduceChroma(from, to);
        else
            ConvertLevels(from, to, reduction, nullptr);
    });
}

bool ConvertPlanes(const PictureView& source, const YCbCrCoding& sourceCoding,
                   const PictureTarget& target, const YCbCrCoding& targetCoding) {
    if (!IsUsable(source) || !IsUsable(target))
        return false;
    // RGB on both sides needs no matrix, so the codings are not consulted.
    const bool keepsMatrix =
        source.format.isRGB == target.format.isRGB &&
        (source.format.isRGB || IsSameMatrix(sourceCoding.matrix, targetCoding.matrix));
    if (keepsMatrix &&
        (source.format.isRGB || sourceCoding.isFullRange == targetCoding.isFullRange))
        return CopyPlanes(source, target);

    const std::optional<SampleMatrix> matrix =
        MatrixBetween(source.format, sourceCoding, target.format, targetCoding);
    // Nothing has been written to the target at this point.
    if (!matrix)
        return false;
    return Run(source, target,
               [&](const PictureView& from, const PictureTarget& to, int reduction) {
                   // The same matrix with another range changes each component by itself, so
                   // chroma can keep its sampling and is spared the way through 4:4:4.
                   if (keepsMatrix)
                       ConvertLevels(from, to, reduction, &*matrix);
                   else
                       ConvertColors(from, to, reduction, *matrix);
               });
}

} // namespace FFmpegBridge
