#pragma once

#include "Tarvel/Frames.h"
#include "Tarvel/Interfaces.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace Tarvel {

// Of frames in a format that only its maker knows: the pixel format says what the object is.
class QUON_API ICustomMemoryVideoFrame : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::ICustomMemoryVideoFrame";

    virtual const std::shared_ptr<void>& GetObject() const = 0;
    // What the picture takes, wherever it lies, for those who count memory.
    virtual size_t GetSize() const = 0;
    virtual size_t GetAllocatedSize() const = 0;
};

// A frame that keeps the object alive. It offers no memory: nobody else could read it. Clones share
// the object. Empty without an object, for sizes below 1 and for formats that aren't custom.
QUON_API VideoFrameRef CreateCustomMemoryVideoFrame(
    const quonmediatypes::PixelFormat& format, std::shared_ptr<void> object, size_t size,
    int32_t width, int32_t height, size_t allocatedSize,
    const quonmediatypes::PixelAspectRatio& ratio,
    const quonmediatypes::color::ColorSpace& colorSpace);

} // namespace Tarvel
