#include "MediaFoundation/Camera.h"

#include "RawFrame.h"

#include <RawCamera/CameraColor.h>

#include <algorithm>
#include <cmath>

namespace MediaFoundation {

using RawCamera::Gamut;

std::vector<uint8_t> RecordProResRawFrame(const float* rgb, int32_t width, int32_t height,
                                          const CameraSettings& settings) {
    if (std::min(width, height) < 2 || std::max(width, height) > 16384)
        return {};
    constexpr int32_t kWhite = (1 << kSensorBits) - 1;
    const Gamut gamut = settings.hasWideGamut ? Gamut::Rec2020 : Gamut::Rec709;
    ProResRaw::FrameMetadata metadata{.black = uint16_t(settings.black << kFinerBits),
                                      .white = uint16_t(kWhite << kFinerBits),
                                      .asShot = {.gains = settings.gains},
                                      .exposure = settings.exposure};
    std::ranges::transform(RawCamera::GamutMatrix(gamut, Gamut::Rec709),
                           metadata.asShot.toRec709.begin(),
                           [](double value) { return float(value); });

    // What the sensor sees is what development turns back: no gain, no exposure, other colours.
    const RawCamera::Matrix toCamera = RawCamera::GamutMatrix(Gamut::Rec709, gamut);
    const double darkest = double(settings.black) / kWhite;
    std::vector<float> colors(3 * size_t(width) * size_t(height));
    for (size_t pixel = 0; pixel < colors.size(); pixel += 3)
        for (size_t row = 0; row < 3; ++row) {
            double light = 0;
            for (size_t column = 0; column < 3; ++column)
                light += toCamera[3 * row + column] * rgb[pixel + column];
            light /= settings.gains[row] * std::exp2(settings.exposure);
            colors[pixel + row] = float(darkest + light * (1 - darkest));
        }
    return WriteRawFrame(RawCamera::TakeMosaic(colors.data(), width, height, kSensorBits),
                         metadata);
}

} // namespace MediaFoundation
