#include "Recording.h"

#include "CameraWitness.h"

#include <algorithm>
#include <cmath>
#include <map>

std::array<float, 3> ColorAt(double x, double y) {
    static const CameraWitness witness("SONY_SLOG3-SGAMUT3_to_ACES2065-1");
    const double code = 0.25 + 0.2 * x + 0.1 * y;
    return witness.Rec709(
        {float(code + 0.02 * x), float(code + 0.01 - 0.02 * y), float(code - 0.01 * x)});
}

const std::vector<uint8_t>& Record(uint32_t bitStreamType) {
    static std::map<uint32_t, std::vector<uint8_t>> frames;
    std::vector<uint8_t>& frame = frames[bitStreamType];
    if (frame.empty()) {
        const auto [width, height] = SonyRawSDK::SizeOfType(bitStreamType);
        std::vector<float> picture;
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                const auto rgb = ColorAt((x + 0.5) / width, (y + 0.5) / height);
                picture.insert(picture.end(), rgb.begin(), rgb.end());
            }
        frame = SonyRawSDK::RecordFrame(picture.data(), bitStreamType);
    }
    return frame;
}

double LargestError(const Samples::Picture& picture, int part) {
    double largest = 0;
    for (int y = 2; y < picture.Height() - 2; ++y) {
        const auto* const row = reinterpret_cast<const uint16_t*>(picture.Row(y));
        for (int x = 2; x < picture.Width() - 2; ++x) {
            const auto rgb = ColorAt((x + 0.5) * part / kHDWidth, (y + 0.5) * part / kHDHeight);
            for (int channel = 0; channel < 3; ++channel)
                largest =
                    std::max(largest, std::abs(row[4 * x + 2 - channel] / 32768. - rgb[channel]));
        }
    }
    return largest;
}
