#include "Tarvel/GPUFrames.h"

#include "Dravik/DeviceMemory.h"
#include "Dravik/Event.h"
#include "Dravik/PictureLayout.h"
#include "Tarvel/VideoFrameTemplate.h"

#include <mutex>

namespace Tarvel {

using namespace quonmediatypes;

namespace {

class GPUFrameInterfaces : public Pelmora::IVideoFrame,
                           public IGPUVideoFrame,
                           public IGPUVideoFrameMemoryAccess,
                           public IVideoFrame2DPixelMemoryAccess,
                           public ICompletionEventVideoFrame {};

class GPUVideoFrame final : public VideoFrameWithRows<GPUFrameInterfaces> {
public:
    GPUVideoFrame(std::shared_ptr<Dravik::Device> device, std::shared_ptr<void> memory, size_t size,
                  const PixelFormat& format, int32_t width, int32_t height,
                  const PixelAspectRatio& ratio, const color::ColorSpace& colorSpace)
        : VideoFrameWithRows(memory.get(), Dravik::GetPictureLayout(format, width, height).rowBytes,
                             format, width, height, ratio, colorSpace),
          mDevice(std::move(device)), mMemory(std::move(memory)), mSize(size) {}

    // The device may still be at work on the memory.
    ~GPUVideoFrame() override {
        if (mEvent)
            mEvent->CallWhenComplete([memory = std::move(mMemory)] {});
    }

    VideoFrameRef CloneFrame() override {
        const Rect bounds = GetBounds();
        VideoFrameRef frame;
        CreateGPUVideoFrame(frame, mDevice, GetPixelFormat(), bounds.right, bounds.bottom,
                            GetPixelAspectRatio(), GetFieldType(), GetOrigin(), GetColorSpace(), 0,
                            0, mSize, nullptr, {}, false);
        return frame;
    }

    void SetIdentifier(const quoncore::utility::Guid& identifier) override {
        mIdentifier = identifier;
    }
    quoncore::utility::Guid GetIdentifier() const override { return mIdentifier; }

    void* GetDeviceAddress() override { return mMemory.get(); }
    size_t GetSize() const override { return mSize; }

    std::shared_ptr<Dravik::Device> GetDevice() const override { return mDevice; }
    void SetEvent(const std::shared_ptr<Dravik::Event>& event) override {
        const std::scoped_lock lock(mEventMutex);
        mEvent = event;
    }
    std::shared_ptr<Dravik::Event> GetEvent() const override {
        const std::scoped_lock lock(mEventMutex);
        return mEvent;
    }

    void* QueryInterface(std::string_view name) override {
        return FindInterface<IVideoFrame, IGPUVideoFrame, IGPUVideoFrameMemoryAccess,
                             IVideoFrame2DPixelMemoryAccess, ICompletionEventVideoFrame>(this,
                                                                                         name);
    }

private:
    const std::shared_ptr<Dravik::Device> mDevice;
    std::shared_ptr<void> mMemory;
    const size_t mSize;
    quoncore::utility::Guid mIdentifier;
    mutable std::mutex mEventMutex;
    std::shared_ptr<Dravik::Event> mEvent;
};

} // namespace

int32_t CreateGPUVideoFrame(VideoFrameRef& frame, const std::shared_ptr<Dravik::Device>& device,
                            const PixelFormat& format, int32_t width, int32_t height,
                            const PixelAspectRatio& ratio, FieldType fieldType, const Point& origin,
                            const color::ColorSpace& colorSpace, uint64_t, uint64_t, uint64_t bytes,
                            const std::shared_ptr<quoncore::allocator::RecycledMemory>&,
                            const VideoFrameRef&, bool) {
    frame.Reset();
    const uint64_t pictureBytes = Dravik::GetPictureLayout(format, width, height).size;
    const uint64_t size = bytes != 0 ? bytes : pictureBytes;
    if (pictureBytes == 0 || size < pictureBytes)
        return kResult_NoMemory;
    std::shared_ptr<void> memory = Dravik::AllocateDeviceMemory(device, size);
    if (!memory)
        return kResult_NoMemory;
    frame = quoncore::allocator::MakeShared<GPUVideoFrame>(device, std::move(memory), size, format,
                                                           width, height, ratio, colorSpace);
    frame->SetFieldType(fieldType);
    frame->SetOrigin(origin);
    return kResult_Success;
}

} // namespace Tarvel
