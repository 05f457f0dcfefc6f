// The path of a RectConversion to formats of 8 and 10 bits, whose rows are planes of integers.
#pragma once

#include "FloatMatrix.h"
#include "IntegerMatrix.h"
#include "IntegerRows.h"
#include "RectConversion.h"

namespace Plexar {

// Rows from formats of 8 and 10 bits.
class IntegerSource {
public:
    // Both sample sizes come from the layouts, so the matrix reads and writes samples just as the
    // layouts store them. The source layout is kept by reference and must outlive this object.
    IntegerSource(const quonmediatypes::PixelFormat& from, const IntegerLayout& fromLayout,
                  const quonmediatypes::PixelFormat& to, const IntegerLayout& toLayout)
        : mLayout(fromLayout), mMatrix(from, fromLayout.sampleBytes, to, toLayout.sampleBytes) {}

    void Read(const ConstRow& from, int width, uint8_t* row) const {
        // Apply would leave the row unwritten in this case, so the layout reads straight into it.
        if (mMatrix.IsIdentity()) {
            mLayout.read(from, width, row);
            return;
        }
        alignas(16) uint8_t source[4 * kPlaneBytes];
        mLayout.read(from, width, source);
        mMatrix.Apply(source, row, width);
        std::copy_n(source + 3 * kPlaneBytes, width, row + 3 * kPlaneBytes);
    }

private:
    const IntegerLayout& mLayout;
    const IntegerMatrix mMatrix;
};

// Rows from deeper ones.
class FloatSource {
public:
    // The levels kept here are the source's and serve the reader; the matrix gets those of the
    // target, since its output is already in that format.
    FloatSource(const Picture& from, const quonmediatypes::PixelFormat& to,
                const IntegerLayout& toLayout)
        : mLayout(*from.layout), mLevels(GetLevels(from.format)), mHasAlpha(from.format.HasAlpha()),
          mIsCommonForm(HasCommonForm(from.format)),
          mMatrix(GetColorMatrix(from.format, to), GetLevels(to), toLayout.sampleBytes) {}

    void Read(const ConstRow& from, int width, uint8_t* row) const {
        // Takes the floats where they lie, without a copy. Apply consumes whole blocks, so this is
        // limited to widths that are a multiple of 8: at width 13 it would read 3 pixels past the
        // row.
        if (mIsCommonForm && width % FloatMatrix::kPixels == 0) {
            mMatrix.Apply(reinterpret_cast<const float*>(from[0]), width, row);
            return;
        }
        alignas(16) float source[4 * (kStrip + 16)];
        mLayout.read(from, width, mLevels, mHasAlpha, source);
        // Clears the 8 pixels after the row, so that the last block of Apply reads defined values.
        // The spare 16 pixels in the buffer leave room for this as long as the width is at most
        // kStrip.
        std::fill_n(source + 4 * width, 4 * FloatMatrix::kPixels, 0.0f);
        mMatrix.Apply(source, width, row);
    }

private:
    const RowLayout& mLayout;
    const Levels mLevels;
    const bool mHasAlpha;
    const bool mIsCommonForm; // needs no reading
    const FloatMatrix mMatrix;
};

// Offers the same members as FloatPath, but on planes of integers. ReadSource leaves the row in
// the target's format, so every later step goes by the target layout alone. The source and the
// layout are held by reference and have to outlive the path.
template<typename Source>
class IntegerPath {
public:
    using Sample = uint8_t;
    static constexpr int kRowSamples = 4 * kPlaneBytes;

    IntegerPath(const Source& source, const IntegerLayout& to, bool keepsAlpha)
        : mSource(source), mTo(to), mKeepsAlpha(keepsAlpha) {}

    void ReadSource(const ConstRow& from, int width, uint8_t* row) const {
        mSource.Read(from, width, row);
        if (!mKeepsAlpha)
            std::fill_n(row + 3 * kPlaneBytes, width, uint8_t(255));
    }
    // Pixels already in the target need no matrix, only the target layout's own reader.
    void ReadTarget(const ConstRow& from, int width, uint8_t* row) const {
        mTo.read(from, width, row);
    }
    // Offsets are counted in samples and scaled to bytes within each plane: skipping 5 pixels of
    // two bytes starts 10 bytes in.
    void Copy(const uint8_t* from, int skipped, int width, uint8_t* to, int toX) const {
        const int size = mTo.sampleBytes;
        for (int plane = 0; plane < 4; ++plane)
            std::copy_n(from + plane * kPlaneBytes + skipped * size, width * size,
                        to + plane * kPlaneBytes + toX * size);
    }
    void Write(const uint8_t* row, int width, const MutableRow& to) const {
        mTo.write(row, width, to);
    }
    // May be called only if the target layout has a writeChroma function, since the pointer can be
    // null.
    void WriteChroma(const uint8_t* first, const uint8_t* second, int width,
                     const MutableRow& to) const {
        mTo.writeChroma(first, second, width, to);
    }

private:
    const Source& mSource;
    const IntegerLayout& mTo;
    const bool mKeepsAlpha;
};

} // namespace Plexar
