#include "Tarvel/CustomMemoryFrame.h"

#include "quoncore/allocator.h"
#include "Tarvel/VideoFrameTemplate.h"

#include <utility>

namespace Tarvel {

using namespace quonmediatypes;

namespace {

class CustomMemoryInterfaces : public Pelmora::IVideoFrame, public ICustomMemoryVideoFrame {};

class CustomMemoryVideoFrame final : public VideoFrameTemplate<CustomMemoryInterfaces> {
public:
    CustomMemoryVideoFrame(const PixelFormat& format, std::shared_ptr<void> object, size_t size,
                           int32_t width, int32_t height, size_t allocatedSize,
                           const PixelAspectRatio& ratio, const color::ColorSpace& colorSpace)
        : VideoFrameTemplate(format, width, height, ratio, colorSpace), mObject(std::move(object)),
          mSize(size), mAllocatedSize(allocatedSize) {}

    VideoFrameRef CloneFrame() override {
        const Rect bounds = GetBounds();
        const VideoFrameRef frame = CreateCustomMemoryVideoFrame(
            GetPixelFormat(), mObject, mSize, bounds.right, bounds.bottom, mAllocatedSize,
            GetPixelAspectRatio(), GetColorSpace());
        frame->SetFieldType(GetFieldType());
        return frame;
    }

    const std::shared_ptr<void>& GetObject() const override { return mObject; }
    size_t GetSize() const override { return mSize; }
    size_t GetAllocatedSize() const override { return mAllocatedSize; }

    void* QueryInterface(std::string_view name) override {
        return FindInterface<IVideoFrame, ICustomMemoryVideoFrame>(this, name);
    }

private:
    const std::shared_ptr<void> mObject;
    const size_t mSize;
    const size_t mAllocatedSize;
};

} // namespace

VideoFrameRef CreateCustomMemoryVideoFrame(const PixelFormat& format, std::shared_ptr<void> object,
                                           size_t size, int32_t width, int32_t height,
                                           size_t allocatedSize, const PixelAspectRatio& ratio,
                                           const color::ColorSpace& colorSpace) {
    if (!object || width < 1 || height < 1 || !format.IsCustom())
        return {};
    return quoncore::allocator::MakeShared<CustomMemoryVideoFrame>(
        format, std::move(object), size, width, height, allocatedSize, ratio, colorSpace);
}

} // namespace Tarvel
