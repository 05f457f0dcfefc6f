#include "Tarvel/CompressedFrame.h"

#include "Tarvel/VideoFrameTemplate.h"

#include <utility>

namespace Tarvel {

using namespace quonmediatypes;
using quoncore::allocator::RecycledMemory;

namespace {

class CompressedFrameInterfaces : public Pelmora::IVideoFrame, public IVideoFrameMemoryAccess {};

class CompressedVideoFrame final : public VideoFrameTemplate<CompressedFrameInterfaces> {
public:
    CompressedVideoFrame(std::shared_ptr<RecycledMemory> memory, int32_t width, int32_t height,
                         const PixelAspectRatio& ratio, const color::ColorSpace& colorSpace)
        : VideoFrameTemplate({}, width, height, ratio, colorSpace), mMemory(std::move(memory)) {}

    VideoFrameRef CloneFrame() override {
        const Rect bounds = GetBounds();
        VideoFrameRef frame;
        CreateCompressedVideoFrame(frame, mMemory, bounds.right, bounds.bottom,
                                   GetPixelAspectRatio(), GetFieldType(), GetColorSpace());
        return frame;
    }

    void* GetAddress() override { return mMemory->Data(); }
    size_t GetSize() const override { return mMemory->Size(); }
    size_t GetAllocatedSize() const override { return mMemory->Size(); }

    void* QueryInterface(std::string_view name) override {
        return FindInterface<IVideoFrame, IVideoFrameMemoryAccess>(this, name);
    }

private:
    const std::shared_ptr<RecycledMemory> mMemory;
};

} // namespace

int32_t CreateCompressedVideoFrame(VideoFrameRef& frame,
                                   const std::shared_ptr<RecycledMemory>& memory, int32_t width,
                                   int32_t height, const PixelAspectRatio& ratio,
                                   FieldType fieldType, const color::ColorSpace& colorSpace) {
    frame.Reset();
    if (!memory || !memory->Data() || width < 1 || height < 1)
        return kResult_NoMemory;
    frame = quoncore::allocator::MakeShared<CompressedVideoFrame>(memory, width, height, ratio,
                                                                  colorSpace);
    frame->SetFieldType(fieldType);
    return kResult_Success;
}

} // namespace Tarvel
