#pragma once

#include "quoncore/allocator.h"
#include "Tarvel/Frames.h"

#include <memory>

namespace Tarvel {

// A 'bgra' frame, or 'BgrA' for images of 16 bits a sample; bottom row first, as these formats
// store it. An empty reference when the image is damaged, cut off or too large for the memory.
QUON_API VideoFrameRef
DecompressPNG(const std::shared_ptr<const quoncore::allocator::RecycledMemory>& image);

} // namespace Tarvel
