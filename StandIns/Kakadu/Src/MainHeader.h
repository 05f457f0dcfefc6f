// What stands before the first tile-part of a codestream.
#pragma once

#include <cstdint>
#include <span>

namespace kdu_core {

enum class Segment : uint16_t {
    Size = 0xFF51,
    CodingStyle = 0xFF52,
    Registration = 0xFF63,
    TilePart = 0xFF90,
};

// Where the segment's marker stands; the size of all bytes when the header has none.
size_t FindSegment(std::span<const uint8_t> codestream, Segment segment);

// Refuses headers that claim more tiles or packets than so many bytes could hold: OpenJPEG takes
// memory for each before it looks at them.
void CheckMainHeader(std::span<const uint8_t> codestream);

// Samples of the image's largest component, at the most.
uint64_t CountPixels(std::span<const uint8_t> codestream);

} // namespace kdu_core
