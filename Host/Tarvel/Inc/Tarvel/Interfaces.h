// What a video frame may offer besides Pelmora::IVideoFrame, found with quoncore::classref::Query.
#pragma once

#include "quoncore/classref.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

namespace Dravik {
class Device;
class Event;
} // namespace Dravik

namespace Tarvel {

class QUON_API IHostVideoFrame : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IHostVideoFrame";

    virtual int32_t Lock() = 0;
    virtual int32_t Unlock() = 0;
    virtual bool HasMemory() const = 0;
};

class QUON_API IVideoFrameMemoryAccess : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IVideoFrameMemoryAccess";

    virtual void* GetAddress() = 0; // the first byte, whatever the order of the rows
    virtual size_t GetSize() const = 0;
    virtual size_t GetAllocatedSize() const = 0;
};

// Rows in memory. A field's rows lie two row bytes apart.
class QUON_API IVideoFrame2DPixelMemoryAccess : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::IVideoFrame2DPixelMemoryAccess";

    virtual uint32_t GetBytesPerPixel() const = 0;
    virtual int32_t GetRowBytes() const = 0;
    virtual void* GetField0Address() = 0;
    virtual void* GetField1Address() = 0;
    virtual int32_t GetFieldRowBytes() const = 0;
    virtual int32_t GetFirstRowOfField(int32_t field) const = 0; // 0 or 1
};

// A frame that a GPU is still working on.
class QUON_API ICompletionEventVideoFrame : public virtual quoncore::classref::Unknown {
public:
    static constexpr std::string_view kInterfaceName = "Tarvel::ICompletionEventVideoFrame";

    virtual std::shared_ptr<Dravik::Device> GetDevice() const = 0;
    virtual void SetEvent(const std::shared_ptr<Dravik::Event>& event) = 0;
    virtual std::shared_ptr<Dravik::Event> GetEvent() const = 0;
};

} // namespace Tarvel
