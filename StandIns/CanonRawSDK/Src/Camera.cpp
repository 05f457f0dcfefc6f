#include "CanonRawSDK/Camera.h"

#include "CodedFrame.h"
#include "HeaderPack.h"

#include <quoncore/neverdestroyed.h>
#include <RawCamera/CameraColor.h>

namespace CanonRawSDK {

Clip DescribeClip(int32_t width, int32_t height, const CameraSettings& settings) {
    Clip clip;
    Append(clip.header1, kHeader1Mark);
    Append(clip.header1, uint32_t(width));
    Append(clip.header1, uint32_t(height));
    Append(clip.header2, kHeader2Mark);
    Append(clip.header2, settings.info60007);
    Append(clip.frameHeader, kFrameHeaderMark);
    Append(clip.frameHeader, settings.colorTemperature);
    clip.frameHeader.resize(kFrameHeaderSize);
    clip.frameHeader[135] = settings.adjustment;
    clip.frameHeader[169] = settings.gamma;
    clip.frameHeader[170] = settings.colorSpace;
    return clip;
}

std::vector<uint8_t> RecordFrame(const float* rgb, int32_t width, int32_t height) {
    static quoncore::NeverDestroyed<const RawCamera::ColorConversion> conversion(
        RawCamera::kRec709, RawCamera::kCanonLog2);
    const size_t pixelCount = size_t(width) * size_t(height);
    std::vector<float> colors(rgb, rgb + 3 * pixelCount);
    conversion->Convert(colors.data(), pixelCount);
    return WriteFrame(RawCamera::TakeMosaic(colors.data(), width, height, kBits));
}

} // namespace CanonRawSDK
