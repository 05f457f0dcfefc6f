// The second stage: samples of the sensor into colours.
#pragma once

#include "CanonRawSDK/CrmSdk.h"

#include <RawCamera/CameraColor.h>
#include <RawCamera/WorkerTeam.h>

#include <array>
#include <memory>
#include <optional>
#include <vector>

namespace CanonRawSDK {

// The way from the camera's colours to those that are asked for.
struct ColorRoad {
    // With gains: to linear light, and from there.
    std::shared_ptr<const RawCamera::ColorConversion> first, second;
    std::array<float, 3> gains{1, 1, 1};
};

// Empty for settings without a meaning. The temperature is the one that was recorded.
std::optional<ColorRoad> FindColorRoad(const CrmDevelopSettings& settings,
                                       uint16_t recordedTemperature);

class Development {
public:
    // `output` gets rows of the layout. The team works for nobody else meanwhile.
    Development(const RawCamera::MosaicRows& samples, ColorRoad colors, uint8_t* output,
                ptrdiff_t rowBytes, uint32_t layout, RawCamera::WorkerTeam& team);

    void Run(); // throws nothing: it may have its turn on a stream

private:
    void DevelopRow(int32_t y, size_t thread);

    const RawCamera::MosaicRows mSamples;
    const ColorRoad mColors;
    uint8_t* const mOutput;
    const ptrdiff_t mRowBytes;
    const uint32_t mLayout;
    RawCamera::WorkerTeam& mTeam;
    std::vector<uint16_t> mWords; // a row for each thread
    std::vector<float> mRows;
};

} // namespace CanonRawSDK
