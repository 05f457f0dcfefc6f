#include "Tarvel/HardwareResident.h"

#include <optional>
#include <utility>

namespace Tarvel {

using namespace quonmediatypes;

HardwareResidentVideoFrame::HardwareResidentVideoFrame(const PixelFormat& format, int32_t width,
                                                       int32_t height,
                                                       const PixelAspectRatio& ratio,
                                                       const color::ColorSpace& colorSpace,
                                                       std::shared_ptr<Dravik::Device> device)
    : VideoFrameWithRows(nullptr, UncompressedPixelFormatRowBytes(format, width), format, width,
                         height, ratio, colorSpace),
      mDevice(std::move(device)) {}

void* HardwareResidentVideoFrame::QueryInterface(std::string_view name) {
    if (void* always = FindInterface<Pelmora::IVideoFrame, IHardwareResidentVideoFrame,
                                     IHardwareResidentFrameConversion>(this, name))
        return always;
    if (name == "Tarvel::HardwareResidentVideoFrame")
        return this;
    void* found = nullptr;
    if (OffersInterOpMemory())
        found = FindInterface<IHardwareResidentInterOpMemoryAccess>(this, name);
    if (!found && OffersGPUFrameConversion())
        found = FindInterface<IHardwareResidentGPUFrameConversion>(this, name);
    if (!found && OffersCPUFrameConversion())
        found = FindInterface<IHardwareResidentCPUFrameConversion>(this, name);
    if (!found && OffersHostFrame())
        found = FindInterface<IHostVideoFrame>(this, name);
    if (!found && HasMemory())
        found = FindInterface<IVideoFrameMemoryAccess, IVideoFrame2DPixelMemoryAccess>(this, name);
    return found;
}

int32_t HardwareResidentVideoFrame::ConvertToCPUVideoFrame(const VideoFrameRef& target) {
    return target ? ConvertToCPUVideoFrameImpl(target) : kResult_Failed;
}

int32_t HardwareResidentVideoFrame::ConvertToGPUVideoFrame(
    const VideoFrameRef& target, RenderQuality quality,
    const std::shared_ptr<Dravik::ColorConvertParams>& params,
    const quoncore::utility::Guid& renderer) {
    return target ? ConvertToGPUVideoFrameImpl(target, quality, params, renderer) : kResult_Failed;
}

int32_t HardwareResidentVideoFrame::ConvertThroughGPUFrame(const VideoFrameRef& target,
                                                           const PixelFormat& gpuFormat,
                                                           std::string_view accessName) {
    if (!quoncore::classref::Query<IVideoFrameMemoryAccess>(target))
        return kResult_Failed;
    std::optional<Dravik::ScopedExclusiveAccess> access;
    if (mDevice)
        access.emplace(mDevice, accessName);

    const Rect bounds = target->GetBounds();
    VideoFrameRef frame;
    const int32_t created = CreateGPUVideoFrame(
        frame, mDevice, gpuFormat, bounds.right, bounds.bottom, target->GetPixelAspectRatio(),
        target->GetFieldType(), target->GetOrigin(), target->GetColorSpace(), 0, 0, 0, nullptr, {},
        false);
    if (created < 0)
        return created;
    const int32_t decoded = ConvertToGPUVideoFrameImpl(frame, RenderQuality::Maximum, nullptr, {});
    if (decoded < 0)
        return decoded;
    return GPUFrameManipulators::ReadBackInto(frame, target);
}

} // namespace Tarvel
