// From a sensor's samples to a picture in the camera's colours.
#pragma once

#include "Processors.h"

#include <RawCamera/CameraColor.h>
#include <RawCamera/Mosaic.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace ArriImageSdk {

struct Lighting {
    uint32_t exposureIndex = 800;
    uint32_t colorTemperature = 5600; // kelvin, of the light that is to look white
    float tint = 0;                   // an eighth of a stop of green
};

struct Development {
    int32_t bits = 12;
    int32_t width = 0, height = 0; // of the picture
    bool flip = false;             // upside down
    bool flop = false;             // left to right
    // Factors for red, green and blue, in linear light. All 1 change nothing.
    std::array<float, 3> gains{1, 1, 1};
};

// What makes up for the difference between the lighting that was recorded and another one: twice
// the exposure index is twice as bright, a higher temperature redder, more tint greener.
std::array<float, 3> GetGains(const Lighting& recorded, const Lighting& wanted);

// Rows of R, G, B, or of one channel without a colour filter, without gaps. 1 is the largest
// sample. Any number of threads may use one.
class Developer {
public:
    explicit Developer(const Development& development);

    void Develop(const RawCamera::MosaicRows& samples, float* picture) const;

private:
    void Relight(float* rgb, size_t pixelCount) const;

    const std::shared_ptr<Processors> mProcessors = Processors::Share();
    const Development mDevelopment;
    std::optional<RawCamera::ColorConversion> mToLight, mFromLight;
};

} // namespace ArriImageSdk
