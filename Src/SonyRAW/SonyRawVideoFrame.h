#pragma once

#include "Framework/RawVideoFrame.h"
#include "Wendrix/SonyRaw.h"

#include <memory>

namespace Wendrix {

class SonyRawVideoFrame : public Framework::RawVideoFrame<SonyRawVideoFrame, SonyRawDecodeParams> {
public:
    static constexpr std::string_view kInterfaceName = "Wendrix::SonyRawVideoFrame";

    // Host frames are converted on the device; without one they can't be.
    SonyRawVideoFrame(const quonmediatypes::PixelFormat& format, int32_t width, int32_t height,
                      const quonmediatypes::PixelAspectRatio& ratio,
                      const quonmediatypes::color::ColorSpace& colorSpace,
                      std::shared_ptr<Dravik::Device> device);

    int32_t ConvertToGPUVideoFrameImpl(const Tarvel::VideoFrameRef& target,
                                       quonmediatypes::RenderQuality quality,
                                       const std::shared_ptr<Dravik::ColorConvertParams>& params,
                                       const quoncore::utility::Guid& renderer) override;
    int32_t ConvertToCPUVideoFrameImpl(const Tarvel::VideoFrameRef& target) override;

private:
    Tarvel::VideoFrameRef MakeSimilarFrame(uint32_t width, uint32_t height) const override;
};

Tarvel::VideoFrameRef MakeSonyRawVideoFrame(const quonmediatypes::PixelFormat& format,
                                            uint32_t width, uint32_t height,
                                            const quonmediatypes::PixelAspectRatio& ratio,
                                            const quonmediatypes::color::ColorSpace& colorSpace);

} // namespace Wendrix
