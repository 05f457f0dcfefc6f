// How the components of a codestream get into the host's pixels.
#pragma once

#include "Framework/PixelRows.h"
#include "Kakadu/KakaduFormats.h"

#include <Kakadu/RegionDecompressor.h>
#include <Plexar/Color.h>
#include <quoncore/allocator.h>

#include <array>
#include <memory>
#include <optional>

namespace Wendrix::Kakadu {

// Of pixels in floating point.
struct ColorSettings {
    bool isXYZ = false; // digital cinema's, to be made RGB
    bool convertsFromPQ = false;
    std::optional<Plexar::ColorPrimaries> primaries{}; // of PQ; else Rec. 2020's
};

// Which sample of a pixel each component is for. Empty when the format has no such sample.
using ChannelOffsets = std::array<int, 4>;
std::optional<ChannelOffsets> FindChannelOffsets(const FrameFormat& format, uint32_t order);

// A codestream's rows, or the first ones of them, and where they go in the picture.
struct FieldRows {
    kdu_core::kdu_codestream codestream;
    kdu_core::kdu_dims size;
    int firstRow = 0;
    int distance = 1; // to the next row
    kdu_core::kdu_thread_env* threads = nullptr;
};

class PictureTarget {
public:
    PictureTarget(const FrameFormat& format, const Framework::PixelRows& rows,
                  const ChannelOffsets& offsets)
        : mFormat(format), mRows(rows), mOffsets(offsets) {}

    // For a picture of this size at the top left. False without memory.
    bool Prepare(const kdu_core::kdu_dims& size);
    void Write(const FieldRows& field);
    // Once all rows are there.
    void Finish(const ColorSettings& colors);

private:
    void WriteColors(const FieldRows& field);
    void WriteYCbCr(const FieldRows& field);
    template<typename Sample>
    void MakeOpaque(Sample white) const;
    void ConvertColors(const ColorSettings& colors) const;
    void PackWords() const;

    // Ten-bit formats are packed at the end: B G R, or planes of Y, Cb and Cr.
    uint16_t* Plane(int component) const;
    int PlaneColumns(int component) const;

    const FrameFormat& mFormat;
    const Framework::PixelRows mRows;
    const ChannelOffsets mOffsets;
    kdu_core::kdu_dims mSize;
    std::shared_ptr<quoncore::allocator::RecycledMemory> mWords;
    bool mLacksAlpha = false;
};

} // namespace Wendrix::Kakadu
