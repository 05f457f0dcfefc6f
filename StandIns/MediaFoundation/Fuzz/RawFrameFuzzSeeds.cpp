/*
 * Records one 32 x 24 frame from a repeating ramp and adds it as four seeds, led by the byte pairs
 * 0 0, 1 2, 2 4 and 3 6.
 */
#include "MediaFoundation/Camera.h"

#include "SeedFiles.h"

int main(int count, char** arguments) {
    if (count != 2)
        return 1;
    std::vector<float> rgb;
    for (int i = 0; i < 3 * 32 * 24; ++i)
        rgb.push_back(float(i % 97) / 97);
    const std::vector<uint8_t> frame = MediaFoundation::RecordProResRawFrame(rgb.data(), 32, 24);
    SeedFiles seeds(arguments[1]);
    for (char size = 0; size < 4; ++size)
        seeds.Add(std::string{size, char(2 * size)} + std::string(frame.begin(), frame.end()));
}
