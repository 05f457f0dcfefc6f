#include "SonyRAW/SonyRawVideoFrame.h"

#include "Framework/GPUDevices.h"
#include "SonyRAW/SonyRawConversion.h"

#include <utility>

namespace Wendrix {

using namespace quonmediatypes;
using Tarvel::VideoFrameRef;

SonyRawDecodeParams::SonyRawDecodeParams() = default;
SonyRawDecodeParams::SonyRawDecodeParams(const SonyRawDecodeParams&) = default;
SonyRawDecodeParams::SonyRawDecodeParams(SonyRawDecodeParams&&) noexcept = default;
SonyRawDecodeParams& SonyRawDecodeParams::operator=(const SonyRawDecodeParams&) = default;
SonyRawDecodeParams& SonyRawDecodeParams::operator=(SonyRawDecodeParams&&) noexcept = default;
SonyRawDecodeParams::~SonyRawDecodeParams() = default;

SonyRawVideoFrame::SonyRawVideoFrame(const PixelFormat& format, int32_t width, int32_t height,
                                     const PixelAspectRatio& ratio,
                                     const color::ColorSpace& colorSpace,
                                     std::shared_ptr<Dravik::Device> device)
    : RawVideoFrame(format, width, height, ratio, colorSpace, std::move(device)) {}

VideoFrameRef SonyRawVideoFrame::MakeSimilarFrame(uint32_t width, uint32_t height) const {
    return MakeSonyRawVideoFrame(GetPixelFormat(), width, height, GetPixelAspectRatio(),
                                 GetColorSpace());
}

int32_t
SonyRawVideoFrame::ConvertToGPUVideoFrameImpl(const VideoFrameRef& target, RenderQuality,
                                              const std::shared_ptr<Dravik::ColorConvertParams>&,
                                              const quoncore::utility::Guid&) {
    return SonyRaw::ConvertToGPUFrame(GetParams(), target);
}

int32_t SonyRawVideoFrame::ConvertToCPUVideoFrameImpl(const VideoFrameRef& target) {
    return ConvertThroughGPUFrame(target, kPixelFormat_GPU16f, "SonyRawVideoFrame");
}

VideoFrameRef MakeSonyRawVideoFrame(const PixelFormat& format, uint32_t width, uint32_t height,
                                    const PixelAspectRatio& ratio,
                                    const color::ColorSpace& colorSpace) {
    const auto frame = quoncore::allocator::MakeShared<SonyRawVideoFrame>(
        format, int32_t(width), int32_t(height), ratio, colorSpace,
        GetPrimaryDeviceForFramework(Dravik::DeviceFramework::CUDA));
    quoncore::classref::ClassWatcher::AddObject(frame);
    return VideoFrameRef(std::shared_ptr<Pelmora::IVideoFrame>(frame));
}

int32_t CreateSonyRawVideoFrame(VideoFrameRef& frame, PixelFormat format, uint32_t width,
                                uint32_t height, const PixelAspectRatio& ratio,
                                const color::ColorSpace& colorSpace) {
    const VideoFrameRef made = MakeSonyRawVideoFrame(format, width, height, ratio, colorSpace);
    if (!made)
        return Tarvel::kResult_NoMemory;
    frame = made;
    return Tarvel::kResult_Success;
}

} // namespace Wendrix
