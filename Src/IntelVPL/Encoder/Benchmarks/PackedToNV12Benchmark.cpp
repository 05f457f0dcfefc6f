// The conversion that frames in packed Y'CbCr take on their way to the encoder, beside the time
// that it takes to copy them.
#include "IntelVPL/Encoder/PackedToNV12.h"

#include <SpeedRatio.h>

#include <algorithm>
#include <cstring>
#include <random>
#include <string>
#include <vector>

using namespace Wendrix::IntelVPL;

int main() {
    PrintSpeedHeader("conversion", "copy");
    for (const auto& [width, height] : {std::pair(1920, 1080), std::pair(3840, 2160)}) {
        const size_t pixels = size_t(width) * size_t(height);
        std::vector<uint8_t> frame(4 * pixels), copy(4 * pixels), surface(pixels * 3 / 2);
        std::ranges::generate(frame, std::minstd_rand(1));
        const PackedToNV12Rows rows{
            frame.data(), 4 * width,     surface.data(), surface.data() + pixels,
            width,        size_t(width), size_t(height)};
        const std::string size = std::to_string(width) + " x " + std::to_string(height);
        PrintSpeedRatio(
            size.c_str(),
            [&] {
                PackedToNV12(rows);
                KeepMemory(surface.data());
            },
            [&] {
                std::memcpy(copy.data(), frame.data(), frame.size());
                KeepMemory(copy.data());
            });
    }
}
