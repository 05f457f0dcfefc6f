// Converts a part of a picture into a part of another.
#pragma once

#include "Picture.h"

#include <algorithm>

namespace Plexar {

struct Part {
    int fromX, fromY;
    int toX, toY;
    int width, height; // inside both pictures
};

// A Path knows the common form of its rows:
//     Sample, kRowSamples       what holds kStrip pixels and the rest of a group and of a block
//     ReadSource, ReadTarget    rows of either picture, already in the target's colours
//     Copy                      a part of a row into another: skipped pixels, width, place
//     Write, WriteChroma
template<typename Path>
class RectConversion {
public:
    RectConversion(const Path& path, const Picture& from, const Picture& to, const Part& part)
        : mPath(path), mFrom(from), mTo(to), mPart(part) {}

    // Row after row, as memory is read fastest.
    void Run() {
        if (mTo.HasHalfChromaRows())
            RunChromaRows();
        else
            for (int y = mPart.toY; y < mPart.toY + mPart.height; ++y)
                ForEachStrip([&] {
                    Fetch(y, mRows[0]);
                    mPath.Write(mRows[0], mWidth, mTo.template RowAt<uint8_t>(mLeft, y));
                });
    }

private:
    using Sample = typename Path::Sample;

    bool HasRow(int y) const { return y >= mPart.toY && y < mPart.toY + mPart.height; }

    template<typename ConvertStrip>
    void ForEachStrip(const ConvertStrip& convertStrip) {
        const int group = mTo.layout->group;
        const int right = mPart.toX + mPart.width;
        const int end = std::min((right + group - 1) / group * group, mTo.width);
        for (mLeft = mPart.toX / group * group; mLeft < right; mLeft += kStrip) {
            mWidth = std::min(kStrip, end - mLeft);
            convertStrip();
        }
    }

    // Rows that share a chroma row are converted together, also when only one of them is in the
    // part.
    void RunChromaRows() {
        const int first = std::max(mPart.toY - 3, 0);
        const int last = std::min(mPart.toY + mPart.height + 3, mTo.height);
        for (int y = first; y < last; ++y) {
            const int chromaRow = mTo.ChromaRowOf(y);
            // One or two rows below, as fields and the bottom edge have it.
            int partner = y;
            bool isFirst = true;
            for (int distance = 1; distance <= 2; ++distance) {
                if (y + distance < mTo.height && mTo.ChromaRowOf(y + distance) == chromaRow)
                    partner = y + distance;
                if (y >= distance && mTo.ChromaRowOf(y - distance) == chromaRow)
                    isFirst = false;
            }
            if (isFirst && (HasRow(y) || HasRow(partner)))
                ForEachStrip([&] { ConvertRowPair(y, partner); });
        }
    }

    void ConvertRowPair(int y, int partner) {
        Sample* const second = partner == y ? mRows[0] : mRows[1];
        WriteLuma(y, mRows[0]);
        if (partner != y)
            WriteLuma(partner, second);
        mPath.WriteChroma(mRows[0], second, mWidth, mTo.template RowAt<uint8_t>(mLeft, y));
    }

    void WriteLuma(int y, Sample* row) {
        Fetch(y, row);
        if (HasRow(y))
            mPath.Write(row, mWidth, mTo.template RowAt<uint8_t>(mLeft, y));
    }

    // A row of the target as it will be: new pixels inside the part, old ones around it.
    void Fetch(int y, Sample* row) {
        const int begin = std::max(mLeft, mPart.toX);
        const int end = std::min(mLeft + mWidth, mPart.toX + mPart.width);
        const bool hasRow = HasRow(y);
        if (!hasRow || begin > mLeft || end < mLeft + mWidth)
            mPath.ReadTarget(mTo.template RowAt<const uint8_t>(mLeft, y), mWidth, row);
        if (!hasRow)
            return;

        const int x = mPart.fromX + begin - mPart.toX;
        const int skipped = x % mFrom.layout->group;
        const ConstRow from = mFrom.template RowAt<const uint8_t>(x, mPart.fromY + y - mPart.toY);
        if (skipped == 0 && begin == mLeft && end == mLeft + mWidth) {
            mPath.ReadSource(from, mWidth, row);
            return;
        }
        mPath.ReadSource(from, skipped + end - begin, mScratch);
        mPath.Copy(mScratch, skipped, end - begin, row, begin - mLeft);
    }

    const Path& mPath;
    const Picture& mFrom;
    const Picture& mTo;
    const Part mPart;
    int mLeft = 0; // of the strip
    int mWidth = 0;
    alignas(16) Sample mRows[2][Path::kRowSamples];
    alignas(16) Sample mScratch[Path::kRowSamples];
};

} // namespace Plexar
