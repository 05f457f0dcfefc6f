/*
 * Makes video frames that carry ARRI RAW decode parameters and decodes them only when a conversion
 * is asked for. A conversion to a GPU frame hands the parameters to ArriRaw::ConvertToGPUFrame;
 * one to a CPU frame takes the way through a GPU frame. CreateArriRawVideoFrame is the entry that
 * first checks for GPU acceleration, and it shares MakeArriRawVideoFrame with MakeSimilarFrame, so
 * that both kinds of frame are registered alike.
 */
#include "ArriRaw/ArriRawVideoFrame.h"

#include "ArriRaw/ArriRawConversion.h"
#include "Framework/GPUDevices.h"
#include "Framework/Trace.h"
#include "Wendrix/GPURenderers.h"

#include <Pelmora/Pelmora.h>

#include <utility>

namespace Wendrix {

using namespace quonmediatypes;
using quoncore::utility::Guid;
using Tarvel::VideoFrameRef;

// Defaulted here and not in the class, so the code that copies, moves and destroys the members is
// generated in this file alone.
ArriRawDecodeParams::ArriRawDecodeParams() = default;
ArriRawDecodeParams::ArriRawDecodeParams(const ArriRawDecodeParams&) = default;
ArriRawDecodeParams::ArriRawDecodeParams(ArriRawDecodeParams&&) noexcept = default;
ArriRawDecodeParams& ArriRawDecodeParams::operator=(const ArriRawDecodeParams&) = default;
ArriRawDecodeParams& ArriRawDecodeParams::operator=(ArriRawDecodeParams&&) noexcept = default;
ArriRawDecodeParams::~ArriRawDecodeParams() = default;

namespace {

// A renderer outside the table gives a null device, which the constructor passes on to the base
// class as it is.
std::shared_ptr<Dravik::Device> FindDevice(const Guid& renderer) {
    using Dravik::DeviceFramework;
    constexpr std::pair<Guid, DeviceFramework> kFrameworks[] = {
        {kRenderer_Metal, DeviceFramework::Metal},
        {kRenderer_CUDA, DeviceFramework::CUDA},
        {kRenderer_OpenCL, DeviceFramework::OpenCL},
        {kRenderer_Fourth, DeviceFramework::Fourth},
    };
    for (const auto& [known, framework] : kFrameworks)
        if (known == renderer)
            return GetPrimaryDeviceForFramework(framework);
    return nullptr;
}

} // namespace

// The renderer is used twice: its device goes to the base class, and the id itself is kept for
// later conversions and similar frames.
ArriRawVideoFrame::ArriRawVideoFrame(const PixelFormat& format, int32_t width, int32_t height,
                                     const PixelAspectRatio& ratio,
                                     const color::ColorSpace& colorSpace, const Guid& renderer)
    : RawVideoFrame(format, width, height, ratio, colorSpace, FindDevice(renderer)),
      mRenderer(renderer) {}

// Only the size differs from this frame. The decode parameters aren't handed over, so whoever asks
// for the frame has to supply them.
VideoFrameRef ArriRawVideoFrame::MakeSimilarFrame(uint32_t width, uint32_t height) const {
    return MakeArriRawVideoFrame(GetPixelFormat(), width, height, GetPixelAspectRatio(),
                                 GetColorSpace(), mRenderer);
}

// Two renderers meet here: mRenderer, which the frame was made for, and the argument, which this
// conversion is asked for. The quality isn't used.
int32_t ArriRawVideoFrame::ConvertToGPUVideoFrameImpl(
    const VideoFrameRef& target, RenderQuality,
    const std::shared_ptr<Dravik::ColorConvertParams>& params, const Guid& renderer) {
    // Right and bottom stand for width and height, which holds for bounds that start at 0, 0.
    const Rect bounds = GetBounds();
    return ArriRaw::ConvertToGPUFrame(GetParams(), mRenderer, {bounds.right, bounds.bottom}, target,
                                      params, renderer);
}

// The picture passes through kPixelFormat_GPU32f, so this path needs a working GPU conversion as
// well.
int32_t ArriRawVideoFrame::ConvertToCPUVideoFrameImpl(const VideoFrameRef& target) {
    return ConvertThroughGPUFrame(target, kPixelFormat_GPU32f, "ArriRawVideoFrame");
}

VideoFrameRef MakeArriRawVideoFrame(const PixelFormat& format, uint32_t width, uint32_t height,
                                    const PixelAspectRatio& ratio,
                                    const color::ColorSpace& colorSpace, const Guid& renderer) {
    const auto frame = quoncore::allocator::MakeShared<ArriRawVideoFrame>(
        format, int32_t(width), int32_t(height), ratio, colorSpace, renderer);
    // The watcher is given the shared pointer, so this can't move into the constructor, where no
    // shared pointer owns the frame yet.
    quoncore::classref::ClassWatcher::AddObject(frame);
    return VideoFrameRef(std::shared_ptr<Pelmora::IVideoFrame>(frame));
}

// Without acceleration the caller's frame stays untouched; it is assigned only on the way to
// success.
int32_t CreateArriRawVideoFrame(VideoFrameRef& frame, PixelFormat format, uint32_t width,
                                uint32_t height, const PixelAspectRatio& ratio,
                                const color::ColorSpace& colorSpace, const Guid& renderer) {
    if (!Pelmora::IsGPUAccelerationAvailable()) {
        WENDRIX_TRACE(7, "Wendrix", "No GPU acceleration for ARRI RAW frames");
        return Tarvel::kResult_Unsupported;
    }
    frame = MakeArriRawVideoFrame(format, width, height, ratio, colorSpace, renderer);
    return Tarvel::kResult_Success;
}

} // namespace Wendrix
