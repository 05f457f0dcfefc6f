#include "Tarvel/HardwareResident.h"

#include "quoncore/debug.h"

#include <optional>
#include <utility>

namespace Tarvel {

using namespace quonmediatypes;

namespace {

// Of conversions. What the codec itself refuses has a reason there.
int32_t Fail(int32_t answer, std::string_view who, const char* reason) {
    QUON_TRACE(5, "Tarvel", who << ": " << reason << " (" << answer << ")\r\n");
    return answer;
}

} // namespace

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
    return target ? ConvertToCPUVideoFrameImpl(target)
                  : Fail(kResult_Failed, "ConvertToCPUVideoFrame", "no target");
}

int32_t HardwareResidentVideoFrame::ConvertToGPUVideoFrame(
    const VideoFrameRef& target, RenderQuality quality,
    const std::shared_ptr<Dravik::ColorConvertParams>& params,
    const quoncore::utility::Guid& renderer) {
    return target ? ConvertToGPUVideoFrameImpl(target, quality, params, renderer)
                  : Fail(kResult_Failed, "ConvertToGPUVideoFrame", "no target");
}

int32_t HardwareResidentVideoFrame::ConvertThroughGPUFrame(const VideoFrameRef& target,
                                                           const PixelFormat& gpuFormat,
                                                           std::string_view accessName) {
    if (!quoncore::classref::Query<IVideoFrameMemoryAccess>(target))
        return Fail(kResult_Failed, accessName, "the target has no memory");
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
        return Fail(created, accessName, mDevice ? "no GPU frame" : "no GPU to convert on");
    const int32_t decoded = ConvertToGPUVideoFrameImpl(frame, RenderQuality::Maximum, nullptr, {});
    if (decoded < 0)
        return decoded;
    const int32_t readBack = GPUFrameManipulators::ReadBackInto(frame, target);
    return readBack < 0 ? Fail(readBack, accessName, "no way from the GPU frame into the target")
                        : readBack;
}

} // namespace Tarvel
