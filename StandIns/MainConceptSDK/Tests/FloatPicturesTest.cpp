#include "FloatPictures.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

using MainConceptSDK::FloatPicture;

namespace {

struct Pixel {
    float v, u, y, alpha;
};

int Expected(float value, float factor, float offset) {
    const float scaled = value * factor + offset;
    return std::isnan(scaled) ? 0 : int(std::lround(std::clamp(scaled, 0.0f, 1023.0f)));
}

uint16_t Sample(const FFmpegBridge::PictureView& picture, size_t plane, int x, int y) {
    return reinterpret_cast<const uint16_t*>(picture.planes[plane] +
                                             picture.rowSteps[plane] * y)[x];
}

// Random colours with some that no sample can hold, in widths that end within a step.
TEST(FloatPicturesTest, SamplesAreThoseOfTheFormula) {
    constexpr int kHeight = 12;
    std::mt19937 random(7);
    std::uniform_real_distribution<float> any(-0.7f, 1.2f);
    constexpr float kExtremes[] = {0,
                                   1,
                                   1e30f,
                                   -1e30f,
                                   std::numeric_limits<float>::infinity(),
                                   std::numeric_limits<float>::quiet_NaN()};
    for (const int width : {16, 18, 22})
        for (const bool isInterlaced : {false, true})
            for (const bool isUpsideDown : {false, true}) {
                std::vector<Pixel> pixels(size_t(width) * kHeight);
                for (Pixel& pixel : pixels)
                    pixel = {any(random), any(random), any(random), 1};
                for (size_t i = 0; i < std::size(kExtremes); ++i)
                    pixels[i * 17].y = kExtremes[i];
                const auto at = [&](int x, int y) {
                    return pixels[size_t((isUpsideDown ? kHeight - 1 - y : y) * width + x)];
                };
                const ptrdiff_t step = width * ptrdiff_t(sizeof(Pixel));
                const auto* const memory = reinterpret_cast<const uint8_t*>(pixels.data());
                std::vector<uint8_t> samples;
                const auto picture = ReduceFloats(
                    isUpsideDown ? FloatPicture{memory + step * (kHeight - 1), -step, width,
                                                kHeight, isInterlaced}
                                 : FloatPicture{memory, step, width, kHeight, isInterlaced},
                    samples);
                for (int y = 0; y < kHeight; ++y)
                    for (int x = 0; x < width; ++x)
                        ASSERT_NEAR(Sample(picture, 0, x, y), Expected(at(x, y).y, 876, 64), 1)
                            << x << ' ' << y;
                for (int y = 0; y < kHeight / 2; ++y) {
                    const int upper = isInterlaced ? y / 2 * 4 + y % 2 : 2 * y;
                    const int lower = upper + (isInterlaced ? 2 : 1);
                    for (int x = 0; x < width / 2; ++x) {
                        const Pixel area[] = {at(2 * x, upper), at(2 * x + 1, upper),
                                              at(2 * x, lower), at(2 * x + 1, lower)};
                        float u = 0, v = 0;
                        for (const Pixel& pixel : area) {
                            u += pixel.u / 4;
                            v += pixel.v / 4;
                        }
                        ASSERT_NEAR(Sample(picture, 1, x, y), Expected(u, 896, 512), 1);
                        ASSERT_NEAR(Sample(picture, 2, x, y), Expected(v, 896, 512), 1);
                    }
                }
            }
}

} // namespace
