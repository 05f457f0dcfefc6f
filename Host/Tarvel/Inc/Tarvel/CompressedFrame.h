#pragma once

#include "quoncore/allocator.h"
#include "Tarvel/Frames.h"

#include <cstdint>
#include <memory>

namespace Tarvel {

// A frame that holds a part of a compressed video, which it offers through IVideoFrameMemoryAccess.
// Size, ratio and field type are those of the video; it has no pixel format. Clones share the
// memory. kResult_NoMemory without memory and for sizes below 1.
QUON_API int32_t CreateCompressedVideoFrame(
    VideoFrameRef& frame, const std::shared_ptr<quoncore::allocator::RecycledMemory>& memory,
    int32_t width, int32_t height, const quonmediatypes::PixelAspectRatio& ratio,
    quonmediatypes::FieldType fieldType, const quonmediatypes::color::ColorSpace& colorSpace);

} // namespace Tarvel
