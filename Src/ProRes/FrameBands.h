// A frame cut into bands, each of them a frame of its own. The decoder library knows whole frames
// only, but who converts its rows wants them while they lie in the processor's cache.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace Wendrix::ProRes {

// A macroblock row, of each field in interlaced frames. Points into the whole frame.
struct FrameBand {
    struct Picture {
        std::span<const uint8_t> header, sliceSizes, slices;

        size_t Size() const { return header.size() + sliceSizes.size() + slices.size(); }
    };

    size_t FrameBytes() const {
        return frameStart.size() + pictures[0].Size() + pictures[1].Size();
    }
    // Writes the band as a frame, of FrameBytes.
    void WriteFrame(uint8_t* target) const;

    int top; // in lines of the whole frame
    int height;
    std::span<const uint8_t> frameStart; // with the frame's header
    std::array<Picture, 2> pictures;     // two fields, or one picture and an empty one
};

// From top to bottom. Empty for frames that can't be cut: the library is to judge them. All tops
// can be divided by eight, and no band has less than eight lines unless the frame has. Throws
// std::bad_alloc.
std::vector<FrameBand> CutFrame(std::span<const uint8_t> frame);

} // namespace Wendrix::ProRes
