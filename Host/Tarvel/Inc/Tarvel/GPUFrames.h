// Frames in the memory of a GPU.
#pragma once

#include "Dravik/Device.h"
#include "quoncore/allocator.h"
#include "quoncore/guid.h"
#include "Tarvel/Frames.h"
#include "Tarvel/Interfaces.h"

#include <cstdint>
#include <memory>

namespace Tarvel {

class QUON_API IGPUVideoFrame : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IGPUVideoFrame";

    // What a frame cache knows it by.
    virtual void SetIdentifier(const quoncore::utility::Guid& identifier) = 0;
    virtual quoncore::utility::Guid GetIdentifier() const = 0;
};

class QUON_API IGPUVideoFrameMemoryAccess : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IGPUVideoFrameMemoryAccess";

    virtual void* GetDeviceAddress() = 0;
    virtual size_t GetSize() const = 0;
};

// A frame of undefined pixels that also offers IGPUVideoFrame, IGPUVideoFrameMemoryAccess,
// IVideoFrame2DPixelMemoryAccess (with addresses of the device) and ICompletionEventVideoFrame.
// Rows have no padding. With `bytes` 0 the size follows from the format; what is too small for the
// picture is refused. The other two numbers are 0, memory and source frame empty, the flag false.
//
// kResult_NoMemory without a device, for formats of unknown layout, sizes below 1 or too large, and
// without memory; the reference is then empty.
QUON_API int32_t CreateGPUVideoFrame(
    VideoFrameRef& frame, const std::shared_ptr<Dravik::Device>& device,
    const quonmediatypes::PixelFormat& format, int32_t width, int32_t height,
    const quonmediatypes::PixelAspectRatio& ratio, quonmediatypes::FieldType fieldType,
    const quonmediatypes::Point& origin, const quonmediatypes::color::ColorSpace& colorSpace,
    uint64_t, uint64_t, uint64_t bytes,
    const std::shared_ptr<quoncore::allocator::RecycledMemory>& memory,
    const VideoFrameRef& sourceFrame, bool);

namespace GPUFrameManipulators {

// How colours are managed on the way. Nothing is, so far.
struct ColorManagementSettings {};

// Waits until the frame's event is complete and makes a host frame of the part within the bounds,
// converted to the format. Empty for a frame without GPU memory, bounds that don't lie in it,
// formats that can't be converted, and without memory. The flag is false, the second format 'badf'.
QUON_API VideoFrameRef ReadBackFrame(
    const VideoFrameRef& frame, const quonmediatypes::PixelFormat& format,
    const quonmediatypes::Rect& bounds, const quonmediatypes::PixelAspectRatio& ratio,
    quonmediatypes::FieldType fieldType, quonmediatypes::RenderQuality quality, bool,
    const quonmediatypes::PixelFormat&, const quonmediatypes::color::ColorSpace& colorSpace,
    const ColorManagementSettings& settings);

// The same into a host frame of the same size that exists already, all planes included. It is
// untouched when the answer is negative.
QUON_API int32_t ReadBackInto(const VideoFrameRef& frame, const VideoFrameRef& target);

} // namespace GPUFrameManipulators
} // namespace Tarvel
