#pragma once

#include "Wendrix/Decoder.h"

#include <cstddef>
#include <optional>
#include <span>

namespace Wendrix::GPUDecoder {

// A group of pictures, as a host hands it over.
struct DecodeSource {
    Tarvel::VideoFrameRef frame; // owns the stream
    DecodeSourceHeader header;
    std::span<const std::byte> stream;
};

// Empty when the memory is shorter than the header says. Throws NullPtrException for a frame
// without memory.
std::optional<DecodeSource> ReadDecodeSource(const Tarvel::VideoFrameRef& frame);

} // namespace Wendrix::GPUDecoder
