#include "Samples/MovingPicture.h"

#include <algorithm>
#include <cmath>

namespace Samples {

Picture DrawFrame(int frame, int width, int height) {
    Picture picture(quonmediatypes::kPixelFormat_bgra, width, height);
    const float time = float(frame) / 24;
    const float discX = 0.2f + 0.25f * time, discY = 0.6f + 0.1f * std::sin(4 * time);
    for (int y = 0; y < height; ++y) {
        uint8_t* const row = picture.Row(y);
        const float v = float(y) / float(height);
        for (int x = 0; x < width; ++x) {
            const float u = float(x) / float(height);
            float red = 0.5f + 0.35f * std::sin(3 * u + time);
            float green = 0.25f + 0.5f * v;
            float blue = 0.5f + 0.3f * std::cos(2 * u + 4 * v - time);
            const float distance = std::hypot(u - discX, v - discY);
            if (const float inside = std::clamp((0.15f - distance) * float(height) / 2, 0.0f, 1.0f);
                inside > 0) {
                red += inside * (0.95f - red);
                green += inside * (0.75f - green);
                blue += inside * (0.1f + distance - blue);
            }
            const int block = int(u * 16);
            if (v < 1 / 16.0f && block < 8) {
                red = block & 1 ? 0.9f : 0.1f;
                green = block & 2 ? 0.9f : 0.1f;
                blue = block & 4 ? 0.9f : 0.1f;
            }
            row[4 * x + 0] = uint8_t(std::clamp(blue, 0.0f, 1.0f) * 255 + 0.5f);
            row[4 * x + 1] = uint8_t(std::clamp(green, 0.0f, 1.0f) * 255 + 0.5f);
            row[4 * x + 2] = uint8_t(std::clamp(red, 0.0f, 1.0f) * 255 + 0.5f);
            row[4 * x + 3] = 255;
        }
    }
    return picture;
}

std::vector<Picture> DrawFilm(int frames, int width, int height) {
    std::vector<Picture> film;
    for (int frame = 0; frame < frames; ++frame)
        film.push_back(DrawFrame(frame, width, height));
    return film;
}

} // namespace Samples
