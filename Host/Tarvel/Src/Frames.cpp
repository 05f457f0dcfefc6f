#include "Tarvel/Frames.h"

#include "quoncore/allocator.h"
#include "Tarvel/Interfaces.h"
#include "Tarvel/VideoFrameTemplate.h"

#include <cstdlib>

namespace Tarvel {

using namespace quonmediatypes;

namespace {

class HostFrameInterfaces : public Pelmora::IVideoFrame,
                            public IHostVideoFrame,
                            public IVideoFrameMemoryAccess,
                            public IVideoFrame2DPixelMemoryAccess {};

// Beyond it a size is an error and no picture.
constexpr size_t kLargestFrame = size_t(1) << 38;

// Pages that nobody touches cost nothing, so the memory follows what is decoded into the frame.
std::shared_ptr<std::byte> AllocateZeroes(size_t size) {
    constexpr size_t kAlignment = 64;
    if (size == 0 || size > kLargestFrame)
        return nullptr;
    const std::shared_ptr<void> block(std::calloc(1, size + kAlignment), std::free);
    if (!block)
        return nullptr;
    const auto address = reinterpret_cast<uintptr_t>(block.get());
    const size_t offset = (kAlignment - address % kAlignment) % kAlignment;
    return {block, static_cast<std::byte*>(block.get()) + offset};
}

class HostVideoFrame final : public VideoFrameWithRows<HostFrameInterfaces> {
public:
    HostVideoFrame(std::shared_ptr<std::byte> memory, size_t size, const PixelFormat& format,
                   int32_t width, int32_t height, const PixelAspectRatio& ratio,
                   const color::ColorSpace& colorSpace)
        : VideoFrameWithRows(memory.get(), UncompressedPixelFormatRowBytes(format, width), format,
                             width, height, ratio, colorSpace),
          mMemory(std::move(memory)), mSize(size) {}

    quoncore::classref::InterfaceRef<IVideoFrame> CloneFrame() override {
        const Rect bounds = GetBounds();
        VideoFrameRef frame;
        CreateVideoFrame(frame, GetPixelFormat(), bounds.right, bounds.bottom,
                         GetPixelAspectRatio(), GetColorSpace(), false, false);
        if (frame)
            frame->SetFieldType(GetFieldType());
        return frame;
    }

    int32_t Lock() override { return kResult_Success; }
    int32_t Unlock() override { return kResult_Success; }
    bool HasMemory() const override { return true; }

    void* GetAddress() override { return mMemory.get(); }
    size_t GetSize() const override { return mSize; }
    size_t GetAllocatedSize() const override { return mSize; }

    void* QueryInterface(std::string_view name) override {
        return FindInterface<IVideoFrame, IHostVideoFrame, IVideoFrameMemoryAccess,
                             IVideoFrame2DPixelMemoryAccess>(this, name);
    }

private:
    const std::shared_ptr<std::byte> mMemory;
    const size_t mSize;
};

} // namespace

int32_t CreateVideoFrame(VideoFrameRef& frame, const PixelFormat& format, int32_t width,
                         int32_t height, const PixelAspectRatio& ratio,
                         const color::ColorSpace& colorSpace, bool, bool) {
    frame.Reset();
    const size_t size = PixelFormatSize(format, width, height);
    std::shared_ptr<std::byte> memory = AllocateZeroes(size);
    if (!memory)
        return kResult_NoMemory;
    frame = quoncore::allocator::MakeShared<HostVideoFrame>(std::move(memory), size, format, width,
                                                            height, ratio, colorSpace);
    return kResult_Success;
}

bool IsRectNativeToFrame(const Rect& rect, const Rect& bounds, const PixelFormat& format) {
    const ChromaSampling chroma = format.Chroma();
    const auto isNative = [](int32_t edge, int32_t step, int32_t last) {
        return edge % step == 0 || edge == last;
    };
    const int32_t columns = chroma == ChromaSampling::Full ? 1 : 2;
    const int32_t rows = chroma == ChromaSampling::Quarter420 ? 2 : 1;
    return isNative(rect.left, columns, bounds.right) &&
           isNative(rect.right, columns, bounds.right) && isNative(rect.top, rows, bounds.bottom) &&
           isNative(rect.bottom, rows, bounds.bottom);
}

PixelFormat WithAlphaType(const PixelFormat& format, AlphaType type) {
    const PixelFormatProperties properties = (format.properties & ~0x700u) | uint32_t(type) << 8;
    if (format.IsCustom()) {
        const uint32_t code = FindCustomPixelFormatByProperties(properties);
        return code == PixelFormat().code ? PixelFormat() : PixelFormat{code, properties};
    }
    const uint32_t code = GuessNameForProperties(properties);
    if (code == PixelFormat().code)
        return {};
    return {code, code == 0 ? kUndescribedProperties : (properties & ~0x100000u) | 0x80000u};
}

} // namespace Tarvel
