#include "SonyRawSDK/Camera.h"

#include "CodedFrame.h"

#include <quoncore/neverdestroyed.h>
#include <RawCamera/CameraColor.h>

namespace SonyRawSDK {

std::vector<uint8_t> RecordFrame(const float* rgb, uint32_t bitStreamType) {
    const auto [width, height] = SizeOfType(bitStreamType);
    if (width == 0)
        return {};
    static quoncore::NeverDestroyed<const RawCamera::ColorConversion> conversion(
        RawCamera::kRec709, RawCamera::kSonySLog3);
    const size_t pixelCount = size_t(width) * height;
    std::vector<float> colors(rgb, rgb + 3 * pixelCount);
    conversion->Convert(colors.data(), pixelCount);
    return WriteFrame(RawCamera::TakeMosaic(colors.data(), width, height, kBits), bitStreamType);
}

} // namespace SonyRawSDK
