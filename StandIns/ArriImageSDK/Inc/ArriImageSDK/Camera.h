// Records frames for the SDK beside: real sensor samples in this project's own coding, LogC in ARRI
// Wide Gamut. The SDK refuses the files of a real camera.
#pragma once

#include "ArriImageSDK/Metadata.h"

#include <RawCamera/Mosaic.h>

#include <cstdint>
#include <string_view>
#include <vector>

namespace ArriImageSdk {

struct CameraSettings {
    std::string_view coding = Metadata::PictureEssenceCoding::arriraw_uncompressed_12bit();
    int32_t bits = 12; // as the coding says
    RawCamera::ColorFilter filter = RawCamera::ColorFilter::RGGB;
    uint32_t exposureIndex = 800;
    uint32_t colorTemperature = 5600;
    float tint = 0;
    uint8_t flip = 0, flop = 0; // Metadata::FlipFlopMode
    bool addsGrain = false;     // only the metadata say so
};

// `rgb` holds R, G and B for each pixel, the top row first, in Rec. 709 with its curve.
ARRI_IMAGE_API RawCamera::Mosaic ExposeSensor(const float* rgb, int32_t width, int32_t height,
                                              const CameraSettings& settings = {});

// What the SDK is told of such a frame.
ARRI_IMAGE_API SharedPtr<const Metadata::IMetaElement>
DescribeFrame(int32_t width, int32_t height, const CameraSettings& settings = {});

// The bytes of a frame that isn't compressed.
ARRI_IMAGE_API std::vector<uint8_t> WriteFrame(const RawCamera::Mosaic& mosaic);

} // namespace ArriImageSdk
