#include "ProRes/FrameBands.h"

#include <ProResEngine/ProResDecoder.h>

#include <algorithm>
#include <bit>

namespace Wendrix::ProRes {
namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kFrameStartBytes = 8; // size and identifier
constexpr size_t kHeightOffset = 18;
constexpr uint32_t kShortHeaderBytes = 24; // a rare kind, which has its height elsewhere
constexpr size_t kPictureHeaderBytes = 8;
constexpr int kMacroblockSize = 16;
constexpr int kFewestLines = 8; // fewer have no eighth

constexpr int MacroblocksAcross(int pixels) {
    return (pixels + kMacroblockSize - 1) / kMacroblockSize;
}

uint32_t ReadBigEndian(Bytes bytes) {
    uint32_t value = 0;
    for (const uint8_t byte : bytes)
        value = value << 8 | byte;
    return value;
}
void WriteBigEndian(size_t value, uint8_t* target, size_t count) {
    for (; count > 0; value >>= 8)
        target[--count] = uint8_t(value);
}

// Interlace mode 1 has the top field first, 2 the bottom one. An odd line belongs to the top.
int PictureHeight(int frameHeight, uint32_t interlaceMode, size_t picture) {
    if (interlaceMode == 0)
        return frameHeight;
    const bool isTop = (interlaceMode == 1) == (picture == 0);
    return (frameHeight + isTop) / 2;
}

// Cuts `count` bytes off the front. False when there are fewer.
bool Take(Bytes& from, size_t count, Bytes& taken) {
    if (count > from.size())
        return false;
    taken = from.first(count);
    from = from.subspan(count);
    return true;
}

// Gives each band its share of the picture that `rest` starts with.
bool CutPicture(Bytes& rest, const ProResDecoder::FrameHeaderInfo& frame, size_t picture,
                std::vector<FrameBand>& bands) {
    if (rest.size() < kPictureHeaderBytes)
        return false;
    const uint32_t log2SliceWidth = rest[7] >> 4, log2SliceHeight = rest[7] & 15;
    const size_t headerBytes = rest[0] >> 3;
    Bytes coded, header;
    if (log2SliceWidth > 3 || log2SliceHeight != 0 || headerBytes < kPictureHeaderBytes ||
        !Take(rest, ReadBigEndian(rest.subspan(1, 4)), coded) || !Take(coded, headerBytes, header))
        return false;

    // A row ends with a slice for each set bit of what whole slices leave.
    const auto macroblocks = uint32_t(MacroblocksAcross(int(frame.width)));
    const size_t slicesPerRow = (macroblocks >> log2SliceWidth) +
                                size_t(std::popcount(macroblocks & ((1u << log2SliceWidth) - 1)));
    const auto sizesOf = [&](int height) {
        return 2 * slicesPerRow *
               size_t(MacroblocksAcross(PictureHeight(height, frame.interlaceMode, picture)));
    };
    Bytes sizes;
    if (!Take(coded, sizesOf(int(frame.height)), sizes))
        return false;
    // Some encoders list a row more than the lower field needs: its slices begin elsewhere. Counts
    // that are too large for the header may be 0 there.
    const uint32_t listed = ReadBigEndian(header.subspan(5, 2));
    if (listed != 0 && listed != uint16_t(sizes.size() / 2))
        return false;
    for (FrameBand& band : bands) {
        FrameBand::Picture& part = band.pictures[picture];
        part.header = header;
        size_t sliceBytes = 0;
        if (!Take(sizes, sizesOf(band.height), part.sliceSizes))
            return false;
        for (size_t i = 0; i < part.sliceSizes.size(); i += 2)
            sliceBytes += ReadBigEndian(part.sliceSizes.subspan(i, 2));
        if (!Take(coded, sliceBytes, part.slices))
            return false;
    }
    return true;
}

} // namespace

std::vector<FrameBand> CutFrame(Bytes frame) {
    const Bytes behindStart = frame.subspan(kFrameStartBytes);
    const ProResDecoder::BufferChunk chunk{behindStart.data(), behindStart.size(), nullptr};
    ProResDecoder::FrameHeaderInfo header;
    const uint32_t headerBytes = ProResDecoder::ParseFrameHeader(&header, &chunk);
    if (headerBytes == 0 || headerBytes == kShortHeaderBytes || headerBytes > behindStart.size() ||
        header.interlaceMode > 2)
        return {};

    const size_t pictureCount = header.interlaceMode == 0 ? 1 : 2;
    const int linesPerBand = kMacroblockSize * int(pictureCount);
    const Bytes frameStart = frame.first(kFrameStartBytes + headerBytes);
    std::vector<FrameBand> bands;
    bands.reserve(header.height / size_t(linesPerBand) + 1);
    for (int top = 0, left = int(header.height); left > 0;) {
        const int height = left < linesPerBand + kFewestLines ? left : linesPerBand;
        bands.push_back({top, height, frameStart, {}});
        top += height;
        left -= height;
    }
    Bytes rest = behindStart.subspan(headerBytes);
    for (size_t picture = 0; picture < pictureCount; ++picture)
        if (!CutPicture(rest, header, picture, bands))
            return {};
    return bands;
}

void FrameBand::WriteFrame(uint8_t* target) const {
    uint8_t* next = target;
    const auto append = [&next](Bytes bytes) {
        uint8_t* const start = next;
        next = std::ranges::copy(bytes, start).out;
        return start;
    };
    append(frameStart);
    WriteBigEndian(FrameBytes(), target, 4);
    WriteBigEndian(size_t(height), target + kHeightOffset, 2);
    for (const Picture& picture : pictures) {
        if (picture.header.empty())
            continue;
        uint8_t* const header = append(picture.header);
        WriteBigEndian(picture.Size(), header + 1, 4);
        WriteBigEndian(picture.sliceSizes.size() / 2, header + 5, 2);
        append(picture.sliceSizes);
        append(picture.slices);
    }
}

} // namespace Wendrix::ProRes
