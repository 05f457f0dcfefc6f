/*
 * Declares the frame type that holds undecoded ARRI RAW data with its parameters, and the function
 * that makes one. The base template supplies the storage and calls back into the overrides here
 * when a frame has to be converted or a similar one made.
 */
#pragma once

#include "Framework/RawVideoFrame.h"
#include "Wendrix/ArriRaw.h"

namespace Wendrix {

// The class passes itself to its base as a template argument, so the base can name the derived
// type.
class ArriRawVideoFrame : public Framework::RawVideoFrame<ArriRawVideoFrame, ArriRawDecodeParams> {
public:
    static constexpr std::string_view kInterfaceName = "Wendrix::ArriRawVideoFrame";

    ArriRawVideoFrame(const quonmediatypes::PixelFormat& format, int32_t width, int32_t height,
                      const quonmediatypes::PixelAspectRatio& ratio,
                      const quonmediatypes::color::ColorSpace& colorSpace,
                      const quoncore::utility::Guid& renderer);

    int32_t ConvertToGPUVideoFrameImpl(const Tarvel::VideoFrameRef& target,
                                       quonmediatypes::RenderQuality quality,
                                       const std::shared_ptr<Dravik::ColorConvertParams>& params,
                                       const quoncore::utility::Guid& renderer) override;
    int32_t ConvertToCPUVideoFrameImpl(const Tarvel::VideoFrameRef& target) override;

private:
    // Keeps format, ratio, colour space and renderer, and takes only the size from the caller.
    Tarvel::VideoFrameRef MakeSimilarFrame(uint32_t width, uint32_t height) const override;

    // Constant for the frame's life: the device in the base class was looked up from the same id,
    // and the two must go on matching.
    const quoncore::utility::Guid mRenderer;
};

// Doesn't ask whether GPU acceleration is there; CreateArriRawVideoFrame does that before it calls
// this.
Tarvel::VideoFrameRef MakeArriRawVideoFrame(const quonmediatypes::PixelFormat& format,
                                            uint32_t width, uint32_t height,
                                            const quonmediatypes::PixelAspectRatio& ratio,
                                            const quonmediatypes::color::ColorSpace& colorSpace,
                                            const quoncore::utility::Guid& renderer);

} // namespace Wendrix
