// The path of a RectConversion between any two formats.
#pragma once

#include "ColorStage.h"
#include "RectConversion.h"

namespace Plexar {

// Rows here hold four interleaved floats a pixel, already in the target's colours once ReadSource
// is done, so Copy and the write functions need no further conversion. The layouts and the colour
// stage are kept by reference and must outlive the path.
class FloatPath {
public:
    using Sample = float;
    static constexpr int kRowSamples = 4 * (kStrip + 16);

    FloatPath(const Picture& from, const Picture& to, const ColorStage& color)
        : mFrom(*from.layout), mTo(*to.layout), mColor(color), mFromLevels(GetLevels(from.format)),
          mToLevels(GetLevels(to.format)),
          mKeepsAlpha(from.format.HasAlpha() && to.format.HasAlpha()),
          mToHasAlpha(to.format.HasAlpha()) {}

    // The fourth sample is read from the source only when both formats have alpha; otherwise the
    // reader is told to leave it out.
    void ReadSource(const ConstRow& from, int width, float* row) const {
        mFrom.read(from, width, mFromLevels, mKeepsAlpha, row);
        mColor.Apply(row, width);
    }
    // Reads pixels that are in the target format already, hence no colour stage.
    void ReadTarget(const ConstRow& from, int width, float* row) const {
        mTo.read(from, width, mToLevels, mToHasAlpha, row);
    }
    void Copy(const float* from, int skipped, int width, float* to, int toX) const {
        std::copy_n(from + 4 * skipped, 4 * width, to + 4 * toX);
    }
    void Write(const float* row, int width, const MutableRow& to) const {
        mTo.write(row, width, mToLevels, to);
    }
    void WriteChroma(const float* first, const float* second, int width,
                     const MutableRow& to) const {
        mTo.writeChroma(first, second, width, mToLevels, to);
    }

private:
    const RowLayout& mFrom;
    const RowLayout& mTo;
    const ColorStage& mColor;
    const Levels mFromLevels;
    const Levels mToLevels;
    const bool mKeepsAlpha;
    const bool mToHasAlpha;
};

} // namespace Plexar
